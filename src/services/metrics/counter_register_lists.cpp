/*
 * Makes the driver's register lists from a small table and tells which registers may be
 * programmed. A list is the control register with the set's value, followed by consecutive
 * selectors set to 0, so sets differ only in length and control value. The checks of single
 * registers don't consult the table.
 */
#include "services/metrics/counter_register_lists.h"

#include <algorithm>
#include <iterator>

#include "services/counter_math.h"

namespace {

struct SRegisterSet {
    uint32_t architecture;
    uint32_t set;
    uint32_t pairCount;
    uint32_t variantPairCount; // how many pairs the set has on variants other than 0
    uint32_t control;
};

constexpr SRegisterSet kSets[] = {
    {kCounterArchitecture3, 1, 56, 56, 0xC},
    {kCounterArchitecture4, 1, 86, 80, 0xC},
    {kCounterArchitecture4, 2, 92, 81, 0x14},
    {kCounterArchitecture5, 1, 1, 1, 0},
    {kCounterArchitecture5, 2, 1, 1, 0},
};

struct SRegisterRange {
    uint32_t first;
    uint32_t last;

    constexpr bool Contains(uint32_t offset) const { return offset >= first && offset <= last; }
};

constexpr SRegisterRange kReportRegisters{0x2360, 0x23B0};
constexpr SRegisterRange kSelectors{0x9800, 0x9EC0};
constexpr SRegisterRange kLaterSelectors{0x25100, 0x2FF90}; // not on architecture 3

constexpr uint32_t kRegisterSize = 4;

} // namespace

// The selectors are in their reset state: they pass on the signals that the counters of the set are
// wired to.
bool FillRegisterList(
    uint32_t architecture, uint32_t variant, uint32_t set, SCounterConfiguration& configuration) {
    const auto found = std::ranges::find_if(kSets, [&](const SRegisterSet& candidate) {
        return candidate.architecture == architecture && candidate.set == set;
    });
    // Left before the first write, so an unknown set doesn't touch the configuration.
    if (found == std::end(kSets))
        return false;
    configuration.pairCount = variant == 0 ? found->pairCount : found->variantPairCount;
    configuration.pairs[0] = {kCounterControlRegister, found->control};
    // Pair 1 is 0x9800 and each next one lies 4 bytes on. A list of 56 pairs ends with pair 55 at
    // 0x9800 + 54 * 4 = 0x98D8.
    for (uint32_t i = 1; i < configuration.pairCount; ++i)
        configuration.pairs[i] = {kSelectors.first + (i - 1) * kRegisterSize, 0};
    return true;
}

bool IsCounterRegister(uint32_t architecture, uint32_t offset) {
    // An offset such as 0x9802 lies within a range but not at the start of a register.
    if (offset % kRegisterSize != 0)
        return false;
    return kReportRegisters.Contains(offset) || kSelectors.Contains(offset) ||
           (architecture != kCounterArchitecture3 && kLaterSelectors.Contains(offset));
}

bool IsDriverCounterRegister(uint32_t offset) {
    constexpr uint32_t kDriverRegisters[] = {kCounterControlRegister, 0x2364, 0x2368, 0x23B0};
    return std::ranges::find(kDriverRegisters, offset) != std::end(kDriverRegisters);
}
