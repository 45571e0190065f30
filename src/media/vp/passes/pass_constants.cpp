#include "media/vp/passes/pass_state.h"

#include "media/hw/common/dndi_kernel.h"
#include "media/vp/process/colour_adjustment.h"
#include "media/vp/vp_colours.h"

namespace Media {

namespace {

using namespace RenderFlag;

constexpr SPlace<uint32_t> kUnitControl{0x00};
constexpr uint32_t kUnitIsOn = 1;
constexpr uint32_t kUnitUpsamples = 1 << 2;
constexpr SPlace<SPackedOrder> kSourceOrder{0x04};
constexpr SPlace<SPackedOrder> kTargetOrder{0x08};
constexpr SPlace<uint8_t> kTargetAlpha{0x08};
constexpr SPlace<int16_t> kSourceOffsetX{0x54};
constexpr SPlace<int16_t> kSourceOffsetY{0x56};
constexpr SPlace<uint32_t> kFillColour{0x58};

// For scaling.
constexpr SPlace<float> kStepY{0x18};
constexpr SPlace<uint16_t> kSourceWidth{0x24};
constexpr SPlace<uint16_t> kSourceHeight{0x26};
constexpr SPlace<float> kChromaStepX{0x34};
constexpr SPlace<float> kChromaStepY{0x38};
constexpr SPlace<float> kSubpictureStepRatio{0x44};
constexpr SPlace<float> kSubpictureStepY{0x48};
constexpr SPlace<uint16_t> kScalerControl{0x68};
constexpr uint16_t kScalerStretches = 1 << 15;
constexpr SPlace<float> kScalerOriginX{0x74};

struct SDenoiseConstants {
    uint8_t historyStep;
    uint8_t historyRoom;
    uint8_t measuresNoise;
    uint8_t edgeThreshold;
    uint8_t absoluteDifference;
    uint8_t complexity;
    uint8_t goodNeighbours;
    uint8_t movingPixels;
    uint8_t lowTemporalDifference;
    uint8_t temporalDifference;
    uint8_t isSpatialOnly;
    uint8_t staticDifference;
    uint8_t level;
    uint8_t halfTemporalRange;
};
constexpr SPlace<SDenoiseConstants> kDenoise{0x0C};
constexpr SPlace<float> kInverseTemporalRange{0x1C};

constexpr SPlace<uint16_t> kDetailStrength{0x18};
constexpr SPlace<std::array<uint8_t, 3>> kDetailTuning{0x24};

// Constants of the motion-adaptive deinterlacer's kernel.
constexpr SPlace<std::array<uint8_t, 8>> kMotionTuning{0x14};
constexpr SPlace<uint8_t> kSecondFieldMark{0x1B};
constexpr SPlace<std::array<uint8_t, 2>> kHistoryWeights{0x68};

// Constants of the fast deinterlacer's kernel.
constexpr SPlace<uint16_t> kLastBlockRow{0x00};
constexpr SPlace<uint16_t> kLastBlockColumn{0x02};
constexpr SPlace<std::array<uint8_t, 6>> kFieldMessages{0x44};
constexpr SPlace<std::array<uint8_t, 4>> kFastControl{0x50};

const ColourMatrix& GetMatrix(const SPassStateInputs& inputs) {
    const std::optional<ColourMatrix>& gamut = inputs.context.state.gamutMatrix;
    return gamut ? *gamut : inputs.pass.isBt709 ? kBt709ToRgb : kBt601ToRgb;
}

uint32_t ToTwo565(uint32_t colour) {
    return ((colour >> 19 & 0x1F) << 11 | (colour >> 10 & 0x3F) << 5 | (colour >> 3 & 0x1F)) *
           0x10001;
}

void WriteColours(VpKernelConstants& constants, const SPassStateInputs& inputs) {
    const VpPassParams& pass = inputs.pass;
    const EConstantForm form = inputs.context.engine.GetCaps().IsAtLeastVorn6()
                                   ? EConstantForm::Fixed
                                   : EConstantForm::Float;
    if (const auto order = MediaHw_GetPlaneOrder(pass.source.format))
        constants.Set(kSourceOrder, *order);
    if (const auto order = MediaHw_GetPlaneOrder(pass.target.format))
        constants.Set(kTargetOrder, *order);
    if (pass.Has(kEnhancementUnit)) {
        constants.Set(kUnitControl, kSlotEnhancementOffset | kUnitIsOn |
                                        (pass.request.upsamplesChroma ? kUnitUpsamples : 0));
    }
    if (pass.Has(kProcAmp))
        VpSetProcAmp(constants, form, pass.procAmp);
    if (pass.Has(kFill))
        constants.Set(
            kFillColour, pass.Has(kFill565) ? ToTwo565(pass.fillColour) : pass.fillColour);
    if (pass.Has(kAnyToRgb) && pass.target.format == EMediaFormat::A8R8G8B8)
        constants.Set(kTargetAlpha, 0xFF);
    if (pass.Has(kToRgb))
        VpSetColorSpaceMatrix(constants, form, GetMatrix(inputs));
}

void WriteDenoise(VpKernelConstants& constants, const SPassStateInputs& inputs) {
    SDenoiseParameters noise = inputs.noise;
    const bool isFaint = noise.temporalDifference == 0;
    // The kernel can't work with a difference of 0. It gets the usual ones, and a switch for faint
    // noise, which the sampler lacks.
    if (isFaint) {
        noise.lowTemporalDifference = SDenoiseParameters().lowTemporalDifference;
        noise.temporalDifference = SDenoiseParameters().temporalDifference;
    }
    const bool measures = inputs.context.GetSettings().NoiseReductionAutoDetectEnabledAlways;
    const uint32_t range = noise.temporalDifference - noise.lowTemporalDifference;
    constants.Set(kDenoise, {.historyStep = uint8_t(noise.historyStep),
                                .historyRoom = uint8_t(noise.largestHistory - noise.historyStep),
                                .measuresNoise = measures,
                                .edgeThreshold = uint8_t(measures ? 20 : 0),
                                .absoluteDifference = uint8_t(noise.absoluteDifference),
                                .complexity = uint8_t(noise.complexity),
                                .goodNeighbours = 4,
                                .movingPixels = uint8_t(noise.movingPixels),
                                .lowTemporalDifference = uint8_t(noise.lowTemporalDifference),
                                .temporalDifference = uint8_t(noise.temporalDifference),
                                .isSpatialOnly = isFaint || !inputs.context.IsAdvanced(),
                                .staticDifference = uint8_t(noise.staticDifference),
                                .level = uint8_t(noise.level),
                                .halfTemporalRange = uint8_t(range / 2)});
    constants.Set(kInverseTemporalRange, 1.0f / range);
}

void WriteScaling(
    VpKernelConstants& constants, const VpPassParams& pass, const SSampling& sampling) {
    if (pass.Has(kSampledScaling | kHighQuality))
        constants.Set(kStepY, sampling.source.stepY);
    if (pass.Has(kAnyPolyphase)) {
        constants.Set(kSourceWidth, sampling.sourceSize.width);
        constants.Set(kSourceHeight, sampling.sourceSize.height);
        constants.Set(kChromaStepX, 1.0f / sampling.sourceSize.width);
        constants.Set(kChromaStepY,
            (IsPackedYuv(pass.source.format) ? 0.5f : 1) / sampling.sourceSize.height);
    } else if (pass.Has(kAdaptiveScaler)) {
        if (pass.Has(kAdaptiveScaling) && pass.stretch)
            constants.SetBits(kScalerControl, kScalerStretches);
        constants.Set(kScalerOriginX, sampling.source.originX);
    }
    if (pass.Has(kAnyBlend)) {
        const float step = sampling.source.stepX;
        constants.Set(kSubpictureStepRatio, sampling.subpicture.stepX / (step == 0 ? 1 : step));
        constants.Set(kSubpictureStepY, sampling.subpicture.stepY);
    }
}

// The next two deinterlacers have a second block of constants, for the second field of a frame.

void WriteFastDeinterlace(VpPassState& state, const VpPassParams& pass) {
    constexpr uint8_t kFirstFieldBit = 0x40;
    const bool isTopFirst = !pass.field.isBottomFieldFirst;
    VpKernelConstants& constants = state.constants[0];
    constants.Set(kLastBlockRow, (GetHeight(pass.source.rect) - 1) & ~15);
    constants.Set(kLastBlockColumn, (GetWidth(pass.source.rect) - 1) & ~15);
    constants.Set(kFieldMessages, isTopFirst
                                      ? std::array<uint8_t, 6>{0x21, 0x71, 0, 0, 0x06, 0x12}
                                      : std::array<uint8_t, 6>{0x25, 0x75, 0, 0, 0x12, 0x06});
    constants.Set(kFastControl, {0x80 | kFirstFieldBit, 0x1E, 0, isTopFirst});
    state.constants[1] = constants;
    state.constants[1].bytes[kFastControl.offset] &= ~kFirstFieldBit;
}

void WriteMotionAdaptive(VpPassState& state, bool hasHistory) {
    VpKernelConstants& constants = state.constants[0];
    constants.Set(kMotionTuning, {0x02, 0x6E, 0x00, 0x04, 200, 0x2D, 0xF8, 0});
    if (hasHistory)
        constants.Set(kHistoryWeights, {0xC0, 0x40});
    state.constants[1] = constants;
    state.constants[1].Set(kSecondFieldMark, 0xFF);
}

} // namespace

void VpWritePassConstants(VpPassState& state, const SPassStateInputs& inputs) {
    const VpPassParams& pass = inputs.pass;
    const CIntermediateSurfaces& own = inputs.context.surfaces;
    VpKernelConstants& constants = state.constants[0];
    if (pass.Has(kDndiSampler)) {
        const DndiConstants shared(
            kOlderDndiKernels, {.source = pass.source.format,
                                   .output = pass.target.format,
                                   .history = &own.motionHistory[own.currentHistory],
                                   .isTopFieldFirst = !pass.field.isBottomFieldFirst});
        std::memcpy(&constants, shared.words, sizeof constants);
    }
    WriteColours(constants, inputs);
    if (pass.Has(kFill))
        return;
    constants.Set(kSourceOffsetX, pass.source.rect.left - pass.target.rect.left);
    constants.Set(kSourceOffsetY, pass.source.rect.top - pass.target.rect.top);
    WriteScaling(constants, pass, inputs.sampling);

    if (pass.Has(kKernelDenoise))
        WriteDenoise(constants, inputs);
    if (pass.Has(kDetail)) {
        constants.Set(kDetailStrength, pass.detailStrength);
        constants.Set(kDetailTuning, {7, 1, 2});
    }
    if (pass.Has(kFastDeinterlace))
        WriteFastDeinterlace(state, pass);
    if (pass.Has(kMotionAdaptive))
        WriteMotionAdaptive(state, own.hasMotionHistory);
}

void VpWritePassEnhancement(VpPassState& state, const SPassStateInputs& inputs) {
    const VpPassParams& pass = inputs.pass;
    if (!pass.Has(kEnhancementUnit))
        return;
    const MediaSettings& settings = inputs.context.GetSettings();
    EnhancementState unit;
    unit.SetSkinDetection(pass.Has(kDetectSkin));
    if (pass.Has(kEnhanceSkin)) {
        unit.EnableSkinTones();
        unit.SetSkinToneLevel(settings.SkinTone);
    }
    if (pass.Has(kAdaptiveContrast)) {
        unit.EnableContrast();
        unit.SetToneCurve(inputs.curve);
    }
    if (pass.Has(kColourControl)) {
        unit.SetSaturations({uint8_t(settings.SatFactorMagenta), uint8_t(settings.SatFactorRed),
            uint8_t(settings.SatFactorYellow), uint8_t(settings.SatFactorGreen),
            uint8_t(settings.SatFactorCyan), uint8_t(settings.SatFactorBlue)});
    }
    if (pass.Has(kUnitProcAmp))
        VpSetProcAmp(unit, pass.procAmp);
    if (pass.Has(kUnitToRgb))
        VpSetColorSpaceMatrix(unit, GetMatrix(inputs));
    state.enhancement = unit;
}

} // namespace Media
