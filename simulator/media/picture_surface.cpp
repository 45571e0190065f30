#include "simulator/media/picture_surface.h"

#include <algorithm>

#include "simulator/gpu/bits.h"
#include "simulator/gpu/tiling.h"

namespace sim {

CPictureSurface::CPictureSurface(const SVideoCommand& surface, bool isGeneration6)
    : width_((isGeneration6 ? Bits(surface[2], 18, 6) : Bits(surface[2], 17, 4)) + 1),
      height_((isGeneration6 ? Bits(surface[2], 31, 19) : Bits(surface[2], 31, 18)) + 1),
      pitch_(Bits(surface[3], 19, 3) + 1), isTiled_(Bit(surface[3], 1)),
      hasInterleavedChroma_(Bit(surface[3], 27)), chromaRows_{Bits(surface[4], 13, 0),
                                                      Bits(surface[5], 15, 0)} {
    if (isTiled_ && !Bit(surface[3], 0))
        Refuse("the engine's pictures are tiled in columns, not in rows");
}

uint32_t CPictureSurface::FirstRow(size_t plane) const {
    return plane ? chromaRows_[hasInterleavedChroma_ ? 0 : plane - 1] : 0;
}

uint32_t CPictureSurface::CountRows(const SPicturePlanes& picture, size_t plane) const {
    const uint32_t rows = picture.planes[plane].height;
    return plane ? rows : std::min(rows, RoundUp(height_, 16));
}

void CPictureSurface::CheckPlaces(const SPicturePlanes& picture) const {
    for (size_t one = 1; one < picture.planes.size(); ++one) {
        for (size_t other = 0; other < (hasInterleavedChroma_ ? 1 : one); ++other) {
            if (FirstRow(one) < FirstRow(other) + CountRows(picture, other) &&
                FirstRow(other) < FirstRow(one) + CountRows(picture, one))
                Refuse("the planes that begin in rows ", FirstRow(other), " and ", FirstRow(one),
                    " run into each other");
        }
    }
}

template <class Move>
void CPictureSurface::ForEachPixel(const SPicturePlanes& picture, ERows rows, Move move) const {
    CheckPlaces(picture);
    const ETiling tiling = isTiled_ ? ETiling::Y : ETiling::Linear;
    const uint32_t step = rows == ERows::All ? 1 : 2;
    for (uint32_t i = 0; i < picture.planes.size(); ++i) {
        const SPicturePlanes::SPlane& plane = picture.planes[i];
        const bool isInterleaved = i && hasInterleavedChroma_;
        const uint32_t firstRow = FirstRow(i), most = CountRows(picture, i);
        const uint32_t bytes = isInterleaved ? 2 : 1, shift = isInterleaved ? i - 1 : 0;
        const uint32_t width = std::min(plane.width, pitch_ / bytes);
        for (uint32_t y = rows == ERows::Bottom; y < most; y += step) {
            for (uint32_t x = 0; x < width; ++x)
                move(plane.Row(y)[x], TiledOffset(tiling, pitch_, x * bytes + shift, firstRow + y));
        }
    }
}

void CPictureSurface::Load(const SRegion& memory, const SPicturePlanes& picture, ERows rows) const {
    ForEachPixel(
        picture, rows, [&](uint8_t& pixel, uint64_t offset) { pixel = *memory.Read(offset, 1); });
}

void CPictureSurface::Store(
    const SRegion& memory, const SPicturePlanes& picture, ERows rows) const {
    ForEachPixel(picture, rows,
        [&](const uint8_t& pixel, uint64_t offset) { *memory.Write(offset, 1) = pixel; });
}

} // namespace sim
