/*
 * Lays out the operands of memory messages and can fold an atomic addition of many channels into
 * one. Operand setup orders the sources as addresses, values, resource index and pixel mask, and
 * sizes the payload that LocateInPayload() later maps back to sources. For the folding,
 * ExpandToScalarAtomic() creates helper instructions and rewires registers between them and this
 * one; UndoScalarAtomic() reverses that with the same parts.
 */
#include "dovr3d/compiler/lir/channel_serial/memory_access.h"

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/common/data_movement.h"

namespace Dovr3D {

void CVorn7CSMemoryInstruction::SetResourceIndex(uint32_t resource) {
    constexpr uint32_t kResources = 128;
    constexpr uint32_t kWritableResources = 8;
    const bool isReadOnly = operation_.memory == EMemoryKind::Resource;
    // A number out of range leaves the previous index in place.
    if (resource < (isReadOnly ? kResources : kWritableResources))
        resourceIndex_ = resource;
}

// ---- Operands

uint32_t CVorn7CSMemoryInstruction::GetValueCount() const {
    // The size of a store depends on how it was created; for other actions the operation itself
    // fixes the count.
    return operation_.action == EMemoryAction::Store ? options_.valueCount : operation_.valueCount;
}

// Messages that may change memory have a header in pixel shaders: its pixel mask keeps out the
// pixels that are not drawn.
bool CVorn7CSMemoryInstruction::HasMessageHeader() const {
    return operation_.isTyped || (options_.isPixelShader && HasSideEffects());
}

uint32_t CVorn7CSMemoryInstruction::SetUpOperands() {
    constexpr uint32_t kLongestMessage = 15;
    constexpr uint32_t kComponents = 4;
    // Typed messages take eight channels only; others take eight or sixteen.
    const bool hasWidth = GetSimdWidth() == 8 || (GetSimdWidth() == 16 && !operation_.isTyped);
    const bool isStore = operation_.action == EMemoryAction::Store;
    const bool canBeIndexed =
        operation_.action == EMemoryAction::Load && operation_.memory == EMemoryKind::Resource;
    if (!hasWidth || (options_.hasResourceIndex && !canBeIndexed) ||
        (isStore && (!options_.valueCount || options_.valueCount > kComponents)))
        return kInvalidRequest;

    const uint32_t values = operation_.addressCount + GetValueCount();
    // For sixteen channels, a header, one address and four values make 1 + 5 * 2 = 11 registers.
    // Two addresses make 13, still within the limit.
    const uint32_t length = HasMessageHeader() + values * GetRegisterCount();
    if (length > kLongestMessage)
        return kInvalidRequest;
    const uint32_t sources = values + options_.hasResourceIndex + NeedsPixelMaskSource();
    // The extra destination is the payload; the answer, if there is one, comes before it as
    // destination 0.
    const uint32_t result = AllocateOperandTables(
        {.sources = sources, .destinations = 1u + operation_.hasAnswer, .immediates = sources});
    if (!Succeeded(result))
        return result;
    // Addresses and values have registers for every channel; the resource index and the pixel mask
    // after them take one register each.
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, i < values ? GetRegisterCount() : 1);
    if (operation_.hasAnswer)
        SetDestinationRegisterCount(
            0, (IsAtomicOperation() ? 1 : kComponents) * GetRegisterCount());
    SetDestinationRegisterCount(GetPayloadDestination(), length);
    return AllocateRegisterArrays();
}

// Maps a register of the payload to the source register that fills it. With a header and two
// registers per value, position 4 becomes 3 after the header, which is source 1, register 1. The
// header itself comes from no source, so it is reported as not found.
CVorn4LIRInstruction::SPayloadElement CVorn7CSMemoryInstruction::LocateInPayload(
    uint32_t position) const {
    if (position < uint32_t{HasMessageHeader()})
        return {};
    position -= HasMessageHeader();
    const uint32_t source = position / GetRegisterCount();
    return {.isFound = source < operation_.addressCount + GetValueCount(),
        .readSlot = GetFixedSourceCount() + source,
        .index = position % GetRegisterCount()};
}

// ---- One atomic addition for all channels

uint32_t CVorn7CSMemoryInstruction::GetAggregatableAddressCount() const {
    // The count doubles as the number of the source with the added value, which follows the
    // addresses. 0 means that the operation cannot be folded.
    const bool isAddition = operation_.operation == EAtomicOperation::Add ||
                            operation_.operation == EAtomicOperation::Increment;
    return IsAtomicOperation() && isAddition ? operation_.addressCount : 0;
}

namespace {

// The operands of the instructions that surround a single addition for all channels.
enum ESumSource : uint32_t { kAddedValue, kChannelNumbers, kPixelMask };
// The last destination is used only with a pixel mask.
enum ESumDestination : uint32_t { kSum, kTemporary, kIsDrawn };
enum EOldValueSource : uint32_t { kSumUpToChannel, kOldTotal, kOwnValue, kWhetherDrawn };

uint32_t CopyOperand(const CVorn4LIRInstruction& from, uint32_t fromSource,
    CVorn4LIRInstruction& to, uint32_t toSource) {
    // An immediate has no registers to copy, so its value is set instead.
    if (!from.IsImmediate(fromSource))
        return to.CopySource(from, fromSource, toSource);
    to.SetSourceImmediate(toSource, from.GetImmediate(fromSource));
    return kSuccess;
}

// Gives the operand a run of consecutive new virtual registers.
void TakeRegisters(CVorn4ShaderSymbolTable& symbols, std::span<uint32_t> registers) {
    uint32_t next = symbols.TakeVirtualRegisters(static_cast<uint32_t>(registers.size()));
    for (uint32_t& reg : registers)
        reg = next++;
}

void ReleaseParts(SScalarAtomicParts& parts) {
    SafeReleaseToPool(parts.channelNumbers);
    SafeReleaseToPool(parts.sum);
    SafeReleaseToPool(parts.oldValues);
}

} // namespace

// Creates the helpers without changing this instruction, so a failure leaves only the parts to
// release, which is up to the caller. Channel numbers are needed only with a pixel mask, and old
// values only if the operation has an answer.
uint32_t CVorn7CSMemoryInstruction::CreateScalarAtomicParts(
    const SPlatformDescriptor& descriptor, uint32_t value, SScalarAtomicParts& parts) const {
    const auto create = [&](EAluOpcode opcode, CVorn4LIRInstruction*& out) {
        CVorn4CSALUInstruction* instruction;
        const uint32_t result = CVorn4CSALUInstruction::Create(
            GetPool(), descriptor, opcode, GetSimdWidth(), GetRegisterCount(), false, instruction);
        out = instruction;
        return result;
    };
    const bool isMasked = NeedsPixelMaskSource();
    uint32_t result =
        create(isMasked ? EAluOpcode::SCALAR_ATOMIC_IADD_PSMASK : EAluOpcode::SCALAR_ATOMIC_IADD,
            parts.sum);
    if (Succeeded(result))
        result = CopyOperand(*this, value, *parts.sum, kAddedValue);
    if (Succeeded(result) && isMasked) {
        CVorn4CommonDataMovementInstruction* numbers;
        result = CVorn4CommonDataMovementInstruction::Create(GetPool(), descriptor,
            ECommonOpcode::IRAMP_I, GetSimdWidth(), GetRegisterCount(), numbers);
        parts.channelNumbers = numbers;
    }
    if (Succeeded(result) && operation_.hasAnswer) {
        result = create(isMasked ? EAluOpcode::SCALAR_ATOMIC_IADD_POST_PSMASK
                                 : EAluOpcode::SCALAR_ATOMIC_IADD_POST,
            parts.oldValues);
        if (Succeeded(result))
            result = CopyOperand(*this, value, *parts.oldValues, kOwnValue);
    }
    return result;
}

// If the channels add 3, 5 and 2, memory receives a single addition of 10. Success with empty
// parts means that there was nothing to fold. The helpers are only created and linked here;
// placing them around this instruction, with the sum before it and the old values after it, is
// left to the caller.
uint32_t CVorn7CSMemoryInstruction::ExpandToScalarAtomic(const SPlatformDescriptor& descriptor,
    CVorn4ShaderSymbolTable& symbols, SScalarAtomicParts& parts) {
    parts = {};
    const uint32_t value = GetAggregatableAddressCount();
    if (!value || isAggregated_)
        return kSuccess;
    // Everything is created before any register changes hands, so an error here leaves the
    // instruction as it was.
    const uint32_t result = CreateScalarAtomicParts(descriptor, value, parts);
    if (!Succeeded(result)) {
        ReleaseParts(parts);
        return result;
    }

    CVorn4LIRInstruction& sum = *parts.sum;
    for (uint32_t i = 0; i < sum.GetDestinationCount(); ++i)
        TakeRegisters(symbols, sum.DestinationRegisters(i));
    if (parts.channelNumbers) {
        TakeRegisters(symbols, parts.channelNumbers->DestinationRegisters(0));
        parts.channelNumbers->SetFlags(kNoMask);
        sum.CopyWrittenToSource(*parts.channelNumbers, 0, kChannelNumbers);
        // The pixel mask is the last source of this instruction.
        sum.SourceRegisters(kPixelMask)[0] = SourceRegisters(GetSourceCount() - 1)[0];
    }
    sum.SetQuarter(GetQuarter());
    sum.SetFlags(kNoMask);

    if (parts.oldValues) {
        CVorn4LIRInstruction& oldValues = *parts.oldValues;
        // Order matters: the registers that later code reads pass to the helper first, and only
        // then does this instruction get new ones for the old total. The other way round, readers
        // would see the total and not their channel's value.
        oldValues.CopyWrittenRegisters(*this, 0, 0);
        TakeRegisters(symbols, DestinationRegisters(0));
        oldValues.CopyWrittenToSource(sum, kSum, kSumUpToChannel);
        oldValues.CopyWrittenToSource(*this, 0, kOldTotal);
        if (parts.channelNumbers) {
            oldValues.CopyWrittenToSource(sum, kIsDrawn, kWhetherDrawn);
            TakeRegisters(symbols, oldValues.DestinationRegisters(1));
        }
        oldValues.SetQuarter(GetQuarter());
    }

    isAggregated_ = true;
    // The one addition stands for all channels, so it must run even where the first channel is
    // disabled.
    SetFlags(GetFlags() | kNoMask);
    return SetSourceRegisters(value, sum.DestinationRegisters(kSum));
}

// Needs the parts of the matching expansion: the original value is still source 0 of the sum, and
// the original answer registers are those of the old values. The parts are not released here.
uint32_t CVorn7CSMemoryInstruction::UndoScalarAtomic(const SScalarAtomicParts& parts) {
    if (!isAggregated_)
        return kInvalidRequest;
    // Clearing the mark allows a later expansion.
    isAggregated_ = false;
    SetFlags(GetFlags() & ~kNoMask);
    if (parts.oldValues)
        CopyWrittenRegisters(*parts.oldValues, 0, 0);
    return CopyOperand(*parts.sum, kAddedValue, *this, GetAggregatableAddressCount());
}

} // namespace Dovr3D
