#include "simulator/runtime/allocation_record.h"

#include <algorithm>
#include <array>
#include <bit>

#include "simulator/eu/generation.h"
#include "simulator/runtime/adapter_block.h"

namespace sim {
namespace {

using R = SAllocationRecord;

constexpr uint64_t kLargestAllocation = 1u << 30;
constexpr uint32_t kLargestSide = 1u << 27;

constexpr bool IsIn(uint32_t value, uint32_t first, uint32_t last) {
    return value >= first && value <= last;
}

class CLayout {
public:
    CLayout(SAllocationRecord& record, const CAdapterBlock& adapter)
        : r_(record), adapter_(adapter), isSeventh_(adapter.Generation() >= eu::kGeneration7) {}

    bool Fill() {
        if (r_.width > kLargestSide || r_.height > kLargestSide || r_.lastLevel > 14 ||
            r_.depth > 2048 || r_.arraySize > 2048)
            return false;
        ChooseAlignments();
        if (IsIn(r_.format, 19, 34))
            return FillPlanes();
        switch (r_.type) {
        case 1:
        case 2:
        case R::kCube:
        case 8:
        case 9:
        case 10:
        case 19:
        case 20:
        case 22:
        case 26:
            return FillLevels();
        case R::kVolume:
            return FillVolume();
        case R::kBuffer:
            return FillSizes(uint64_t{r_.width} * std::max(r_.arraySize, 1u), r_.height);
        default:
            return r_.type != 7 && IsIn(r_.type, 5, 25) && FillSizes(r_.width, r_.height);
        }
    }

private:
    bool IsCompressed() const { return IsIn(r_.format, 9, 18); }
    bool IsPackedVideo() const { return IsIn(r_.format, 35, 38); }
    bool IsStencil() const { return r_.usage & R::kStencil; }

    // Whether the samples of a pixel lie side by side. Otherwise each sample has a slice of its
    // own.
    bool AreSamplesInterleaved() const {
        return !isSeventh_ || r_.usage & (R::kDepth | R::kStencil);
    }

    void ChooseAlignments() {
        if (r_.alignX || r_.alignY)
            return;
        r_.alignX = r_.alignY = 4;
        if (IsCompressed()) {
            r_.alignX = r_.format == 18 ? 8 : 4;
        } else if (IsPackedVideo()) {
            r_.alignY = 2;
        } else if (r_.usage & (R::kDepth | R::kHierarchicalDepth)) {
            r_.alignX = isSeventh_ && r_.bitsPerPixel == 16 ? 8 : 4;
        } else if (IsStencil()) {
            r_.alignX = 8;
            r_.alignY = isSeventh_ ? 8 : 4;
        } else if (!isSeventh_ && HasShortRowsOnSixth()) {
            r_.alignY = 2;
        }
    }

    // Whether a surface of generation 6 has a vertical alignment of 2 rather than 4. Some adapters
    // want that for all surfaces, and some for those whose sizes are no powers of two.
    bool HasShortRowsOnSixth() const {
        const bool hasOddSize = !std::has_single_bit(r_.width) || !std::has_single_bit(r_.height);
        return r_.samples < 2 && (r_.bitsPerPixel == 96 || adapter_.IsSet(46, 14) ||
                                     (hasOddSize && adapter_.IsSet(44, 12)));
    }

    uint32_t PitchAlignment() const {
        if (r_.usage & R::kOnlyLinear)
            return 1;
        if (r_.usage & R::kScanOut || r_.type == 22)
            return 512;
        if (r_.usage & (R::kStencil | R::kHierarchicalDepth))
            return 128;
        if (r_.usage & (R::kDepth | R::kFlipChain) || IsIn(r_.type, 8, 10) || r_.type == 20)
            return 64;
        constexpr uint32_t kPictures =
            R::kTexture | R::kTarget | R::kSampleControl | R::kVideo | R::kCompressedVideo;
        return r_.usage & kPictures ? 32 : 1;
    }

    uint64_t RowBytes(uint32_t level) const {
        uint32_t width = std::max(r_.width >> level, 1u);
        if (r_.samples >= 4 && AreSamplesInterleaved())
            width = RoundUp(width, 2) * r_.samples / 2;
        width = RoundUp(width, r_.alignX);
        width = IsCompressed() ? width / r_.alignX : IsStencil() ? 2 * width : width;
        return uint64_t{width} * r_.bitsPerPixel / 8;
    }

    uint32_t AlignedHeight(uint32_t level) const {
        uint32_t height = std::max(r_.height >> level, 1u);
        if (r_.samples >= 4 && AreSamplesInterleaved())
            height = RoundUp(height, 2) * 2;
        return RoundUp(height, r_.alignY);
    }

    uint32_t ToRows(uint32_t height) const {
        return IsCompressed() ? height / r_.alignY : IsStencil() ? height / 2 : height;
    }

    uint32_t Rows(uint32_t level) const { return ToRows(AlignedHeight(level)); }

    uint32_t RowsOfSlice() {
        r_.slicesHoldOneLevel =
            isSeventh_
                ? !r_.lastLevel && !(r_.usage & (R::kDepth | R::kStencil | R::kHierarchicalDepth))
                : IsStencil();
        if (r_.slicesHoldOneLevel)
            return Rows(0);
        return ToRows(AlignedHeight(0) + AlignedHeight(1) + (isSeventh_ ? 12 : 11) * r_.alignY);
    }

    // Places the mip levels: level 1 lies below level 0, level 2 beside level 1, and the others
    // below level 2.
    bool FillLevels() {
        uint32_t lowerRight = 0;
        for (uint32_t level = 1; level <= r_.lastLevel; ++level) {
            r_.levels.column[level] = level > 1 ? RowBytes(1) : 0;
            r_.levels.row[level] = Rows(0) + lowerRight;
            lowerRight += level > 1 ? Rows(level) : 0;
        }
        uint64_t rows = Rows(0);
        if (r_.lastLevel)
            rows += RoundUp(std::max(Rows(1), lowerRight), r_.alignY);

        const uint32_t elements = (r_.type == R::kCube ? 6 : 1) * std::max(r_.arraySize, 1u);
        const uint32_t slicesEach = AreSamplesInterleaved() ? 1 : std::max(r_.samples, 1u);
        const uint32_t rowsEach = elements * slicesEach > 1 ? slicesEach * RowsOfSlice() : 0;
        if (rowsEach)
            rows = uint64_t{elements} * rowsEach;

        const uint64_t lowerBytes = r_.lastLevel > 1 ? RowBytes(1) + RowBytes(2) : 0;
        r_.placement = (r_.placement & ~R::kLevelsRight) | R::kLevelsBelow;
        if (!FillSizes(std::max(RowBytes(0), lowerBytes), PaddedRows(rows)))
            return false;
        if (elements > 1)
            std::ranges::fill(r_.levels.sliceSpacing, rowsEach * r_.pitch[0]);
        return true;
    }

    // Places the slices of a volume: those of level n lie in rows of 2^n.
    bool FillVolume() {
        uint64_t bytes = 0;
        uint64_t rows = 0;
        for (uint32_t level = 0; level <= r_.lastLevel; ++level) {
            const uint32_t slices = std::max(r_.depth >> level, 1u);
            r_.volume.row[level] = rows;
            bytes = std::max(bytes, std::min(1u << level, slices) * RowBytes(level));
            rows += uint64_t{RoundUp(slices, 1u << level) >> level} * Rows(level);
        }
        if (!FillSizes(bytes, PaddedRows(rows)))
            return false;
        r_.volume.slicePitch = r_.pitch[0] * Rows(0);
        return true;
    }

    // Adds rows for formats of which the sampler reads beyond the last row.
    uint64_t PaddedRows(uint64_t rows) const {
        const bool readsAhead = IsPackedVideo() || r_.bitsPerPixel == 96 || r_.bitsPerPixel == 48;
        return (rows + (readsAhead ? 2 : 0) + 1) / 2 * 2;
    }

    bool FillPlanes() {
        const uint32_t h = r_.height;
        const uint32_t half = (h + 1) / 2;
        const uint32_t shrink = r_.format == 26 ? 4 : 2;
        const bool arePlanesPacked = IsIn(r_.format, 23, 26);
        const bool isStacked =
            r_.format == 19 || r_.format == 21 || r_.format == 28 || r_.format == 30;
        const bool isFull = r_.format == 27 || r_.format == 29 || r_.format == 31;
        const auto chromaBytes = [&](uint64_t pitch) {
            return uint64_t{RoundUp(pitch, shrink)} * RoundUp(h, shrink) / (shrink * shrink);
        };
        if (!r_.width)
            return false;

        uint64_t rows = h + half;
        if (arePlanesPacked)
            rows = h + (2 * chromaBytes(r_.width) + r_.width - 1) / r_.width;
        else if (isStacked || isFull)
            rows = isFull ? 3 * h : h + 2 * half;
        else if (r_.format == 32 || r_.format == 34)
            rows = 2 * h;

        const bool hasNarrowChroma = arePlanesPacked || r_.format == 32;
        if (hasNarrowChroma || h % 2 || (isStacked && half % 2))
            r_.placement &= ~(R::kTiledX | R::kTiledY);
        if (!FillSizes(RoundUp(r_.width, hasNarrowChroma ? 64 * shrink : 64), RoundUp(rows, 2)))
            return false;

        const uint64_t pitch = r_.pitch[0];
        std::array<uint64_t, 2> chroma = {pitch * h, pitch * h};
        if (arePlanesPacked)
            chroma[1] += chromaBytes(pitch);
        else if (isStacked || isFull)
            chroma[1] += pitch * (isFull ? h : half);
        else if (r_.format == 20 || r_.format == 22)
            chroma[1] += pitch / 2;
        if (r_.format == 19 || r_.format == 20 || r_.format == 25 || r_.format == 26)
            std::swap(chroma[0], chroma[1]);
        for (uint32_t i = 0; i < 2; ++i) {
            r_.planes.column[2 + i] = chroma[i] % pitch;
            r_.planes.row[2 + i] = chroma[i] / pitch;
        }
        return true;
    }

    bool FillSizes(uint64_t rowBytes, uint64_t rows) {
        const ETiling tiling = r_.Tiling();
        if (!rowBytes || !rows || rowBytes > kLargestAllocation || rows > kLargestAllocation)
            return false;
        const uint32_t pitch = RoundUp(rowBytes, std::max(PitchAlignment(), TileWidth(tiling)));
        const uint64_t size = uint64_t{pitch} * RoundUp(rows, TileHeight(tiling));
        if (size > kLargestAllocation)
            return false;
        std::ranges::fill(r_.pitch, pitch);
        std::ranges::fill(r_.size, RoundUp(size, kTileBytes));
        r_.baseAlignment = kTileBytes;

        const uint32_t kept = tiling == ETiling::Y   ? R::kTiledY
                              : tiling == ETiling::X ? R::kTiledX
                                                     : R::kLinear;
        r_.placement = (r_.placement & ~(R::kTiledX | R::kTiledY | R::kLinear)) | kept;
        r_.layout |= kept << 1;
        if (tiling != ETiling::Linear) {
            r_.tileWidth = TileWidth(tiling);
            r_.tileHeight = TileHeight(tiling);
            r_.tileBytes = kTileBytes;
            r_.greatestTiledPitch = (isSeventh_ ? 256 : 128) * 1024;
        }
        return true;
    }

    SAllocationRecord& r_;
    const CAdapterBlock& adapter_;
    const bool isSeventh_;
};

} // namespace

bool LayOut(SAllocationRecord& record, const CAdapterBlock& adapter) {
    return CLayout(record, adapter).Fill();
}

} // namespace sim
