#include "media/decode/jpeg/jpeg_picture.h"

#include <algorithm>

#include "dovr3d/base/rounding.h"
#include "media/decode/jpeg/jpeg_tables.h"

namespace Media {

using namespace V6HDL;

namespace {

struct SChromaType {
    uint32_t mcuWidth;
    uint32_t mcuHeight;
    uint32_t surfaceFormat;
    uint32_t chromaHalves; // a chroma plane's height, in halves of the luma's
};

constexpr SChromaType kChromaTypes[] = {
    {8, 8, 12, 0},  // 4:0:0
    {16, 16, 4, 1}, // 4:2:0
    {16, 8, 6, 2},  // 4:2:2, horizontal
    {8, 8, 0, 2},   // 4:4:4
    {32, 8, 5, 2},  // 4:1:1
    {8, 16, 6, 1},  // 4:2:2, vertical
    {16, 16, 6, 2}, // halved both ways, with four luma blocks
    {16, 16, 6, 1},
};

// The largest width and height that the surface command can tell.
constexpr uint32_t kLargestSide = 1 << 14;

} // namespace

std::optional<CJpegPicture> CJpegPicture::From(const SJpegParameters& parameters) {
    CJpegPicture picture;
    SJpegParameters& copy = picture.parameters_ = parameters;
    if (!copy.width || copy.width > kLargestSide || !copy.height ||
        copy.height > kLargestSide - 16 || !copy.componentCount ||
        copy.componentCount > std::size(copy.componentIds) ||
        copy.chromaType >= std::size(kChromaTypes) ||
        std::ranges::max(std::span(copy.quantisationTables, copy.componentCount)) >=
            SJpegTables::kQuantisationCount)
        return std::nullopt;
    copy.width = Dovr3D::AlignUp(copy.width, 8);
    copy.height = Dovr3D::AlignUp(copy.height, 8);
    picture.width_ = Dovr3D::AlignUp(copy.width, kChromaTypes[copy.chromaType].mcuWidth);
    picture.height_ = Dovr3D::AlignUp(copy.height, kChromaTypes[copy.chromaType].mcuHeight);
    return picture;
}

std::optional<uint32_t> CJpegPicture::FindPlane(uint8_t componentId) const {
    const uint32_t planes = kChromaTypes[parameters_.chromaType].chromaHalves ? kPlaneCount : 1;
    for (uint32_t plane = 0; plane < planes && plane < parameters_.componentCount; ++plane) {
        if (parameters_.componentIds[plane] == componentId)
            return plane;
    }
    return std::nullopt;
}

std::optional<CJpegPicture::SFirstRows> CJpegPicture::PlaceIn(const MediaOsSurface& target) const {
    constexpr uint32_t kUnit = 16; // in which the engine counts the rows before a plane
    const uint32_t halves = kChromaTypes[parameters_.chromaType].chromaHalves;
    const uint32_t lumaRows = Dovr3D::AlignUp(height_, kUnit), chromaRows = height_ * halves / 2;
    SFirstRows rows{0, target.GetRow(target.uPlane), target.GetRow(target.vPlane)};
    const auto [first, last] = std::minmax({rows[1], rows[2]});
    if (!halves || (first | last) % kUnit || first < height_ || last - first < chromaRows)
        rows = {0, lumaRows, halves ? Dovr3D::AlignUp(lumaRows * (2 + halves) / 2, kUnit) : 0};
    const uint64_t end = halves ? std::max(rows[1], rows[2]) + chromaRows : height_;
    const bool isHeld = target.IsLive() && target.tiling == ETiling::Y && target.pitch >= width_ &&
                        end * target.pitch <= target.GetSize();
    return isHeld ? std::optional(rows) : std::nullopt;
}

VideoSurface CJpegPicture::DescribeSurface(uint32_t pitch, const SFirstRows& firstRows) const {
    VideoSurface surface(false, parameters_.width, parameters_.height, pitch, firstRows[1]);
    surface.Set(surface.kInterleavedChroma, false);
    surface.Set(surface.kFormat, kChromaTypes[parameters_.chromaType].surfaceFormat);
    surface.Set(surface.kSecondChromaRow, firstRows[2]);
    return surface;
}

JpegPicture CJpegPicture::Describe() const {
    JpegPicture command;
    command.Set(command.kChromaType, parameters_.chromaType);
    command.Set(command.kOrientation, parameters_.orientation);
    command.Set(command.kWidthInBlocksMinusOne, width_ / 8 - 1);
    command.Set(command.kHeightInBlocksMinusOne, height_ / 8 - 1);
    return command;
}

} // namespace Media
