/*
 * Converts an allocation record to the driver's own resource description, lets the driver lay it
 * out and converts it back. Platform and flags come from the adapter block.
 */
#include "support/driver/own_layout.h"

#include <array>
#include <bit>
#include <utility>

#include "surface_layout/platform_context.h"
#include "surface_layout/resource_info.h"

bool LayOutAsTheDriver(sim::SAllocationRecord& record, const sim::CAdapterBlock& adapter) {
    constexpr uint32_t kPlatformAt = 8, kFirstFlagsAt = 32, kSecondFlagsAt = 104;
    constexpr uint32_t kDirect3DClient = 2;
    // Fills `words` from consecutive offsets: six words from 8 are read at 8, 12 and so on to 28.
    const auto read = [&]<class Words>(uint32_t offset, Words words) {
        for (uint32_t& word : words)
            word = adapter.ValueAt(std::exchange(offset, offset + sizeof word));
        return words;
    };
    // The tests that load the driver as a library have a second platform beside its own.
    SarqCreateGlobalContext(
        std::bit_cast<Dovr3D::SPlatformDescriptor>(read(kPlatformAt, std::array<uint32_t, 6>{})),
        read(kFirstFlagsAt, SarqFirstFlagTable{}), read(kSecondFlagsAt, SarqSecondFlagTable{}),
        kDirect3DClient);
    auto laidOut = std::bit_cast<SarqResInfo>(record);
    const bool isPossible = SarqResEnsureLayout(&laidOut);
    // Written back even when the layout fails; the result tells the caller.
    record = std::bit_cast<sim::SAllocationRecord>(laidOut);
    return isPossible;
}
