// What goes to the kernel-mode driver with every call about an overlay.
#pragma once

#include <cstdint>

#include "platform/record_layout.h"

namespace D3d {

enum class EOverlayMode : uint32_t {
    BeforeDirect3D9 = 1,
    // Flips are commands on a GPU context of their own, in step with the drawing.
    Synchronised = 3,
    Unsynchronised = 4,
};

struct SOverlayColorControls {
    enum : uint32_t {
        kGamma = 0x1,
        kBrightness = 0x2,
        kContrast = 0x4,
        kHue = 0x8,
        kSaturation = 0x10,
        kColorEnable = 0x20,
        kSharpness = 0x40,
    };

    uint32_t given;
    int32_t brightness;
    int32_t contrast;
    int32_t gamma;
    int32_t hue;
    int32_t saturation;
    int32_t colorEnable;
    int32_t sharpness;
};

struct SOverlayPrivateData {
    uint32_t flags;
    uint32_t flipFlags;
    uint32_t destinationKey[2]; // low and high
    uint32_t sourceKey[2];
    // Whether the kernel-mode driver may stretch into the intermediate surfaces by itself.
    uint8_t mayScale;
    uint8_t hasColorControls;
    uint8_t reserved26[2];
    SOverlayColorControls colorControls;
    uint32_t reserved60;
    const void* resource;
    uint32_t subresource;
    EOverlayMode mode;
    // Whether the call only tells of an intermediate surface, and of which.
    uint32_t isAnnouncement;
    uint32_t announcedIndex;
};
TESK_LAYOUT(SOverlayPrivateData, 88, (flags, 0), (flipFlags, 4), (destinationKey, 8),
    (sourceKey, 16), (mayScale, 24), (hasColorControls, 25), (colorControls.given, 28),
    (colorControls.brightness, 32), (colorControls.contrast, 36), (colorControls.gamma, 40),
    (colorControls.hue, 44), (colorControls.saturation, 48), (colorControls.colorEnable, 52),
    (colorControls.sharpness, 56), (resource, 64), (subresource, 72), (mode, 76),
    (isAnnouncement, 80), (announcedIndex, 84));

} // namespace D3d
