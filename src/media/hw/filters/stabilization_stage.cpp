#include "media/hw/filters/stabilization_stage.h"

namespace Media {

namespace {

constexpr uint32_t kShrinkFactor = 4;
constexpr uint32_t kSearchMargin = 8;
constexpr uint32_t kBlock = 16;
constexpr uint32_t kSourceEntry = 0;
constexpr uint32_t kOutputEntry = 24;
constexpr uint32_t kMotionEntries[] = {6, 5, 9};

constexpr SFilterKernel kSmoothingKernel = {69, 280, {7, 36, 0, 0, 0, 2, 0, 0}, 8};
constexpr SFilterKernel kSearchKernel = {70, 280, {7, 36, 4, 0, 0, 0, 16, 16}, 16};

// The weights by which positions are averaged into the camera's path. With n frames before, the
// first n + 2 weights count, and the n-th factor makes their sum 1.
constexpr float kWeights[] = {0.15136f, 0.16397f, 0.15136f, 0.11906f, 0.07981f, 0.04559f, 0.02219f};
constexpr float kFactors[] = {1, 2.14275f, 1.7072f, 1.50249f, 1.40617f, 1.36362f};

struct PathConstants {
    float weights[7];
    float factor;
    uint32_t unused;
    uint16_t verticalShrink;
    uint16_t horizontalShrink;
    uint32_t blockCount;
};
static_assert(sizeof(PathConstants) == 44);

struct WarpConstants {
    float steps[2];
    uint16_t border[2];
    uint16_t size[2];
    uint32_t unused[12];
};
static_assert(sizeof(WarpConstants) == 64);

// Writes one media object that smooths the path, and one for each column, which searches down it.
void WritePathObjects(
    CBatchBuffer& batch, const MediaHwInterface& hw, const SBlockWalk& walk, uint32_t smoothing) {
    constexpr uint32_t kRunFlags = 0x1E000000;
    constexpr uint32_t kStaysInColumn = 255;
    hw.WriteMediaObject(
        batch, smoothing, hw.GetMediaObjectHeaderSize() + kSmoothingKernel.inlineBytes);
    batch.WriteZeros(kSmoothingKernel.inlineBytes);
    for (uint32_t column = 0; column < walk.across && walk.down > 0; ++column) {
        hw.WriteMediaObject(
            batch, walk.descriptor, hw.GetMediaObjectHeaderSize() + kSearchKernel.inlineBytes);
        batch.Write(walk.margin << 16 | (walk.margin + column * kBlock), walk.down | kRunFlags,
            kStaysInColumn, 0u);
    }
}

} // namespace

bool MediaHwStabilizationRenderer::AllocateResources(const VpLayer& source) {
    CSurfaceMaker maker(hw_.GetDevice());
    for (COwnedSurface& surface : shrunk_) {
        if (maker.Make(surface, EMediaFormat::L8, source.width / kShrinkFactor,
                source.height / kShrinkFactor))
            history_ = 0;
    }
    maker.MakeLike(output_, source);
    for (COwnedSurface& surface : motion_) {
        maker.Make(surface, EMediaFormat::L8, 32, 32);
        maker.Clear(surface);
    }
    return maker.IsSound();
}

HRESULT MediaHwStabilizationRenderer::Shrink(const VpLayer& source) {
    const COwnedSurface& shrunk = shrunk_[turn_];
    CFilterPass pass(hw_, kernels_);
    pass.Bind(kSourceEntry, source, Access::kSampled);
    pass.Bind(kOutputEntry, shrunk, Access::kWritten);
    const uint32_t isPacked = IsPackedYuv(source.format);
    const SFilterKernel kernel = {64 - isPacked, 278 + isPacked, {7, 36, 4, 0, 0, 1, 16, 16}, 12};
    const float steps[] = {
        float(kShrinkFactor) / source.width, float(kShrinkFactor) / source.height};
    const SamplerParameters sampler = SPlainSampler{};
    SBlockWalk walk = SBlockWalk::Over({shrunk.width, shrunk.height}, kernel);
    walk.descriptor = pass.AddKernel(kernel, BytesOfRecord(steps), {&sampler, 1});
    walk.data = SBlockWalk::EData::Coordinates;
    walk.width = shrunk.width;
    walk.height = shrunk.height;
    return pass.Run(batches_, walk);
}

HRESULT MediaHwStabilizationRenderer::EstimatePath() {
    const COwnedSurface& shrunk = shrunk_[turn_];
    CFilterPass pass(hw_, kernels_);
    pass.Bind(kSourceEntry, shrunk, Access::kMediaForm);
    pass.Bind(kSourceEntry + 1, shrunk_[turn_ ^ (history_ > 0)], Access::kMediaForm);
    for (uint32_t index = 0; index < motion_.size(); ++index)
        pass.Bind(kMotionEntries[index], motion_[index], Access::kWritten);

    const auto countBlocks = [](uint32_t size) {
        return (std::max(size, 2 * kSearchMargin) - 2 * kSearchMargin) / kBlock;
    };
    SBlockWalk walk = {.margin = kSearchMargin,
        .across = countBlocks(shrunk.width),
        .down = countBlocks(shrunk.height),
        .inlineBytes = kSearchKernel.inlineBytes};
    PathConstants constants = {
        {}, kFactors[history_], 0, kShrinkFactor, kShrinkFactor, walk.across * walk.down & 0xFFFF};
    std::copy_n(kWeights, history_ ? history_ + 2 : 0, constants.weights);
    const SamplerParameters sampler = &GetSearchTables();
    const uint32_t smoothing = pass.AddKernel(kSmoothingKernel, BytesOfRecord(constants));
    walk.descriptor = pass.AddKernel(kSearchKernel, {}, {&sampler, 1});
    if (!pass.IsSound())
        return E_FAIL;
    // The search's media objects have no coordinates, so `walk.width` is free: it holds the
    // smoothing kernel's descriptor, by which kept batches are told apart.
    walk.width = smoothing;
    return pass.Submit(batches_.Get(hw_.GetDevice(), hw_.GetStateHeap(), walk,
        (walk.across + 1) * (hw_.GetMediaObjectHeaderSize() + walk.inlineBytes),
        [&](CBatchBuffer& batch) { WritePathObjects(batch, hw_, walk, smoothing); }));
}

HRESULT MediaHwStabilizationRenderer::Warp(const VpLayer& source, bool crops) {
    CFilterPass pass(hw_, kernels_);
    pass.Bind(kSourceEntry, source, Access::kSampled);
    pass.Bind(kOutputEntry, output_, Access::kWritten);
    pass.Bind(kMotionEntries[0], motion_[0], Access::kWritten);

    WarpConstants constants{};
    for (uint32_t axis = 0; const float size : {source.width, source.height}) {
        constants.border[axis] = crops ? 8 : 0;
        constants.size[axis] = uint32_t(size);
        constants.steps[axis] =
            crops ? (size - 2 * constants.border[axis]) / (size * size) : 1 / size;
        ++axis;
    }
    const uint32_t isPacked = IsPackedYuv(source.format);
    const SFilterKernel kernel = {
        66 + 2 * isPacked - crops, 281 + isPacked, {7, 36, 4, 0, 0, 2, 16, 8}};
    const ESamplerFilter filter = crops ? ESamplerFilter::Linear : ESamplerFilter::Nearest;
    const SamplerParameters samplers[] = {
        SPlainSampler{filter, filter}, SPlainSampler{filter, filter}};
    SBlockWalk walk = SBlockWalk::Over({source.width, source.height}, kernel);
    walk.descriptor = pass.AddKernel(kernel, BytesOfRecord(constants), samplers);
    return pass.Run(batches_, walk);
}

HRESULT MediaHwStabilizationRenderer::Render(
    VpLayer& layer, uint32_t mode, SRenderResults& results) {
    if (!IsNv12OrPacked(layer.format) || (mode != 1 && mode != 2) || !AllocateResources(layer))
        return E_FAIL;
    batches_.BeginFrame();
    HRESULT result = Shrink(layer);
    if (result < 0 || (result = EstimatePath()) < 0 || (result = Warp(layer, mode == 2)) < 0)
        return result;
    turn_ ^= 1;
    history_ = std::min<uint32_t>(history_ + 1, std::size(kFactors) - 1);
    layer.SetMemory(output_);
    results.wasStabilized = true;
    return S_OK;
}

} // namespace Media
