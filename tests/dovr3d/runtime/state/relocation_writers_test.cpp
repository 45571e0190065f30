/*
 * Runs the relocation writer on small hand-made records and compares the entries it leaves in a
 * patch list. Each write takes the place where a command starts and the record that the command
 * was made from; the writer adds the entries to the shared list in the order of the calls. The
 * fixture gives each test a new list and writer, so counts start at zero.
 */
#include "dovr3d/runtime/state/processor/relocation_writers.h"

#include <gmock/gmock.h>

#include <vector>

namespace Dovr3D {
namespace {

using namespace V6HDL;
using testing::ElementsAre;

// Allocation, slot, offset in the allocation, place in the command buffer.
using SEntry = std::array<uint32_t, 4>;

class RelocationWriters : public testing::Test {
protected:
    // Looks at the entries written so far and leaves out the unused rest of the list.
    std::vector<SEntry> Entries() const {
        std::vector<SEntry> entries;
        for (const auto& entry : std::span(list).first(writer.GetCount()))
            entries.push_back(
                {entry.AllocationIndex, entry.SlotId, entry.AllocationOffset, entry.PatchOffset});
        return entries;
    }

    template <class Record>
    static Record Range(uint32_t allocation, uint32_t start, uint32_t size) {
        Record record;
        record.Set(Record::kAllocation, allocation);
        record.Set(Record::kStart, start);
        record.Set(Record::kSize, size);
        return record;
    }

    // Room for seven is chosen to end in the middle of a pair: three buffers take six entries, and
    // a fourth needs two.
    std::array<D3DDDI_PATCHLOCATIONLIST, 7> list = {};
    CRelocationWriter writer{list};
};

TEST_F(RelocationWriters, PatchBothEndsOfEachHeapAndKeepTheirLowBits) {
    SHeapBasesBlock heaps;
    heaps.record.Set(HeapRecord::kGeneralHeap, 5);
    heaps.record.Set(HeapRecord::kDynamicHeap, 6);
    // An end is patched like a start, with the low bits in the offset: 0x8000 becomes 0x8001.
    heaps.command.Set(SetHeapBases::kDynamicEnd, 0x8000);

    writer.WriteStateBaseRelocations(100, heaps);

    EXPECT_THAT(Entries(), ElementsAre(SEntry{6, 1, 1, 112}, SEntry{6, 1, 0x8001, 128},
                               SEntry{5, 2, 0x331, 104}, SEntry{5, 2, 1, 124}));
}

TEST_F(RelocationWriters, PatchTheSurfacesThatAreBound) {
    writer.WriteDepthRelocation(0, AddressRecord::For<Vorn6::BindDepthBuffer>(7));
    writer.WriteStencilRelocation(40, AddressRecord::For<Vorn6::BindStencilBuffer>(8));
    // This record names no allocation, so it adds no entry.
    writer.WriteHierarchicalDepthRelocation(60, AddressRecord::For<Vorn6::BindHierarchicalDepth>());
    writer.WriteHierarchicalDepthRelocation(
        80, AddressRecord::For<Vorn7::BindHierarchicalDepth>(9));

    EXPECT_THAT(
        Entries(), ElementsAre(SEntry{7, 3, 0, 8}, SEntry{8, 4, 0, 48}, SEntry{9, 5, 0, 88}));
}

TEST_F(RelocationWriters, PatchTheFirstAndLastByteOfBuffersWhileThereIsRoom) {
    // Each buffer gets an entry for its first byte and one for its last: start 16 and size 48 give
    // 16 and 63.
    writer.WriteIndexBufferRelocation(0, Range<IndexRecord>(2, 16, 48));
    writer.WriteVertexBufferRelocations(20, 3, Range<VertexRecord>(4, 0, 256));
    writer.RecordStreamOutputBufferPatches(40, 1, Range<Vorn7::StreamOutputRecord>(5, 64, 64));
    EXPECT_THAT(
        Entries(), ElementsAre(SEntry{2, 6, 16, 4}, SEntry{2, 6, 63, 8}, SEntry{4, 11, 0, 24},
                       SEntry{4, 11, 255, 28}, SEntry{5, 573, 64, 48}, SEntry{5, 573, 127, 52}));
    EXPECT_TRUE(writer.IsComplete());

    // The first entry of this pair still fits and the second does not, so the count stops at the
    // list's size and the writer reports that it is incomplete.
    writer.WriteIndexBufferRelocation(60, Range<IndexRecord>(2, 0, 2));
    EXPECT_EQ(writer.GetCount(), list.size());
    EXPECT_FALSE(writer.IsComplete());
}

} // namespace
} // namespace Dovr3D
