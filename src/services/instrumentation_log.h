// The printer of the instrumentation. Its messages go to the debugger, filtered by level and
// category rather than by the masks of the debug log.
#pragma once

#include <cstdint>

// One of the filter's channels. Bits 0 to 3 of a level tell how much of a detail the message is;
// bits 16 to 19 and 28 to 31 are categories.
struct SInstrFilterChannel {
    uint32_t isEnabled;
    uint32_t mask;

    // A message passes when its level of detail is not above the mask's. Where the mask names
    // categories of either kind, the message must also belong to one of them.
    constexpr bool Passes(uint32_t level) const {
        constexpr uint32_t kDetail = 0xF;
        constexpr uint32_t kCategories[] = {0x000F0000, 0xF0000000};
        if (!isEnabled || (level & kDetail) > (mask & kDetail))
            return false;
        for (const uint32_t categories : kCategories)
            if ((mask & categories) && !(level & mask & categories))
                return false;
        return true;
    }
};

// Whether the channel lets a message of this level pass; false for a channel that doesn't exist.
bool DebugFilterPass(uint32_t level, uint32_t channel);

// What messages are headed with. The text is kept by address, not copied.
void SetInstrName(const char* name);

// Prints on channel 0, up to 511 characters with the heading.
[[gnu::format(printf, 2, 3)]] void InstrPrint(uint32_t level, const char* format, ...);
