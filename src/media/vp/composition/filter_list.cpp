#include "media/vp/composition/filter_list.h"

#include "media/hw/common/rectangles.h"

namespace Media {

namespace {

using enum VpSurface::EFlag;

constexpr EKernelLayerKind kGraphicsKind{14};

EKernelSampling GetSampling(const VpSurface& layer) {
    if (layer.Has(kAdaptiveScaling))
        return EKernelSampling::Adaptive;
    const int64_t rows = layer.Has(kInterleavedFields) ? 6 : 3;
    const bool reduces = 3 * GetWidth(layer.destinationRect) < GetWidth(layer.sourceRect) ||
                         rows * GetHeight(layer.destinationRect) < GetHeight(layer.sourceRect);
    return reduces ? EKernelSampling::Reducing : EKernelSampling::Bilinear;
}

EKernelBlend GetBlend(const VpSurface& layer) {
    switch (layer.flags & (kPixelAlpha | kPlanarAlpha | kAlternateAlpha)) {
    case 0:
        return EKernelBlend::Opaque;
    case kPixelAlpha:
        return EKernelBlend::PixelAlpha;
    case kPlanarAlpha:
        return EKernelBlend::ConstantAlpha;
    case kAlternateAlpha:
        return EKernelBlend::AlternateAlpha;
    default:
        return EKernelBlend::Unset;
    }
}

} // namespace

EColourSpace GetColourSpace(const VpSurface& layer) {
    return MediaHw_DefaultColorSpace(IsPaletted(layer.format) ? EMediaFormat::AYUV : layer.format,
        layer.colourWord & kMatrixBits, layer.colourWord & kExtendedGamutBit, layer.width,
        layer.height);
}

bool CFilterList::Add(const VpSurface& layer) {
    if (layer.Has(kColourFill)) {
        fillsFirst_ = true;
        return count_ == 0 && layer.layerNumber == kBackgroundRole;
    }
    if (count_ == kRoleCount || GetBlend(layer) == EKernelBlend::Unset)
        return false;
    // A palette is loaded in whichever space the kernel blends, but a key needs its luma.
    const bool hasOwnSpace =
        !IsPaletted(layer.format) || (table_.HasOlderKernels() && layer.Has(kLumaKey));
    entries_[count_] = {.kind = layer.layerNumber == kGraphicsRole
                                    ? kGraphicsKind
                                    : EKernelLayerKind(layer.layerNumber),
        .format = layer.format,
        .colourSpace = hasOwnSpace ? GetColourSpace(layer) : EColourSpace::None,
        .sampling = GetSampling(layer),
        .fillsColour = count_ == 0 && (fillsFirst_ || layer.Has(kLumaKey)),
        .hasLumaKey = layer.Has(kLumaKey),
        .blend = GetBlend(layer),
        .procAmp = layer.Has(kProcAmp) ? 0 : -1};
    ++count_;
    return true;
}

// The library lets a target in YUV follow the video; without one it is in BT.709.
std::span<const MediaKernelLayer> CFilterList::Finish(const VpSurface& target) {
    entries_[count_] = {.kind = EKernelLayerKind::Target,
        .format = target.format,
        .colourSpace = MediaHw_IsYuvFormat(target.format) ? EColourSpace::Bt709 : EColourSpace::Rgb,
        .fillsColour = count_ == 0};
    return {entries_.data(), count_ + 1};
}

} // namespace Media
