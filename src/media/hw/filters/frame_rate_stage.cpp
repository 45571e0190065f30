#include "media/hw/filters/frame_rate_stage.h"

namespace Media {

namespace {

// The stage's three frames. The frames that it makes lie in time between the previous and the
// current one.
enum ESlot : uint32_t { kCurrent, kPrevious, kNewest };

// Entries of the binding table. Entries 0 to 11 have the three frames, each in its four sizes.
enum EEntry : uint32_t {
    kFirstOutput = 19,
    kSecondOutput = 22,
    kRawMotion = 26,
    kMotion,
    kGlobalMotion
};
constexpr uint32_t GetLevelEntry(uint32_t level, uint32_t slot) {
    return 3 * level + slot;
}

struct FrameRateConstants {
    float positions[2]; // where the two output frames lie in time between the source frames
    uint32_t packedOrder;
    uint32_t unused12;
    float steps[2];
    uint32_t unused24[2];
};
static_assert(sizeof(FrameRateConstants) == 32);

SFilterKernel MakeKernel(uint32_t number, uint32_t workloadId) {
    return {number, workloadId, {4, 34, 1, 0, 0, 1, 16, 16}, 32};
}

FrameRateConstants WithSteps(const VpLayer& source, float pixels) {
    FrameRateConstants constants{};
    constants.steps[0] = pixels / source.width;
    constants.steps[1] = pixels / source.height;
    return constants;
}

} // namespace

bool MediaHwFrameRateRenderer::Accepts(const VpLayer& source) {
    return source.frameKind == EFrameKind::Progressive && source.reference &&
           IsAlike(*source.reference, source) && IsNv12OrPacked(source.format);
}

uint32_t MediaHwFrameRateRenderer::GetInputDepth(const SFrameRateRequest& request) {
    if (request.outputIndex == 0)
        return request.inputFrame == 0;
    return request.outputIndex == 1 ? 2 : request.outputIndex == 3 ? 3 : 0;
}

bool MediaHwFrameRateRenderer::Continues(
    const VpLayer& source, const SFrameRateRequest& request) const {
    if (request.outputIndex)
        return source.names.frame.Is(source_);
    return request.inputFrame == 0 || source.names.frame.Is(frames_[slots_[kCurrent]].name);
}

bool MediaHwFrameRateRenderer::AllocateResources(const VpLayer& source) {
    CSurfaceMaker maker(hw_.GetDevice());
    for (SFrame& frame : frames_) {
        maker.Make(frame.copy, source.format, source.width, source.height);
        for (uint32_t level = IsPackedYuv(source.format) ? 0 : 1; level < kLevelCount; ++level)
            maker.Make(frame.levels[level], EMediaFormat::L8, source.width >> level,
                source.height >> level);
    }
    for (uint32_t index = 0; index < 2; ++index) {
        maker.Make(motion_[index], EMediaFormat::L8, source.width, source.height);
        hasOutputs_ &= !maker.MakeLike(outputs_[index], source);
    }
    maker.Make(globalMotion_, EMediaFormat::L8, 32, 1);
    return maker.IsSound();
}

HRESULT MediaHwFrameRateRenderer::Copy(const VpLayer& source) {
    const SFrame& newest = frames_[slots_[kNewest]];
    const bool isPacked = IsPackedYuv(source.format);
    CFilterPass pass(hw_, kernels_);
    if (isPacked) {
        pass.Bind(14, source, Access::kRead);
        pass.Bind(GetLevelEntry(0, kNewest), newest.levels[0], Access::kWritten);
    } else {
        pass.Bind(GetLevelEntry(0, kNewest), source, Access::kRead);
        pass.Bind(28, source, Access::kRead);
    }
    pass.Bind(isPacked ? 31 : 32, newest.copy, Access::kWritten);

    FrameRateConstants constants{};
    constants.packedOrder = GetPackedOrderBytes(source.format);
    const SFilterKernel kernel = isPacked ? MakeKernel(148, 283) : MakeKernel(104, 284);
    SBlockWalk walk = SBlockWalk::Over({source.width, source.height}, kernel);
    walk.descriptor = pass.AddKernel(kernel, BytesOfRecord(constants));
    return pass.Run(batches_, walk);
}

HRESULT MediaHwFrameRateRenderer::Shrink(const VpLayer& source) {
    CFilterPass pass(hw_, kernels_);
    for (uint32_t level = 0; level < kLevelCount; ++level)
        pass.Bind(GetLevelEntry(level, kNewest), frames_[slots_[kNewest]].GetLevel(level),
            level ? Access::kWritten : Access::kSampled);
    const SFilterKernel kernel = MakeKernel(304, 285);
    const SamplerParameters sampler = SPlainSampler{};
    SBlockWalk walk = SBlockWalk::Over({source.width / 2, source.height / 2}, kernel);
    walk.descriptor = pass.AddKernel(kernel, BytesOfRecord(WithSteps(source, 2)), {&sampler, 1});
    walk.data = SBlockWalk::EData::DoubledCoordinates;
    walk.width = source.width;
    walk.height = source.height;
    return pass.Run(batches_, walk);
}

HRESULT MediaHwFrameRateRenderer::TakeIn(const VpLayer& source) {
    frames_[slots_[kNewest]].name = source.names.frame;
    const HRESULT result = Copy(source);
    return result < 0 ? result : Shrink(source);
}

HRESULT MediaHwFrameRateRenderer::Search(const VpLayer& source, uint32_t level, bool smooths) {
    constexpr uint32_t kMargin = 8;
    CFilterPass pass(hw_, kernels_);
    for (uint32_t slot = 0; slot < slots_.size() && !smooths; ++slot)
        pass.Bind(
            GetLevelEntry(level, slot), frames_[slots_[slot]].GetLevel(level), Access::kMediaForm);
    pass.Bind(kRawMotion, motion_[1], Access::kWritten);
    pass.Bind(kMotion, motion_[0], Access::kWritten);
    if (smooths)
        pass.Bind(kGlobalMotion, globalMotion_, Access::kWritten);

    const SFilterKernel kernel = MakeKernel((smooths ? 91 : 99) + level, 292 - 2 * level + smooths);
    const SamplerParameters sampler = &GetSearchTables();
    const auto countBlocks = [&](uint32_t size) {
        return (std::max(size >> level, 2 * kMargin) - 2 * kMargin) / 16;
    };
    return pass.Run(
        batches_, {.margin = kMargin,
                      .across = countBlocks(source.width),
                      .down = countBlocks(source.height),
                      .inlineBytes = kernel.inlineBytes,
                      .descriptor = pass.AddKernel(kernel, BytesOfRecord(FrameRateConstants{}),
                          {&sampler, smooths && level == 0 ? 0u : 1u})});
}

HRESULT MediaHwFrameRateRenderer::Blend(const VpLayer& source, const SFrameRateRequest& request) {
    const bool isPacked = IsPackedYuv(source.format);
    CFilterPass pass(hw_, kernels_);
    for (const uint32_t slot : {kCurrent, kPrevious}) {
        const COwnedSurface& frame = frames_[slots_[slot]].copy;
        if (!isPacked)
            pass.Bind(slot, frame, Access::kSampled);
        pass.Bind(isPacked ? 12 + slot : 14 + 2 * slot, frame, Access::kSampled);
    }
    pass.Bind(kMotion, motion_[0], Access::kRead);
    pass.Bind(kGlobalMotion, globalMotion_, Access::kRead);
    pass.Bind(kFirstOutput, outputs_[0], Access::kWritten);
    pass.Bind(kSecondOutput, outputs_[1], Access::kWritten);

    FrameRateConstants constants = WithSteps(source, 1);
    constants.positions[0] = request.mode ? 0.5f : request.outputIndex == 1 ? 0.4f : 0.2f;
    constants.positions[1] = request.mode ? 0.5f : request.outputIndex == 1 ? 0.8f : 0.6f;
    const SFilterKernel kernel =
        MakeKernel(95 + 2 * request.mode + isPacked, 296 + 2 * request.mode - isPacked);
    // The sampler must not filter: the coordinates are those of a pixel's edge, where a filter
    // would mix the pixel with its neighbour.
    const SamplerParameters sampler =
        SPlainSampler{ESamplerFilter::Nearest, ESamplerFilter::Nearest};
    SBlockWalk walk = SBlockWalk::Over({source.width, source.height}, kernel);
    walk.descriptor = pass.AddKernel(kernel, BytesOfRecord(constants), {&sampler, 1});
    walk.data = SBlockWalk::EData::Coordinates;
    walk.width = source.width;
    walk.height = source.height;
    return pass.Run(batches_, walk);
}

HRESULT MediaHwFrameRateRenderer::Convert(
    const VpLayer& source, const VpLayer& input, const SFrameRateRequest& request) {
    const bool isFirst = request.outputIndex == 0;
    HRESULT result = isFirst ? TakeIn(source) : S_OK;
    for (uint32_t& slot : slots_)
        slot = (slot + 1) % slots_.size();
    if (result >= 0)
        result = TakeIn(input);
    for (uint32_t step = 2 * kLevelCount; result >= 0 && step-- > 0;)
        result = Search(input, step / 2, step % 2 == 0);
    if (isFirst)
        slots_[kPrevious] = (slots_[kCurrent] + 2) % slots_.size();
    else if (result >= 0)
        result = Blend(input, request);
    hasOutputs_ = result >= 0 && !isFirst;
    return result;
}

HRESULT MediaHwFrameRateRenderer::Render(const VpLayer& source, const VpLayer* input,
    const SFrameRateRequest& request, std::optional<VpLayer>& output) {
    if (request.mode > 1 || !AllocateResources(source))
        return E_FAIL;
    if (request.outputIndex == 0)
        source_ = source.names.frame;
    const auto show = [&](const MediaOsSurface& surface) {
        output.emplace(source).SetMemory(surface);
    };
    if (GetInputDepth(request) == 0) {
        if (request.outputIndex == 0 && hasOutputs_)
            show(frames_[slots_[kCurrent]].copy);
        else if (request.outputIndex <= 4 && hasOutputs_)
            show(outputs_[1]);
        return S_OK;
    }
    if (!input || !IsAlike(*input, source))
        return S_OK;
    batches_.BeginFrame();
    const HRESULT result = Convert(source, *input, request);
    if (hasOutputs_)
        show(outputs_[0]);
    return result;
}

} // namespace Media
