#include "media/hw/common/pipeline_commands.h"

#include "media/hw/common/binding_table_set.h"
#include "media/hw/common/sampler_tables.h"
#include "media/hw/common/state_heap.h"

namespace Media {

using namespace V6HDL;

namespace {

struct SBlockData : Record<8> {
    static constexpr Field<> kX{0, 15, 0};
    static constexpr Field<> kY{0, 31, 16};
    static constexpr Flag kIsChroma{1, 4};
    // Entries of the binding table.
    static constexpr Field<> kSource{2, 7, 0};
    static constexpr Field<> kDestination{2, 15, 8};
};

bool HasAddressRecords(const CCommandBuffer& commands) {
    return commands.GetDevice().GetGeneration() >= Dovr3D::kGeneration6;
}

bool IsVorn5_75(const CCommandBuffer& commands) {
    return commands.GetDevice().GetGeneration() == Dovr3D::kGeneration5_75;
}

template <size_t WordCount>
void WritePatchedBases(
    CCommandBuffer& commands, const SMediaHeaps& heaps, const SHeapPatches& patches) {
    // A patch entry replaces the whole word, so its offset brings the bit that makes a base count.
    // The bounds go without that bit.
    constexpr uint32_t kCounts = 1;
    using Bases = SetMediaHeapBases<WordCount>;
    struct SPlace {
        const MediaOsResource* heap;
        uint32_t base;
        uint32_t bound;
    };
    const bool hasBounds = patches.form == EHeapForm::Video;
    Bases bases;
    // No patch entry fills the base of the surface states. The kernel-mode driver has set it to the
    // buffer with the tail.
    bases.words[Bases::kSurfaceWord] = 0;
    for (const auto& [heap, base, bound] :
        {SPlace{heaps.general, Bases::kGeneralWord, 6}, {heaps.dynamic, Bases::kDynamicWord, 7},
            {heaps.indirect, Bases::kIndirectWord, 8}, {heaps.kernels, Bases::kKernelWord, 9}}) {
        if (!heap) {
            if (hasBounds)
                bases.words[base] = bases.words[bound] = 0;
            continue;
        }
        const uint32_t index = commands.AddResource(*heap, heaps.areWritten);
        const uint32_t offset = commands.GetOffset();
        commands.AddPatchLocation(index, kCounts, offset + 4 * base, patches.driverId);
        if (hasBounds) {
            bases.Set(Field<>{bound, 31, 12}, patches.heapSize);
            commands.AddPatchLocation(
                index, patches.heapSize, offset + 4 * bound, patches.driverId);
        }
    }
    commands.Write(bases);
}

} // namespace

void InvalidateReadCaches(FlushAndWrite& flush) {
    for (const Flag cache :
        {flush.kStateCache, flush.kConstantCache, flush.kVertexCache, flush.kInstructionCache})
        flush.Set(cache, true);
}

bool WriteHeapBases(CCommandBuffer& commands, const SMediaHeaps& heaps) {
    const auto indexOf = [&](const MediaOsResource* heap) {
        return heap ? commands.AddResource(*heap, heaps.areWritten) : 0;
    };
    HeapRecord record;
    record.Set(record.kGeneralHeap, indexOf(heaps.general));
    record.Set(record.kDynamicHeap, indexOf(heaps.dynamic));
    record.Set(record.kKernelHeap, indexOf(heaps.kernels));
    record.Set(record.kIndirectHeap, indexOf(heaps.indirect));
    return commands.Write(record, SetMediaHeapBases<10>());
}

void WriteHeapBases(CCommandBuffer& commands, const CStateHeap& heap) {
    const MediaOsResource& resource = heap.GetResource();
    if (HasAddressRecords(commands)) {
        WriteHeapBases(commands, {&resource, &resource, nullptr, &resource, true});
    } else if (IsVorn5_75(commands)) {
        commands.Write(Vorn5::SetHeapBases<8>(commands.AddResource(resource, true)));
    } else {
        commands.Write(Vorn5::SetHeapBases<6>(commands.AddResource(resource, true)));
    }
}

void PatchHeapBases(
    CCommandBuffer& commands, const SMediaHeaps& heaps, const SHeapPatches& patches) {
    if (patches.form == EHeapForm::Encoder)
        WritePatchedBases<10>(commands, heaps, patches);
    else
        WritePatchedBases<12>(commands, heaps, patches);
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

bool WriteMediaObjects(
    CCommandWriter& batch, uint32_t descriptor, uint32_t widthInBlocks, uint32_t heightInBlocks) {
    constexpr uint32_t kFirstDestination = 3;
    const RunMediaObject object(descriptor, RunMediaObject::kBytes + SBlockData::kBytes);
    for (const uint32_t plane : {0, 1}) {
        SBlockData block;
        block.Set(block.kIsChroma, plane);
        block.Set(block.kSource, plane);
        block.Set(block.kDestination, kFirstDestination + plane);
        const uint32_t rows = plane ? (heightInBlocks + 1) / 2 : heightInBlocks;
        for (uint32_t i = 0; i < rows * widthInBlocks && batch.Fits(); ++i) {
            block.Set(block.kX, i % widthInBlocks * 16);
            block.Set(block.kY, i / widthInBlocks * 16);
            batch.Write(object, block);
        }
    }
    return batch.Write(EndBatch());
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
