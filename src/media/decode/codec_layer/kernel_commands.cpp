#include "media/decode/codec_layer/kernel_commands.h"

#include "commands/memory_commands.h"
#include "platform/results.h"

namespace Media {

using namespace V6HDL;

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

HRESULT SubmitCommandBuffer(CVideoCommands& commands, const CBatchBuffer* batch) {
    if (batch)
        commands.WriteJumpToBatch(batch->GetResource());
    return commands.Submit();
}

} // namespace Media
