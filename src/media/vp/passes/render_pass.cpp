#include "media/vp/passes/render_pass.h"

#include <cstring>

#include "media/hw/common/large_frame.h"
#include "media/hw/common/saturate.h"
#include "media/hw/kernels/layer_preparation.h"
#include "media/vp/passes/object_walk.h"
#include "media/vp/passes/pass_state.h"
#include "media/vp/passes/surface_binding.h"
#include "media/vp/process/frame_statistics.h"
#include "media/vp/process/pipeline_commands.h"
#include "platform/results.h"

namespace Media {

namespace {

using namespace RenderFlag;

constexpr float kStrongestDenoise = 64;
constexpr uint8_t kUnmeasuredBlock = 0xFF;

bool AreSurfacesFit(const VpPassParams& pass) {
    const auto fits = [](const VpPassSurface& surface, EMediaFormat format) {
        return surface.IsLive() && MediaHw_IsSameFormatGroup(surface.format, format);
    };
    return fits(pass.target, pass.request.target) &&
           (pass.Has(kFill) ||
               (fits(pass.source, pass.request.source) && !IsEmpty(pass.source.rect))) &&
           (!pass.Has(kAnyDenoise | kNeedsReference) || pass.reference.IsLive()) &&
           (!pass.Has(kNeedsReference) || pass.reference.format == pass.source.format) &&
           (!pass.Has(kAnyBlend) || (pass.subpicture && !IsEmpty(pass.subpicture->rect) &&
                                        !IsEmpty(pass.subpicture->destination)));
}

// The second register of constants is for the stretch and for the enhancement unit.
bool LeavesRegisterUnused(const VpPassParams& pass) {
    return pass.Has(kAdaptiveScaler) && !pass.stretch && !pass.Has(kEnhancementUnit);
}

} // namespace

HRESULT CRenderPass::VpRenderPass(VpPassParams pass) {
    CPassEngine& engine = context_.engine;
    const VpKernelEntry* kernel = engine.GetKernels().Find(pass.request.kernel);
    if (pass.Has(kPlanarToPlanar))
        pass.request.flags &= ~kAnyBlend;
    if (!kernel || !AreSurfacesFit(pass))
        return E_FAIL;
    // For a repeated frame there is nothing to do: the fast deinterlacer has made both frames for
    // the blt before.
    if (IsEmpty(pass.target.rect) || (pass.Has(kFastDeinterlace) && context_.modes.isMadeAhead))
        return S_OK;

    const bool compensatesPhase = !engine.GetCaps().IsAtLeastVorn6();
    const SSampling sampling = VpComputeSampling(pass, *kernel, compensatesPhase);
    if (pass.Has(kAdaptiveContrast))
        UpdateToneCurve();
    const SDenoiseParameters noise = GetNoise(pass);
    const SPassStateInputs inputs = {context_, pass, sampling, noise, curve_};
    VpPassState state(engine.GetCaps().generation);
    VpWritePassConstants(state, inputs);
    VpWritePassEnhancement(state, inputs);
    VpWritePassSamplers(state, inputs, taps_);

    if (const int32_t group = GetWriteGrouping(pass.target.format); pass.Has(kLastPass))
        pass.target.rect.right = (pass.target.rect.right + group - 1) & -group;
    VpBindingBlock surfaces(engine.GetDevice());
    if (!VpBindPassSurfaces(surfaces, pass, *kernel, context_.surfaces))
        return E_FAIL;

    const CObjectWalk objects(pass, *kernel, sampling, compensatesPhase);
    const uint32_t slot = pass.Has(kOneField) ? uint32_t{kOneFieldSlot} : pass.slot;
    const HRESULT result = engine.Run({.kernel = pass.request.kernel,
        .renderSlot = slot,
        .batchSlot =
            pass.Has(kOneField) && pass.field.isBottomField ? uint32_t{kBottomFieldSlot} : slot,
        .state = state,
        .surfaces = surfaces,
        .objects = objects,
        .constantBlock =
            pass.Has(kFastDeinterlace | kMotionAdaptive) && pass.field.ShowsLaterField(),
        .descriptorSet = pass.Has(kSamplerDeinterlace) ? context_.modes.descriptorSet : 0,
        .unusedRegisters = LeavesRegisterUnused(pass)});
    if (result < 0)
        return result;

    context_.surfaces.currentHistory ^= pass.Has(kDndiSampler);
    context_.surfaces.hasMotionHistory |= pass.Has(kMotionAdaptive);
    return ReadBack(pass, sampling.sourceSize.width * sampling.sourceSize.height);
}

SDenoiseParameters CRenderPass::GetNoise(const VpPassParams& pass) {
    if (!pass.Has(kAnyDenoise))
        return {};
    const MediaSettings& settings = context_.GetSettings();
    if (!settings.NoiseReductionAutoDetectEnabledAlways)
        return SDenoiseParameters::FromStrength(
            ClampFloat(settings.NoiseReductionFactor, 0, kStrongestDenoise));
    if (context_.modes.succession != ESuccession::Same)
        MeasureNoise(pass);
    return SDenoiseParameters::FromNoiseLevel(averageNoise_,
        IsLargeDecodedFrame(context_.modes.decodeKind, pass.source.width, pass.source.height));
}

void CRenderPass::MeasureNoise(const VpPassParams& pass) {
    if (!pass.Has(kKernelDenoise)) {
        if (const std::optional record =
                context_.ReadStatistics(context_.GetStatisticsRecord(1), 0)) {
            averageNoise_ =
                SmoothNoiseLevel(averageNoise_, record->registers[Measurement::kNoiseSum],
                    record->registers[Measurement::kNoiseBlockCount]);
        }
        return;
    }
    const MediaOsSurface& blocks = context_.surfaces.blockNoise;
    const CResourceLock lock(blocks, D3d::kLockReadOnly);
    if (!lock)
        return;
    uint32_t sum = 0;
    uint32_t count = 0;
    for (uint32_t row = 0; row < blocks.height; ++row) {
        for (const uint8_t noise : lock.GetBytes().subspan(row * blocks.pitch, blocks.width)) {
            sum += noise == kUnmeasuredBlock ? 0 : noise;
            count += noise != kUnmeasuredBlock;
        }
    }
    averageNoise_ = SmoothNoiseLevel(averageNoise_, sum, count);
}

void CRenderPass::UpdateToneCurve() {
    std::array<uint16_t, 128> bins;
    const CResourceLock lock(context_.surfaces.histogram, D3d::kLockReadOnly);
    if (lock.GetBytes().size() < sizeof(LumaHistogram))
        return;
    std::memcpy(bins.data(), &lock.GetBytes()[sizeof(LumaHistogram) - sizeof bins], sizeof bins);
    AceComputeToneCurve(curve_, bins);
}

HRESULT CRenderPass::ReadBack(const VpPassParams& pass, uint32_t sampleCount) {
    const CIntermediateSurfaces& own = context_.surfaces;
    const bool storesStatistics =
        own.statistics.IsLive() &&
        (pass.Has(kSamplerDeinterlace) ||
            (pass.Has(kSamplerDenoise) &&
                context_.GetSettings().NoiseReductionAutoDetectEnabledAlways));
    const bool storesHistogram = own.histogram.IsLive() && pass.Has(kAdaptiveContrast);
    if (!storesStatistics && !storesHistogram)
        return S_OK;

    CCommandBuffer commands(context_.state.device, D3d::kMainSlot);
    context_.engine.BeginCommands(commands);
    if (const bool isNumbered = context_.modes.needsStatistics; storesStatistics) {
        VpWriteStatisticsReadback(commands, own.statistics,
            context_.GetStatisticsRecord(0) * sizeof(SStoredStatistics),
            isNumbered ? context_.frameCount - 1 : 0, isNumbered ? sampleCount : 0);
    }
    if (storesHistogram)
        VpWriteHistogramReadback(commands, own.histogram);
    return commands.Submit() < 0 ? E_OUTOFMEMORY : S_OK;
}

} // namespace Media
