#include "dovr3d/compiler/passes/simplify/saturating_moves.h"

#include <algorithm>

#include "dovr3d/compiler/passes/graph/block_walk.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/ssa/ssa_mapping_table.h"

namespace Dovr3D {

namespace {

// Does nothing but clamp the value.
bool IsSaturatingMove(const CVorn4LIRInstruction& instruction) {
    return instruction.GetKind() == EInstructionKind::ChannelSerialAlu &&
           Computes(&instruction, kMove) && instruction.IsDestinationSaturated(0) &&
           !instruction.IsPredicated() && IsPlainRegister(instruction, 0);
}

// What computes the moved value and can clamp it; null when others need the value as it is.
CVorn4LIRInstruction* FindProducer(
    const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& move) {
    const auto registers = move.SourceRegisters(0);
    CVorn4LIRInstruction* const producer = table.GetInstruction(registers[0]);
    const bool isResult = producer && producer->GetDestinationCount() == 1 &&
                          std::ranges::equal(producer->DestinationRegisters(0), registers);
    if (!isResult || Computes(producer, kMove))
        return nullptr;
    if (producer->IsDestinationSaturated(0) && !producer->IsPredicated())
        return producer;
    if (producer->GetKind() != EInstructionKind::ChannelSerialAlu || !CanSaturateResult(*producer))
        return nullptr;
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
    uint32_t kept = 0;
    for (uint32_t count = table.GetUseCount(results[0]); count; --count) {
        CVorn4LIRInstruction& reader = *table.GetUse(results[0], kept);
        const auto readsResult = [&](const SReadSlot& slot) {
            return std::ranges::equal(reader.RegistersOf(slot), results);
        };
        // The values that a phi merges share a register in the end: they must not live longer than
        // phi isolation has seen to. A marker keeps the very register that it names.
        const auto sources = reader.ReadSlots().subspan(reader.GetFixedSourceCount());
        if (reader.IsPhi() || reader.IsMarker() || std::ranges::none_of(sources, readsResult)) {
            ++kept;
            continue;
        }
        const uint32_t result = ChangeOperands(reader, table, [&] {
            for (const SReadSlot& slot : sources) {
                if (readsResult(slot))
                    std::ranges::copy(move.SourceRegisters(0), reader.RegistersOf(slot).begin());
            }
            return kSuccess;
        });
        if (!Succeeded(result))
            return result;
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
