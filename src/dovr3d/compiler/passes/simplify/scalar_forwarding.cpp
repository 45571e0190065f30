#include "dovr3d/compiler/passes/simplify/scalar_forwarding.h"

#include <algorithm>
#include <optional>

#include "dovr3d/compiler/lir/channel_parallel/alu.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/simplify/replacement.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

constexpr uint8_t kX = 1;

// The instruction that computes component x of the moved register and nothing else, for no other
// reader than the move.
CVorn4CPALUInstruction* FindProducer(
    const CVorn4SSAMappingTable& table, const CVorn4CPALUInstruction& move) {
    if (!IsPlainRegister(move, 0) || move.IsPredicated() || GetReadComponents(move, 0) != kX)
        return nullptr;
    const uint32_t reg = move.SourceRegisters(0)[0];
    CVorn4LIRInstruction* const writer = table.GetInstruction(reg);
    if (!writer || writer->GetKind() != EInstructionKind::ChannelParallelAlu ||
        table.GetUseCount(reg) != 1)
        return nullptr;
    auto& producer = static_cast<CVorn4CPALUInstruction&>(*writer);
    const bool isScalar = producer.GetDestinationCount() == 1 &&
                          !producer.GetFixedDestinationCount() &&
                          producer.Destination(0).count == move.Destination(0).count &&
                          producer.Destination(0).GetEffectiveMask() == kX;
    // Dot products and doubles don't compute each component by itself.
    return isScalar && producer.IsComponentWise() && !producer.IsPredicated() &&
                   !producer.IsImmediateForm() && CoverSameChannels(producer, move)
               ? &producer
               : nullptr;
}

// Which components the new instruction writes, and which it keeps of the old register.
struct SResult {
    uint8_t mask = 0;
    uint8_t keptMask = 0;
    std::span<const uint32_t> old{};
};

// The move writes some components of a register and may keep the others of an old value. That may
// be the very value whose x the producer has computed. Then the new instruction computes that x,
// too, and keeps what the producer had kept.
std::optional<SResult> GetResult(
    const CVorn4CPALUInstruction& move, const CVorn4CPALUInstruction& producer) {
    SResult result = {.mask = move.Destination(0).GetEffectiveMask()};
    if (!move.GetAddedSourceCount())
        return result;
    const uint32_t old = move.GetSourceCount() - 1;
    result.old = move.SourceRegisters(old);
    result.keptMask = result.old.empty() ? 0 : move.Source(old).neededMask;
    if (!std::ranges::equal(result.old, producer.DestinationRegisters(0)))
        return result;
    result.mask |= result.keptMask & kX;
    result.keptMask &= ~kX;
    result.old =
        result.keptMask ? GetKeptValue(producer, result.keptMask) : std::span<const uint32_t>();
    if (result.keptMask && result.old.empty())
        return std::nullopt;
    return result;
}

// Whether the producer's operation can clamp all that is written as the move would.
bool CanSaturate(const CVorn4CPALUInstruction& move, const CVorn4CPALUInstruction& producer,
    const SResult& result) {
    if (!move.IsDestinationSaturated(0))
        return true;
    return CanSaturateResult(producer) &&
           (producer.IsDestinationSaturated(0) ||
               result.mask == move.Destination(0).GetEffectiveMask());
}

// The register that has the source's component x in the place of the result's only component: the
// functions of generation 6 know no swizzles.
std::optional<uint32_t> FindInPlace(const CVorn4SSAMappingTable& table,
    const CVorn4CPALUInstruction& producer, uint32_t source, uint8_t mask) {
    const SComponent read = {
        producer.SourceRegisters(source)[0], GetSelector(producer.Source(source).swizzle, 0)};
    if (mask == 1u << read.component)
        return read.reg;
    const auto origin = FindOrigin(table, read, producer.GetQuarter());
    return origin && mask == 1u << origin->component ? std::optional(origin->reg) : std::nullopt;
}

uint32_t SetOldValue(CVorn4LIRInstruction& instruction, const SResult& result) {
    if (!instruction.GetAddedSourceCount())
        return kSuccess;
    const uint32_t source = instruction.GetSourceCount() - 1;
    SReadSlot& slot = instruction.Source(source);
    slot.neededMask = result.keptMask;
    if (result.keptMask)
        return CVorn4LIRInstruction::CopyRegisters(result.old, instruction.SourceRegisters(source));
    instruction.DropRegisters(slot);
    return kSuccess;
}

} // namespace

uint32_t ForwardScalarIntoMove(const CVorn4CPALUInstruction& move, CReplacement& replacement,
    CVorn4LIRInstruction*& forwarded) {
    forwarded = nullptr;
    const CVorn4SSAMappingTable& table = replacement.GetSSAMappingTable();
    CVorn4CPALUInstruction* const producer = FindProducer(table, move);
    const auto result = producer ? GetResult(move, *producer) : std::nullopt;
    if (!result || !CanSaturate(move, *producer, *result))
        return kSuccess;

    const uint32_t sourceCount = producer->GetSourceCount() - producer->GetAddedSourceCount();
    const bool isInPlace = producer->IsExtendedMath() &&
                           producer->GetPlatformDescriptor().renderCoreGeneration == kGeneration6;
    for (uint32_t i = 0; i < sourceCount && isInPlace; ++i) {
        if (!IsPlainRegister(*producer, i) || !FindInPlace(table, *producer, i, result->mask))
            return kSuccess;
    }

    uint32_t created =
        replacement.Create(move, {.serial = {}, .parallel = producer->GetParallelOpcode()});
    if (!Succeeded(created))
        return created;
    CVorn4LIRInstruction& successor = replacement.GetSuccessor();
    successor.Destination(0).writeMask = successor.Destination(0).liveMask = result->mask;
    successor.SetDestinationSaturate(
        0, move.IsDestinationSaturated(0) || producer->IsDestinationSaturated(0));
    successor.SetFlags(successor.GetFlags() | (producer->GetFlags() & kPartialPrecision));
    successor.SetPredicateInverse(producer->IsPredicateInverted());
    for (uint32_t i = 0; i < producer->GetFixedSourceCount(); ++i) {
        successor.FixedSourceRegister(i) = producer->FixedSourceRegister(i);
        successor.ReadSlots()[i].swizzle =
            ReplicateComponent(GetSelector(producer->ReadSlots()[i].swizzle, 0));
    }
    for (uint32_t i = 0; i < sourceCount && Succeeded(created); ++i) {
        created = CopyOperand(*producer, i, successor, i);
        if (isInPlace) {
            successor.SourceRegisters(i)[0] = *FindInPlace(table, *producer, i, result->mask);
            successor.Source(i).swizzle = kIdentitySwizzle;
        } else {
            successor.Source(i).swizzle =
                ReplicateComponent(GetSelector(producer->Source(i).swizzle, 0));
        }
    }
    forwarded = producer;
    return Succeeded(created) ? SetOldValue(successor, *result) : created;
}

} // namespace Dovr3D
