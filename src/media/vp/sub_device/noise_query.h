// How noisy a frame was, as an encoder wants to know it.
#pragma once

#include <cstdint>
#include <span>

#include "media/vp/process/frame_statistics.h"
#include "media/vp/sub_device/requests.h"

namespace Media {

struct SMeasuredNoise {
    std::span<const uint32_t> sums; // as Measurement numbers them
    uint32_t sampleCount = 1;
    EFieldOrder order = EFieldOrder::Progressive;
    bool isSecondField = false;
};

// Turns measured noise into a strength from 0 to 255.
uint16_t GetNoiseStrength(uint32_t noise);
// Sets the strengths, as the query's flags want them.
void AnswerNoiseQuery(const SMeasuredNoise& measured, VpNoiseQuery& query);

} // namespace Media
