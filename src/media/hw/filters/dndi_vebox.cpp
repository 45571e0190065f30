// The denoise and deinterlace stage of generation 7.5, on the enhancement engine.
#include <cstring>

#include "media/hw/filters/dndi_stage.h"
#include "media/hw/filters/noise_strength.h"

namespace Media {

namespace {

using V6HDL::BindVeboxTables;
using V6HDL::RunVebox;

// What the engine measures of one field. It writes a block for each field, behind a byte for every
// four pixels.
struct FieldBlock {
    enum EChannel { kLuma, kFirstChroma, kSecondChroma };

    uint32_t histogram[256];
    FieldStatistics statistics;
    uint32_t noiseSums[3];
    uint32_t noiseCounts[3];
    uint32_t lumaRange;
    uint32_t lumaSum;
};
static_assert(sizeof(FieldBlock) == 275 * 4);

constexpr uint32_t kBlockStride = 1152;
constexpr uint32_t kRowBytes = 64;
constexpr SFilterKernel kCopyKernel = {46, 0, {4, 34, 0, 0, 0, 0, 64, 8}};
constexpr SFilterKernel kStatisticsKernel = {433, 0, {4, 34, 0, 0, 0, 1, 64, 8}};

// Linear memory as a surface of rows, which is how the kernels reach it.
SMediaSurface AsRows(MediaOsSurface buffer, uint32_t offset, uint32_t size) {
    buffer.format = EMediaFormat::L8;
    buffer.width = buffer.pitch = kRowBytes;
    buffer.height = (size + kRowBytes - 1) / kRowBytes;
    buffer.yPlane.offset = offset;
    return buffer;
}

void SetChroma(SDndiParameters& parameters, const SNoiseThresholds& thresholds) {
    parameters.denoisesChroma = true;
    parameters.chromaAbsoluteDifference = thresholds.staticDifference ? 32 : 0;
    parameters.chromaStaticDifference = thresholds.staticDifference;
    parameters.chromaLowTemporalDifference = thresholds.lowTemporalDifference;
    parameters.chromaTemporalDifference = thresholds.temporalDifference;
}

class CVeboxDndiStage final : public MediaHwDndiRenderer {
public:
    CVeboxDndiStage(MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params)
        : MediaHwDndiRenderer(hw, kernels, params), vebox_(*hw.GetVebox()) {}

private:
    bool Accepts(const MediaOsSurface& frame) const override {
        return IsNv12OrPacked(frame.format);
    }

    // The frame's size as the engine's surface state tells it, without the padding of a decoder's
    // surface.
    static SSurfaceSize GetPictureSize(const SDndiFrame& frame) {
        return MediaHw_GetSurfaceAlignment(frame.source, ESurfaceExtent::Padded);
    }

    bool ReadBlocks(FieldBlock (&blocks)[2]) const {
        const CResourceLock lock(statistics_, D3d::kLockReadOnly);
        for (uint32_t field = 0; lock && field < 2; ++field)
            std::memcpy(&blocks[field], &lock.GetBytes()[blockOffsets_[field]], sizeof(FieldBlock));
        return bool(lock);
    }

    HRESULT ReadStatistics(FieldStatistics& values) override {
        FieldBlock blocks[2];
        if (!ReadBlocks(blocks))
            return E_FAIL;
        for (uint32_t index = 0; index < values.size(); ++index)
            values[index] = std::min<uint64_t>(
                uint64_t{blocks[0].statistics[index]} + blocks[1].statistics[index], UINT32_MAX);
        return S_OK;
    }

    // Answers where the next run will write its blocks.
    std::optional<std::array<uint32_t, 2>> PrepareStatisticsBuffer(const SDndiFrame& frame) {
        const uint32_t width = (frame.source.width + kRowBytes - 1) / kRowBytes * kRowBytes;
        const auto countBytes = [width](uint32_t rows) { return (rows + 3) / 4 * width; };
        const uint32_t start = countBytes(GetPictureSize(frame).height);
        std::array offsets = {0u, kBlockStride};
        if (frame.UsesFields())
            offsets = {start + kBlockStride, start + 3 * kBlockStride};
        else if (frame.denoises)
            offsets = {start, start + kBlockStride};

        // The engine may count the padding rows of the surface, too, so the buffer has room for the
        // statistics of all rows.
        const uint32_t blockBytes = (4 * kBlockStride + width - 1) / width * width;
        CSurfaceMaker maker(hw_.GetDevice());
        if (maker.Make(statistics_, EMediaFormat::Buffer,
                countBytes(frame.source.height) + blockBytes, 1)) {
            blockOffsets_ = offsets;
            maker.Clear(statistics_);
        }
        return maker.IsSound() ? std::optional(offsets) : std::nullopt;
    }

    // Runs a kernel whose media objects stand in the command buffer itself. Each object covers at
    // most kRowsOfObject rows.
    HRESULT RunKernel(CFilterPass& pass, uint32_t descriptor, uint32_t rows) {
        constexpr uint32_t kRowsOfObject = 24;
        if (!pass.IsSound())
            return E_FAIL;
        CCommandBuffer commands = hw_.GetOsInterface().GetCommandBuffer();
        hw_.EmitMediaStateCommands(commands);
        for (uint32_t first = 0; first < rows; first += kRowsOfObject) {
            hw_.WriteMediaObject(
                commands, descriptor, hw_.GetMediaObjectHeaderSize() + sizeof(uint32_t));
            commands.Write(first << 16 | std::min(rows - first, kRowsOfObject));
        }
        return hw_.Submit(commands);
    }

    SMediaSurface GetTables(const MediaOsSurface& buffer) const {
        return AsRows(buffer, vebox_.GetInstanceOffset(), vebox_.kInstanceBytes);
    }

    HRESULT CopyTablesByKernel() {
        CFilterPass pass(hw_, kernels_);
        pass.Bind(0, GetTables(vebox_.GetWorkingBuffer()), Access::kRead);
        pass.Bind(1, GetTables(vebox_.GetEngineBuffer()), Access::kWritten);
        return RunKernel(pass, pass.AddKernel(kCopyKernel, {}), vebox_.kInstanceBytes / kRowBytes);
    }

    HRESULT AmendTablesByKernel(const SDndiFrame& frame) {
        const uint32_t isLarge = frame.source.denoise && frame.source.denoise->isLargeFrame;
        const uint32_t constants[8] = {blockOffsets_[0], blockOffsets_[1],
            isLarge << 16 | std::exchange(isFirstFrame_, false)};
        CFilterPass pass(hw_, kernels_);
        pass.Bind(0, AsRows(statistics_, 0, statistics_.width), Access::kRead);
        pass.Bind(1, GetTables(vebox_.GetWorkingBuffer()), Access::kRead);
        pass.Bind(2, GetTables(vebox_.GetEngineBuffer()), Access::kWritten);
        return RunKernel(pass, pass.AddKernel(kStatisticsKernel, BytesOfRecord(constants)), 1);
    }

    // Sets the denoiser by the noise that was measured. False, and without a change, when the
    // engine's sums have run over.
    bool FollowNoise(const FieldBlock (&blocks)[2]) {
        if (IsRepeat())
            return true;
        uint32_t levels[3];
        for (uint32_t channel = 0; channel < std::size(levels); ++channel) {
            const uint32_t sum = blocks[0].noiseSums[channel] + blocks[1].noiseSums[channel];
            const uint32_t count = blocks[0].noiseCounts[channel] + blocks[1].noiseCounts[channel];
            if (sum == ~0u || count == ~0u)
                return false;
            levels[channel] = GetNoiseLevel(sum, count);
        }
        const uint32_t chroma =
            (uint64_t{levels[FieldBlock::kFirstChroma]} + levels[FieldBlock::kSecondChroma]) / 2;
        lumaLevel_ = GetMeanLevel(lumaLevel_, levels[FieldBlock::kLuma]);
        chromaLevel_ =
            std::exchange(isFirstFrame_, false) ? chroma : GetMeanLevel(chromaLevel_, chroma);
        return true;
    }

    bool MeasureNoise(const FieldBlock (&blocks)[2], const SDenoiseOptions& options,
        SDndiParameters& parameters) {
        if (FailsOnNoise(!FollowNoise(blocks)))
            return false;
        parameters.luma = GetAutomaticDenoise(lumaLevel_, options);
        if (options.denoisesChroma)
            SetChroma(parameters, SNoiseThresholds::FromNoiseLevel(chromaLevel_, options));
        return true;
    }

    HRESULT AmendTables(const SDndiFrame& frame, SDndiParameters* automatic) {
        constexpr uint64_t kFullestBin = 0xFFFFFF;
        FieldBlock blocks[2];
        if (!ReadBlocks(blocks) ||
            (automatic && !MeasureNoise(blocks, *frame.source.denoise, *automatic)))
            return E_FAIL;
        if (frame.adaptsContrast) {
            std::array<uint32_t, 256> bins;
            for (uint32_t bin = 0; bin < bins.size(); ++bin)
                bins[bin] = std::min(
                    uint64_t{blocks[0].histogram[bin]} + blocks[1].histogram[bin], kFullestBin);
            AceComputeToneCurve256(curve_, bins);
        }
        return vebox_.SetVeboxTables(automatic, frame.adaptsContrast ? &curve_ : nullptr);
    }

    HRESULT WriteTables(const SDndiFrame& frame) {
        SDndiParameters parameters = GetParameters(frame);
        const bool isAutomatic = frame.denoises && frame.source.denoise->isAutomatic;
        if (frame.denoises && !isAutomatic)
            parameters.luma = GetManualDenoise(*frame.source.denoise);
        if (frame.denoises && frame.source.denoise->denoisesChroma)
            SetChroma(parameters, SNoiseThresholds::Of(parameters.luma));
        const EnhancementState enhancement = GetEnhancementState(frame);
        const auto gamut =
            EGamutMode(std::min(frame.source.gamutMode, uint32_t(EGamutMode::Advanced)));

        vebox_.NextVeboxStateBuffer();
        HRESULT result = vebox_.SetVeboxState({&parameters, frame.enhances ? &enhancement : nullptr,
            frame.source.gamutMode ? &gamut : nullptr});
        if (result >= 0)
            result = params_.veboxKernels & params_.kKernelCopiesTables ? CopyTablesByKernel()
                                                                        : vebox_.CopyToEngine();
        if (result < 0 || (!isAutomatic && !frame.adaptsContrast))
            return result;
        return params_.veboxKernels & params_.kKernelReadsStatistics
                   ? AmendTablesByKernel(frame)
                   : AmendTables(frame, isAutomatic ? &parameters : nullptr);
    }

    HRESULT RunEngine(const SDndiFrame& frame) {
        VeboxSurfaces surfaces{};
        surfaces[RunVebox::kCurrent] = &frame.source;
        surfaces[RunVebox::kPrevious] = frame.previous ? &*frame.previous : nullptr;
        surfaces[RunVebox::kDenoised] = frame.denoises ? &GetDenoisedOutput() : nullptr;
        surfaces[RunVebox::kStatistics] = &statistics_;
        if (frame.UsesFields()) {
            surfaces[RunVebox::kPreviousOutput] = &GetFieldOutput(0);
            surfaces[RunVebox::kCurrentOutput] = &GetFieldOutput(1);
        } else {
            // The engine may write the current frame's output even where it only denoises, so that
            // output needs an address other than 0.
            surfaces[RunVebox::kCurrentOutput] = &GetEnhancedOutput();
        }
        if (frame.UsesFields() || frame.denoises) {
            surfaces[RunVebox::kMotionHistory] = &GetHistory(false);
            surfaces[RunVebox::kMotionHistoryOutput] = &GetHistory(true);
        }
        SMediaSurface output = frame.UsesFields() || frame.enhances
                                   ? *surfaces[RunVebox::kCurrentOutput]
                                   : GetDenoisedOutput();
        output.sourceRect = frame.source.sourceRect;

        if (!AwaitKernels(frame, output))
            return E_FAIL;
        CCommandBuffer commands(hw_.GetDevice(), kVeboxSlot);
        commands.WriteHeader();
        // kGamut is left out: with tables of zeros that unit may turn a film black.
        vebox_.AddSurfaceAddressCommand(
            commands, !frame.previous * BindVeboxTables::kNoReference |
                          frame.UsesFields() * BindVeboxTables::kDeinterlace |
                          frame.denoises * BindVeboxTables::kDenoise |
                          frame.enhances * BindVeboxTables::kEnhance);
        EmitVeboxSurfaceStates(commands, frame.source, output, frame.UsesFields());
        AddMultiSurfaceCommand(commands, surfaces, 0, GetPictureSize(frame).width - 1);
        if (const HRESULT result = commands.Submit(); result < 0)
            return result;
        // The kernels that run next on the main context must wait for the engine's output.
        return hw_.GetDevice().WaitForResources(D3d::kMainSlot, output, D3d::EGpuUse::Read)
                   ? S_OK
                   : E_FAIL;
    }

    // Lets the engine wait for the kernels, which run on another GPU context: they may still read
    // the engine's older results or write its tables.
    bool AwaitKernels(const SDndiFrame& frame, const MediaOsSurface& output) {
        CMediaDevice& device = hw_.GetDevice();
        const auto wait = [&](const MediaOsSurface& surface, D3d::EGpuUse use) {
            return device.WaitForResources(kVeboxSlot, surface, use);
        };
        return device.WaitForResources(D3d::kMainSlot, output, D3d::EGpuUse::Write) &&
               wait(output, D3d::EGpuUse::Write) && wait(frame.source, D3d::EGpuUse::Read) &&
               (!frame.previous || wait(*frame.previous, D3d::EGpuUse::Read));
    }

    HRESULT Run(const SDndiFrame& frame) override {
        const auto offsets = PrepareStatisticsBuffer(frame);
        if (const HRESULT result = offsets ? WriteTables(frame) : E_FAIL; result < 0)
            return result;
        blockOffsets_ = *offsets;
        // The first try fails when the command buffer is too full. That empties the buffer, so
        // there is room for a second try.
        return RunEngine(frame) >= 0 ? S_OK : RunEngine(frame);
    }

    CVeboxStateBuffers& vebox_;
    COwnedSurface statistics_;
    std::array<uint32_t, 2> blockOffsets_{}; // where the last run has written its blocks
    uint32_t lumaLevel_ = 0;
    uint32_t chromaLevel_ = 0;
    bool isFirstFrame_ = true;
};

} // namespace

std::unique_ptr<MediaHwDndiRenderer> NewVeboxDndiStage(
    MediaHwInterface& hw, CComponentTable& kernels, const MediaHwInitParams& params) {
    return std::unique_ptr<MediaHwDndiRenderer>(new CVeboxDndiStage(hw, kernels, params));
}

} // namespace Media
