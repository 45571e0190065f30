#include "media/hw/common/pipeline_commands.h"

#include "media/hw/common/binding_table_set.h"
#include "media/hw/common/sampler_tables.h"
#include "media/hw/common/state_heap.h"

namespace Media {

using namespace V6HDL;

namespace {

bool HasAddressRecords(const CCommandBuffer& commands) {
    return commands.GetDevice().GetGeneration() >= Dovr3D::kGeneration6;
}

bool IsVorn5_75(const CCommandBuffer& commands) {
    return commands.GetDevice().GetGeneration() == Dovr3D::kGeneration5_75;
}

} // namespace

void InvalidateReadCaches(FlushAndWrite& flush) {
    for (const Flag cache :
        {flush.kStateCache, flush.kConstantCache, flush.kVertexCache, flush.kInstructionCache})
        flush.Set(cache, true);
}

void WriteHeapBases(CCommandBuffer& commands, const CStateHeap& heap) {
    const uint32_t index = commands.AddResource(heap.GetResource(), true);
    if (HasAddressRecords(commands)) {
        HeapRecord record;
        record.Set(record.kGeneralHeap, index);
        record.Set(record.kDynamicHeap, index);
        record.Set(record.kKernelHeap, index);
        commands.Write(record, SetMediaHeapBases<10>());
    } else if (IsVorn5_75(commands)) {
        commands.Write(Vorn5::SetHeapBases<8>(index));
    } else {
        commands.Write(Vorn5::SetHeapBases<6>(index));
    }
}

void WriteJump(CCommandBuffer& commands, const MediaOsResource& batch) {
    const uint32_t index = commands.AddResource(batch, false);
    if (HasAddressRecords(commands))
        commands.Write(AddressRecord::For<JumpToBatch>(index));
    JumpToMediaBatch jump;
    jump.Set(jump.kAllocation, index);
    commands.Write(jump);
}

void WriteRegisterStore(
    CCommandBuffer& commands, const MediaOsResource& target, uint32_t reg, uint32_t offset) {
    const uint32_t index = commands.AddResource(target, true);
    if (HasAddressRecords(commands)) {
        commands.Write(
            MakeAddressRecord<SaveMediaRegister>(index, offset, true), SaveMediaRegister(reg, 0));
        return;
    }
    SaveMediaRegister store(reg, offset);
    store.Set(store.kAllocation, index);
    commands.Write(store);
}

uint32_t GetMediaObjectHeaderSize(uint32_t generation) {
    return generation < Dovr3D::kGeneration6 ? sizeof(Vorn5::RunMediaObject)
                                             : sizeof(RunMediaObject);
}

void WriteMediaObjectHeader(
    CCommandWriter& writer, uint32_t generation, uint32_t descriptor, uint32_t bytes) {
    if (generation < Dovr3D::kGeneration6)
        writer.Write(Vorn5::RunMediaObject(descriptor, bytes));
    else
        writer.Write(RunMediaObject(descriptor, bytes));
}

void WriteVorn5Tag(CCommandBuffer& commands, const CStateHeap& heap) {
    Vorn5::FlushAndWrite flush;
    flush.Set(flush.kWritesData, true);
    flush.Set(flush.kAllocation, commands.AddResource(heap.GetResource(), true));
    flush.Set(flush.kLow, heap.GetCurrentTag());
    commands.Write(flush);
}

void WriteVorn5Pipeline(CCommandBuffer& commands, const CStateHeap& heap,
    const MediaBindingTableSet& surfaces, const CSamplerTables& samplerTables,
    Vorn5::ReserveConstantUrb constantUrb) {
    WriteHeapBases(commands, heap);
    commands.Write(SelectMediaPipeline(),
        Vorn5::PointToFixedStates(IsVorn5_75(commands) ? heap.GetLayoutSize() : 0),
        Vorn5::FlushStateCache());
    WriteVorn5Tag(commands, heap);
    commands.Write(Vorn5::PartitionUrb());
    surfaces.Stage(commands);
    Vorn5::PointToFrontEnd frontEnd;
    frontEnd.Set(frontEnd.kState, heap.GetStateOffset());
    commands.Write(frontEnd, constantUrb);
    samplerTables.EmitChromaKeys(commands);
    samplerTables.EmitPaletteLoads(commands);
    commands.Write(Vorn5::LoadConstants(heap.GetConstantsOffset(), heap.GetConstantBytesUsed()));
}

} // namespace Media
