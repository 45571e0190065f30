// How much room the samples of depth and stencil surfaces take: they lie beside each other, so that
// each pair of pixels becomes a block of its own.
#pragma once

#include <cstdint>

uint64_t SarqAlignMsaaWidth(uint64_t width, uint32_t alignment, uint32_t samples);
uint64_t SarqAlignMsaaHeight(uint64_t height, uint32_t alignment, uint32_t samples);
