// What the media pipeline of an adapter has room for.
#pragma once

#include <cstdint>
#include <optional>

namespace Media {

class CMediaDevice;

struct SMediaLimits {
    uint32_t samplers = 16;
    uint32_t scalerSamplers = 16;
    uint32_t bindingTableEntries = 255;
    uint32_t threads = 0;
    uint32_t payloadBytes = 512; // the most data that one thread can be sent
    // The size of the URB, of its entries and of the constants' space in it, in registers.
    uint32_t urbSize = 0;
    uint32_t urbEntries = 0;
    uint32_t urbEntrySize = 0;
    uint32_t constantSpace = 0;
};

// None for a generation or a model that the hardware interface doesn't know.
std::optional<SMediaLimits> GetMediaLimits(const CMediaDevice& device);

} // namespace Media
