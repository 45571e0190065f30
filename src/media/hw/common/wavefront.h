// Orders in which threads may take the macroblocks of a picture, so that each finds its neighbours
// done. All functions write macroblock addresses into `order`, which has room for the whole
// picture.
#pragma once

#include <cstdint>
#include <span>

namespace Media {

// Each macroblock comes after its left, upper and upper right neighbour.
void CodecHal_WavefrontOrder26(uint32_t width, uint32_t height, std::span<uint16_t> order);
// Each macroblock comes after its left and upper neighbour.
void CodecHal_WavefrontOrder45(uint32_t width, uint32_t height, std::span<uint16_t> order);
// As CodecHal_WavefrontOrder26, by pairs: the top macroblocks of a front, then its bottom ones.
void CodecHal_WavefrontOrderMbaff(uint32_t width, uint32_t frameHeight, std::span<uint16_t> order);

} // namespace Media
