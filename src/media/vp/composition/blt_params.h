// One blt of the composition renderer: its layers, their target, and what lies behind them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "media/hw/common/rectangles.h"
#include "media/hw/renderer/renderer_surface.h"
#include "media/vp/mode_report.h"
#include "media/vp/picture_choice.h"

namespace Media {

// A layer's `layerNumber`: what the layer is to the kernels. A blt has each role at most once.
enum ELayerRole : uint32_t {
    kBackgroundRole,
    kVideoRole,
    kSecondVideoRole,
    kFirstSubStreamRole, // the first of four
    kGraphicsRole = 7,
    kRoleCount,
};

// The parts of a surface's `colourWord`.
inline constexpr uint32_t kMatrixBits = 0xF;
inline constexpr uint32_t kExtendedGamutBit = 0x10;

constexpr uint32_t MakeColourWord(ETransferMatrix matrix, bool hasExtendedGamut) {
    return uint32_t(matrix) | (hasExtendedGamut ? kExtendedGamutBit : 0);
}

constexpr uint32_t GetFieldFlags(const SFieldChoice& field) {
    return (field.isInterlaced ? VpSurface::kInterlaced : 0u) |
           (field.hasBothFields ? VpSurface::kInterleavedFields : 0u) |
           (field.isBottomField ? VpSurface::kBottomField : 0u) |
           (field.isBottomFieldFirst ? VpSurface::kBottomFieldFirst : 0u);
}

struct VpBltParams {
    // Null when no layer has this role.
    VpSurface* Find(ELayerRole role) {
        for (std::optional<VpSurface>& layer : layers) {
            if (layer && layer->layerNumber == role)
                return &*layer;
        }
        return nullptr;
    }

    // After a blt the target's colour word tells which YUV the renderer has written.
    VpSurface target;
    // The layers from the bottom up, with gaps or without. Only the first may be a colour fill.
    std::array<std::optional<VpSurface>, kRoleCount> layers;
    // The video's frame before the one that is shown.
    std::optional<VpSurface> previous;
    // The modes in which the video is processed. The renderer lowers them to what it could do.
    SUsedModes used;
    // The background's colour: in the video's YUV, without video in the target's, and else in
    // BT.601. DXVA-HD gives it in RGB.
    DXVADDI_AYUVSAMPLE16 background{};
    std::optional<uint32_t> rgbBackground;
    bool isHighDefinition = false;
    // Whether the client has named a background, drawn or not; DXVA-HD always has. It only goes
    // into the batch's tag.
    bool namesBackground = false;
};

// Whether anything of a layer shows in the target's rectangle.
inline bool IsSeen(const VpSurface& layer, const RECT& area) {
    return !IsEmpty(layer.sourceRect) && !IsEmpty(Intersect(layer.destinationRect, area)) &&
           (!layer.Has(VpSurface::kPlanarAlpha) || layer.alpha > 0);
}

inline VpSurface MakeColourFill(const VpSurface& target) {
    VpSurface fill = target;
    fill.flags = VpSurface::kColourFill;
    fill.layerNumber = kBackgroundRole;
    return fill;
}

// A layer with what the blt before has left in the target, for a blt that goes on. It covers the
// whole target: a part that begins between two samples of chroma would be moved.
inline VpSurface KeepPicture(const VpSurface& target) {
    VpSurface picture = target;
    picture.sourceRect = picture.destinationRect = GetWhole(target);
    return picture;
}

} // namespace Media
