#include "media/decode/codec_layer/kernel_commands.h"

#include "commands/memory_commands.h"
#include "commands/relocation_records.h"
#include "platform/results.h"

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

} // namespace

ConfigureMediaFrontEnd DescribeMediaFrontEndState(const CodecHwInterface& hw,
    uint32_t urbEntryCount, uint32_t urbEntrySize, uint32_t constantSize) {
    ConfigureMediaFrontEnd state;
    state.Set(state.kLastThread, hw.GetMaxThreads());
    state.Set(state.kUrbEntryCount, urbEntryCount);
    state.Set(state.kUrbEntrySize, urbEntrySize);
    state.Set(state.kConstantSpace, constantSize);
    return state;
}

bool WriteFlush(
    CVideoCommands& commands, const MediaOsResource* resource, uint32_t value, bool invalidates) {
    WithAddresses<VideoFlush> flush;
    flush.Set(flush.kInvalidatesCaches, invalidates);
    flush.Set(flush.kValue, value);
    if (resource) {
        flush.Set(flush.kLength, flush.kWordCount - 2);
        flush[0] = commands.Listed(*resource);
    }
    return commands.WriteAddressed(flush);
}

bool WritePipeControl(CVideoCommands& commands, const MediaOsResource* resource, uint64_t value) {
    constexpr SAddressLayout kLayout{EAddressUse::Flush, FlushAndWrite::kAddress.word, 1, 3};
    FlushAndWrite flush;
    for (const Flag flag :
        {flush.kStateCache, flush.kConstantCache, flush.kVertexCache, flush.kInstructionCache,
            flush.kRenderTargetCache, flush.kStall, flush.kVorn6GlobalAddress})
        flush.Set(flag, true);
    SAddress address;
    if (resource) {
        flush.Set(flush.kPostSync, EPostSync::Data);
        flush.Set(flush.kLow, value);
        flush.Set(flush.kHigh, value >> 32);
        address = commands.Listed(*resource);
    }
    return commands.WriteAddressed(flush.words, kLayout, {&address, 1});
}

bool WriteStateBaseAddress(CVideoCommands& commands, const SCodecHeaps& heaps) {
    const auto indexOf = [&](const MediaOsResource* heap) {
        return heap ? commands.AddResource(*heap, false) : 0;
    };
    HeapRecord record;
    record.Set(record.kGeneralHeap, indexOf(heaps.general));
    record.Set(record.kDynamicHeap, indexOf(heaps.dynamic));
    record.Set(record.kKernelHeap, indexOf(heaps.kernels));
    record.Set(record.kIndirectHeap, indexOf(heaps.indirect));
    return commands.Write(record, SetMediaHeapBases<10>());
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

HRESULT SubmitCommandBuffer(CVideoCommands& commands, const CBatchBuffer* batch) {
    if (batch)
        commands.WriteJumpToBatch(batch->GetResource());
    return commands.Submit();
}

} // namespace Media
