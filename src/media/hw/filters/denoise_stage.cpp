#include "media/hw/filters/denoise_stage.h"

#include "media/hw/common/dndi_kernel.h"
#include "media/hw/common/surface_format.h"
#include "media/hw/filters/noise_strength.h"

namespace Media {

namespace {

enum EEntry : uint32_t {
    kPrevious = 0,
    kCurrent = 3,
    kOutput = 24,
    kNewHistory = 33,
    kHistory,
    kStatistics
};

SFilterKernel SelectKernel(EMediaFormat format) {
    if (IsPackedYuv(format))
        return {153, 258, {4, 36, 0, 0, 0, 6, 32, 16}};
    constexpr SKernelParameters kPlanar = {4, 36, 0, 0, 0, 6, 32, 32};
    return format == EMediaFormat::NV12 ? SFilterKernel{108, 267, kPlanar}
                                        : SFilterKernel{265, 273, kPlanar};
}

struct SStrength {
    uint32_t absoluteDifference = 128; // 0 switches the kernel off
    uint32_t historyStep = 8;
    uint32_t largestHistory = 192;
    SNoiseThresholds luma{};
    SNoiseThresholds chroma{};
};

SStrength ChooseStrength(const SDenoiseOptions& options, const std::array<uint32_t, 2>& levels) {
    SStrength strength;
    if (options.isAutomatic) {
        strength.luma = SNoiseThresholds::FromNoiseLevel(levels[0], options);
        strength.chroma = SNoiseThresholds::FromNoiseLevel(levels[1], options);
    } else {
        const SDenoiseParameters manual = GetManualDenoise(options);
        strength.luma = strength.chroma = SNoiseThresholds::Of(manual);
        strength.historyStep = manual.historyStep;
        strength.largestHistory = manual.largestHistory;
    }
    if (!strength.luma.staticDifference || !strength.chroma.staticDifference)
        strength.absoluteDifference = 0;
    return strength;
}

DndiConstants MakeConstants(const SStrength& strength, EMediaFormat format) {
    const auto bytes = [](uint8_t a, uint8_t b, uint8_t c, uint8_t d) {
        return a | b << 8 | c << 16 | uint32_t{d} << 24;
    };
    const SNoiseThresholds &luma = strength.luma, &chroma = strength.chroma;
    DndiConstants constants(Dovr3D::kGeneration7, {.source = format, .output = format});
    constants.words[0] = bytes(20, 20, 1, 1);
    constants.words[1] = bytes(strength.absoluteDifference, strength.absoluteDifference,
        strength.largestHistory, strength.largestHistory);
    constants.words[2] = bytes(
        strength.historyStep, strength.historyStep, luma.staticDifference, chroma.staticDifference);
    constants.words[3] = bytes(luma.temporalDifference, chroma.temporalDifference,
        luma.lowTemporalDifference, chroma.lowTemporalDifference);
    return constants;
}

} // namespace

bool MediaHwDenoiseRenderer::AllocateResources(const VpLayer& source) {
    const SBlockWalk blocks =
        SBlockWalk::Over({source.width, source.height}, SelectKernel(source.format));
    CSurfaceMaker maker(hw_.GetDevice());
    for (uint32_t index = 0; index < outputs_.size(); ++index) {
        if (maker.MakeLike(outputs_[index], source))
            last_.Forget();
        maker.Make(histories_[index], EMediaFormat::P8, 8 * blocks.across, 4 * blocks.down);
    }
    maker.Make(statistics_, EMediaFormat::P8, 4 * blocks.across, 2 * blocks.down);
    return maker.IsSound() && (statisticsRow_.size() == statistics_.width ||
                                  statisticsRow_.Allocate(statistics_.width));
}

HRESULT MediaHwDenoiseRenderer::Run(const VpLayer& source) {
    CFilterPass pass(hw_, kernels_);
    pass.Bind(kCurrent, source, Access::kRead);
    pass.Bind(kPrevious, hasPrevious_ ? SMediaSurface(outputs_[side_ ^ 1]) : SMediaSurface(source),
        Access::kRead);
    pass.Bind(kOutput, outputs_[side_], Access::kWritten);
    for (const auto& [entry, surface] : {std::pair(kStatistics, &statistics_),
             {kHistory, &histories_[side_ ^ 1]}, {kNewHistory, &histories_[side_]}}) {
        // The statistics and histories are bytes that stand for no colour. In this format they need
        // no palette.
        SMediaSurface bytes = *surface;
        bytes.format = EMediaFormat::L8;
        pass.Bind(entry, bytes, entry == kHistory ? Access::kRead : Access::kWritten);
    }
    const SFilterKernel kernel = SelectKernel(source.format);
    const SStrength strength =
        hasPrevious_ ? ChooseStrength(*source.denoise, levels_) : SStrength{};
    SBlockWalk walk =
        SBlockWalk::Over(MediaHw_GetSurfaceAlignment(source, ESurfaceExtent::Padded), kernel);
    walk.descriptor = pass.AddKernel(kernel, BytesOfRecord(MakeConstants(strength, source.format)));
    batches_.BeginFrame();
    return pass.Run(batches_, walk);
}

HRESULT MediaHwDenoiseRenderer::MeasureNoise() {
    constexpr uint8_t kNotMeasured = 255;
    const CResourceLock lock(statistics_, D3d::kLockReadOnly);
    if (!lock)
        return E_FAIL;
    uint64_t sums[2] = {};
    uint64_t counts[2] = {};
    for (size_t row = 0; row < statistics_.height; ++row) {
        // Video memory is slow to read byte by byte.
        std::copy_n(&lock.GetBytes()[row * statistics_.pitch], statisticsRow_.size(),
            statisticsRow_.begin());
        for (uint32_t column = 0; column < statisticsRow_.size(); ++column) {
            if (statisticsRow_[column] != kNotMeasured) {
                sums[column % 2] += statisticsRow_[column];
                ++counts[column % 2];
            }
        }
    }
    for (uint32_t channel = 0; channel < levels_.size(); ++channel) {
        const uint32_t level = GetNoiseLevel(sums[channel], counts[channel]);
        levels_[channel] = hasPrevious_ ? GetMeanLevel(levels_[channel], level) : level;
    }
    return S_OK;
}

HRESULT MediaHwDenoiseRenderer::Render(VpLayer& layer, SRenderResults& results) {
    if (!layer.denoise || !layer.denoise->isEnabled || !layer.denoise->denoisesChroma ||
        !(IsNv12OrPacked(layer.format) || HasThreePlanes(layer.format)) || !hw_.HasStatusSlot()) {
        last_.Forget();
        return S_OK;
    }
    if (!AllocateResources(layer))
        return E_FAIL;
    const ESuccession succession = last_.Relate(layer.names, timeTolerance_);
    // A frame that is shown again is denoised again in the place of its last run.
    const bool isRepeat = succession == ESuccession::Same;
    if (!isRepeat) {
        hasPrevious_ = last_.GetTime().has_value();
        side_ ^= 1;
    }
    last_.Forget();
    HRESULT result = Run(layer);
    if (result < 0 || (layer.denoise->isAutomatic && !isRepeat && (result = MeasureNoise()) < 0))
        return result;
    last_.Take(layer.names);
    layer.SetMemory(outputs_[side_]);
    results.wasChromaDenoised = true;
    return S_OK;
}

} // namespace Media
