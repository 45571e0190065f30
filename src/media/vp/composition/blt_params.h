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

// What a layer is to the kernels: its `layerNumber`. A blt has each at most once.
enum ELayerRole : uint32_t {
    kBackgroundRole,
    kVideoRole,
    kSecondVideoRole,
    kFirstSubStreamRole, // of four
    kGraphicsRole = 7,
    kRoleCount,
};

// A surface's `colourWord`.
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
    // Null where there is none.
    VpSurface* Find(ELayerRole role) {
        for (std::optional<VpSurface>& layer : layers) {
            if (layer && layer->layerNumber == role)
                return &*layer;
        }
        return nullptr;
    }

    // The renderer answers in its colour word which YUV it has written.
    VpSurface target;
    // From the bottom up, with gaps or without. Only the first may be a colour fill.
    std::array<std::optional<VpSurface>, kRoleCount> layers;
    // The frame before the video's.
    std::optional<VpSurface> previous;
    // Of the video. The renderer lowers them to what it could do.
    SUsedModes used;
    // In the video's YUV, without video in the target's, and else in BT.601; DXVA-HD gives it in
    // RGB.
    DXVADDI_AYUVSAMPLE16 background{};
    std::optional<uint32_t> rgbBackground;
    bool isHighDefinition = false;
    // Whether the client has named one, drawn or not; DXVA-HD always has. For the batch's tag.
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

// What the blt before has left in the target, for one that goes on. All of it: a part that begins
// between two samples of chroma would be moved.
inline VpSurface KeepPicture(const VpSurface& target) {
    VpSurface picture = target;
    picture.sourceRect = picture.destinationRect = GetWhole(target);
    return picture;
}

} // namespace Media
