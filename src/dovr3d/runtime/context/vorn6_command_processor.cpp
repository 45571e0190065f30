/*
 * Builds the flush commands of generation 6. A request becomes an optional leading completion
 * write that some adapters need, an optional write-back of the write caches, and the main command
 * with the caller's own post-sync operation. The sequence has a fixed length, so the room that
 * GetFlushSize asks for suffices whichever commands are needed.
 */
#include <cstring>

#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/context/context.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using namespace V6HDL;

namespace {

// A flush takes up to three commands, and always the room of three.
constexpr uint32_t kSlotCount = 3;

constexpr uint32_t GetSequenceSize(bool hasRecords) {
    return kSlotCount * (FlushAndWrite::kBytes + (hasRecords ? AddressRecord::kBytes : 0));
}

} // namespace

uint32_t CVorn6CommandProcessor::GetFlushSize() const {
    return GetSequenceSize(usesRelocations_);
}

void CVorn6CommandProcessor::WriteFlushSequence(uint8_t*& cursor, const SFlushRequest& request) {
    using enum EAdapterFlag;
    const CAdapterFlags adapter = context_.GetAdapterFlags();
    const bool hasRecords = request.isRelocated && usesRelocations_;
    uint8_t* const end = cursor + GetSequenceSize(hasRecords);
    // Takes its flush by value, so the address bit is set in a copy, and puts the record in front
    // of its command.
    const auto write = [&](SFlushCommand flush) {
        flush.command.Set(FlushAndWrite::kVorn6GlobalAddress, true);
        if (hasRecords)
            cursor = Emit(cursor, flush.record);
        cursor = Emit(cursor, flush.command);
    };

    const uint32_t reads = request.flags & FlushFlags::kReadCaches;
    uint32_t writes = request.flags & (FlushFlags::kRenderTargetCache | FlushFlags::kDepthCache);
    const uint32_t depthStall = request.flags & FlushFlags::kDepthStall;
    const EPostSync postSync = request.own.command.Get(FlushAndWrite::kPostSync);
    const bool isEmpty = !reads && !writes && !depthStall;

    const bool cachesNeedWrite = (reads && adapter.IsSet(WriteBeforeReadCacheFlush)) ||
                                 (writes && adapter.IsSet(WriteBeforeWriteCacheFlush));
    if (cachesNeedWrite || (depthStall && adapter.IsSet(WriteBeforeDepthStall))) {
        SFlushCommand leading;
        MakeCompletionWrite(leading, request.isRelocated);
        leading.command.Set(
            FlushAndWrite::kStall, cachesNeedWrite || adapter.IsSet(LeadingFlushStalls));
        write(leading);
    }

    // What was written must have arrived before the read caches are emptied.
    if (reads && writes) {
        SFlushCommand writeBack{{}, AddressRecord::For<FlushAndWrite>()};
        SetWriteCaches(writeBack.command, writes);
        writeBack.command.Set(FlushAndWrite::kStall, true);
        write(writeBack);
        // The main command is then left with the read caches. On an adapter with none of the flags
        // tested here, kEverything gives two commands: a stalled write-back and a stalled read
        // flush. With `writes` at 0 the second counts as only waiting, so it gets a completion
        // write below unless it has a post-sync operation already.
        writes = 0;
    }

    SFlushCommand main = request.own;
    SetReadCaches(main.command, reads);
    SetWriteCaches(main.command, writes | depthStall);
    const bool stalls = (request.flags & FlushFlags::kStall) || postSync == EPostSync::Data ||
                        adapter.IsSet(StallWithEveryFlush);
    main.command.Set(FlushAndWrite::kStall, stalls);
    // The hardware takes no command that does nothing, or nothing but wait.
    const bool onlyWaits = stalls && !writes && !depthStall;
    if (postSync == EPostSync::None &&
        (isEmpty || onlyWaits || (reads && adapter.IsSet(ReadCacheFlushWrites))))
        MakeCompletionWrite(main, request.isRelocated);
    write(main);

    // The GPU runs through unused slots too, so they must not keep old bytes that it would take
    // for commands.
    std::memset(cursor, 0, end - cursor);
    cursor = end;
}

} // namespace Dovr3D
