// What the sampler has measured of a frame, as the GPU stores it.
#pragma once

#include <cstdint>

#include "media/hw/common/measurement_registers.h"

namespace Media {

struct SStoredStatistics {
    static constexpr uint32_t kRingSize = 32;

    // The frame's number and its count of pixels. Both are 0 unless the client asks for statistics.
    uint32_t index;
    uint32_t sampleCount;
    FrameMeasurements registers;
    uint32_t unused;
};
static_assert(sizeof(SStoredStatistics) == 64);

enum class EFieldOrder : uint32_t { Progressive, TopFirst, BottomFirst };

// One blt of a client that asks for statistics.
struct SFieldRecord {
    uint32_t index = 0; // counts the blts
    uint32_t frame = 0; // the frame whose statistics tell of this field
    EFieldOrder order = EFieldOrder::Progressive;
    bool isSecondField = false;
};

} // namespace Media
