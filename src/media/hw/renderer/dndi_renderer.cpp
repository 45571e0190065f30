// The denoise and deinterlace renderer from generation 5.75 on.
#include "media/hw/renderer/dndi_renderer.h"

#include <algorithm>
#include <optional>

#include "media/hw/common/dndi_kernel.h"
#include "media/hw/common/dndi_sequence.h"
#include "media/hw/common/large_frame.h"
#include "media/hw/renderer/dndi_pass.h"
#include "platform/results.h"

namespace Media {

namespace {

using enum EMediaFormat;

constexpr uint32_t kOutputFlags = 0x00802000;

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

    HRESULT Render(const VpSampleSet& samples, VpSurface& output, VpSurface*) override;
    void SetLargeFrame(bool isLarge) override { pass_.GetPipeline().isLargeFrame = isLarge; }
    void ResetHistory() override { sequence_.Forget(); }

private:
    // The options on which the result depends. When they change, a frame that is shown again must
    // be rendered anew.
    struct SOptions {
        bool operator==(const SOptions&) const = default;

        SDndiWork work;
        uint32_t flags = 0; // the enhancements, and the order of the fields
        SDndiSettings settings;
    };

    // Generation 7.5 runs the kernels of generation 7, and its sampler takes the same state.
    uint32_t GetGeneration() const {
        return std::min(device_.GetGeneration(), Dovr3D::kGeneration7);
    }
    bool IsVorn5_75() const { return device_.GetGeneration() == Dovr3D::kGeneration5_75; }
    EFilmWeave UpdateFilmMode(
        const VpSampleSet& samples, const SDndiWork& work, ESuccession succession);
    void ComputeDenoiseParams(const VpSurface& sample, const SDndiSettings& settings);
    HRESULT RenderFrame(const VpSampleSet& samples, const SDndiWork& work);
    bool AllocateSurfaces(const VpSurface& frame);
    SMediaKernel& GetKernel(uint32_t number);
    const MediaOsSurface& GetSurface(EDndiSurface surface) const;
    bool BindSurfaces(const VpSurface& frame, const VpSurface* reference, const SDndiWork& work);
    bool WriteStates(const VpSampleSet& samples, const SDndiWork& work);
    EnhancementState GetEnhancement(const VpSurface& frame, const SDndiSettings& settings);
    HRESULT ReadStatistics(bool readsMeasurements, bool readsHistogram);
    const MediaOsSurface& GetResult(const VpSurface& frame, const SDndiWork& work) const;

    CMediaDevice& device_;
    const IKernelSource& source_;
    IDndiAnalysis& analysis_;
    // The kernels that have run; there are seven for packed formats and seven for NV12.
    SMediaKernel kernels_[14];
    CDndiPass pass_;

    COwnedSurface deinterlaced_[3];
    COwnedSurface denoised_[2];
    COwnedSurface enhanced_[2];
    COwnedSurface motionHistory_[2];
    COwnedSurface measurements_;
    COwnedSurface histogram_;

    SDenoiseParameters denoise_;
    uint32_t noiseLevel_ = 0;

    CDndiSequence sequence_;
    SOptions options_; // the options of the last run
    bool hasFilmStatistics_ = false;
};

HRESULT CDndiRenderer::Render(const VpSampleSet& samples, VpSurface& output, VpSurface*) {
    if (!samples.current)
        return E_FAIL;
    const VpSurface& frame = *samples.current;
    const VpSurface* reference = samples.reference;
    const bool hasBothFields = frame.Has(VpSurface::kInterleavedFields);
    // Without the frame before, the deinterlacer would make one picture for both fields.
    const SDndiWork work = {hasBothFields && reference, frame.Has(VpSurface::kDenoise),
        !IsVorn5_75() && frame.Has(VpSurface::kEnhancements)};
    if ((frame.format != NV12 && frame.format != YUY2) || frame.yPlane.IsInsideTile() ||
        work == SDndiWork{} || (hasBothFields && !frame.Has(VpSurface::kAdvancedDeinterlace)) ||
        (reference && (reference->format != frame.format || reference->width != frame.width ||
                          reference->height != frame.height))) {
        sequence_.Forget();
        return E_FAIL;
    }
    if (!AllocateSurfaces(frame))
        return E_FAIL;

    const SFrameNames names = samples.GetNames();
    const ESuccession succession = sequence_.Relate(names, samples.GetTimeTolerance());
    const EFilmWeave weave = UpdateFilmMode(samples, work, succession);
    const SOptions options = {work,
        frame.flags & (VpSurface::kEnhancements | VpSurface::kBottomFieldFirst), samples.settings};
    const bool isMade =
        sequence_.TakeLaterField(succession, frame.ShowsLaterField()) && options == options_;
    if (!isMade) {
        sequence_.BeginRun(succession, weave);
        if (const HRESULT result = RenderFrame(samples, work); result < 0)
            return result;
        sequence_.EndRun(names, work.denoises, work.deinterlaces && !frame.ShowsLaterField());
        options_ = options;
    }
    output = frame;
    output.SetMemory(GetResult(frame, work));
    if (work.deinterlaces)
        output.flags &= ~VpSurface::kFieldLayout;
    return S_OK;
}

// Answers how the next run weaves this frame's fields.
EFilmWeave CDndiRenderer::UpdateFilmMode(
    const VpSampleSet& samples, const SDndiWork& work, ESuccession succession) {
    const VpSurface& frame = *samples.current;
    const bool detectsFilm = work.deinterlaces && frame.Has(VpSurface::kFilmMode);
    if (!detectsFilm || succession == ESuccession::Break) {
        analysis_.ResetFilmMode();
        hasFilmStatistics_ = false;
        return EFilmWeave::None;
    }
    FrameMeasurements statistics;
    if (succession == ESuccession::Same || !std::exchange(hasFilmStatistics_, false) ||
        !ReadBack(measurements_, statistics))
        return sequence_.GetWeave();
    return analysis_.UpdateFilmMode(
        {statistics, frame.Has(VpSurface::kBottomFieldFirst), frame.width, frame.height});
}

void CDndiRenderer::ComputeDenoiseParams(const VpSurface& sample, const SDndiSettings& settings) {
    if (!settings.isAutomatic) {
        denoise_ = SDenoiseParameters::FromStrength(
            settings.strength > 0 ? std::min(settings.strength, 64.0f) : 0);
        return;
    }
    FrameMeasurements statistics;
    if (!sequence_.IsRepeat() && ReadBack(measurements_, statistics))
        noiseLevel_ = SmoothNoiseLevel(noiseLevel_, statistics[Measurement::kNoiseSum],
            statistics[Measurement::kNoiseBlockCount]);
    denoise_ = SDenoiseParameters::FromNoiseLevel(
        noiseLevel_, IsLargeDecodedFrame(sample.decodeKind, sample.width, sample.height));
}

HRESULT CDndiRenderer::RenderFrame(const VpSampleSet& samples, const SDndiWork& work) {
    const VpSurface& frame = *samples.current;
    if (work.denoises)
        ComputeDenoiseParams(frame, samples.settings);
    // A frame that has been denoised is the better reference.
    const VpSurface denoised = denoised_[sequence_.GetSide() ^ 1];
    const VpSurface* reference =
        samples.reference && sequence_.HasDenoisedFrameBefore() ? &denoised : samples.reference;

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
    hasFilmStatistics_ = work.deinterlaces && frame.Has(VpSurface::kFilmMode);
    return ReadStatistics(hasFilmStatistics_ || (work.denoises && samples.settings.isAutomatic),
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
           allocate({&measurements_, 1}, Buffer, sizeof(FrameMeasurements), 1, clear) &&
           (IsVorn5_75() ||
               (allocate(enhanced_, YUY2, frame.width, frame.height, nullptr) &&
                   allocate({&histogram_, 1}, Buffer, sizeof(LumaHistogram), 1, clear)));
}

const MediaOsSurface& CDndiRenderer::GetSurface(EDndiSurface surface) const {
    switch (surface) {
    case EDndiSurface::FirstField:
        return deinterlaced_[sequence_.GetPicture(0)];
    case EDndiSurface::SecondField:
        return deinterlaced_[sequence_.GetPicture(1)];
    case EDndiSurface::Denoised:
        return denoised_[sequence_.GetSide()];
    case EDndiSurface::Enhanced:
        return enhanced_[sequence_.GetSide()];
    default:
        return motionHistory_[sequence_.GetSide() ^ (surface != EDndiSurface::NewHistory)];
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
    const DndiSamplerState sampler = MakeDndiSampler(
        device_, {.luma = denoise_,
                     .denoises = work.denoises,
                     .deinterlaces = work.deinterlaces,
                     .isTopFieldFirst = isTopFieldFirst,
                     .isFirstFrame = !samples.reference,
                     .isProgressive = work.denoises && !frame.Has(VpSurface::kInterleavedFields),
                     .weave = sequence_.GetWeave()});

    SDndiConstants values = {.source = frame.format,
        .output = GetDndiOutputFormat(frame.format, work),
        .history = &motionHistory_[0],
        .isTopFieldFirst = isTopFieldFirst};
    if (work.enhances) {
        values.enhancementState = heap.GetAuxiliaryOffset();
        if (!heap.LoadAuxStateBlock(GetEnhancement(frame, samples.settings).GetBytes(generation)))
            return false;
    }
    return heap.WriteSamplers(pass_.GetDescriptor(), 0, BytesOfRecord(sampler)) &&
           heap.WriteConstants(0, DndiConstants(generation, values).GetBytes(generation));
}

EnhancementState CDndiRenderer::GetEnhancement(
    const VpSurface& frame, const SDndiSettings& settings) {
    EnhancementState state;
    if (frame.Has(VpSurface::kSkinTones)) {
        state.EnableSkinTones();
        state.SetSkinToneLevel(settings.skinToneLevel);
    }
    if (frame.Has(VpSurface::kColourControl))
        state.SetSaturations(settings.saturations);
    LumaHistogram histogram;
    if (frame.Has(VpSurface::kAdaptiveContrast) && ReadBack(histogram_, histogram)) {
        state.EnableContrast();
        state.SetToneCurve(analysis_.ComputeToneCurve(histogram, frame.width, frame.height));
    }
    return state;
}

HRESULT CDndiRenderer::ReadStatistics(bool readsMeasurements, bool readsHistogram) {
    if (!readsMeasurements && !readsHistogram)
        return S_OK;
    CCommandBuffer commands = OpenRendererCommands(device_);
    MediaHw_WriteVpCommandBufferHeader(commands, 0, pass_.GetPipeline().isLargeFrame);
    for (uint32_t offset = 0; readsMeasurements && offset < sizeof(FrameMeasurements); offset += 4)
        WriteRegisterStore(commands, measurements_, kMeasurementRegisters + offset, offset);
    for (uint32_t offset = 0; readsHistogram && offset < sizeof(LumaHistogram); offset += 4) {
        const uint32_t first = offset < 4 * kHistogramSumCount
                                   ? kHistogramSumRegisters
                                   : kHistogramBinRegisters - 4 * kHistogramSumCount;
        WriteRegisterStore(commands, histogram_, first + offset, offset);
    }
    return commands.Submit();
}

const MediaOsSurface& CDndiRenderer::GetResult(
    const VpSurface& frame, const SDndiWork& work) const {
    if (!work.deinterlaces)
        return GetSurface(work.enhances ? EDndiSurface::Enhanced : EDndiSurface::Denoised);
    return deinterlaced_[sequence_.ChoosePicture(
        frame.ShowsLaterField(), frame.Has(VpSurface::kSingleField))];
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
