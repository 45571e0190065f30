// The denoise and deinterlace renderer from generation 5.75 on.
#include "media/hw/renderer/dndi_renderer.h"

#include <algorithm>
#include <optional>

#include "media/hw/common/dndi_kernel.h"
#include "media/hw/renderer/dndi_pass.h"
#include "platform/results.h"

namespace Media {

namespace {

using enum EMediaFormat;

constexpr uint32_t kOutputFlags = 0x00802000;
constexpr uint32_t kFirstNoiseRegister = 0x5000;
constexpr uint32_t kFirstSumRegister = 0x5070;
constexpr uint32_t kFirstBinRegister = 0x5080;
constexpr uint32_t kSumCount = 2;

template <class Values>
bool ReadBack(const MediaOsResource& buffer, Values& values) {
    const CResourceLock lock(buffer, D3d::kLockReadOnly);
    return lock && std::memcpy(&values, lock.GetBytes().data(), sizeof values);
}

class CDndiRenderer final : public IDndiRenderer {
public:
    CDndiRenderer(CMediaDevice& device, const IKernelSource& kernels, IDndiAnalysis& analysis)
        : device_(device), source_(kernels), analysis_(analysis) {
        analysis_.ResetFilmMode();
    }

    HRESULT Create() { return pass_.Create(device_, source_.GetLargestKernelSize()); }

    void ComputeDenoiseParams(const VpSurface& sample, const SDndiSettings& settings) override;
    HRESULT Render(const VpSampleSet& samples, VpSurface& output, VpSurface*) override;
    void SetLargeFrame(bool isLarge) override { pass_.GetPipeline().isLargeFrame = isLarge; }
    void ResetHistory() override {
        last_.reset();
        ForgetFilm();
    }

private:
    struct SFrame {
        int64_t time;
        std::optional<int64_t> referenceTime;
        SDndiWork work;
    };

    // The sampler and its kernels are those of generation 7 on 7.5, too.
    uint32_t GetGeneration() const {
        return std::min(device_.GetGeneration(), Dovr3D::kGeneration7);
    }
    bool IsVorn5_75() const { return device_.GetGeneration() == Dovr3D::kGeneration5_75; }
    void ForgetFilm();
    void UpdateFilmMode(const VpSampleSet& samples);
    HRESULT RenderFrame(const VpSampleSet& samples, const SDndiWork& work);
    bool AllocateSurfaces(const VpSurface& frame);
    SMediaKernel& GetKernel(uint32_t number);
    const MediaOsSurface& GetSurface(EDndiSurface surface) const;
    bool BindSurfaces(const VpSurface& frame, const VpSurface* reference, const SDndiWork& work);
    bool WriteStates(const VpSampleSet& samples, const SDndiWork& work);
    EnhancementState GetEnhancement(const VpSurface& frame);
    HRESULT ReadStatistics(bool readsNoise, bool readsHistogram);
    const MediaOsSurface& GetResult(const VpSampleSet& samples, bool hasFilmHistory) const;

    CMediaDevice& device_;
    const IKernelSource& source_;
    IDndiAnalysis& analysis_;
    // Those that have run; there are seven for packed formats and seven for NV12.
    SMediaKernel kernels_[14];
    CDndiPass pass_;

    COwnedSurface deinterlaced_[3];
    COwnedSurface denoised_[2];
    COwnedSurface enhanced_[2];
    COwnedSurface motionHistory_[2];
    COwnedSurface noiseStatistics_;
    COwnedSurface histogram_;

    SDenoiseParameters denoise_;
    bool measuresNoise_ = false;
    uint32_t noiseLevel_ = 0;
    std::array<uint8_t, 6> saturations_{};

    std::optional<SFrame> last_;
    uint32_t side_ = 0; // of the pairs of surfaces: the one that was written last
    uint32_t ring_ = 0; // goes round the deinterlaced frames while there is a cadence
    uint32_t filmDecision_ = 0;
    bool hasFilmStatistics_ = false;
};

void CDndiRenderer::ComputeDenoiseParams(const VpSurface& sample, const SDndiSettings& settings) {
    if (sample.Has(VpSurface::kColourControl))
        saturations_ = settings.saturations;
    if (!sample.Has(VpSurface::kDenoise))
        return;
    measuresNoise_ = settings.isAutomatic;
    denoise_ = {};
    if (!measuresNoise_) {
        denoise_ = SDenoiseParameters::FromStrength(
            settings.strength > 0 ? std::min(settings.strength, 64.0f) : 0);
    } else {
        // Before the first frame there are none, which counts as no noise.
        constexpr uint32_t kSum = 11, kCount = 12;
        NoiseStatistics statistics{};
        ReadBack(noiseStatistics_, statistics);
        const bool isLarge = sample.decodeKind == kLargeFrameDecodeKind &&
                             (sample.width > 768 || sample.height > 576);
        noiseLevel_ = SmoothNoiseLevel(noiseLevel_, statistics[kSum], statistics[kCount]);
        denoise_ = SDenoiseParameters::FromNoiseLevel(noiseLevel_, isLarge ? 275 : 400);
    }
}

HRESULT CDndiRenderer::Render(const VpSampleSet& samples, VpSurface& output, VpSurface*) {
    if (!samples.current)
        return E_FAIL;
    const VpSurface& frame = *samples.current;
    const VpSurface* reference = samples.reference;
    const SDndiWork work = {frame.Has(VpSurface::kInterleavedFields),
        frame.Has(VpSurface::kDenoise), !IsVorn5_75() && frame.Has(VpSurface::kEnhancements)};
    if ((frame.format != NV12 && frame.format != YUY2) || frame.yPlane.IsInsideTile() ||
        work == SDndiWork{} || (work.deinterlaces && !frame.Has(VpSurface::kAdvancedDeinterlace)))
        return E_FAIL;
    if (reference && (reference->format != frame.format || reference->width != frame.width ||
                         reference->height != frame.height))
        return E_FAIL;
    if (!AllocateSurfaces(frame))
        return E_FAIL;

    const bool hasFilmHistory =
        frame.Has(VpSurface::kFilmMode) && reference && filmDecision_ && ring_;
    const bool isRepeat = reference && last_ && last_->referenceTime && last_->work == work &&
                          IsSameTime(samples, frame.startTime, last_->time) &&
                          IsSameTime(samples, reference->startTime, *last_->referenceTime);
    UpdateFilmMode(samples);
    if (!isRepeat && RenderFrame(samples, work) < 0) {
        last_.reset();
        return E_FAIL;
    }
    const MediaOsSurface& result = GetResult(samples, hasFilmHistory);
    output = frame;
    output.SetMemory(result);
    output.flags &= ~VpSurface::kFieldLayout;
    return S_OK;
}

void CDndiRenderer::ForgetFilm() {
    hasFilmStatistics_ = false;
    filmDecision_ = 0;
}

void CDndiRenderer::UpdateFilmMode(const VpSampleSet& samples) {
    const VpSurface& frame = *samples.current;
    if (!frame.Has(VpSurface::kFilmMode))
        analysis_.ResetFilmMode();
    if (!frame.Has(VpSurface::kFilmMode) || !samples.reference)
        return ForgetFilm();
    NoiseStatistics statistics;
    if (std::exchange(hasFilmStatistics_, false) && ReadBack(noiseStatistics_, statistics)) {
        filmDecision_ = analysis_.UpdateFilmMode(
            {statistics, frame.Has(VpSurface::kBottomFieldFirst), frame.startTime,
                samples.reference->startTime, frame.width, frame.height},
            filmDecision_);
    }
}

HRESULT CDndiRenderer::RenderFrame(const VpSampleSet& samples, const SDndiWork& work) {
    const VpSurface& frame = *samples.current;
    // A frame that has been denoised is the better reference.
    const VpSurface previous = denoised_[side_];
    const VpSurface* reference = samples.reference;
    if (reference && last_ && last_->work.denoises &&
        IsSameTime(samples, reference->startTime, last_->time))
        reference = &previous;
    side_ ^= 1;
    ring_ = filmDecision_ ? ring_ + 2 : 0;

    const std::optional<SFilterKernel> kernel =
        SelectDndiKernel(GetGeneration(), frame.format, work);
    if (!kernel || !pass_.Begin(GetKernel(kernel->number), kernel->parameters) ||
        !BindSurfaces(frame, reference, work) || !WriteStates(samples, work))
        return E_FAIL;
    const uint32_t objectBytes =
        pass_.GetPipeline().GetMediaObjectHeaderSize() + kernel->inlineBytes;
    const HRESULT result =
        pass_.Run({frame.width, frame.height, objectBytes,
                      [](CDndiPass::InlineData& data, uint32_t) { data[1] = ~0u; }},
            samples);
    if (result < 0)
        return result;

    last_ = {frame.startTime,
        reference ? std::optional(samples.reference->startTime) : std::nullopt, work};
    hasFilmStatistics_ = work.deinterlaces && frame.Has(VpSurface::kFilmMode);
    return ReadStatistics(hasFilmStatistics_ || (work.denoises && measuresNoise_),
        work.enhances && frame.Has(VpSurface::kAdaptiveContrast));
}

SMediaKernel& CDndiRenderer::GetKernel(uint32_t number) {
    SMediaKernel& kernel = *std::ranges::find_if(kernels_,
        [&](const SMediaKernel& each) { return each.id == int32_t(number) || each.id < 0; });
    if (kernel.id < 0)
        kernel = {source_.GetKernelCode(number), int32_t(number)};
    return kernel;
}

// A surface that is new has no history.
bool CDndiRenderer::AllocateSurfaces(const VpSurface& frame) {
    using Fill = bool (*)(const MediaOsSurface& surface);
    const auto allocate = [&](std::span<COwnedSurface> surfaces, EMediaFormat format,
                              uint32_t width, uint32_t height, Fill fill) {
        return std::ranges::all_of(surfaces, [&](COwnedSurface& surface) {
            bool isNew = false;
            if (surface.Reallocate(
                    device_, format, width, height, fill ? 0 : kOutputFlags, &isNew) < 0)
                return false;
            if (isNew)
                ResetHistory();
            if (isNew && fill && !fill(surface))
                surface.Destroy();
            return surface.IsLive();
        });
    };
    const Fill clear = [](const MediaOsSurface& surface) {
        return MediaOs_FillResource(surface, surface.GetSize(), 0) >= 0;
    };
    return allocate(deinterlaced_, YUY2, frame.width, frame.height, nullptr) &&
           allocate(denoised_, frame.format, frame.width, frame.height, nullptr) &&
           allocate(motionHistory_, Statistics, frame.width, frame.height, ResetMotionHistory) &&
           allocate({&noiseStatistics_, 1}, Buffer, sizeof(NoiseStatistics), 1, clear) &&
           (IsVorn5_75() ||
               (allocate(enhanced_, YUY2, frame.width, frame.height, nullptr) &&
                   allocate({&histogram_, 1}, Buffer, sizeof(LumaHistogram), 1, clear)));
}

const MediaOsSurface& CDndiRenderer::GetSurface(EDndiSurface surface) const {
    switch (surface) {
    case EDndiSurface::FirstField:
        return deinterlaced_[ring_ % 3];
    case EDndiSurface::SecondField:
        return deinterlaced_[(ring_ + 1) % 3];
    case EDndiSurface::Denoised:
        return denoised_[side_];
    case EDndiSurface::Enhanced:
        return enhanced_[side_];
    default:
        return motionHistory_[surface == EDndiSurface::NewHistory ? side_ : side_ ^ 1];
    }
}

bool CDndiRenderer::BindSurfaces(
    const VpSurface& frame, const VpSurface* reference, const SDndiWork& work) {
    const CDndiBindings bindings(GetGeneration(), frame.format, work, reference);
    return std::ranges::all_of(bindings, [&](const SDndiBinding& binding) {
        const VpSurface surface = binding.surface == EDndiSurface::Current ? frame
                                  : binding.surface == EDndiSurface::Previous
                                      ? *reference
                                      : GetSurface(binding.surface);
        return binding.access == EDndiAccess::Sampled ? pass_.BindMediaForm(surface, binding.entry)
                                                      : pass_.BindPlanes(surface, binding.entry,
                                                            binding.access == EDndiAccess::Written);
    });
}

bool CDndiRenderer::WriteStates(const VpSampleSet& samples, const SDndiWork& work) {
    const VpSurface& frame = *samples.current;
    MediaStateHeap& heap = pass_.GetPipeline().heap;
    const uint32_t generation = GetGeneration();
    const bool isTopFieldFirst = work.deinterlaces && !frame.Has(VpSurface::kBottomFieldFirst);
    const DndiSamplerState sampler =
        MakeDndiSampler(device_, {.luma = denoise_,
                                     .denoises = work.denoises,
                                     .deinterlaces = work.deinterlaces,
                                     .isTopFieldFirst = isTopFieldFirst,
                                     .isFirstFrame = !samples.reference,
                                     .isProgressive = work.denoises && !work.deinterlaces,
                                     .weave = EFilmWeave{std::min(filmDecision_, 2u)}});

    SDndiConstants values = {.source = frame.format,
        .output = GetDndiOutputFormat(frame.format, work),
        .history = &motionHistory_[0],
        .isTopFieldFirst = isTopFieldFirst};
    if (work.enhances) {
        values.enhancementState = heap.GetAuxiliaryOffset();
        if (!heap.LoadAuxStateBlock(GetEnhancement(frame).GetBytes(generation)))
            return false;
    }
    return heap.WriteSamplers(pass_.GetDescriptor(), 0, BytesOfRecord(sampler)) &&
           heap.WriteConstants(0, DndiConstants(generation, values).GetBytes(generation));
}

EnhancementState CDndiRenderer::GetEnhancement(const VpSurface& frame) {
    EnhancementState state;
    if (frame.Has(VpSurface::kSkinTones))
        state.EnableSkinTones();
    if (frame.Has(VpSurface::kColourControl))
        state.SetSaturations(saturations_);
    LumaHistogram histogram;
    if (frame.Has(VpSurface::kAdaptiveContrast) && ReadBack(histogram_, histogram)) {
        state.EnableContrast();
        state.SetToneCurve(analysis_.ComputeToneCurve(histogram, frame.width, frame.height));
    }
    return state;
}

HRESULT CDndiRenderer::ReadStatistics(bool readsNoise, bool readsHistogram) {
    if (!readsNoise && !readsHistogram)
        return S_OK;
    CCommandBuffer commands = OpenRendererCommands(device_);
    MediaHw_WriteVpCommandBufferHeader(commands, 0, pass_.GetPipeline().isLargeFrame);
    for (uint32_t offset = 0; readsNoise && offset < sizeof(NoiseStatistics); offset += 4)
        WriteRegisterStore(commands, noiseStatistics_, kFirstNoiseRegister + offset, offset);
    for (uint32_t offset = 0; readsHistogram && offset < sizeof(LumaHistogram); offset += 4) {
        const uint32_t first =
            offset < 4 * kSumCount ? kFirstSumRegister : kFirstBinRegister - 4 * kSumCount;
        WriteRegisterStore(commands, histogram_, first + offset, offset);
    }
    return commands.Submit();
}

const MediaOsSurface& CDndiRenderer::GetResult(
    const VpSampleSet& samples, bool hasFilmHistory) const {
    const VpSurface& frame = *samples.current;
    if (!last_->work.deinterlaces)
        return last_->work.enhances ? enhanced_[side_] : denoised_[side_];
    if (hasFilmHistory && ring_)
        return deinterlaced_[(ring_ + 2) % 3];
    const bool isFirstField =
        frame.Has(VpSurface::kBottomField) == frame.Has(VpSurface::kBottomFieldFirst);
    const bool hasHistory = samples.reference && !frame.Has(VpSurface::kSingleField);
    return deinterlaced_[(ring_ + !(isFirstField && hasHistory)) % 3];
}

} // namespace

HRESULT MediaHw_CreateDndiRenderer(CMediaDevice& device, const IKernelSource& kernels,
    IDndiAnalysis& analysis, std::unique_ptr<IDndiRenderer>& renderer) {
    renderer.reset();
    if (device.GetGeneration() == Dovr3D::kGeneration5) {
        renderer = NewVorn5DndiRenderer(device, kernels);
    } else if (std::unique_ptr<CDndiRenderer> created{new CDndiRenderer(device, kernels, analysis)};
               created && created->Create() >= 0) {
        renderer = std::move(created);
    }
    return renderer ? S_OK : E_OUTOFMEMORY;
}

} // namespace Media
