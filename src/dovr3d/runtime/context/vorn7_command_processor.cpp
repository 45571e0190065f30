/*
 * Writes the generation 7 commands for flushes, register loads from memory, predicates, the
 * third-level cache, topology filtering and URB clears. A flush takes two slots: a write-back or
 * an idle slot, then the main command. Flushes share flushCounter_, which tells when an adapter
 * with StallEveryFourthFlush is due a stall. The remaining writers append at the cursor, move it
 * on and keep no state.
 */
#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using namespace V6HDL;

namespace {

constexpr uint32_t kFlushSlotCount = 2;
// The counter runs from 0 to 3: three counted flushes raise it to 3, and the fourth stalls and
// takes it back to 0.
constexpr uint32_t kFlushesBetweenStalls = 3;

// The registers that share out the third-level cache. Sizes are in units of 8 KiB.
struct L3Control : Record<1> {
    static constexpr uint32_t kRegister = 0xB010;
    static constexpr uint32_t kCredits = 0x730000;
    static constexpr Flag kDataUncached{0, 24};
};
struct L3Partition : Record<1> {
    static constexpr uint32_t kRegister = 0xB020;
    static constexpr Flag kSharedMemory{0, 0};
    static constexpr Field<> kUrb{0, 6, 1};
    static constexpr Flag kUrbBesideSharedMemory{0, 7};
    static constexpr Field<> kReadOnly{0, 19, 14};
    static constexpr Field<> kData{0, 26, 21};
};
struct L3ReadPartition : Record<1> {
    static constexpr uint32_t kRegister = 0xB024;
    static constexpr Field<> kInstructions{0, 6, 1};
    static constexpr Field<> kConstants{0, 13, 8};
    static constexpr Field<> kTextures{0, 20, 15};
};
constexpr uint32_t kL3Unit = 8;

} // namespace

uint32_t CVorn7CommandProcessor::GetFlushSize() const {
    return kFlushSlotCount * GetRelocatedSize(FlushAndWrite::kBytes);
}

void CVorn7CommandProcessor::WriteFlushSequence(uint8_t*& cursor, const SFlushRequest& request) {
    const CAdapterFlags adapter = context_.GetAdapterFlags();
    const bool countsFlushes = adapter.IsSet(EAdapterFlag::StallEveryFourthFlush);
    const uint32_t flags = request.flags;
    SFlushCommand main = request.own;

    // What was written must have arrived before the read caches are emptied.
    if (((flags & FlushFlags::kReadCaches) && (flags & FlushFlags::kWriteCaches)) ||
        ((flags & FlushFlags::kStateCaches) &&
            adapter.IsSet(EAdapterFlag::WriteBeforeReadCacheFlush))) {
        SFlushCommand writeBack;
        SetWriteCaches(writeBack.command, flags);
        // The wait happens here, which is why the main command doesn't receive the request's
        // kStall on this path.
        writeBack.command.Set(FlushAndWrite::kStall, true);
        MakeCompletionWrite(writeBack, request.isRelocated);
        // This command stalls anyway, so it only advances the count, which wraps from 3 to 0 as in
        // CountFlush.
        if (countsFlushes)
            flushCounter_ = (flushCounter_ + 1) % (kFlushesBetweenStalls + 1);
        // Without records the transport must be told where the address lies, and that has to
        // happen before WriteFlushSlot moves the cursor past the command.
        if (request.isRelocated && !usesRelocations_) {
            transport_.AddPatchLocation(cursor + FlushAndWrite::kAddress.word * sizeof(uint32_t),
                writeBack.record.Get(AddressRecord::kAllocation),
                writeBack.record.Get(AddressRecord::kOffset));
        }
        WriteFlushSlot(cursor, &writeBack, request.isRelocated);
    } else {
        // The idle slot keeps the sequence equally long and the main command in the second slot.
        WriteFlushSlot(cursor, nullptr, request.isRelocated);
        SetWriteCaches(main.command, flags);
        main.command.Set(FlushAndWrite::kStall, flags & FlushFlags::kStall);
    }

    SetReadCaches(main.command, flags);
    main.command.Set(FlushAndWrite::kPixelStall, flags & FlushFlags::kPixelStall);
    // The hardware takes no command that does nothing but wait.
    constexpr uint32_t kWork =
        FlushFlags::kRenderTargetCache | FlushFlags::kDepthCache | FlushFlags::kDepthStall;
    // Read caches and the data port cache aren't in kWork, so a stall with nothing but these gets
    // a completion write too. This must come before CountFlush, which looks at the post-sync
    // operation.
    if ((flags & FlushFlags::kStall) && !(flags & kWork) &&
        main.command.Get(FlushAndWrite::kPostSync) == EPostSync::None)
        MakeCompletionWrite(main, request.isRelocated);
    if (countsFlushes)
        CountFlush(main.command, flags);
    WriteFlushSlot(cursor, &main, request.isRelocated);
}

// Commands that only flush read caches don't count towards the next stall.
void CVorn7CommandProcessor::CountFlush(FlushAndWrite& command, uint32_t flags) {
    if ((flags & FlushFlags::kReadCaches) && !command.Get(FlushAndWrite::kPixelStall) &&
        !command.Get(FlushAndWrite::kDepthStall) &&
        command.Get(FlushAndWrite::kPostSync) == EPostSync::None)
        return;
    if (flushCounter_++ == kFlushesBetweenStalls) {
        command.Set(FlushAndWrite::kStall, true);
        flushCounter_ = 0;
    }
}

// A slot without a command is idle.
void CVorn7CommandProcessor::WriteFlushSlot(
    uint8_t*& cursor, const SFlushCommand* flush, bool isRelocated) const {
    // An empty record goes in front of an idle slot, so that a relocated sequence has the same
    // size with and without a write-back.
    if (isRelocated)
        WriteRelocation(cursor, flush ? flush->record : AddressRecord());
    if (!flush) {
        cursor = Emit(cursor, Record<FlushAndWrite::kWordCount>());
        return;
    }
    FlushAndWrite command = flush->command;
    command.Set(FlushAndWrite::kVorn7GlobalAddress, true);
    cursor = Emit(cursor, command);
}

uint32_t CVorn7CommandProcessor::GetMemoryToRegisterSize() const {
    return GetRelocatedSize(RestoreRegister::kBytes);
}

// The record names the memory by allocation and offset, so the command behind it carries address
// 0.
void CVorn7CommandProcessor::WriteMemoryToRegisterRelocated(
    uint8_t*& cursor, uint32_t allocationIndex, uint32_t offset, uint32_t reg) const {
    WriteRelocation(cursor, AddressRecord::For<RestoreRegister>(allocationIndex, offset));
    WriteMemoryToRegister(cursor, 0, reg);
}

// The command takes 32 bits of address: 0x100002000 would come out as 0x2000, so the memory must
// lie below 4 GiB.
void CVorn7CommandProcessor::WriteMemoryToRegister(
    uint8_t*& cursor, uint64_t address, uint32_t reg) const {
    cursor = Emit(cursor, RestoreRegister(reg, static_cast<uint32_t>(address)));
}

void CVorn7CommandProcessor::WritePredicate(uint8_t*& cursor, EPredicateLoad load,
    EPredicateCombination combination, EPredicateComparison comparison) const {
    CombinePredicate command;
    command.Set(CombinePredicate::kLoad, load);
    command.Set(CombinePredicate::kCombination, combination);
    command.Set(CombinePredicate::kComparison, comparison);
    cursor = Emit(cursor, command);
}

// Turns sizes in KiB into the 8 KiB units of the fields: 256 KiB of URB become 32. The division
// rounds down, so a size that isn't a multiple of 8 loses its remainder. Shared memory goes in as
// a flag, not as a size.
void CVorn7CommandProcessor::WriteL3Configuration(
    uint8_t*& cursor, const SL3Configuration& sizes) const {
    // The word starts with the fixed credit bits, because the load replaces the register as a
    // whole. A data share of 0 adds the uncached flag.
    L3Control control{{L3Control::kCredits}};
    control.Set(L3Control::kDataUncached, sizes.data == 0);
    WriteLoadRegisterImmediate(cursor, L3Control::kRegister, control.words[0]);

    L3Partition partition;
    partition.Set(L3Partition::kSharedMemory, sizes.sharedMemory);
    partition.Set(L3Partition::kUrbBesideSharedMemory, sizes.sharedMemory);
    partition.Set(L3Partition::kUrb, sizes.urb / kL3Unit);
    partition.Set(L3Partition::kReadOnly, sizes.readOnly / kL3Unit);
    partition.Set(L3Partition::kData, sizes.data / kL3Unit);
    WriteLoadRegisterImmediate(cursor, L3Partition::kRegister, partition.words[0]);

    L3ReadPartition reads;
    reads.Set(L3ReadPartition::kInstructions, sizes.instructions / kL3Unit);
    reads.Set(L3ReadPartition::kConstants, sizes.constants / kL3Unit);
    reads.Set(L3ReadPartition::kTextures, sizes.textures / kL3Unit);
    WriteLoadRegisterImmediate(cursor, L3ReadPartition::kRegister, reads.words[0]);
}

void CVorn7CommandProcessor::WriteTopologyFilter(
    uint8_t*& cursor, uint32_t hardwareTopology) const {
    FilterTopology command;
    command.Set(FilterTopology::kTopology, hardwareTopology);
    cursor = Emit(cursor, command);
}

// Start and length go in unscaled, so the caller must give them in the command's own units.
void CVorn7CommandProcessor::WriteUrbClear(
    uint8_t*& cursor, uint32_t start, uint32_t length) const {
    ClearUrbRange command;
    command.Set(ClearUrbRange::kStart, start);
    command.Set(ClearUrbRange::kLength, length);
    cursor = Emit(cursor, command);
}

} // namespace Dovr3D
