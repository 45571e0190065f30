/*
 * Settles the colour space of each layer, picks the one in which the kernel blends, and lists the
 * conversions that this calls for. MediaHw_PrepareKernelLayers runs the steps in a fixed order:
 * the target's space and the ProcAmps that may stay are decided first, because the choice of the
 * blending family counts the conversions that both cause. Sources are converted into that family
 * and the target out of it. Layers refer to conversions by index, so slots can be renumbered
 * afterwards.
 */
#include "media/hw/kernels/layer_preparation.h"

#include <algorithm>

#include "media/hw/common/surface_format.h"

namespace Media {

namespace {

using enum EColourSpace;

bool HasProcAmp(const MediaKernelLayer& layer) {
    return layer.procAmp >= 0 && layer.colourSpace != None;
}

// A ProcAmp forces a conversion even within the same family, since its adjustment is carried by
// the conversion's coefficients.
bool NeedsConversion(const MediaKernelLayer& layer, EColourSpace family) {
    return HasProcAmp(layer) ||
           (layer.colourSpace != None && MediaHw_ColorSpaceFamily(layer.colourSpace) != family);
}

// The main video's space wins for a YUV target, and the target's own counts only when the main
// video offers none. Without a main video, main is None.
EColourSpace ChooseTargetSpace(
    const MediaKernelLayer& target, EColourSpace main, bool hasOneProcAmp) {
    if (!MediaHw_IsYuvFormat(target.format))
        return Rgb;
    if (IsYuvSpace(main))
        return main;
    if (main == Luma && hasOneProcAmp)
        return Bt601;
    return IsYuvSpace(target.colourSpace) ? target.colourSpace : Bt709;
}

// Answers the extended space that must be kept throughout, or None.
EColourSpace SettleSpaces(std::span<MediaKernelLayer> layers, bool hasOneProcAmp) {
    EColourSpace main = None;
    EColourSpace extended = None;
    for (MediaKernelLayer& layer : layers) {
        const bool isMain = layer.kind == EKernelLayerKind::MainVideo;
        // With one ProcAmp, only a main video that isn't in RGB keeps its own; all other layers
        // lose theirs before they are counted.
        if (hasOneProcAmp && (!isMain || layer.colourSpace == Rgb))
            layer.procAmp = -1;
        if (isMain)
            main = layer.colourSpace;
        // The last extended layer decides. The target's space is tested as it was passed in,
        // before it is replaced below.
        if (IsExtendedSpace(layer.colourSpace))
            extended = layer.colourSpace;
        if (layer.kind != EKernelLayerKind::Target)
            continue;
        // Uses the main video found so far, so the target must come behind the sources.
        layer.colourSpace = ChooseTargetSpace(layer, main, hasOneProcAmp);
        if (layer.colourSpace == Rgb)
            extended = None;
    }
    return extended;
}

// Answers the conversion's index, or -1 when all are taken.
int32_t FindOrAddConversion(SPreparedLayers& prepared, const MediaCscEntry& wanted) {
    const std::span<MediaCscEntry> known = prepared.GetConversions();
    const size_t index = std::ranges::find_if(known, [&](const MediaCscEntry& entry) {
        return entry.from == wanted.from && entry.to == wanted.to &&
               entry.procAmp == wanted.procAmp;
    }) - known.begin();
    // The search ends at conversionCount when nothing matches, so the size of the whole array is
    // reached only when all entries are taken and none fits.
    if (index == prepared.conversions.size())
        return -1;
    // Where an equal conversion exists, it keeps its slot and the wanted one is dropped, so layers
    // can share coefficients.
    if (index == known.size())
        prepared.conversions[prepared.conversionCount++] = wanted;
    return index;
}

bool AssignConversions(SPreparedLayers& prepared) {
    const EColourSpace family = MediaHw_ColorSpaceFamily(prepared.internalSpace);
    bool isFirstSlotTaken = false;
    int32_t nextSlot = 1;
    for (MediaKernelLayer& layer : prepared.GetLayers()) {
        layer.conversion = -1;
        // A layer without a space is taken to be in the blending space already, and needs no
        // conversion.
        if (layer.colourSpace == None) {
            layer.colourSpace = prepared.internalSpace;
            if (layer.format == EMediaFormat::None)
                layer.format = family == Rgb ? EMediaFormat::A8R8G8B8 : EMediaFormat::AYUV;
            continue;
        }
        const bool isTarget = layer.kind == EKernelLayerKind::Target;
        const bool takesFirstSlot =
            !isFirstSlotTaken && (isTarget || layer.kind == EKernelLayerKind::MainVideo);
        // The first main video or target claims slot 0 even if it needs no conversion. For a main
        // video and a sub-stream in Bt601 and an RGB target, the family is Bt601: the main video
        // claims slot 0 unused, and the target's conversion gets slot 1.
        isFirstSlotTaken |= takesFirstSlot;
        if (!NeedsConversion(layer, family))
            continue;
        const EColourSpace own = MediaHw_ColorSpaceFamily(layer.colourSpace);
        layer.conversion =
            FindOrAddConversion(prepared, {.slot = takesFirstSlot ? 0 : nextSlot++,
                                              .from = isTarget ? family : own,
                                              .to = isTarget ? own : family,
                                              .procAmp = std::max(layer.procAmp, -1)});
        if (layer.conversion < 0)
            return false;
    }
    return true;
}

// RefreshProcAmps can renew only the coefficients in the first slots, so conversions with a
// ProcAmp must come there. ProcAmps of -1, 2, -1 and 0 get the slots 2, 0, 3 and 1.
void GiveProcAmpsTheFirstSlots(std::span<MediaCscEntry> conversions) {
    int32_t slot = 0;
    for (const bool hasProcAmp : {true, false}) {
        for (MediaCscEntry& entry : conversions) {
            if ((entry.procAmp >= 0) == hasProcAmp)
                entry.slot = slot++;
        }
    }
}

} // namespace

// The kernel keeps the alpha that the first source brings; where that has none, it stores the
// constants' alpha.
MediaKernelLayer DescribeKernelTarget(
    EMediaFormat format, EColourSpace space, std::span<const MediaKernelLayer> sources) {
    using enum EMediaFormat;
    // Without sources the fill counts as having no alpha, so an A8R8G8B8 target is described as
    // X8R8G8B8.
    const EMediaFormat first = sources.empty() ? X8R8G8B8 : sources[0].format;
    const bool getsAlpha = first == A8R8G8B8 || first == AYUV || first == AI44 || first == IA44 ||
                           first == A8P8 || first == A8;
    return {.kind = EKernelLayerKind::Target,
        .format = format == A8R8G8B8 && !getsAlpha ? X8R8G8B8 : format,
        .colourSpace = space,
        .fillsColour = sources.empty()};
}

EColourSpace MediaHw_DefaultColorSpace(
    EMediaFormat format, ETransferMatrix matrix, bool isExtended, uint32_t width, uint32_t height) {
    if (!MediaHw_IsYuvFormat(format) && !IsPaletted(format))
        return Rgb;
    if (format == EMediaFormat::Planar400)
        return Luma;
    const bool isBt709 = IsBt709(matrix, width, height);
    // The extended flag counts only when the matrix is known; otherwise the plain space is used.
    if (isExtended && matrix != ETransferMatrix::Unknown)
        return isBt709 ? ExtendedBt709 : ExtendedBt601;
    return isBt709 ? Bt709 : Bt601;
}

// Two formats that fail all four tests also count as one group.
bool MediaHw_IsSameFormatGroup(EMediaFormat a, EMediaFormat b) {
    return IsRgb(a) == IsRgb(b) && IsPackedYuv(a) == IsPackedYuv(b) &&
           HasTwoPlanes(a) == HasTwoPlanes(b) && HasThreePlanes(a) == HasThreePlanes(b);
}

EColourSpace ChooseCheapestFamily(std::span<const MediaKernelLayer> layers) {
    EColourSpace main = None;
    for (const MediaKernelLayer& layer : layers) {
        if (layer.kind == EKernelLayerKind::MainVideo)
            main = MediaHw_ColorSpaceFamily(layer.colourSpace);
    }
    EColourSpace best = None;
    ptrdiff_t fewest = PTRDIFF_MAX;
    // Blending in luma alone would take the colour out of all other layers, so that family comes
    // last.
    for (const EColourSpace family : {Rgb, Bt601, Bt709, Luma}) {
        const auto isOfFamily = [&](auto& layer) {
            return MediaHw_ColorSpaceFamily(layer.colourSpace) == family;
        };
        // A family that no layer has is no candidate, and luma is one only if nothing else was
        // found.
        if (std::ranges::none_of(layers, isOfFamily) || (family == Luma && best != None))
            continue;
        const ptrdiff_t count = std::ranges::count_if(
            layers, [&](auto& layer) { return NeedsConversion(layer, family); });
        // For a main video in Bt709 under one RGB layer, both families cost one conversion. Rgb is
        // tried first, but Bt709 replaces it on the tie as the main video's family.
        if (count < fewest || (count == fewest && family == main)) {
            best = family;
            fewest = count;
        }
    }
    return best;
}

bool MediaHw_PrepareKernelLayers(SPreparedLayers& prepared, EKernelLibraryMode mode) {
    const bool hasOneProcAmp = mode == EKernelLibraryMode::OneProcAmp;
    const std::span<MediaKernelLayer> layers = prepared.GetLayers();
    const EColourSpace extended = SettleSpaces(layers, hasOneProcAmp);
    // Counts layers, not conversions, so two layers that share a ProcAmp still use up two.
    if (std::ranges::count_if(layers, HasProcAmp) > CountProcAmps(mode))
        return false;
    // An extended space is kept as it is, without weighing the cost of the other families.
    prepared.internalSpace = extended != None ? extended : ChooseCheapestFamily(layers);
    prepared.conversionCount = 0;
    if (!AssignConversions(prepared))
        return false;
    if (!hasOneProcAmp)
        GiveProcAmpsTheFirstSlots(prepared.GetConversions());
    return true;
}

} // namespace Media
