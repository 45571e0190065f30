// Gives 64 bits to the time stamps of hardware that counts in 29, which is 43 seconds.
#pragma once

#include <algorithm>
#include <cstdint>

namespace Dovr3D {

// The processor's clock tells about how much time lies between a stamp and the one before: of all
// times that end in the stamp's bits, the nearest is meant.
class CTimestampExtender {
public:
    static constexpr uint64_t kPeriod = 1 << 29;
    static constexpr uint64_t kFrequency = 12'500'000;

    // `clock` is the processor's clock at the moment when the stamp was asked for.
    constexpr uint64_t Extend(uint64_t stamp, uint64_t clock, uint64_t clockFrequency) {
        const uint64_t ticks = ConvertClock(clock, std::max<uint64_t>(clockFrequency, 1));
        const uint64_t earliest = last_ + (ticks - lastTicks_) - kPeriod / 2;
        last_ = earliest + (stamp - earliest) % kPeriod;
        lastTicks_ = ticks;
        return last_;
    }

private:
    static constexpr uint64_t ConvertClock(uint64_t clock, uint64_t frequency) {
        return clock / frequency * kFrequency + clock % frequency * kFrequency / frequency;
    }

    uint64_t last_ = kPeriod;
    uint64_t lastTicks_ = 0;
};

} // namespace Dovr3D
