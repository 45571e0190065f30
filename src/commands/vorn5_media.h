// The media pipeline before generation 6. It has no address records: a command names an allocation
// in the word where the address will stand.
#pragma once

#include "commands/field.h"

namespace V6HDL::Vorn5 {

// Says where the heaps of the media pipeline begin. The command has six words on generation 5 and
// eight on 5.75.
template <size_t WordCount>
struct SetHeapBases : PipelineCommand<0x6101, WordCount> {
    constexpr explicit SetHeapBases(uint32_t allocation, bool doOthersCount = true) {
        for (uint32_t word = 1; word < WordCount; ++word)
            this->words[word] = doOthersCount;
        this->words[1] = allocation;
        if (WordCount > 6)
            this->words[4] = allocation;
    }
};

// The states of the fixed functions, which the media pipeline never reads but must have.
struct PointToFixedStates : PipelineCommand<0x7800, 7> {
    constexpr explicit PointToFixedStates(uint32_t offset) {
        words[1] = words[4] = words[5] = offset & ~31u;
        words[6] = offset & ~63u;
    }
};

using FlushStateCache = Command<0x02000002, 1>;

struct FlushAndWrite : PipelineCommand<0x7A00, 4> {
    static constexpr Flag kWritesData{0, 14};
    static constexpr Field<> kAllocation{1, 31, 16};
    static constexpr Field<> kWordOffset{1, 15, 2};
    static constexpr Word<> kLow{2};
    static constexpr Word<> kHigh{3};
};

struct PartitionUrb : Command<0x60003F00, 3> {
    constexpr PartitionUrb() { words[2] = 0x10030000; }
};

struct ReserveConstantUrb : PipelineCommand<0x6001, 2> {
    static constexpr Field<> kEntryCount{1, 2, 0};
    static constexpr Field<> kEntrySizeLess1{1, 8, 4};

    constexpr ReserveConstantUrb(uint32_t entryCount, uint32_t entrySize) {
        Set(kEntryCount, entryCount);
        Set(kEntrySizeLess1, entrySize - 1);
    }
};

struct LoadConstants : Command<0x60020100, 2> {
    static constexpr Offset kOffset{1, 15, 6};
    // The last line of the constants, counted in lines of 64 bytes.
    static constexpr Field<> kLastLine{1, 5, 0};

    constexpr LoadConstants(uint32_t offset, uint32_t bytes) {
        Set(kOffset, offset);
        Set(kLastLine, bytes ? (bytes - 1) / 64 : 0);
    }
};

// The header of a binding table. Its entries follow, then six words of state for each entry that
// has one.
struct StagedTable : PipelineCommand<0x7801, 6> {
    static constexpr Offset kOffset{5, 23, 5};
    static constexpr Field<> kEntryCount{5, 31, 24};

    constexpr StagedTable() { words[5] = 3; }
};

struct PointToFrontEnd : PipelineCommand<0x7000, 3> {
    static constexpr Offset kState{2, 31, 5};
};

// Describes the threads of the media pipeline; lies in the heap.
struct FrontEndState : Record<3> {
    static constexpr Field<> kUrbEntrySize{1, 15, 9};
    static constexpr Field<> kUrbEntryCount{1, 24, 16};
    static constexpr Field<> kLastThread{1, 31, 25};
    static constexpr Offset kDescriptors{2, 31, 4};
};

struct MediaDescriptor : Record<4> {
    static constexpr Offset kKernel{0, 31, 6};
    static constexpr Field<> kRegisterBlocks{0, 3, 1};
    // Which part of the URB a thread gets as its constants. Offset and length count registers.
    static constexpr Field<> kConstantOffset{1, 25, 20};
    static constexpr Field<> kConstantLength{1, 31, 26};
    static constexpr Offset kSamplers{2, 31, 5};
    static constexpr Field<> kSamplerGroups{2, 4, 2};
    static constexpr Offset kBindingTable{3, 31, 5};
};

// Starts one thread. The thread's inline data follows the command and counts in its length.
struct RunMediaObject : PipelineCommand<0x7100, 4> {
    static constexpr Field<> kLength{0, 15, 0};
    static constexpr Field<> kDescriptor{1, 6, 0};

    constexpr RunMediaObject(uint32_t descriptor, uint32_t totalBytes) {
        Set(kLength, totalBytes / 4 - 2);
        Set(kDescriptor, descriptor);
    }
};

static_assert(PartitionUrb::kHeader == 0x60003F01 && LoadConstants::kHeader == 0x60020100);
static_assert(PointToFixedStates::kHeader == 0x78000005 && StagedTable::kHeader == 0x78010004);
static_assert(sizeof(MediaDescriptor) == 16 && SetHeapBases<8>::kHeader == 0x61010006);

} // namespace V6HDL::Vorn5
