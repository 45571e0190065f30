// Gives 64 bits to the time stamps of hardware that counts in 29.
#pragma once

#include <cstdint>

namespace Dovr3D {

// The processor's clock tells how many periods lie between a stamp and the one before.
class CTimestampExtender {
public:
    static constexpr uint64_t kPeriod = 1 << 29;

    constexpr uint64_t Extend(uint64_t ticks, uint64_t clock) {
        const uint64_t low = ticks % kPeriod;
        const uint64_t lastLow = last_ % kPeriod;
        last_ = last_ - lastLow + low;
        if (clock > lastClock_)
            last_ += ((clock - lastClock_) / kPeriod + (low < lastLow)) * kPeriod;
        else if (clock < lastClock_)
            last_ -= ((lastClock_ - clock) / kPeriod + (low > lastLow)) * kPeriod;
        lastClock_ = clock;
        return last_;
    }

private:
    uint64_t last_ = 0;
    uint64_t lastClock_ = 0;
};

} // namespace Dovr3D
