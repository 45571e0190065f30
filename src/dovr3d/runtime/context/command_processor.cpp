/*
 * Writes single GPU commands into a batch at a cursor, which each writer moves past what it wrote.
 * Where the context uses relocations, a command that holds an address can be preceded by idle
 * padding and a record that names an allocation and an offset; otherwise the address goes straight
 * into the command. Callers reserve room with the size methods before they write. Flushes are
 * gathered in a request and handed to WriteFlushSequence, and Create picks the class that suits
 * the hardware generation.
 */
#include "dovr3d/runtime/context/command_processor.h"

#include <cstring>

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/completion_record.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

using namespace V6HDL;

namespace {

// Idle words before a record, where the kernel-mode driver may put commands of its own.
constexpr uint32_t kPaddingSize = 64;

// Splits a 64-bit value over the two data words of a command, low half first: 0x500000007 gives 7
// in the low word and 5 in the high word.
template <class Command>
void SetData(Command& command, uint64_t data) {
    command.Set(Command::kLow, static_cast<uint32_t>(data));
    command.Set(Command::kHigh, static_cast<uint32_t>(data >> 32));
}

} // namespace

uint32_t CCommandProcessor::Create(
    CContext& context, CPrivateCommandTransport& transport, CCommandProcessor*& out) {
    // Cleared first, so that the caller finds null after either failure.
    out = nullptr;
    const uint32_t generation = context.GetGeneration();
    if (generation == kGeneration6)
        out = new CVorn6CommandProcessor(context, transport);
    else if (generation == kGeneration7 || generation == kGeneration7_5)
        out = new CVorn7CommandProcessor(context, transport);
    else
        return kInvalidRequest;
    if (!out)
        return kOutOfMemory;
    // This is the caller's reference; the caller has to release it.
    out->IncRefCount();
    return kSuccess;
}

CCommandProcessor::CCommandProcessor(CContext& context, CPrivateCommandTransport& transport)
    : context_(context), transport_(transport), usesRelocations_(context.UsesRelocations()) {}

// Has to agree with WriteRelocation: padding, record and command with relocations, the bare
// command without. A change to what is written there needs the same change here, or callers
// reserve too little room.
uint32_t CCommandProcessor::GetRelocatedSize(uint32_t commandSize) const {
    return usesRelocations_ ? kPaddingSize + AddressRecord::kBytes + commandSize : commandSize;
}

void CCommandProcessor::WriteRelocation(uint8_t*& cursor, const AddressRecord& record) const {
    if (!usesRelocations_)
        return;
    // Zeroed words are idle commands, so the GPU passes over the padding if nobody fills it.
    std::memset(cursor, 0, kPaddingSize);
    cursor = Emit(cursor + kPaddingSize, record);
}

void CCommandProcessor::WriteFlushRelocated(uint8_t*& cursor, uint32_t flags, EPostSync postSync,
    uint32_t allocationIndex, uint32_t offset, uint64_t data) {
    // The request carries the record in place of an address. The last value tells the two kinds of
    // request apart: true here, false in WriteFlush, which sets the address itself.
    SFlushRequest request{
        flags, {{}, AddressRecord::For<FlushAndWrite>(allocationIndex, offset)}, true};
    request.own.command.Set(FlushAndWrite::kPostSync, postSync);
    SetData(request.own.command, data);
    WriteFlushSequence(cursor, request);
}

void CCommandProcessor::WriteFlush(
    uint8_t*& cursor, uint32_t flags, EPostSync postSync, uint64_t address, uint64_t data) {
    SFlushRequest request{flags, {}, false};
    request.own.command.Set(FlushAndWrite::kPostSync, postSync);
    request.own.command.Set(FlushAndWrite::kAddress, static_cast<uint32_t>(address));
    SetData(request.own.command, data);
    WriteFlushSequence(cursor, request);
}

// Turns a flush into one that also writes the current sequence number to the secondarySequence
// field of the completion record.
void CCommandProcessor::MakeCompletionWrite(SFlushCommand& flush, bool isRelocated) const {
    constexpr uint32_t kOffset = offsetof(SCompletionRecord, secondarySequence);
    const CPrivateResourceManager& resources = *context_.GetResourceManager();
    flush.command.Set(FlushAndWrite::kPostSync, EPostSync::Data);
    SetData(flush.command, resources.GetCurrentSequence());
    flush.record = AddressRecord::For<FlushAndWrite>(resources.kCompletionRecordIndex, kOffset);
    // The record is made in any case, but the address is left out only if the flush is relocated
    // and the context uses relocations. A relocated request in a context without them still gets
    // the real address.
    if (!isRelocated || !usesRelocations_) {
        flush.command.Set(FlushAndWrite::kAddress,
            static_cast<uint32_t>(resources.GetCompletionRecordAddress() + kOffset));
    }
}

// The instruction cache has no flag of its own here: it follows the state caches, so asking for
// those sets both fields.
void CCommandProcessor::SetReadCaches(FlushAndWrite& command, uint32_t flags) {
    command.Set(FlushAndWrite::kStateCache, flags & FlushFlags::kStateCaches);
    command.Set(FlushAndWrite::kInstructionCache, flags & FlushFlags::kStateCaches);
    command.Set(FlushAndWrite::kTextureCache, flags & FlushFlags::kTextureCache);
    command.Set(FlushAndWrite::kConstantCache, flags & FlushFlags::kConstantCache);
    command.Set(FlushAndWrite::kVertexCache, flags & FlushFlags::kVertexCache);
}

// Sets which write caches are flushed, and the depth stall: the hardware takes that only where
// neither the colour cache nor the depth cache is flushed.
void CCommandProcessor::SetWriteCaches(FlushAndWrite& command, uint32_t flags) {
    // Depth stall together with the depth cache gives the flush without the stall. Together with
    // the data port cache, which isn't a target, the stall stays.
    const bool flushesTarget = flags & (FlushFlags::kRenderTargetCache | FlushFlags::kDepthCache);
    command.Set(FlushAndWrite::kRenderTargetCache, flags & FlushFlags::kRenderTargetCache);
    command.Set(FlushAndWrite::kDepthCache, flags & FlushFlags::kDepthCache);
    command.Set(FlushAndWrite::kDataPortCache, flags & FlushFlags::kDataPortCache);
    command.Set(FlushAndWrite::kDepthStall, (flags & FlushFlags::kDepthStall) && !flushesTarget);
}

void CCommandProcessor::WriteLoadRegisterImmediate(
    uint8_t*& cursor, uint32_t reg, uint32_t value) const {
    cursor = Emit(cursor, SetRegister(reg, value));
}

// The size with a relocation, where the context uses them. WriteStoreData alone writes just the
// command, so this is enough for either form.
uint32_t CCommandProcessor::GetStoreDataSize() const {
    return GetRelocatedSize(WriteMemory::kBytes);
}

// For contexts that use relocations: the record directly before the command says where to write,
// so the command itself carries address 0. Without relocations no record goes out and the 0 would
// stand.
void CCommandProcessor::WriteStoreDataRelocated(
    uint8_t*& cursor, uint32_t allocationIndex, uint32_t offset, uint64_t value) const {
    WriteRelocation(cursor, AddressRecord::For<WriteMemory>(allocationIndex, offset));
    WriteStoreData(cursor, 0, value);
}

void CCommandProcessor::WriteStoreData(uint8_t*& cursor, uint64_t address, uint64_t value) const {
    WriteMemory command;
    // The command takes 32 bits of address, so the target has to lie below 4 GB: 0x100001000 would
    // be cut to 0x1000.
    command.Set(WriteMemory::kAddress, static_cast<uint32_t>(address));
    SetData(command, value);
    cursor = Emit(cursor, command);
}

uint32_t CCommandProcessor::GetRegisterToMemorySize() const {
    return GetRelocatedSize(SaveRegister::kBytes);
}

void CCommandProcessor::WriteRegisterToMemoryRelocated(
    uint8_t*& cursor, uint32_t allocationIndex, uint32_t offset, uint32_t reg) const {
    // The record is built for the type of the command that follows it, so the two have to be
    // changed together.
    WriteRelocation(cursor, AddressRecord::For<SaveRegister>(allocationIndex, offset));
    WriteRegisterToMemory(cursor, 0, reg);
}

void CCommandProcessor::WriteRegisterToMemory(
    uint8_t*& cursor, uint64_t address, uint32_t reg) const {
    cursor = Emit(cursor, SaveRegister(reg, static_cast<uint32_t>(address)));
}

uint32_t CCommandProcessor::GetReportSize() const {
    return GetRelocatedSize(SaveCounterReport::kBytes);
}

void CCommandProcessor::WriteReportRelocated(
    uint8_t*& cursor, uint32_t allocationIndex, uint32_t offset) const {
    WriteRelocation(cursor, AddressRecord::For<SaveCounterReport>(allocationIndex, offset));
    WriteReport(cursor, 0);
}

void CCommandProcessor::WriteReport(uint8_t*& cursor, uint64_t address) const {
    SaveCounterReport command;
    command.Set(SaveCounterReport::kAddress, static_cast<uint32_t>(address));
    // The adapter's flag decides how the address is meant, not the caller, so relocated and direct
    // reports are treated alike.
    command.Set(SaveCounterReport::kGlobalAddress,
        context_.GetAdapterFlags().IsSet(EAdapterFlag::GlobalCounterReports));
    cursor = Emit(cursor, command);
}

void CCommandProcessor::WriteSwitchWord(uint8_t*& cursor, bool isOn) const {
    SwitchWord command;
    command.Set(SwitchWord::kOn, isOn);
    cursor = Emit(cursor, command);
}

void CCommandProcessor::WriteNoopWithId(uint8_t*& cursor, bool storesId, uint32_t id) const {
    Idle command;
    // The tag is filled in either way; this field says whether it is to be stored.
    command.Set(Idle::kStoresTag, storesId);
    command.Set(Idle::kTag, id);
    cursor = Emit(cursor, command);
}

void CCommandProcessor::WriteBatchStart(uint8_t*& cursor, uint64_t address) const {
    // Unlike the other relocated commands, this one has no padding before its record, so
    // GetRelocatedSize gives more than it takes. The command also carries the address that the
    // caller passed, even when a record precedes it.
    if (usesRelocations_)
        cursor = Emit(cursor, AddressRecord::For<JumpToBatch>());
    JumpToBatch command;
    command.Set(JumpToBatch::kAddress, static_cast<uint32_t>(address));
    cursor = Emit(cursor, command);
}

void CCommandProcessor::WriteBatchEnd(uint8_t*& cursor) const {
    cursor = Emit(cursor, EndBatch());
}

} // namespace Dovr3D
