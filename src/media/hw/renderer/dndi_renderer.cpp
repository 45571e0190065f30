// The denoise and deinterlace renderer from generation 5.75 on.
#include "media/hw/renderer/dndi_renderer.h"

#include <algorithm>
#include <optional>

#include "media/hw/common/denoise_state.h"
#include "media/hw/renderer/dndi_pass.h"
#include "platform/results.h"

namespace Media {

namespace {

using enum EMediaFormat;

// Each kernel for packed sources is followed by its like for NV12.
enum EKernel : uint32_t {
    kDeinterlaceKernel = 0,
    kDenoiseKernel = 2,
    kBothKernel = 4,
    kWithEnhancement = 6, // added to one of those
    kEnhanceKernel = 12,
};
constexpr uint32_t kKernelNumbers[] = {
    150, 301, 155, 110, 152, 107, 149, 300, 154, 109, 151, 106, 112, 103};

// Where the kernels expect their surfaces.
struct SEntries {
    uint32_t planes, current, reference, motionHistory, firstOutput, secondOutput, thirdOutput,
        motionHistoryOutput;
};
constexpr SEntries kEntriesOfVorn6 = {0, 3, 4, 5, 24, 27, 30, 33};
constexpr SEntries kEntriesOfVorn5_75 = {1, 4, 5, 6, 7, 10, 13, 20};

struct SConstants {
    uint8_t unused0[24];
    uint16_t halfHistoryHeight;
    uint16_t historyPitchInWords;
    uint32_t isTopFieldFirst;
    uint8_t unused32[16];
    uint32_t enhancementState; // its offset in the heap, and 1
    uint8_t unused52[8];
    SPackedOrder outputOrder;
    uint8_t unused63[33];
    SPackedOrder sourceOrder;
    uint8_t unused99[93];
};
static_assert(sizeof(SConstants) == 192 && offsetof(SConstants, enhancementState) == 48);
static_assert(offsetof(SConstants, outputOrder) == 60 && offsetof(SConstants, sourceOrder) == 96);

constexpr uint32_t kOutputFlags = 0x00802000;
constexpr uint32_t kFirstNoiseRegister = 0x5000;
constexpr uint32_t kFirstSumRegister = 0x5070;
constexpr uint32_t kFirstBinRegister = 0x5080;
constexpr uint32_t kSumCount = 2;

struct SWork {
    bool deinterlaces = false;
    bool denoises = false;
    uint32_t enhancements = 0;

    bool operator==(const SWork&) const = default;
};

uint32_t SelectKernel(const SWork& work, EMediaFormat source) {
    uint32_t kernel = !work.deinterlaces ? kDenoiseKernel
                      : work.denoises    ? kBothKernel
                                         : kDeinterlaceKernel;
    if (work.enhancements)
        kernel = work.deinterlaces || work.denoises ? kernel + kWithEnhancement
                                                    : uint32_t{kEnhanceKernel};
    return kernel + (source == NV12);
}

template <class Values>
bool ReadBack(const MediaOsResource& buffer, Values& values) {
    const CResourceLock lock(buffer, D3d::kLockReadOnly);
    return lock && std::memcpy(&values, lock.GetBytes().data(), sizeof values);
}

class CDndiRenderer final : public IDndiRenderer {
public:
    CDndiRenderer(CMediaDevice& device, const IKernelSource& kernels, IDndiAnalysis& analysis)
        : device_(device), analysis_(analysis) {
        for (uint32_t index = 0; index < std::size(kKernelNumbers); ++index)
            kernels_[index] = {
                kernels.GetKernelCode(kKernelNumbers[index]), int32_t(kKernelNumbers[index])};
        analysis_.ResetFilmMode();
    }

    HRESULT Create() { return pass_.Create(device_); }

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
        SWork work;
    };

    bool IsVorn5_75() const { return device_.GetGeneration() == Dovr3D::kGeneration5_75; }
    void ForgetFilm();
    void UpdateFilmMode(const VpSampleSet& samples);
    HRESULT RenderFrame(const VpSampleSet& samples, const SWork& work);
    bool AllocateSurfaces(const VpSurface& frame);
    bool BindSurfaces(const VpSurface& frame, const VpSurface* reference, const SWork& work);
    bool WriteStates(const VpSampleSet& samples, const SWork& work);
    EnhancementState GetEnhancement(const VpSurface& frame, uint32_t enhancements);
    HRESULT ReadStatistics(bool readsNoise, bool readsHistogram);
    const MediaOsSurface& GetResult(const VpSampleSet& samples, bool hasFilmHistory) const;

    CMediaDevice& device_;
    IDndiAnalysis& analysis_;
    SMediaKernel kernels_[std::size(kKernelNumbers)];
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
    if (!sample.Has(VpSurface::kDenoise) || !noiseStatistics_.IsLive())
        return;
    measuresNoise_ = settings.isAutomatic;
    denoise_ = {};
    if (!measuresNoise_) {
        denoise_ = SDenoiseParameters::FromStrength(
            settings.strength > 0 ? std::min(settings.strength, 64.0f) : 0);
    } else if (NoiseStatistics statistics; ReadBack(noiseStatistics_, statistics)) {
        constexpr uint32_t kSum = 11, kCount = 12;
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
    const SWork work = {frame.Has(VpSurface::kInterleavedFields), frame.Has(VpSurface::kDenoise),
        IsVorn5_75() ? 0 : frame.flags & VpSurface::kEnhancements};
    if ((frame.format != NV12 && frame.format != YUY2) || work == SWork{} ||
        (work.deinterlaces && !frame.Has(VpSurface::kAdvancedDeinterlace)))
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

HRESULT CDndiRenderer::RenderFrame(const VpSampleSet& samples, const SWork& work) {
    const VpSurface& frame = *samples.current;
    // A frame that has been denoised is the better reference.
    const VpSurface previous = denoised_[side_];
    const VpSurface* reference = samples.reference;
    if (reference && last_ && last_->work.denoises &&
        IsSameTime(samples, reference->startTime, last_->time))
        reference = &previous;
    side_ ^= 1;
    ring_ = filmDecision_ ? ring_ + 2 : 0;

    const SKernelParameters parameters = {.registerBlocks = 4,
        .bindingTableSize = IsVorn5_75() ? 21u : 34u,
        .samplerGroups = 1,
        .threadLimit = IsVorn5_75() ? 11u : 35u,
        .constantLength = sizeof(SConstants) / 32,
        .blockHeight = work.deinterlaces ? 4u
                       : work.denoises   ? 8u
                                         : 16u};
    const CDndiPass::SObjects objects = {frame.width, frame.height,
        IsVorn5_75()        ? 48u
        : work.enhancements ? 56u
                            : 28u,
        [](CDndiPass::InlineData& data, uint32_t) { data[1] = ~0u; }};
    if (!pass_.Begin(kernels_[SelectKernel(work, frame.format)], parameters) ||
        !BindSurfaces(frame, reference, work) || !WriteStates(samples, work) ||
        pass_.Run(objects, samples) < 0)
        return E_FAIL;

    last_ = {frame.startTime,
        reference ? std::optional(samples.reference->startTime) : std::nullopt, work};
    hasFilmStatistics_ = work.deinterlaces && frame.Has(VpSurface::kFilmMode);
    return ReadStatistics(hasFilmStatistics_ || (work.denoises && measuresNoise_),
        work.enhancements & VpSurface::kAdaptiveContrast);
}

// A surface that is new has no history.
bool CDndiRenderer::AllocateSurfaces(const VpSurface& frame) {
    const auto allocate = [&](std::span<COwnedSurface> surfaces, EMediaFormat format,
                              uint32_t width, uint32_t height, std::optional<uint8_t> fill) {
        return std::ranges::all_of(surfaces, [&](COwnedSurface& surface) {
            bool isNew = false;
            if (surface.Reallocate(
                    device_, format, width, height, fill ? 0 : kOutputFlags, &isNew) < 0)
                return false;
            if (isNew)
                last_.reset();
            if (isNew && fill && MediaOs_FillResource(surface, surface.GetSize(), *fill) < 0)
                surface.Destroy();
            return surface.IsLive();
        });
    };
    return allocate(deinterlaced_, YUY2, frame.width, frame.height, {}) &&
           allocate(denoised_, frame.format, frame.width, frame.height, {}) &&
           allocate(motionHistory_, P8, frame.width, frame.height, 0xFF) &&
           allocate({&noiseStatistics_, 1}, Buffer, sizeof(NoiseStatistics), 1, 0) &&
           (IsVorn5_75() || (allocate(enhanced_, YUY2, frame.width, frame.height, {}) &&
                                allocate({&histogram_, 1}, Buffer, sizeof(LumaHistogram), 1, 0)));
}

bool CDndiRenderer::BindSurfaces(
    const VpSurface& frame, const VpSurface* reference, const SWork& work) {
    const SEntries& entries = IsVorn5_75() ? kEntriesOfVorn5_75 : kEntriesOfVorn6;
    bool isBound = pass_.BindMediaForm(frame, entries.current) &&
                   (!reference || pass_.BindMediaForm(*reference, entries.reference));
    const auto bind = [&](const MediaOsSurface& surface, uint32_t entry, bool isWritten = true) {
        isBound = isBound && pass_.BindPlanes(surface, entry, isWritten);
    };
    if (work.enhancements || (work.denoises && frame.format == NV12))
        bind(frame, entries.planes, false);
    if (work.denoises)
        bind(denoised_[side_], entries.firstOutput);
    if (work.deinterlaces) {
        bind(deinterlaced_[ring_ % 3], entries.secondOutput);
        bind(deinterlaced_[(ring_ + 1) % 3], entries.thirdOutput);
    } else if (work.enhancements) {
        bind(enhanced_[side_], work.denoises ? entries.secondOutput : entries.firstOutput);
    }
    bind(motionHistory_[side_], entries.motionHistoryOutput);
    return isBound && pass_.BindMediaForm(motionHistory_[side_ ^ 1], entries.motionHistory);
}

bool CDndiRenderer::WriteStates(const VpSampleSet& samples, const SWork& work) {
    const VpSurface& frame = *samples.current;
    MediaStateHeap& heap = pass_.GetPipeline().heap;
    const uint32_t generation = std::min(device_.GetGeneration(), Dovr3D::kGeneration7);
    const bool isTopFieldFirst = work.deinterlaces && !frame.Has(VpSurface::kBottomFieldFirst);
    const DndiSamplerState sampler(
        generation, {.luma = denoise_,
                        .denoises = work.denoises,
                        .deinterlaces = work.deinterlaces,
                        .isTopFieldFirst = isTopFieldFirst,
                        .isFirstFrame = !samples.reference,
                        .isProgressive = work.denoises && !work.deinterlaces,
                        .weave = EFilmWeave{std::min(filmDecision_, 2u)}});

    SConstants constants{};
    constants.halfHistoryHeight = motionHistory_[0].height / 2;
    constants.historyPitchInWords = motionHistory_[0].pitch / 4;
    constants.isTopFieldFirst = isTopFieldFirst;
    constants.sourceOrder = MediaHw_GetPlaneOrder(frame.format).value_or(SPackedOrder{});
    const EMediaFormat outputFormat = work.deinterlaces || !work.denoises ? YUY2 : frame.format;
    constants.outputOrder = MediaHw_GetPlaneOrder(outputFormat).value_or(SPackedOrder{});
    if (work.enhancements) {
        constants.enhancementState = heap.GetAuxiliaryOffset() | 1;
        if (!heap.LoadAuxStateBlock(GetEnhancement(frame, work.enhancements).GetBytes(generation)))
            return false;
    }
    return heap.WriteSamplers(pass_.GetDescriptor(), 0, BytesOfRecord(sampler)) &&
           heap.WriteConstants(0, BytesOfRecord(constants));
}

EnhancementState CDndiRenderer::GetEnhancement(const VpSurface& frame, uint32_t enhancements) {
    EnhancementState state;
    if (enhancements & VpSurface::kSkinTones)
        state.EnableSkinTones();
    if (enhancements & VpSurface::kColourControl)
        state.SetSaturations(saturations_);
    LumaHistogram histogram;
    if (enhancements & VpSurface::kAdaptiveContrast && ReadBack(histogram_, histogram)) {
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
        return last_->work.enhancements ? enhanced_[side_] : denoised_[side_];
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
