// Surface states, samplers and border colours as generation 6 reads them.
#pragma once

#include "commands/indirect_state.h"

namespace V6HDL::Vorn6 {

// The fields that generation 6 has beside those of SurfaceState.
struct SurfaceFields {
    static constexpr Flag kAllCubeFaces{0, 9};
    static constexpr Field<> kLastRow{2, 31, 19};
    static constexpr Field<> kLastColumn{2, 18, 6};
    // For a texture the number of its mip levels less one; for a render target, which mip level is
    // drawn into.
    static constexpr Field<> kLevels{2, 5, 2};
    static constexpr Field<> kPitchLess1{3, 20, 3};
    static constexpr Flag kTiled{3, 1};
    static constexpr Flag kTiledY{3, 0};
    static constexpr Field<> kFirstLevel{4, 31, 28};
    static constexpr Field<> kFirstSlice{4, 27, 17};
    static constexpr Field<> kSliceExtent{4, 16, 8};
    static constexpr Field<> kSampleCountCode{4, 6, 4};
    // Mip levels begin at multiples of four rows, and not of two.
    static constexpr Flag kAlignToFourRows{5, 24};
    static constexpr Field<> kMemoryControl{5, 17, 16};
};

// A buffer has no width or height: the number of its last element is spread over the three sizes.
constexpr void SetLastElement(SurfaceState& surface, uint32_t last) {
    surface.Set(SurfaceFields::kLastColumn, last & 0x7F);
    surface.Set(SurfaceFields::kLastRow, last >> 7 & 0x1FFF);
    surface.Set(SurfaceState::kLastSlice, last >> 20 & 0x7F);
}

inline constexpr SurfaceState kNullSurface{{{0xE31C0000, 0, 0, 3}}};

// The fields that generation 6 has beside those of SamplerState.
struct SamplerFields {
    static constexpr uint32_t kLodFractionBits = 6;

    static constexpr Flag kFiltersDiffer{0, 27};
    static constexpr Field<int32_t> kLodBias{0, 13, 3};
    static constexpr Field<> kCompareFunction{0, 2, 0};
    static constexpr Field<> kLeastLod{1, 31, 22};
    static constexpr Field<> kGreatestLod{1, 21, 12};
    static constexpr Field<> kCubeControl{1, 9, 9};
    // What is read beyond the edges of a texture, along each of the coordinates u, v and w.
    static constexpr Field<ESamplerAddressing> kAddressModes[] = {{1, 8, 6}, {1, 5, 3}, {1, 2, 0}};
};

inline constexpr SamplerState kDefaultSampler{{{0xA0000000, 0x200, 0, 0x7E000}}};

// The border's colour in every form that a texture may have, each as red, green, blue and alpha.
// The signed forms are sign and magnitude.
struct BorderColor {
    uint8_t unorm8[4];
    float float32[4];
    uint16_t float16[4];
    uint16_t unorm16[4];
    uint16_t snorm16[4];
    uint8_t snorm8[4];
};
static_assert(sizeof(BorderColor) == 48);

} // namespace V6HDL::Vorn6
