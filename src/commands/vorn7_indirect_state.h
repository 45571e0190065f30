// Surface states, samplers, border colours and viewports as generation 7 reads them.
#pragma once

#include "commands/indirect_state.h"

namespace V6HDL::Vorn7 {

// The fields that generation 7 has beside those of SurfaceState.
struct SurfaceFields {
    static constexpr uint32_t kCached = 3; // a value of kMemoryControl
    static constexpr uint32_t kLodFractionBits = 8;
    static constexpr uint32_t kAuxiliaryPitchUnit = 128;

    static constexpr Flag kIsArray{0, 28};
    // Mip levels begin at multiples of four rows and eight columns, and not of two rows and four
    // columns.
    static constexpr Field<> kAlignToFourRows{0, 17, 16};
    static constexpr Flag kAlignToEightColumns{0, 15};
    static constexpr Flag kTiled{0, 14};
    static constexpr Flag kTiledY{0, 13};
    // The slices of an array have no room for mip levels between them. Generation 6 has
    // kMipsToTheRight in the place of this bit.
    static constexpr Flag kPacksSlices{0, 10};
    static constexpr Field<> kLastRow{2, 29, 16};
    static constexpr Field<> kLastColumn{2, 13, 0};
    static constexpr Field<> kPitchLess1{3, 18, 0};
    static constexpr Field<> kFirstSlice{4, 28, 18};
    static constexpr Field<> kSliceExtent{4, 17, 7};
    // The samples of a pixel lie side by side, as in a depth buffer, and not in slices.
    static constexpr Flag kInterleavedSamples{4, 6};
    static constexpr Field<> kSampleCountCode{4, 5, 3};
    static constexpr Field<> kMemoryControl{5, 19, 16};
    static constexpr Field<> kFirstLevel{5, 7, 4};
    // For a texture the number of its mip levels less one; for a render target, which mip level is
    // drawn into.
    static constexpr Field<> kLevels{5, 3, 0};
    static constexpr Offset kAuxiliaryAddress{6, 31, 12};
    static constexpr Field<> kAuxiliaryPitchLess1{6, 11, 3};
    static constexpr Flag kAuxiliaryEnable{6, 0};
    // The row where chroma begins, for a surface whose luma and chroma are sampled as one plane.
    // Takes the place of the three auxiliary fields.
    static constexpr Field<> kChromaRow{6, 13, 0};
    // The colour of pixels that were cleared fast: red, green, blue and alpha, each 0 or 1.
    static constexpr Flag ClearColor(uint32_t channel) { return {7, 31 - channel}; }
    // Which channel of the format, or which constant, a kernel reads as red, green, blue and alpha.
    // With 0 here it reads nothing.
    static constexpr Field<> kChannelSelects{7, 27, 16};
    static constexpr uint32_t kEachChannelItself = 0x977;
    static constexpr Field<> kLeastLod{7, 11, 0};
};

// A buffer has no width or height: the number of its last element is spread over the three sizes.
constexpr void SetLastElement(SurfaceState& surface, uint32_t last) {
    surface.Set(SurfaceFields::kLastColumn, last & 0x7F);
    surface.Set(SurfaceFields::kLastRow, last >> 7 & 0x3FFF);
    surface.Set(SurfaceState::kLastSlice, last >> 21 & 0x3FF);
}

inline constexpr SurfaceState kNullSurface{{{0xE31D6000, 0, 0, 3}}};

// The fields that generation 7 has beside those of SamplerState.
struct SamplerFields {
    static constexpr uint32_t kLodFractionBits = 8;

    static constexpr Field<int32_t> kLodBias{0, 13, 1};
    static constexpr Flag kEllipticAnisotropy{0, 0};
    static constexpr Field<> kLeastLod{1, 31, 20};
    static constexpr Field<> kGreatestLod{1, 19, 8};
    static constexpr Field<> kCompareFunction{1, 3, 1};
    static constexpr Field<> kCubeControl{1, 0, 0};
    // What is read beyond the edges of a texture, along each of the coordinates u, v and w.
    static constexpr Field<ESamplerAddressing> kAddressModes[] = {{3, 8, 6}, {3, 5, 3}, {3, 2, 0}};
};

inline constexpr SamplerState kDefaultSampler{{{0xA0000001, 1, 0, 0x7E000}}};

// The border's colour in every form that a texture may have, each as red, green, blue and alpha.
struct BorderColor {
    uint8_t unorm8[4];
};

struct Viewport {
    static constexpr uint32_t kAlignment = 64;

    SetupViewport setup;
    ClipViewport guardBand;
    uint32_t unused[4] = {};
};
static_assert(sizeof(Viewport) == 64);

} // namespace V6HDL::Vorn7
