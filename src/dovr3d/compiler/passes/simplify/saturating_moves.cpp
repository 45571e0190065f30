#include "dovr3d/compiler/passes/simplify/saturating_moves.h"

#include <algorithm>

#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/block_walk.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"

namespace Dovr3D {

namespace {

// Whether the instruction does nothing but clamp a value.
bool IsSaturatingMove(const CVorn4LIRInstruction& instruction) {
    return instruction.GetKind() == EInstructionKind::ChannelSerialAlu &&
           Computes(&instruction, kMove) && instruction.IsDestinationSaturated(0) &&
           !instruction.IsPredicated() && IsPlainRegister(instruction, 0);
}

// The instruction that computes the moved value and can clamp it; null when others need the value
// as it is.
CVorn4LIRInstruction* FindProducer(
    const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& move) {
    const auto registers = move.SourceRegisters(0);
    CVorn4LIRInstruction* const producer = table.GetInstruction(registers[0]);
    const bool isResult = producer && producer->GetDestinationCount() == 1 &&
                          std::ranges::equal(producer->DestinationRegisters(0), registers);
    if (!isResult || Computes(producer, kMove))
        return nullptr;
    // Sums of integers can't clamp for the move: saturation doesn't bring them between 0 and 1.
    if (producer->GetKind() != EInstructionKind::ChannelSerialAlu || !CanSaturateResult(*producer))
        return nullptr;
    if (producer->IsDestinationSaturated(0))
        return producer;
    for (const uint32_t reg : registers) {
        for (uint32_t i = 0; i < table.GetUseCount(reg); ++i) {
            if (!IsSaturatingMove(*table.GetUse(reg, i)))
                return nullptr;
        }
    }
    return producer;
}

// Has the readers of the move read what it moves.
uint32_t RedirectReaders(const CVorn4LIRInstruction& move, CVorn4SSAMappingTable& table) {
    const auto results = move.DestinationRegisters(0);
    // Goes from the last reader to the first, as those that are redirected leave the list.
    for (uint32_t i = table.GetUseCount(results[0]); i--;) {
        CVorn4LIRInstruction& reader = *table.GetUse(results[0], i);
        // The values that a phi merges share a register in the end: they must not live longer than
        // phi isolation has seen to. A marker keeps the very register that it names.
        if (reader.IsPhi() || reader.IsMarker())
            continue;
        for (uint32_t source = 0; source < reader.GetSourceCount(); ++source) {
            const auto registers = reader.SourceRegisters(source);
            if (!std::ranges::equal(registers, results))
                continue;
            const uint32_t result = ReplaceReads(reader, registers, move.SourceRegisters(0), table);
            if (!Succeeded(result))
                return result;
        }
    }
    return kSuccess;
}

} // namespace

uint32_t FoldMoveModifiers(CVorn4LIRControlFlowGraph& graph) {
    return VisitBlocksInOrder(graph, [](CVorn4LIRBasicBlock& block) {
        CVorn4SSAMappingTable& table = block.GetSSAMappingTable();
        uint32_t result = kSuccess;
        for (const CVorn4LIRInstruction* instruction : block.GetInstructions()) {
            CVorn4LIRInstruction* const producer =
                IsSaturatingMove(*instruction) ? FindProducer(table, *instruction) : nullptr;
            if (producer && Succeeded(result)) {
                producer->SetDestinationSaturate(0, true);
                result = RedirectReaders(*instruction, table);
            }
        }
        return result;
    });
}

} // namespace Dovr3D
