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
    {16, 16, 6, 2}, // both again, with four luma blocks
    {16, 16, 6, 1},
};

// What the surface command can tell.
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

uint32_t CJpegPicture::GetFirstRow(uint32_t plane) const {
    const uint32_t lumaRows = Dovr3D::AlignUp(height_, 16);
    const uint32_t halves = kChromaTypes[parameters_.chromaType].chromaHalves;
    if (plane < 2)
        return plane * lumaRows;
    return halves ? Dovr3D::AlignUp(lumaRows * (2 + halves) / 2, 16) : 0;
}

bool CJpegPicture::FitsInto(const MediaOsSurface& target) const {
    const uint32_t halves = kChromaTypes[parameters_.chromaType].chromaHalves;
    const uint64_t rows = halves ? GetFirstRow(2) + height_ * halves / 2 : height_;
    return target.IsLive() && target.tiling == ETiling::Y && target.pitch >= width_ &&
           rows * target.pitch <= target.GetSize();
}

VideoSurface CJpegPicture::DescribeSurface(uint32_t pitch) const {
    VideoSurface surface(false, parameters_.width, parameters_.height, pitch, GetFirstRow(1));
    surface.Set(surface.kInterleavedChroma, false);
    surface.Set(surface.kFormat, kChromaTypes[parameters_.chromaType].surfaceFormat);
    surface.Set(surface.kSecondChromaRow, GetFirstRow(2));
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
