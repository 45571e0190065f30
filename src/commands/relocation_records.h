// Records that stand before a pipeline command with an address. The GPU never sees them: they tell
// the kernel-mode driver which entry of the allocation list the address comes from.
#pragma once

#include "commands/batch_records.h"
#include "commands/field.h"

namespace V6HDL {

// The first word of a record repeats the number of its command under this bit.
inline constexpr uint32_t kRecordMark = 0x80000000;

template <uint32_t CommandNumber, size_t WordCount>
using RelocationRecord = Command<kRecordMark | CommandNumber << 16, WordCount>;

// A command together with the record before it.
template <typename RecordType, typename CommandType>
struct Relocated {
    RecordType record;
    CommandType command;

    constexpr bool operator==(const Relocated&) const = default;
};

// A command with one address, and the record that names it.
template <typename CommandType>
struct Addressed {
    AddressRecord record = AddressRecord::For<CommandType>();
    CommandType command;
};

// Stands before a command that binds a range of a buffer.
template <uint32_t CommandNumber>
struct BufferRangeRecord : RelocationRecord<CommandNumber, 4> {
    static constexpr Word<> kAllocation{1};
    static constexpr Word<> kSize{2};
    static constexpr Word<> kStart{3};
};

struct HeapRecord : RelocationRecord<0x6101, 3> {
    static constexpr Field<> kGeneralHeap{1, 15, 0};
    static constexpr Field<> kDynamicHeap{1, 31, 16};
    static constexpr Field<> kKernelHeap{2, 15, 0};
    static constexpr Field<> kIndirectHeap{2, 31, 16};
};

using IndexRecord = BufferRangeRecord<0x780A>;

// BindVertexBuffers binds several buffers at once: before it stands VertexRecordsHeader, then one
// of these for each buffer.
struct VertexRecord : Record<3> {
    static constexpr Field<> kAllocation{0, 15, 0};
    static constexpr Word<> kSize{1};
    static constexpr Word<> kStart{2};
};

constexpr uint32_t VertexRecordsHeader(uint32_t bufferCount) {
    return HeaderWord(kRecordMark | 0x7808 << 16, 1 + bufferCount * VertexRecord::kWordCount);
}

// Binding tables and surface states travel in the batch, each behind one of the two headers below.
// The kernel-mode driver copies them to their place in the batch's own state area.

// The header of a binding table: one word for each entry follows.
struct StagedTable : RelocationRecord<0x78FE, 2> {
    static constexpr uint32_t kOffsetUnit = 32;
    static constexpr Field<> kOffsetInUnits{1, 15, 0};
    static constexpr Field<> kEntryCount{1, 31, 16};
};

enum class EPlane : uint32_t { Whole, Luma, FirstChroma, SecondChroma };

// The header of a surface state, whose eight words follow.
struct StagedSurface : RelocationRecord<0x78FF, 4> {
    static constexpr uint32_t kOffsetUnit = 32;
    static constexpr Field<> kOffsetInUnits{1, 15, 0};
    static constexpr Field<> kAllocation{1, 31, 16};
    static constexpr Word<> kOffsetInAllocation{2};
    static constexpr Flag kWritten{3, 0};
    static constexpr Field<EPlane> kPlane{3, 2, 1};
    // The entry of the allocation list for the surface's auxiliary data, from generation 7 on.
    static constexpr Field<> kAuxiliaryAllocation{3, 19, 4};
};

static_assert(HeapRecord::kHeader == 0xE1010001 && IndexRecord::kHeader == 0xF80A0002);
static_assert(VertexRecordsHeader(33) == 0xF8080062);
static_assert(StagedTable::kHeader == 0xF8FE0000 && StagedSurface::kHeader == 0xF8FF0002);

} // namespace V6HDL
