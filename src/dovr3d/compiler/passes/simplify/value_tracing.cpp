/*
 * Walks from a register to its writer, and on to the writer of what that one read, until an
 * instruction is reached that does more than hand the value on. Values of single channels are
 * followed by whole registers through FindCopied. Components of vectors go through FindOrigin one
 * at a time, and TraceVector then demands that they meet in one producer. TraceSourceDefinition
 * chooses between the two ways, and GetConstantSource uses its answer to find immediates. The
 * walks read the mapping table and change nothing, so a table that is out of date gives wrong
 * producers.
 */
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

#include <algorithm>
#include <bit>

#include "dovr3d/compiler/lir/alu_evaluation.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"

namespace Dovr3D {

// ---- Copies

std::optional<uint32_t> GetCopiedRegister(const CVorn4LIRInstruction& copy, uint32_t reg) {
    const auto written = copy.WrittenRegisters();
    const auto read = copy.ReadRegisters();
    const auto position = static_cast<size_t>(std::ranges::find(written, reg) - written.begin());
    // Registers are paired by position: if v20 and v21 are written from v8 and v9, v21 comes from
    // v9. A replicated element has no such partner.
    const bool replicates = std::ranges::any_of(copy.ReadSlots(),
        [](const SReadSlot& slot) { return slot.isScalar || slot.isReplicatedVector; });
    // With both sizes equal, this position also means that the copy does not write the register at
    // all.
    if (replicates || read.size() != written.size() || position == read.size())
        return std::nullopt;
    return read[position];
}

uint32_t FindCopySource(const CVorn4SSAMappingTable& table, uint32_t reg) {
    const CVorn4LIRInstruction* writer = table.GetInstruction(reg);
    while (writer && writer->IsForwardableCopy()) {
        // Taken without a test: a forwardable copy has to pair its registers one to one, or there
        // is no value here.
        reg = *GetCopiedRegister(*writer, reg);
        writer = table.GetInstruction(reg);
    }
    return reg;
}

namespace {

std::optional<uint32_t> FindCopied(
    const CVorn4SSAMappingTable& table, uint32_t reg, uint32_t quarter) {
    const CVorn4LIRInstruction* writer = table.GetInstruction(reg);
    while (writer && writer->IsCopy()) {
        const auto copied = GetCopiedRegister(*writer, reg);
        // Gives up altogether instead of stopping here, so that callers don't take the copy for
        // the instruction that computed the value.
        if (!copied || writer->GetQuarter() != quarter)
            return std::nullopt;
        reg = *copied;
        writer = table.GetInstruction(reg);
    }
    return reg;
}

} // namespace

CVorn4LIRInstruction* SkipCopies(
    const CVorn4SSAMappingTable& table, std::span<const uint32_t> registers, uint32_t quarter) {
    if (registers.empty())
        return nullptr;
    // The first register only proposes a producer; the comparison below has to confirm it for all
    // of them.
    const auto first = FindCopied(table, registers[0], quarter);
    CVorn4LIRInstruction* const producer = first ? table.GetInstruction(*first) : nullptr;
    if (!producer || !producer->GetDestinationCount())
        return nullptr;
    // Number and order must agree as well. If the producer writes v10 and v11, copies of v10, v11
    // match, but v11, v10 or v10 alone do not.
    const bool isResult = std::ranges::equal(
        registers, producer->DestinationRegisters(0), [&](uint32_t read, uint32_t written) {
            return FindCopied(table, read, quarter) == written;
        });
    return isResult ? producer : nullptr;
}

CVorn4LIRInstruction* SkipFlagCopies(
    const CVorn4SSAMappingTable& table, uint32_t flag, uint32_t quarter) {
    const auto origin = FindCopied(table, flag, quarter);
    CVorn4LIRInstruction* const producer = origin ? table.GetInstruction(*origin) : nullptr;
    // The producer may have written the flag as another of its results, which callers could not
    // tell from the answer.
    const bool isResult = producer && producer->GetFixedDestinationCount() &&
                          producer->FixedDestinationRegister(0) == *origin;
    return isResult ? producer : nullptr;
}

// ---- Components of vectors

namespace {

// Whether the instruction is a move that only hands components on.
bool IsTransparentMove(const CVorn4LIRInstruction& instruction) {
    // Equal register counts let StepBack use the position of a result register for the source
    // register, too.
    return instruction.GetKind() == EInstructionKind::ChannelParallelAlu &&
           Computes(&instruction, kMove) && IsPlainResult(instruction) &&
           IsPlainRegister(instruction, 0) &&
           instruction.Source(0).count == instruction.Destination(0).count;
}

// Follows a component back through the copy or move that wrote it. None when the writer computes
// the component itself or does not have it.
std::optional<SComponent> StepBack(
    const CVorn4LIRInstruction& writer, const SComponent& component, uint32_t quarter) {
    const auto [reg, number] = component;
    if (writer.IsCopy()) {
        const auto copied = GetCopiedRegister(writer, reg);
        if (!copied || writer.GetQuarter() != quarter)
            return std::nullopt;
        // A copy brings whole registers, so the component keeps its number.
        return SComponent{*copied, number};
    }
    if (writer.GetDestinationCount() != 1)
        return std::nullopt;
    const auto results = writer.DestinationRegisters(0);
    const auto position = static_cast<size_t>(std::ranges::find(results, reg) - results.begin());
    if (position == results.size())
        return std::nullopt;

    // The write changes this component, so only a move leads further back. If its swizzle selects
    // z for y, component 1 of the result goes on as component 2 of the source.
    if (writer.Destination(0).GetEffectiveMask() >> number & 1) {
        if (!IsTransparentMove(writer))
            return std::nullopt;
        return SComponent{
            writer.SourceRegisters(0)[position], GetSelector(writer.Source(0).swizzle, number)};
    }
    // The write leaves this component alone: its value is in the old vector, under the same number
    // and at the same register position.
    const auto kept = GetKeptValue(writer, static_cast<uint8_t>(1u << number));
    return kept.empty() ? std::nullopt : std::optional(SComponent{kept[position], number});
}

// Whether it is the writer itself that computes the component.
bool HasComponent(const CVorn4LIRInstruction* writer, const SComponent& component) {
    if (!writer)
        return true; // nobody wrote it: the thread's payload brings it
    // StepBack also answers none where it can't follow a writer, such as one with several results.
    // The mask of the slot that holds the register tells whether the component was written there
    // or is merely out of reach.
    for (const SWrittenSlot& slot : writer->WrittenSlots()) {
        const auto registers = writer->RegistersOf(slot);
        if (std::ranges::find(registers, component.reg) != registers.end())
            return slot.GetEffectiveMask() >> component.component & 1;
    }
    return false;
}

} // namespace

std::optional<SComponent> FindOrigin(
    const CVorn4SSAMappingTable& table, SComponent component, uint32_t quarter) {
    // The last round must still find the origin, so at most 63 steps back lead to an answer.
    for (uint32_t steps = 0; steps < kLongestChain; ++steps) {
        const CVorn4LIRInstruction* const writer = table.GetInstruction(component.reg);
        const auto previous = writer ? StepBack(*writer, component, quarter) : std::nullopt;
        if (!previous)
            return HasComponent(writer, component) ? std::optional(component) : std::nullopt;
        component = *previous;
    }
    return std::nullopt;
}

std::span<const uint32_t> GetKeptValue(const CVorn4LIRInstruction& write, uint8_t components) {
    // The old value is the one added source, which stands last. With several results it would not
    // be clear which of them it belongs to.
    if (write.GetDestinationCount() != 1 || write.GetAddedSourceCount() != 1)
        return {};
    const uint32_t old = write.GetSourceCount() - 1;
    // For z (mask 4), a write of x and y (mask 3) qualifies if the old value is needed for z; a
    // write of y and z (mask 6) does not. The equal counts let callers index the old registers by
    // result position.
    const bool keepsAll = !(components & write.Destination(0).GetEffectiveMask()) &&
                          !(components & ~write.Source(old).neededMask) &&
                          write.Source(old).count == write.Destination(0).count;
    return keepsAll ? write.SourceRegisters(old) : std::span<const uint32_t>();
}

uint8_t GetResultComponents(const CVorn4LIRInstruction& instruction) {
    // Here the components written say nothing about those read, so the instruction's source
    // channels decide.
    if (!instruction.IsComponentWise())
        return instruction.GetSourceChannels();
    uint8_t components = 0;
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        if (!instruction.IsFixedRegisterWrittenSlot(i))
            components |= instruction.Destination(i).GetEffectiveMask();
    }
    return components;
}

uint8_t GetReadComponents(const CVorn4LIRInstruction& reader, uint32_t source) {
    const SReadSlot& slot = reader.Source(source);
    // A source that is a single element is read by all channels, whichever components the reader
    // writes.
    if (slot.isScalar || slot.isReplicatedVector || slot.subRegister)
        return kAllChannels;
    // For results x and z (mask 5), the identity swizzle reads mask 5, while a swizzle that
    // replicates y reads mask 2.
    return SelectComponents(slot.swizzle, GetResultComponents(reader));
}

// ---- Producers

namespace {

SDefinition TraceVector(const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& reader,
    uint32_t source, uint8_t components) {
    const SReadSlot& slot = reader.Source(source);
    // Needs a source with registers, which TraceSourceDefinition has tested. Only the first
    // register is followed; the count and first register of the producer's result are compared at
    // the end.
    const uint32_t reg = reader.SourceRegisters(source)[0];
    SDefinition definition = {.components = 0};
    uint32_t swizzle = 0;
    std::optional<uint32_t> origin;
    for (uint32_t i = 0; i < 4; ++i) {
        if (!(components >> i & 1))
            continue;
        const auto found =
            FindOrigin(table, {reg, GetSelector(slot.swizzle, i)}, reader.GetQuarter());
        // One component without an origin, or from another register, spoils the whole source: a
        // definition has room for a single producer.
        if (!found || (origin && found->reg != *origin))
            return {};
        origin = found->reg;
        // If x of the reader comes from component 2 and y from component 0, the swizzle gets the
        // bits 0010 and the components become mask 5.
        swizzle |= found->component << (2 * i);
        definition.components |= 1 << found->component;
    }
    CVorn4LIRInstruction* const producer = origin ? table.GetInstruction(*origin) : nullptr;
    // The origin may also be a register of the payload, a second result or a later register of the
    // first one. None of these can be described as destination 0.
    const bool isResult = producer && producer->GetDestinationCount() &&
                          producer->Destination(0).count == slot.count &&
                          producer->DestinationRegisters(0)[0] == *origin;
    if (!isResult)
        return {};
    definition.producer = producer;
    definition.swizzle = SimplifySwizzle(swizzle, components);
    return definition;
}

} // namespace

SDefinition TraceSourceDefinition(const CVorn4SSAMappingTable& table,
    const CVorn4LIRInstruction& reader, uint32_t source, uint8_t components) {
    const SReadSlot& slot = reader.Source(source);
    if (!slot.count || slot.isScalar || slot.isReplicatedVector)
        return {};
    if (IsVectorInstruction(reader))
        return TraceVector(table, reader, source, components);
    // Single channels have no components to rearrange, so swizzle and components keep their
    // defaults.
    return {.producer = SkipCopies(table, reader.SourceRegisters(source), reader.GetQuarter())};
}

std::optional<uint32_t> GetConstantSource(
    const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& reader, uint32_t source) {
    // A source without registers is an immediate or has no value that could be known here.
    if (!reader.Source(source).count)
        return reader.IsImmediate(source) ? std::optional(reader.GetImmediate(source))
                                          : std::nullopt;
    if (!IsPlainRegister(reader, source))
        return std::nullopt;
    // Asks for all components, even if the reader uses fewer, as the value must be the same
    // everywhere.
    const CVorn4LIRInstruction* const move =
        TraceSourceDefinition(table, reader, source, kAllChannels).producer;
    // A predicated move may leave the old value in some channels.
    const bool isConstant = Computes(move, kMoveImmediate) && !move->IsPredicated();
    if (!isConstant)
        return std::nullopt;
    const uint32_t value = move->GetImmediate(0);
    // The immediate is what the move read; saturation comes after that and has to be repeated
    // here.
    return move->IsDestinationSaturated(0) ? SaturateFloat(value) : value;
}

// ---- Swizzles

uint8_t ComposeSwizzles(uint32_t outer, uint32_t inner, uint8_t mask) {
    return SimplifySwizzle(ChainSwizzles(inner, outer), mask);
}

uint8_t SimplifySwizzle(uint32_t swizzle, uint8_t mask) {
    const auto isUsed = [&](uint32_t component) { return mask >> component & 1; };
    bool isIdentity = true;
    // An empty mask counts as identity, too, and so does not reach the search for its lowest bit
    // below.
    for (uint32_t i = 0; i < 4; ++i)
        isIdentity &= !isUsed(i) || GetSelector(swizzle, i) == i;
    if (isIdentity)
        return kIdentitySwizzle;
    uint32_t simple = 0;
    // Unused components repeat the used one before them, and leading ones take the first used.
    // With mask 5, where x selects 1 and z selects 3, the selectors become 1, 1, 3, 3. A single
    // used component thus gives a replicated swizzle.
    uint32_t selector = GetSelector(swizzle, static_cast<uint32_t>(std::countr_zero(mask)));
    for (uint32_t i = 0; i < 4; ++i) {
        if (isUsed(i))
            selector = GetSelector(swizzle, i);
        simple |= selector << (2 * i);
    }
    return static_cast<uint8_t>(simple);
}

} // namespace Dovr3D
