// Arithmetic of the performance counters and their time stamps.
#pragma once

#include <bit>
#include <cstdint>

// The position of the highest set bit, the sign being bit 31; 0 for the value 0.
constexpr uint32_t HighestSetBit(int32_t value) {
    return value ? static_cast<uint32_t>(std::bit_width(static_cast<uint32_t>(value))) - 1 : 0;
}

// Counts 0 as a power of two.
constexpr bool IsPowerOfTwo(uint32_t value) {
    return (value & (value - 1)) == 0;
}

// No caller reaches this.
constexpr uint32_t Log2OfPowerOfTwo(int32_t value) {
    return HighestSetBit(value);
}

// The smallest power of two that is not below the value; 0 stays 0. Answers 0 when the value is
// negative or the power needs 32 bits. No caller reaches this.
constexpr uint32_t NextPowerOfTwo(int32_t value) {
    if (value < 0)
        return 0;
    return IsPowerOfTwo(static_cast<uint32_t>(value)) ? static_cast<uint32_t>(value)
                                                      : 2u << HighestSetBit(value);
}

// The generations of the counter hardware, as the kernel-mode driver numbers them.
inline constexpr uint32_t kCounterArchitecture3 = 3;
inline constexpr uint32_t kCounterArchitecture4 = 4;
inline constexpr uint32_t kCounterArchitecture5 = 5;

// A size that the counter hardware's report buffer can have, and the code that its register takes.
struct SCounterBufferSize {
    uint32_t size;
    uint32_t code;

    bool operator==(const SCounterBufferSize&) const = default;
};

// The hardware's size for a buffer of `size` bytes, or its largest one. All 0 for an unknown
// architecture.
SCounterBufferSize EncodeCounterBufferSize(uint32_t architecture, bool largest, uint32_t size);

// How many ticks a second the time stamps of counter reports count, for a processor counter of this
// frequency: 12.8 million when the frequency is a multiple of 100000, else a little less. 0 for a
// frequency of 0.
uint64_t ScaleTimestampFrequency(uint64_t frequency);

// Makes one time stamp of a processor time, in its upper half, and the GPU's masked ticks. The
// processor time is divided by the divisor unless that is 0.
uint64_t ComposeTimestamp(uint64_t high, int64_t divisor, uint64_t low, uint64_t mask);

// Which of two composed time stamps is the later one: 1 the first, -1 the second, 0 neither. The
// ticks wrap, so stamps of nearby processor times are compared by the shorter way round.
int32_t CompareWrappedTimestamps(int64_t a, int64_t b, uint64_t mask); // No caller reaches this.

// The part of a counter report that tells its time: a whole word, or two halves when the report
// says so.
uint32_t SelectCounterWord(const uint32_t (&report)[6]); // No caller reaches this.
