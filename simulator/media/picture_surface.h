// Where the pixels of the engine's pictures lie in memory, as the command VideoSurface tells it.
#pragma once

#include "simulator/gpu/memory.h"
#include "simulator/media/software_decoder.h"
#include "simulator/media/video_reader.h"

namespace sim {

// The rows of a frame, or of one of its fields.
enum class ERows { All, Top, Bottom };

class CPictureSurface {
public:
    CPictureSurface(const SVideoCommand& surface, bool isGeneration6);

    uint32_t Width() const { return width_; }
    uint32_t Height() const { return height_; }

    // Load copies pixels from memory into a picture, Store from a picture into memory. They copy
    // the whole macroblocks that both have, and refuse a surface whose planes overlap.
    void Load(const SRegion& memory, const SPicturePlanes& picture, ERows rows = ERows::All) const;
    void Store(const SRegion& memory, const SPicturePlanes& picture, ERows rows = ERows::All) const;

private:
    uint32_t FirstRow(size_t plane) const;
    uint32_t CountRows(const SPicturePlanes& picture, size_t plane) const;
    void CheckPlaces(const SPicturePlanes& picture) const;
    template <class Move>
    void ForEachPixel(const SPicturePlanes& picture, ERows rows, Move move) const;

    uint32_t width_;
    uint32_t height_;
    uint32_t pitch_;
    bool isTiled_;
    bool hasInterleavedChroma_;
    uint32_t chromaRows_[2]; // the rows where the planes of Cb and Cr begin
};

} // namespace sim
