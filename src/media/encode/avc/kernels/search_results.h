// How the kernels that look at the reduced pictures lay out what they find.
#pragma once

#include "media/encode/kernels/block_grid.h"
#include "media/encode/kernels/surface_records.h"

namespace Media {

constexpr uint32_t AlignResultPitch(uint32_t bytes) {
    return (bytes + 63) & ~63u;
}

// A reduced block has four rows of 32 bytes.
constexpr SRowLayout GetVectorLayout(bool isVorn6, SBlockGrid reduced) {
    return {
        isVorn6 ? reduced.columns * 32 : AlignResultPitch(reduced.columns * 32), reduced.rows * 4};
}
// The layout with room for the vectors of two fields.
constexpr SRowLayout GetWholeVectorLayout(SBlockGrid frame, uint32_t factor) {
    const SRowLayout field = GetVectorLayout(false, frame.GetField().Reduce(factor));
    return {field.pitch, 2 * field.rows};
}

// A reduced block has four rows of eight bytes, and the results are read eight rows at a time.
constexpr SRowLayout GetDistortionLayout(SBlockGrid reduced) {
    return {AlignResultPitch(reduced.columns * 8), (reduced.rows * 4 + 7) & ~7u};
}

} // namespace Media
