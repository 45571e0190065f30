#include "media/vp/process/colour_adjustment.h"

#include <cmath>

#include "media/hw/common/saturate.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;

// Where the kernels' constants have each value, in bytes.
enum EOffset : uint32_t {
    kContrast = 0,
    kLumaOffset = 12,
    kCosine = 16,
    kFirstChromaOffset = 28,
    kSine = 32,
    kSecondChromaOffset = 44,
};
constexpr SPlace<int16_t> kLumaOffsetFactor{2};
constexpr SPlace<int16_t> kOffsetFactor{14};
constexpr uint32_t kMatrixOffsets[] = {64, 80, 88, 92, 76, 40, 96, 108, 48, 60, 112, 124};

// Where the enhancement unit's state has each value.
constexpr Flag kUnitProcAmp{53, 0};
constexpr Field<int32_t> kUnitBrightness{53, 12, 1};
constexpr Field<int32_t> kUnitContrast{53, 27, 17};
constexpr Field<int32_t> kUnitSine{54, 15, 0};
constexpr Field<int32_t> kUnitCosine{54, 31, 16};
constexpr Flag kUnitConverts{55, 0};
constexpr Flag kUnitTakesRgb{55, 1};
constexpr Flag kUnitMakesRgb{55, 2};
constexpr Field<int32_t> kUnitMatrix[] = {{55, 15, 3}, {55, 28, 16}, {56, 12, 0}, {56, 25, 13},
    {57, 12, 0}, {57, 25, 13}, {58, 12, 0}, {58, 25, 13}, {59, 12, 0}};
constexpr Field<> kUnitLumaOffsets{60, 19, 0};
constexpr uint32_t kStudioBlackOffset = 0x3C0; // -64 in ten bits

struct SRotation {
    explicit SRotation(const MediaProcAmpParams& values) {
        const float hue = values.hue * 0.017453292f;
        cosine = std::cos(hue) * values.contrast * values.saturation;
        sine = std::sin(hue) * values.contrast * values.saturation;
    }

    float cosine;
    float sine;
};

void Put(
    VpKernelConstants& constants, EConstantForm form, uint32_t offset, float value, float scale) {
    if (form == EConstantForm::Float)
        constants.Set(SPlace<float>{offset}, value);
    else
        constants.Set(SPlace<int16_t>{offset}, SaturateTo<int16_t>(value * scale));
}

} // namespace

void VpSetProcAmp(
    VpKernelConstants& constants, EConstantForm form, const MediaProcAmpParams& values) {
    const auto [cosine, sine] = SRotation(values);
    Put(constants, form, kContrast, values.contrast, 256);
    Put(constants, form, kLumaOffset, 16 - 16 * values.contrast + values.brightness, 128);
    Put(constants, form, kCosine, cosine, 256);
    Put(constants, form, kSine, sine, 256);
    Put(constants, form, kFirstChromaOffset, (1 - cosine + sine) * 128, 1);
    Put(constants, form, kSecondChromaOffset, (1 - cosine - sine) * 128, 1);
    if (form == EConstantForm::Fixed) {
        constants.Set(kLumaOffsetFactor, 2);
        constants.Set(kOffsetFactor, 256);
    }
}

void VpSetColorSpaceMatrix(
    VpKernelConstants& constants, EConstantForm form, const ColourMatrix& matrix) {
    for (uint32_t index = 0; index < matrix.size(); ++index)
        Put(constants, form, kMatrixOffsets[index], matrix[index], index % 4 == 3 ? 0.5f : 128);
    if (form == EConstantForm::Fixed)
        constants.Set(kOffsetFactor, 256);
}

void VpSetProcAmp(EnhancementState& state, const MediaProcAmpParams& values) {
    const auto [cosine, sine] = SRotation(values);
    state.Set(kUnitProcAmp, true);
    state.Set(kUnitBrightness, SaturateTo<int32_t>(values.brightness * 16));
    state.Set(kUnitContrast, SaturateTo<int32_t>(values.contrast * 128));
    state.Set(kUnitSine, SaturateTo<int16_t>(sine * 256));
    state.Set(kUnitCosine, SaturateTo<int16_t>(cosine * 256));
}

void VpSetColorSpaceMatrix(EnhancementState& state, const ColourMatrix& matrix) {
    for (uint32_t index = 0; index < std::size(kUnitMatrix); ++index)
        state.Set(
            kUnitMatrix[index], SaturateTo<int32_t>(matrix[index / 3 * 4 + index % 3] * 1024));
    state.Set(kUnitConverts, true);
    state.Set(kUnitTakesRgb, false);
    state.Set(kUnitMakesRgb, true);
    state.Set(kUnitLumaOffsets, kStudioBlackOffset);
}

} // namespace Media
