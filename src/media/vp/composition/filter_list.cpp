#include "media/vp/composition/filter_list.h"

#include "media/hw/common/rectangles.h"

namespace Media {

namespace {

using enum VpSurface::EFlag;

constexpr EKernelLayerKind kGraphicsKind{14};

EKernelSampling GetSampling(const VpSurface& layer) {
    if (layer.Has(kAdaptiveScaling))
        return EKernelSampling::Adaptive;
    return GetPlainSampling(float(GetWidth(layer.sourceRect)) / GetWidth(layer.destinationRect),
        float(GetHeight(layer.sourceRect)) / GetHeight(layer.destinationRect),
        layer.Has(kInterleavedFields));
}

EKernelBlend GetBlend(const VpSurface& layer) {
    switch (layer.flags & (kPixelAlpha | kPlanarAlpha | kAlternateAlpha)) {
    case 0:
        return EKernelBlend::Opaque;
    case kPixelAlpha:
        return GetPixelAlphaBlend(layer.format);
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
    return MediaHw_DefaultColorSpace(layer.format, ETransferMatrix{layer.colourWord & kMatrixBits},
        layer.colourWord & kExtendedGamutBit, layer.width, layer.height);
}

bool CFilterList::Add(const VpSurface& layer) {
    if (layer.Has(kColourFill)) {
        fillsFirst_ = true;
        return count_ == 0 && layer.layerNumber == kBackgroundRole;
    }
    if (count_ == kRoleCount || GetBlend(layer) == EKernelBlend::Unset)
        return false;
    // A palette is loaded in whichever space the kernel blends, so its layer needs no space of its
    // own. But a luma key needs the palette's luma.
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

std::span<const MediaKernelLayer> CFilterList::Finish(const VpSurface& target) {
    entries_[count_] = DescribeKernelTarget(
        target.format, GetColourSpace(target), std::span(entries_).first(count_));
    return {entries_.data(), count_ + 1};
}

EColourSpace CFilterList::GetVideoSpace() const {
    const std::span layers = std::span(entries_).first(count_);
    const auto video =
        std::ranges::find(layers, EKernelLayerKind::MainVideo, &MediaKernelLayer::kind);
    return video == layers.end() ? EColourSpace::None : video->colourSpace;
}

} // namespace Media
