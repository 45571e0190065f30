// The denoise and deinterlace stage of generations 5.75 to 7, where the sampler does the work.
#include <cstring>

#include "media/hw/common/dndi_kernel.h"
#include "media/hw/common/measurement_registers.h"
#include "media/hw/filters/dndi_stage.h"
#include "media/hw/filters/noise_strength.h"
#include "media/os/planar_offsets.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

class CKernelDndiStage final : public MediaHwDndiRenderer {
public:
    CKernelDndiStage(
        MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params)
        : MediaHwDndiRenderer(hw, kernels, params) {}

private:
    // The measurements that the GPU stores from its registers after each run.
    struct SMeasurements {
        uint64_t time;
        FrameMeasurements statistics;
        std::array<uint32_t, 64> histogram; // two bins in each word
    };

    bool IsVorn5() const { return hw_.GetGeneration() == Dovr3D::kGeneration5_75; }
    bool IsSet(EAdapterFlag flag) const { return hw_.GetDevice().IsSet(flag); }

    // The kernels read all planes of a frame through a single surface state. YVU9 is refused: no
    // such state can describe it.
    bool Accepts(const MediaOsSurface& frame) const override {
        return IsNv12OrPacked(frame.format) ||
               (HasThreePlanes(frame.format) &&
                   GetMediaPlanes(frame.format, hw_.GetGeneration()).size() == 1 &&
                   MediaOs_GetPlanarSurfaceOffsets(
                       frame, IsSet(EAdapterFlag::ChromaRowsInOwnPitch)));
    }

    HRESULT ReadStatistics(FieldStatistics& values) override {
        const CResourceLock lock(stored_, D3d::kLockReadOnly);
        if (!lock)
            return E_FAIL;
        std::memcpy(&measured_, lock.GetBytes().data(), sizeof measured_);
        std::copy_n(measured_.statistics.begin(), values.size(), values.begin());
        return S_OK;
    }

    std::optional<SDenoiseParameters> MeasureNoise(const SDenoiseOptions& options) {
        if (!options.isAutomatic)
            return GetManualDenoise(options);
        const uint32_t sum = measured_.statistics[Measurement::kNoiseSum],
                       count = measured_.statistics[Measurement::kNoiseBlockCount];
        const bool hasRunOver = sum == ~0u || count == ~0u;
        if (FailsOnNoise(hasRunOver))
            return std::nullopt;
        if (!hasRunOver && !IsRepeat())
            noiseLevel_ = SmoothNoiseLevel(noiseLevel_, sum, count);
        return GetAutomaticDenoise(noiseLevel_, options);
    }

    SMediaSurface GetSurface(EDndiSurface surface, const SDndiFrame& frame) const {
        switch (surface) {
        case EDndiSurface::Current:
            return frame.source;
        case EDndiSurface::Previous:
            return *frame.previous;
        case EDndiSurface::FirstField:
            return GetFieldOutput(0);
        case EDndiSurface::SecondField:
            return GetFieldOutput(1);
        case EDndiSurface::Denoised:
            return GetDenoisedOutput();
        case EDndiSurface::Enhanced:
            return GetEnhancedOutput();
        default:
            return GetHistory(surface == EDndiSurface::NewHistory);
        }
    }

    void BindSurfaces(CFilterPass& pass, const SDndiFrame& frame, bool walksBlocks) const {
        const bool rounds = walksBlocks && IsSet(EAdapterFlag::NoWalkerOnRaggedLinearSurfaces);
        for (const SDndiBinding& binding : CDndiBindings(
                 hw_.GetGeneration(), frame.source.format, frame.GetWork(), bool(frame.previous))) {
            SSurfaceRequest request = binding.access == EDndiAccess::Sampled   ? Access::kMediaForm
                                      : binding.access == EDndiAccess::Written ? Access::kWritten
                                                                               : Access::kRead;
            request.roundsWidthTo16 = rounds;
            if (binding.surface <= EDndiSurface::Previous)
                request.extent = ESurfaceExtent::Padded;
            pass.Bind(binding.entry, GetSurface(binding.surface, frame), request);
        }
    }

    uint32_t AddKernel(CFilterPass& pass, const SDndiFrame& frame, const SFilterKernel& kernel,
        SamplerParameters sampler) {
        const uint32_t generation = hw_.GetGeneration();
        const COwnedSurface& history = GetHistory(false);
        SDndiConstants values = {.source = frame.source.format,
            .output = GetDndiOutputFormat(frame.source.format, frame.GetWork()),
            .history = &history,
            .isTopFieldFirst = frame.isTopFieldFirst};
        if (frame.enhances && !IsVorn5()) {
            CStateHeap& heap = hw_.GetStateHeap();
            values.enhancementState = heap.GetAuxiliaryOffset();
            pass.Require(heap.LoadAuxStateBlock(GetEnhancementState(frame).GetBytes(generation)));
        }
        return pass.AddKernel(
            kernel, DndiConstants(generation, values).GetBytes(generation), {&sampler, 1});
    }

    SBlockWalk::ESlices ChooseSlices(bool walksBlocks) const {
        if (hw_.GetGeneration() != Dovr3D::kGeneration7)
            return SBlockWalk::ESlices::Any;
        if (IsSet(EAdapterFlag::FullConfiguration) && !IsSet(EAdapterFlag::HalfConfiguration))
            return SBlockWalk::ESlices::Alternating;
        return walksBlocks ? SBlockWalk::ESlices::First : SBlockWalk::ESlices::Any;
    }

    // The GPU need not return from the jump to a batch, so a submission of its own stores what the
    // kernel has measured.
    HRESULT StoreStatistics(const SDndiFrame& frame) {
        CSurfaceMaker maker(hw_.GetDevice());
        if (maker.Make(stored_, EMediaFormat::Buffer, sizeof measured_, 1))
            maker.Clear(stored_);
        if (!maker.IsSound())
            return E_FAIL;
        CCommandBuffer commands = hw_.GetOsInterface().GetCommandBuffer();
        hw_.AddStateHeapHeader(commands);
        hw_.AddPipeControl(commands, stored_, 0, V6HDL::EPostSync::None, EFlushMode::WriteCaches);
        hw_.AddPipeControl(commands, stored_, 0, V6HDL::EPostSync::Data, EFlushMode::None,
            frame.source.names.frame.time);
        const auto store = [&](uint32_t first, uint32_t count, uint32_t offset) {
            for (uint32_t step = 0; step < 4 * count; step += 4)
                hw_.AddStoreRegisterMem(commands, stored_, first + step, offset + step);
        };
        store(kMeasurementRegisters, measured_.statistics.size(),
            offsetof(SMeasurements, statistics));
        if (frame.adaptsContrast)
            store(kHistogramBinRegisters, measured_.histogram.size(),
                offsetof(SMeasurements, histogram));
        return commands.Submit();
    }

    HRESULT Run(const SDndiFrame& frame) override {
        const std::optional<SFilterKernel> kernel =
            SelectDndiKernel(hw_.GetGeneration(), frame.source.format, frame.GetWork());
        const std::optional<SDenoiseParameters> luma =
            frame.denoises ? MeasureNoise(*frame.source.denoise) : SDenoiseParameters{};
        if (!kernel || !luma)
            return E_FAIL;
        if (frame.adaptsContrast) {
            std::array<uint16_t, 128> bins;
            std::memcpy(&bins, &measured_.histogram, sizeof bins);
            AceComputeToneCurve(curve_, bins);
        }
        SDndiSampler sampler = {.parameters = GetParameters(frame),
            .walksBlocks = hw_.GetVdiMode(frame.source, frame.denoises, frame.UsesFields()) != 0,
            .walkedColumns = frame.source.width / 16,
            .historyOptions = IsSet(EAdapterFlag::FullConfiguration) ? kSplitsInPairsOfRows : 0};
        sampler.parameters.luma = *luma;

        CFilterPass pass(hw_, kernels_);
        BindSurfaces(pass, frame, sampler.walksBlocks);
        SBlockWalk walk = SBlockWalk::Over(
            MediaHw_GetSurfaceAlignment(frame.source, ESurfaceExtent::Padded), *kernel);
        walk.descriptor = AddKernel(pass, frame, *kernel, sampler);
        walk.data = SBlockWalk::EData::FullMask;
        walk.slices = ChooseSlices(sampler.walksBlocks);
        batches_.BeginFrame();
        CBatchBuffer* batch = pass.GetBatch(batches_, walk);
        const HRESULT result = pass.Submit(batch);
        return result >= 0 && frame.wantsStatistics ? StoreStatistics(frame) : result;
    }

    // The value of `historyOptions` that switches the splitting on, with a stride of two rows.
    static constexpr uint32_t kSplitsInPairsOfRows = 0b101;

    FilterBatches batches_;
    COwnedSurface stored_;
    SMeasurements measured_{};
    uint32_t noiseLevel_ = 0;
};

} // namespace

std::unique_ptr<MediaHwDndiRenderer> NewKernelDndiStage(
    MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params) {
    return std::unique_ptr<MediaHwDndiRenderer>(new CKernelDndiStage(hw, kernels, params));
}

} // namespace Media
