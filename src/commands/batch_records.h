// The frame of a batch and the record that names an address. The kernel-mode driver reads them; the
// GPU never runs them.
#pragma once

#include "commands/field.h"
#include "services/build_number.h"

namespace V6HDL {

// The first bytes of every batch.
struct BatchHeader : Record<4> {
    static constexpr uint32_t kHeader = 0x00020000 | kDriverBuildNumber;
    // The size of the area at the buffer's end that is kept for binding tables and surface states.
    static constexpr Field<> kReservedKiB{1, 9, 0};
    static constexpr Flag kComputeMode{2, 2};
    static constexpr Field<> kContextKind{3, 12, 0};
    static constexpr Flag kHasRecords{3, 13};

    constexpr BatchHeader() {
        words[0] = kHeader;
        Set(kHasRecords, true);
    }
};
static_assert(sizeof(BatchHeader) == 16);

// Names the memory whose address belongs into the command that follows.
struct AddressRecord : Record<3> {
    static constexpr Field<> kAllocation{1, 15, 0};
    static constexpr Word<> kOffset{2};

    // The first word of the record that belongs to the command with this header.
    static constexpr uint32_t MarkerOf(uint32_t commandHeader) {
        const bool isPipelineCommand = commandHeader >> 29 == 3;
        return 0x80000001 | (commandHeader & (isPipelineCommand ? 0x7FFF0000 : 0x7F800000));
    }

    template <class Command>
    static constexpr AddressRecord For(uint32_t allocationIndex = 0, uint32_t offset = 0) {
        AddressRecord record;
        record.words[0] = MarkerOf(Command::kHeader);
        record.Set(kAllocation, allocationIndex);
        record.Set(kOffset, offset);
        return record;
    }
};
static_assert(sizeof(AddressRecord) == 12);

} // namespace V6HDL
