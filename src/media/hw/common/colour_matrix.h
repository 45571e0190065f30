// The matrices with which linked kernels convert colours and apply ProcAmp.
#pragma once

#include <array>
#include <cstdint>

#include "media/hw/common/colour_conversion.h"

namespace Media {

// Three rows of three factors and an offset, which counts in 8-bit values.
using ColourMatrix = std::array<float, 12>;
// A colour matrix as kernels take it: factors times 128, offsets halved.
using CscCoefficients = std::array<int16_t, 12>;

struct MediaProcAmpParams {
    float brightness = 0;
    float contrast = 1;
    float hue = 0; // in degrees
    float saturation = 1;
    // For a kernel library's table, whose owner changes the version whenever it changes the values.
    int32_t version = -1;

    bool operator==(const MediaProcAmpParams&) const = default;
};

// How a kernel's registers hold the channels before and after.
enum class ECscOrder { Plain, RgbToYuv, YuvToYuv, RgbToRgb };

// The matrix of a picture's YUV, as applications name it.
enum class ETransferMatrix : uint32_t { Unknown, Bt709, Bt601, Smpte240 };

// Whether the picture is BT.709: by its matrix, or by its size when nobody has named one. SMPTE
// 240M counts as BT.709, which is next to it.
constexpr bool IsBt709(ETransferMatrix matrix, uint32_t width, uint32_t height) {
    return matrix == ETransferMatrix::Unknown ? width > 720 || height > 576
                                              : matrix != ETransferMatrix::Bt601;
}

constexpr bool IsRgbSpace(EColourSpace space) {
    return space == EColourSpace::Rgb || space == EColourSpace::StudioRgb;
}
constexpr bool IsYuvSpace(EColourSpace space) {
    return space >= EColourSpace::Bt601 && space <= EColourSpace::ExtendedBt709;
}
constexpr bool IsExtendedSpace(EColourSpace space) {
    return space == EColourSpace::ExtendedBt601 || space == EColourSpace::ExtendedBt709;
}
// Spaces that need no conversion among them form a family, which is named after its first space.
EColourSpace MediaHw_ColorSpaceFamily(EColourSpace space);

// Null where there is no matrix between the two spaces.
const ColourMatrix* MediaHw_GetCscMatrix(EColourSpace from, EColourSpace to);
ColourMatrix MediaHw_ComposeCscMatrix(const ColourMatrix& second, const ColourMatrix& first);
// Puts values that are scaled already into the order of the kernel's registers.
CscCoefficients MediaHw_WriteCscCoefficients(ECscOrder order, const ColourMatrix& values);
// The coefficients between two families. Kernels with `isPlain` have one order for all conversions.
CscCoefficients MediaHw_BuildLayerCsc(
    EColourSpace from, EColourSpace to, const MediaProcAmpParams* procAmp, bool isPlain = false);

} // namespace Media
