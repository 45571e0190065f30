// What a render pass is asked to do, and which part of a frame it reads.
#pragma once

#include <cstdint>

#include "media/os/media_format.h"

namespace Media {

namespace RenderFlag {

enum : uint32_t {
    kFill = 1u << 0,
    kKernelDenoise = 1u << 1,
    kSamplerDenoise = 1u << 2,
    kFastDeinterlace = 1u << 3,
    kOneField = 1u << 4,
    kMotionAdaptive = 1u << 5,
    kSamplerDeinterlace = 1u << 6,
    kDetail = 1u << 7,
    kBilinear = 1u << 8,
    kStrongReduction = 1u << 9,
    // Each field is scaled by a pass of its own.
    kFirstOfFields = 1u << 10,
    kSecondOfFields = 1u << 11,
    kConstriction = 1u << 12,
    kHighQuality = 1u << 13,
    kPolyphase = 1u << 14,
    kPolyphaseEnlarging = 1u << 15,
    kAdaptiveScaling = 1u << 16,
    kSharpness = 1u << 17,
    kPaletteBlend = 1u << 18,
    kAyuvBlend = 1u << 19,
    kProcAmp = 1u << 20,
    kToRgb = 1u << 21,
    // The next six flags are the work of the enhancement unit.
    kUnitToRgb = 1u << 22,
    kUnitProcAmp = 1u << 23,
    kDetectSkin = 1u << 24,
    kEnhanceSkin = 1u << 25,
    kAdaptiveContrast = 1u << 26,
    kColourControl = 1u << 27,
    // The next four flags are added when a kernel is selected.
    kLastPass = 1u << 28,
    kPointSampling = 1u << 29,
    kPlanarToPlanar = 1u << 30,
    kFill565 = 1u << 31,

    kAnyDenoise = kKernelDenoise | kSamplerDenoise,
    kDndiSampler = kSamplerDenoise | kSamplerDeinterlace,
    kNeedsReference = kFastDeinterlace | kMotionAdaptive | kSamplerDeinterlace,
    kBothFields = kFirstOfFields | kSecondOfFields,
    kAnyBilinear = kBilinear | kStrongReduction | kConstriction,
    kAnyPolyphase = kPolyphase | kPolyphaseEnlarging,
    kAdaptiveScaler = kAdaptiveScaling | kSharpness,
    // Positions in the source are fractions of its size.
    kSampledScaling = kAnyBilinear | kAnyPolyphase | kAdaptiveScaler,
    kAnyBlend = kPaletteBlend | kAyuvBlend,
    kAnyProcAmp = kProcAmp | kUnitProcAmp,
    kAnyToRgb = kToRgb | kUnitToRgb,
    kEnhancementUnit = 0x3Fu << 22,
    kAnyWork = kLastPass - 1,
};

} // namespace RenderFlag

// What decides the size of the surface that a pass leaves for the next.
enum class EPassSize { Source, Target, Constriction };

struct VpPassRequest {
    bool Has(uint32_t anyFlag) const { return flags & anyFlag; }

    EMediaFormat source = EMediaFormat::None;
    EMediaFormat target = EMediaFormat::None;
    uint32_t flags = 0;

    // The fields from here on are filled in when a kernel is selected. That also changes the target
    // and the flags to those of the kernel.
    int32_t kernel = 0;
    EPassSize size = EPassSize::Source;
    uint32_t remainingFlags = 0;
    bool upsamplesChroma = false;
};

} // namespace Media
