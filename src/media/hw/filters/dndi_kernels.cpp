// The denoise and deinterlace stage of generations 5.75 to 7, where the sampler does the work.
#include <cstring>

#include "media/hw/filters/dndi_constants.h"
#include "media/hw/filters/dndi_stage.h"
#include "media/hw/filters/noise_strength.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EMediaFormat;

// Entries of the binding table.
struct SEntries {
    uint32_t currentInWords, denoised, current, previous, firstField, secondField, history,
        newHistory, enhanced;
};
constexpr SEntries kEntries = {0, 24, 3, 4, 27, 30, 5, 33, 27};
constexpr SEntries kVorn5Entries = {1, 7, 4, 5, 10, 13, 6, 20, 0};

struct SKernelChoice {
    uint16_t number;
    uint16_t workloadId;
};
// For packed formats, NV12 and three planes.
struct SKernelRow {
    uint32_t blockHeight;
    SKernelChoice kernels[3];
};
constexpr SKernelRow kDenoise = {8, {{155, 257}, {110, 266}, {267, 272}}};
constexpr SKernelRow kEnhance = {16, {{112, 263}, {103, 271}, {230, 277}}};
constexpr SKernelRow kDenoiseEnhance = {8, {{154, 261}, {109, 269}, {266, 275}}};
constexpr SKernelRow kFields = {4, {{150, 256}, {301, 264}, {301, 264}}};
constexpr SKernelRow kFieldsDenoise = {4, {{152, 259}, {107, 268}, {264, 274}}};
constexpr SKernelRow kFieldsEnhance = {4, {{149, 260}, {300, 265}, {300, 265}}};
constexpr SKernelRow kFieldsDenoiseEnhance = {4, {{151, 262}, {106, 270}, {263, 276}}};

const SKernelRow& ChooseRow(bool usesFields, bool denoises, bool enhances) {
    if (!usesFields)
        return !enhances ? kDenoise : denoises ? kDenoiseEnhance : kEnhance;
    if (denoises)
        return enhances ? kFieldsDenoiseEnhance : kFieldsDenoise;
    return enhances ? kFieldsEnhance : kFields;
}

EMediaFormat GetOutputFormat(const SDndiFrame& frame) {
    const EMediaFormat format = frame.source.format;
    return frame.UsesFields() || (frame.enhances && !(HasThreePlanes(format) && frame.denoises))
               ? YUY2
               : format;
}

class CKernelDndiStage final : public MediaHwDndiRenderer {
public:
    CKernelDndiStage(
        MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params)
        : MediaHwDndiRenderer(hw, kernels, params) {}

private:
    static constexpr uint32_t kSlotBytes = 64;
    static constexpr uint32_t kNoiseSum = 11;
    static constexpr uint32_t kNoiseCount = 12;

    bool IsVorn5() const { return hw_.GetGeneration() == Dovr3D::kGeneration5_75; }
    bool IsSet(EAdapterFlag flag) const { return hw_.GetDevice().IsSet(flag); }

    bool Accepts(EMediaFormat format) const override {
        return IsNv12OrPacked(format) || HasThreePlanes(format);
    }

    HRESULT ReadStatistics(FieldStatistics& values) override {
        const HRESULT result = hw_.GetStatusReport(report_);
        std::copy_n(report_.statistics.begin(), values.size(), values.begin());
        return result;
    }

    std::optional<SFilterKernel> SelectKernel(const SDndiFrame& frame) const {
        const EMediaFormat format = frame.source.format;
        const SKernelRow& row =
            ChooseRow(frame.UsesFields(), frame.denoises, frame.enhances && !IsVorn5());
        const SKernelChoice choice = row.kernels[IsPackedYuv(format) ? 0 : format == NV12 ? 1 : 2];
        if (!IsVorn5()) {
            const uint32_t threads = hw_.GetGeneration() == Dovr3D::kGeneration6 ? 30 : 0;
            return SFilterKernel{choice.number, choice.workloadId,
                {4, 34, 1, threads, 0, 6, 16, row.blockHeight}, frame.enhances ? 32u : 4u};
        }
        const bool onlyDenoises = frame.denoises && GetOutputFormat(frame) == format;
        if ((format != YUY2 && format != NV12) || (!frame.UsesFields() && !onlyDenoises))
            return std::nullopt;
        return SFilterKernel{
            choice.number, choice.workloadId, {4, 21, 1, 12, 0, 4, 16, row.blockHeight}, 32};
    }

    std::optional<SDenoiseParameters> MeasureNoise(const SDenoiseOptions& options) {
        if (!options.isAutomatic)
            return GetManualDenoise(options);
        const uint32_t sum = report_.statistics[kNoiseSum], count = report_.statistics[kNoiseCount];
        const bool hasRunOver = sum == ~0u || count == ~0u;
        if (FailsOnNoise(hasRunOver))
            return std::nullopt;
        if (!hasRunOver)
            noiseLevel_ = SmoothNoiseLevel(noiseLevel_, sum, count);
        return GetAutomaticDenoise(noiseLevel_, options);
    }

    void BindSurfaces(CFilterPass& pass, const SDndiFrame& frame, bool walksBlocks) const {
        const SEntries& entries = IsVorn5() ? kVorn5Entries : kEntries;
        const bool rounds = walksBlocks && IsSet(EAdapterFlag::NoWalkerOnRaggedLinearSurfaces);
        const auto bind = [&](uint32_t entry, const SMediaSurface& surface, SSurfaceRequest request,
                              bool isInput = false) {
            request.roundsWidthTo16 = rounds;
            request.extent = isInput ? ESurfaceExtent::Padded : request.extent;
            pass.Bind(entry, surface, request);
        };
        const EMediaFormat format = frame.source.format;
        const bool is420 = !IsPackedYuv(format) && (format < Planar422H || format > Planar411);

        bind(entries.current, frame.source, Access::kMediaForm, true);
        if (frame.enhances || (frame.denoises && is420))
            bind(entries.currentInWords, frame.source, Access::kRead, true);
        if (frame.previous)
            bind(entries.previous, *frame.previous, Access::kMediaForm, true);
        if (frame.UsesFields()) {
            bind(entries.firstField, GetFieldOutput(0), Access::kWritten);
            bind(entries.secondField, GetFieldOutput(1), Access::kWritten);
        }
        if (frame.denoises)
            bind(entries.denoised, GetDenoisedOutput(), Access::kWritten);
        if (frame.enhances && !frame.UsesFields())
            bind(frame.denoises ? entries.enhanced : entries.denoised, GetEnhancedOutput(),
                Access::kWritten);
        bind(entries.history, GetHistory(false), Access::kMediaForm);
        bind(entries.newHistory, GetHistory(true), Access::kWritten);
    }

    template <class Constants>
    Constants MakeConstants(const SDndiFrame& frame) const {
        Constants constants;
        constants.Set(constants.kHalfHistoryPitch, GetHistory(false).pitch / 2);
        constants.Set(constants.kTopFieldFirst, frame.isTopFieldFirst);
        constants.Set(constants.kSourceOrder, GetPackedOrderBytes(frame.source.format));
        constants.Set(constants.kOutputOrder, GetPackedOrderBytes(GetOutputFormat(frame)));
        return constants;
    }

    uint32_t AddKernel(CFilterPass& pass, const SDndiFrame& frame, const SFilterKernel& kernel,
        SamplerParameters sampler) {
        if (IsVorn5())
            return pass.AddKernel(
                kernel, BytesOfRecord(MakeConstants<Vorn5DndiConstants>(frame)), {&sampler, 1});
        auto constants = MakeConstants<DndiConstants>(frame);
        constants.Set(constants.kQuarterHistoryHeight, GetHistory(false).height / 4);
        if (frame.enhances) {
            CStateHeap& heap = hw_.GetStateHeap();
            constants.Set(constants.kEnhances, true);
            constants.Set(constants.kEnhancementState, heap.GetAuxiliaryOffset());
            pass.Require(
                heap.LoadAuxStateBlock(GetEnhancementState(frame).GetBytes(hw_.GetGeneration())));
        }
        return pass.AddKernel(kernel, BytesOfRecord(constants), {&sampler, 1});
    }

    SBlockWalk::ESlices ChooseSlices(bool walksBlocks) const {
        if (hw_.GetGeneration() != Dovr3D::kGeneration7)
            return SBlockWalk::ESlices::Any;
        if (IsSet(EAdapterFlag::FullConfiguration) && !IsSet(EAdapterFlag::HalfConfiguration))
            return SBlockWalk::ESlices::Alternating;
        return walksBlocks ? SBlockWalk::ESlices::First : SBlockWalk::ESlices::Any;
    }

    HRESULT SubmitWithStatistics(CBatchBuffer* batch, int32_t time) {
        constexpr uint32_t kFirstRegister = 0x5000;
        CSurfaceMaker maker(hw_.GetDevice());
        if (maker.Make(stored_, P8, kRingSize * kSlotBytes, 1))
            maker.Clear(stored_);
        if (!batch || !maker.IsSound())
            return E_FAIL;
        const uint32_t slot = GetRingPosition() * kSlotBytes;
        CCommandBuffer commands = hw_.GetOsInterface().GetCommandBuffer();
        hw_.EmitMediaStateCommands(commands);
        hw_.AddBatchBufferStart(commands, *batch);
        hw_.AddPipeControl(
            commands, stored_, slot, V6HDL::EPostSync::None, EFlushMode::WriteCaches);
        hw_.AddPipeControl(commands, stored_, slot, V6HDL::EPostSync::Data, EFlushMode::None, time);
        for (uint32_t index = 0; index < FieldStatistics().size(); ++index)
            hw_.AddStoreRegisterMem(
                commands, stored_, kFirstRegister + 4 * index, slot + 8 + 4 * index);
        return hw_.Submit(commands, batch);
    }

    HRESULT Run(const SDndiFrame& frame) override {
        const std::optional<SFilterKernel> kernel = SelectKernel(frame);
        const std::optional<SDenoiseParameters> luma =
            frame.denoises ? MeasureNoise(*frame.source.denoise) : SDenoiseParameters{};
        if (!kernel || !luma)
            return E_FAIL;
        if (frame.adaptsContrast) {
            std::array<uint16_t, 128> bins;
            std::memcpy(&bins, &report_.histogram, sizeof bins);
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
        walk.data = IsVorn5() ? SBlockWalk::EData::PositionOnly : SBlockWalk::EData::FullMask;
        walk.slices = ChooseSlices(sampler.walksBlocks);
        batches_.BeginFrame();
        CBatchBuffer* batch = pass.GetBatch(batches_, walk);
        return params_.storesStatistics && frame.wantsStatistics
                   ? SubmitWithStatistics(batch, frame.source.frameId)
                   : pass.Submit(batch);
    }

    // Switched on, with a stride of two rows.
    static constexpr uint32_t kSplitsInPairsOfRows = 0b101;

    FilterBatches batches_;
    MediaStatusEntry report_{};
    COwnedSurface stored_;
    uint32_t noiseLevel_ = 0;
};

} // namespace

std::unique_ptr<MediaHwDndiRenderer> NewKernelDndiStage(
    MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params) {
    return std::unique_ptr<MediaHwDndiRenderer>(new CKernelDndiStage(hw, kernels, params));
}

} // namespace Media
