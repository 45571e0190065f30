#include "services/counter_math.h"

#include <algorithm>

namespace {

constexpr uint32_t kLargestSizeCode = 7;

// The steps in which the size of a report buffer can be chosen: multiples of 16 KiB on
// architectures 3 and 4, 128 KiB times a power of two on architecture 5.
constexpr uint32_t kLinearSizeShift = 14;
constexpr uint32_t kDoublingSizeShift = 17;

// Processor times that lie farther apart than this tell the order by themselves.
constexpr int64_t kNearbyTimes = 3;
// Half the number of ticks after which the GPU's time stamps wrap.
constexpr uint64_t kHalfWrap = 62'500'000;

} // namespace

SCounterBufferSize EncodeCounterBufferSize(uint32_t architecture, bool largest, uint32_t size) {
    switch (architecture) {
    case kCounterArchitecture3:
    case kCounterArchitecture4: {
        const uint32_t steps = size >> kLinearSizeShift;
        const uint32_t code =
            largest ? kLargestSizeCode : std::min(steps ? steps - 1 : 0, kLargestSizeCode);
        return {(code + 1) << kLinearSizeShift, code};
    }
    case kCounterArchitecture5: {
        const auto steps = static_cast<int32_t>(size >> kDoublingSizeShift);
        const uint32_t code =
            largest ? kLargestSizeCode : std::min(HighestSetBit(steps), kLargestSizeCode);
        return {1u << code << kDoublingSizeShift, code};
    }
    default:
        return {};
    }
}

uint64_t ScaleTimestampFrequency(uint64_t frequency) {
    const int64_t hundredThousands = static_cast<int64_t>(frequency + 99'999) / 100'000;
    const uint64_t divisor = static_cast<uint64_t>(hundredThousands) * 100;
    return divisor ? frequency * 12'800 / divisor : 0;
}

uint64_t ComposeTimestamp(uint64_t high, int64_t divisor, uint64_t low, uint64_t mask) {
    // The lowest number can't be divided by -1: the processor would raise an exception.
    if (divisor == -1)
        high = 0 - high;
    else if (divisor != 0)
        high = static_cast<uint64_t>(static_cast<int64_t>(high) / divisor);
    return high << 32 | (low & mask);
}

int32_t CompareWrappedTimestamps(int64_t a, int64_t b, uint64_t mask) {
    const int64_t timeDifference = (a >> 32) - (b >> 32);
    if (timeDifference > kNearbyTimes)
        return 1;
    if (timeDifference < -kNearbyTimes)
        return -1;

    const uint64_t ticksA = static_cast<uint64_t>(a) & mask;
    const uint64_t ticksB = static_cast<uint64_t>(b) & mask;
    if (ticksA == ticksB)
        return 0;
    const bool isLater =
        ticksA > ticksB ? ticksA - ticksB < kHalfWrap : ticksB - ticksA > kHalfWrap;
    return isLater ? 1 : -1;
}

uint32_t SelectCounterWord(const uint32_t (&report)[6]) {
    return report[3] == 0 ? report[5] : (report[1] & 0xFFFF0000) | (report[5] & 0xFFFF);
}
