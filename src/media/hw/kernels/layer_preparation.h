// Chooses the colour space in which a kernel blends, and the conversions into and out of it.
#pragma once

#include <span>

#include "media/hw/kernels/kernel_layer.h"

namespace Media {

// The kernels of generations 5 and 5.75 have a form in which three layers may have ProcAmp, and all
// coefficients one order.
enum class EKernelLibraryMode : uint32_t { SeveralProcAmps = 1, OneProcAmp };

constexpr int32_t CountProcAmps(EKernelLibraryMode mode) {
    return mode == EKernelLibraryMode::SeveralProcAmps ? 3 : 1;
}

// Unlike IsYuv, this counts AYUV and AI44.
constexpr bool MediaHw_IsYuvFormat(EMediaFormat format) {
    return format >= EMediaFormat::R32F && format <= EMediaFormat::AI44;
}
// The colour space of a picture in this format. Palettes hold YUV.
EColourSpace MediaHw_DefaultColorSpace(
    EMediaFormat format, ETransferMatrix matrix, bool isExtended, uint32_t width, uint32_t height);
bool MediaHw_IsSameFormatGroup(EMediaFormat a, EMediaFormat b);

// The family among these layers' that the fewest of them must be converted into; of equals, the
// main video's. None when no layer has one.
EColourSpace ChooseCheapestFamily(std::span<const MediaKernelLayer> layers);

// False for too many ProcAmps or conversions. The coefficients are still to be built.
bool MediaHw_PrepareKernelLayers(SPreparedLayers& prepared, EKernelLibraryMode mode);

} // namespace Media
