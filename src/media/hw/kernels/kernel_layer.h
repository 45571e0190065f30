// A composition as the search for its kernel sees it: the sources from the bottom up, then the
// target. The array of these is also the key under which the linked kernel is kept.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/hw/common/colour_matrix.h"
#include "media/os/media_format.h"

namespace Media {

// What a layer is to the kernel. Further sub-streams and references have numbers without a name.
enum class EKernelLayerKind : int32_t {
    None = -1,
    Background,
    MainVideo,
    SubStream,
    Reference,
    Target = 15
};

enum class EKernelSampling : int32_t {
    Unset = -2,
    Bilinear = 2,
    Reducing, // the layer is shrunk to a third of its size or less
    FieldsBilinear,
    FieldsReducing,
    Adaptive,
};

// How the plain sampler takes a layer. The reductions are the source's size over that at which it
// is drawn; a field has half the rows of its frame.
constexpr EKernelSampling GetPlainSampling(float reductionX, float reductionY, bool isField) {
    return reductionX >= 3 || reductionY >= (isField ? 6 : 3) ? EKernelSampling::Reducing
                                                              : EKernelSampling::Bilinear;
}

enum class EKernelBlend : int32_t {
    Unset = -2,
    Opaque = 1,
    AlternateAlpha,
    ConstantAlpha,
    PixelAlpha,
    FourBitAlpha,
};

// How a layer with alpha in each pixel is blended. The paletted formats AI44 and IA44 have four
// bits of alpha.
constexpr EKernelBlend GetPixelAlphaBlend(EMediaFormat format) {
    return format == EMediaFormat::AI44 || format == EMediaFormat::IA44 ? EKernelBlend::FourBitAlpha
                                                                        : EKernelBlend::PixelAlpha;
}

struct MediaKernelLayer {
    EKernelLayerKind kind = EKernelLayerKind::None;
    EMediaFormat format = EMediaFormat::None;
    // None: the layer is in whichever space the kernel blends, as a palette is converted into that.
    EColourSpace colourSpace = EColourSpace::None;
    EKernelSampling sampling = EKernelSampling::Unset;
    int16_t fillsColour = 0;
    int16_t hasLumaKey = 0;
    EKernelBlend blend = EKernelBlend::Unset;
    int32_t procAmp = -1;    // index into the library's table
    int32_t conversion = -1; // set by MediaHw_PrepareKernelLayers

    bool operator==(const MediaKernelLayer&) const = default;
};
static_assert(sizeof(MediaKernelLayer) == 32);

// Describes the target, which is the last layer of a kernel that draws these sources, from the
// bottom up. A target in YUV later takes the space of the main video, if that is YUV.
MediaKernelLayer DescribeKernelTarget(
    EMediaFormat format, EColourSpace space, std::span<const MediaKernelLayer> sources);

struct MediaCscEntry {
    // The coefficients of the first slots come with the constants; those of the others are in the
    // code.
    int32_t slot = 0;
    EColourSpace from = EColourSpace::None;
    EColourSpace to = EColourSpace::None;
    int32_t procAmp = -1;
    int32_t procAmpVersion = 0;
    CscCoefficients coefficients{};
};

// The layers with their colour spaces settled, and the conversions between those.
struct SPreparedLayers {
    static constexpr uint32_t kMostLayers = 10;
    static constexpr uint32_t kMostConversions = 6;

    std::span<MediaKernelLayer> GetLayers() { return {layers.data(), layerCount}; }
    std::span<const MediaKernelLayer> GetLayers() const { return {layers.data(), layerCount}; }
    std::span<MediaCscEntry> GetConversions() { return {conversions.data(), conversionCount}; }
    // Null when no conversion has this slot.
    const MediaCscEntry* FindConversion(int32_t slot) const {
        for (uint32_t index = 0; index < conversionCount; ++index) {
            if (conversions[index].slot == slot)
                return &conversions[index];
        }
        return nullptr;
    }

    std::array<MediaKernelLayer, kMostLayers> layers{};
    uint32_t layerCount = 0;
    EColourSpace internalSpace = EColourSpace::None;
    std::array<MediaCscEntry, kMostConversions> conversions{};
    uint32_t conversionCount = 0;
};

} // namespace Media
