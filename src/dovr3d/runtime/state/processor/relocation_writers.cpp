#include "dovr3d/runtime/state/processor/relocation_writers.h"

namespace Dovr3D {
namespace {

using namespace V6HDL;

constexpr uint32_t SlotOf(EPatchSlot first, uint32_t number = 0) {
    return static_cast<uint32_t>(first) + number;
}

} // namespace

void CRelocationWriter::Add(
    uint32_t allocation, uint32_t slot, uint32_t offset, uint32_t position, uint32_t word) {
    if (!allocation)
        return;
    if (count_ == list_.size()) {
        isComplete_ = false;
        return;
    }
    list_[count_++] = {.AllocationIndex = allocation,
        .SlotId = slot,
        .DriverId = 0,
        .AllocationOffset = offset,
        .PatchOffset = position + word * uint32_t{sizeof(uint32_t)},
        .SplitOffset = 0};
}

void CRelocationWriter::AddSurface(
    uint32_t position, EPatchSlot slot, const AddressRecord& record) {
    // The address lies in the same word of all commands that bind a surface of the depth buffer, on
    // every generation.
    constexpr uint32_t kWord = Vorn6::BindDepthBuffer::kAddress.word;
    Add(record.Get(AddressRecord::kAllocation), SlotOf(slot), record.Get(AddressRecord::kOffset),
        position, kWord);
}

template <class Record>
void CRelocationWriter::AddRange(
    uint32_t position, uint32_t word, uint32_t slot, const Record& record) {
    const uint32_t allocation = record.Get(Record::kAllocation);
    const uint32_t start = record.Get(Record::kStart);
    Add(allocation, slot, start, position, word);
    Add(allocation, slot, start + record.Get(Record::kSize) - 1, position, word + 1);
}

void CRelocationWriter::WriteStateBaseRelocations(uint32_t position, const SHeapBasesBlock& heaps) {
    // The whole word of the command is given as the offset, so that its low bits survive the patch.
    const auto addHeap = [&](auto heap, EPatchSlot slot, auto base, auto end) {
        for (const uint32_t word : {base.word, end.word})
            Add(heaps.record.Get(heap), SlotOf(slot), heaps.command.words[word], position, word);
    };
    addHeap(HeapRecord::kDynamicHeap, EPatchSlot::DynamicHeap, SetHeapBases::kDynamicBase,
        SetHeapBases::kDynamicEnd);
    addHeap(HeapRecord::kGeneralHeap, EPatchSlot::GeneralHeap, SetHeapBases::kGeneralBase,
        SetHeapBases::kGeneralEnd);
    addHeap(HeapRecord::kKernelHeap, EPatchSlot::GeneralHeap, SetHeapBases::kKernelBase,
        SetHeapBases::kKernelEnd);
}

void CRelocationWriter::WriteDepthRelocation(uint32_t position, const AddressRecord& record) {
    AddSurface(position, EPatchSlot::DepthBuffer, record);
}

void CRelocationWriter::WriteStencilRelocation(uint32_t position, const AddressRecord& record) {
    AddSurface(position, EPatchSlot::StencilBuffer, record);
}

void CRelocationWriter::WriteHierarchicalDepthRelocation(
    uint32_t position, const AddressRecord& record) {
    AddSurface(position, EPatchSlot::HierarchicalDepth, record);
}

void CRelocationWriter::WriteIndexBufferRelocation(uint32_t position, const IndexRecord& record) {
    AddRange(position, BindIndexBuffer::kStart.word, SlotOf(EPatchSlot::IndexBuffer), record);
}

void CRelocationWriter::WriteVertexBufferRelocations(
    uint32_t position, uint32_t buffer, const VertexRecord& record) {
    AddRange(
        position, VertexBuffer::kStart.word, SlotOf(EPatchSlot::FirstVertexBuffer, buffer), record);
}

void CRelocationWriter::RecordStreamOutputBufferPatches(
    uint32_t position, uint32_t buffer, const Vorn7::StreamOutputRecord& record) {
    AddRange(position, Vorn7::BindStreamOutputBuffer::kStart.word,
        SlotOf(EPatchSlot::FirstStreamOutputBuffer, buffer), record);
}

} // namespace Dovr3D
