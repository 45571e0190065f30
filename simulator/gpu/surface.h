// A surface as its state describes it: where each texel of each level, slice and sample lies.
#pragma once

#include <algorithm>

#include "simulator/gpu/format.h"
#include "simulator/gpu/memory.h"
#include "simulator/gpu/surface_state.h"

namespace sim {

struct STexel {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t slice = 0; // or face
    uint32_t level = 0;
    uint32_t sample = 0;
};

struct SSurface : SSurfaceState {
    // Decodes the eight words of a surface state.
    static SSurface Decode(const std::array<uint32_t, 8>& state, bool isTarget, uint32_t generation,
        const CMemory& memory);

    // Works out where levels and slices begin. Call it when all fields of the surface are set.
    void LayOut(uint32_t generation);

    uint32_t Width(uint32_t level) const { return std::max(width >> level, 1u); }
    uint32_t Height(uint32_t level) const { return std::max(height >> level, 1u); }
    uint32_t Slices(uint32_t level) const;

    // Answers a texel's place in the picture of all levels and slices, with interleaved samples as
    // pixels.
    SPoint PlaceOf(const STexel& texel) const;
    uint64_t OffsetOf(const STexel& texel) const;

    // Load and Store read and write the texel in memory, and take no notice of a fast clear that
    // covers it.
    Vector4 Load(const STexel& texel) const;
    void Store(const STexel& texel, const Vector4& value, uint32_t channels = 0xF) const;

    // --- Fast clears. The auxiliary surface has a bit for each block of pixels that is to be taken
    // for the clear colour.
    bool HasAuxiliary() const { return !auxiliary.bytes.empty(); }
    SPoint ClearBlock() const;
    // With several samples, each pixel has control data of its own, of this size.
    uint32_t ControlBytes() const { return samples == 4 ? 1 : 4; }
    bool IsFastCleared(uint32_t x, uint32_t y) const;
    void MarkFastCleared(uint32_t x, uint32_t y) const;
    // Writes the clear colour into the pixel's block, if a fast clear has only marked the block so
    // far.
    void ResolveFastClear(uint32_t x, uint32_t y) const;

    const SFormat* format = nullptr;
    SRegion memory;
    SRegion auxiliary;
    uint32_t auxiliaryPitch = 0;
    Vector4 clearColour = {};

private:
    SPoint AlignedSize(uint32_t level) const;
    uint64_t ClearBitOf(uint32_t x, uint32_t y) const;

    std::array<SPoint, 16> levelOrigins_ = {};
    uint32_t sliceHeight_ = 0;
};

} // namespace sim
