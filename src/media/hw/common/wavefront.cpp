#include "media/hw/common/wavefront.h"

namespace Media {

namespace {

// A front holds the cells with the same x + slope * y. Each cell has `depth` macroblocks.
void Fill(
    uint32_t width, uint32_t rows, uint32_t slope, uint32_t depth, std::span<uint16_t> order) {
    size_t next = 0;
    for (uint32_t front = 0; front < width + slope * rows; ++front) {
        const uint32_t firstRow = front < width ? 0 : (front - width) / slope + 1;
        for (uint32_t level = 0; level < depth; ++level) {
            for (uint32_t y = firstRow; y < rows && slope * y <= front && next < order.size(); ++y)
                order[next++] = depth * (y * width + front - slope * y) + level;
        }
    }
}

} // namespace

void CodecHal_WavefrontOrder26(uint32_t width, uint32_t height, std::span<uint16_t> order) {
    Fill(width, height, 2, 1, order);
}

void CodecHal_WavefrontOrder45(uint32_t width, uint32_t height, std::span<uint16_t> order) {
    Fill(width, height, 1, 1, order);
}

void CodecHal_WavefrontOrderMbaff(uint32_t width, uint32_t frameHeight, std::span<uint16_t> order) {
    Fill(width, frameHeight / 2, 2, 2, order);
}

} // namespace Media
