#include "media/hw/common/colour_matrix.h"

#include <cmath>

#include "media/hw/common/saturate.h"

namespace Media {

namespace {

using enum EColourSpace;

// clang-format off
constexpr ColourMatrix kIdentity = {1, 0, 0, 0,  0, 1, 0, 0,  0, 0, 1, 0};
constexpr ColourMatrix kLumaToYuv = {1, 0, 0, 0,  0, 0, 0, 128,  0, 0, 0, 128};
constexpr ColourMatrix kLumaToRgb = {
    1.16438f, 0, 0, -18.6305f,
    1.16438f, 0, 0, -18.6404f,
    1.16438f, 0, 0, -18.6303f};
constexpr ColourMatrix kBt601ToRgb = {
    1.16438f,  0,          1.59603f,  -222.922f,
    1.16438f, -0.391762f, -0.812968f,  135.565f,
    1.16438f,  2.01723f,   0,         -276.836f};
constexpr ColourMatrix kBt709ToRgb = {
    1.16438f,  0,          1.79274f,  -248.13f,
    1.16438f, -0.213249f, -0.532909f,   76.871f,
    1.16438f,  2.1124f,    0,         -289.018f};
constexpr ColourMatrix kRgbToBt601 = {
     0.256788f,  0.504129f,  0.097906f,  16,
    -0.148223f, -0.290993f,  0.439216f, 128,
     0.439216f, -0.367788f, -0.071427f, 128};
constexpr ColourMatrix kRgbToBt709 = {
     0.182586f,  0.614231f,  0.062007f,  16,
    -0.100668f, -0.338547f,  0.439216f, 128,
     0.439216f, -0.398984f, -0.040232f, 128};
constexpr ColourMatrix kBt601ToBt709 = {
    1, -0.118162f, -0.212659f,  41.4f,
    0,  1.01862f,   0.114545f, -17.045f,
    0,  0.075133f,  1.02534f,  -12.861f};
constexpr ColourMatrix kBt709ToBt601 = {
    1,  0.101593f,  0.19615f,  -37.261f,
    0,  0.989852f, -0.110621f,  15.458f,
    0, -0.072438f,  0.983493f,  11.385f};
// clang-format on

ColourMatrix GetProcAmpMatrix(const MediaProcAmpParams& params) {
    const float contrast = ClampFloat(params.contrast, 0, 10);
    const float brightness = ClampFloat(params.brightness, -100, 100);
    const float saturation = ClampFloat(params.saturation, 0, 10);
    const float hue = std::isfinite(params.hue) ? params.hue * 0.017453292f : 0;
    const float a = std::cos(hue) * contrast * saturation;
    const float b = std::sin(hue) * contrast * saturation;
    return {contrast, 0, 0, 16 - 16 * contrast + brightness, //
        0, a, b, (1 - a - b) * 128,                          //
        0, -b, a, (1 - a + b) * 128};
}

ECscOrder GetOrder(EColourSpace from, EColourSpace to, bool hasProcAmp) {
    if (from == to)
        return from == Rgb && hasProcAmp ? ECscOrder::RgbToRgb : ECscOrder::YuvToYuv;
    if (to == Rgb)
        return ECscOrder::Plain;
    return from == Rgb ? ECscOrder::RgbToYuv : ECscOrder::YuvToYuv;
}

// ProcAmp acts on YUV: before a conversion to RGB, and after any other.
ColourMatrix GetLayerMatrix(EColourSpace from, EColourSpace to, const MediaProcAmpParams* procAmp) {
    // There is no matrix from luma alone to BT.709. That to BT.601 does as well, as grey is the
    // same in both standards.
    const ColourMatrix* found =
        MediaHw_GetCscMatrix(from, from == Luma && to == Bt709 ? Bt601 : to);
    const ColourMatrix& conversion = found ? *found : kIdentity;
    if (!procAmp)
        return conversion;
    const ColourMatrix adjustment = GetProcAmpMatrix(*procAmp);
    if (to != Rgb)
        return MediaHw_ComposeCscMatrix(adjustment, conversion);
    if (from != Rgb)
        return MediaHw_ComposeCscMatrix(conversion, adjustment);
    return MediaHw_ComposeCscMatrix(kBt709ToRgb, MediaHw_ComposeCscMatrix(adjustment, kRgbToBt709));
}

} // namespace

EColourSpace MediaHw_ColorSpaceFamily(EColourSpace space) {
    switch (space) {
    case StudioRgb:
        return Rgb;
    case ExtendedBt601:
        return Bt601;
    case ExtendedBt709:
        return Bt709;
    default:
        return space <= Luma ? space : None;
    }
}

const ColourMatrix* MediaHw_GetCscMatrix(EColourSpace from, EColourSpace to) {
    if (from == StudioRgb || (to != Rgb && !IsYuvSpace(to)))
        return nullptr;
    to = MediaHw_ColorSpaceFamily(to);
    const auto choose = [to](auto* rgb, auto* bt601, const ColourMatrix* bt709) {
        return to == Rgb ? rgb : to == Bt601 ? bt601 : bt709;
    };
    switch (MediaHw_ColorSpaceFamily(from)) {
    case Rgb:
        return choose(&kIdentity, &kRgbToBt601, &kRgbToBt709);
    case Bt601:
        return choose(&kBt601ToRgb, &kIdentity, &kBt601ToBt709);
    case Bt709:
        return choose(&kBt709ToRgb, &kBt709ToBt601, &kIdentity);
    case Luma:
        return choose(&kLumaToRgb, &kLumaToYuv, nullptr);
    default:
        return nullptr;
    }
}

ColourMatrix MediaHw_ComposeCscMatrix(const ColourMatrix& second, const ColourMatrix& first) {
    ColourMatrix both;
    for (uint32_t row = 0; row < both.size(); row += 4) {
        for (uint32_t column = 0; column < 4; ++column) {
            both[row + column] = second[row] * first[column] + second[row + 1] * first[4 + column] +
                                 second[row + 2] * first[8 + column];
        }
        both[row + 3] += second[row + 3];
    }
    return both;
}

CscCoefficients MediaHw_WriteCscCoefficients(ECscOrder order, const ColourMatrix& values) {
    constexpr uint8_t kPlaces[][12] = {
        {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11},
        {6, 4, 5, 7, 10, 8, 9, 11, 2, 0, 1, 3},
        {4, 5, 6, 7, 8, 9, 10, 11, 0, 1, 2, 3},
        {2, 0, 1, 3, 6, 4, 5, 7, 10, 8, 9, 11},
    };
    CscCoefficients coefficients;
    for (uint32_t index = 0; index < values.size(); ++index)
        coefficients[kPlaces[uint32_t(order)][index]] = SaturateTo<int16_t>(values[index]);
    return coefficients;
}

CscCoefficients MediaHw_BuildLayerCsc(
    EColourSpace from, EColourSpace to, const MediaProcAmpParams* procAmp, bool isPlain) {
    ColourMatrix values = GetLayerMatrix(from, to, procAmp);
    for (uint32_t index = 0; index < values.size(); ++index) {
        values[index] *= index % 4 == 3 ? 0.5f : 128.0f;
        values[index] += values[index] > 0 ? 0.5f : -0.5f;
    }
    return MediaHw_WriteCscCoefficients(
        isPlain ? ECscOrder::Plain : GetOrder(from, to, procAmp), values);
}

} // namespace Media
