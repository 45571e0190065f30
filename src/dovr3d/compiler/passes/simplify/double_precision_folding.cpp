#include "dovr3d/compiler/passes/simplify/double_precision_folding.h"

#include <algorithm>
#include <span>

#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/block_walk.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

// Where the register's value was computed, before copies, joins and splits moved it about.
uint32_t FindOriginalRegister(const CVorn4SSAMappingTable& table, uint32_t reg) {
    for (;;) {
        const CVorn4LIRInstruction* const writer = table.GetInstruction(reg);
        const bool isCarrier =
            writer && (writer->IsCopy() || writer->IsJoin() || writer->IsSplit());
        const auto previous = isCarrier ? GetCopiedRegister(*writer, reg) : std::nullopt;
        if (!previous)
            return reg;
        reg = *previous;
    }
}

// The instruction of this kind whose destination `destination` is these registers, seen past
// copies.
const CVorn4LIRInstruction* FindWriter(const CVorn4SSAMappingTable& table,
    std::span<const uint32_t> registers, EInstructionKind kind, uint32_t destination) {
    const CVorn4LIRInstruction* const writer =
        registers.empty() ? nullptr
                          : table.GetInstruction(FindOriginalRegister(table, registers[0]));
    const auto isWritten = [&](uint32_t reg, uint32_t written) {
        return FindOriginalRegister(table, reg) == written;
    };
    return writer && writer->GetKind() == kind &&
                   std::ranges::equal(
                       registers, writer->DestinationRegisters(destination), isWritten)
               ? writer
               : nullptr;
}

// The doubles that were split and joined again to make these registers; empty when something else
// did.
std::span<const uint32_t> FindWholeDoubles(
    const CVorn4SSAMappingTable& table, std::span<const uint32_t> registers) {
    using enum EInstructionKind;
    const CVorn4LIRInstruction* const join = FindWriter(table, registers, DoublePrecisionJoin, 0);
    if (!join || join->Source(0).isScalar || join->Source(1).isScalar)
        return {};
    const CVorn4LIRInstruction* const low =
        FindWriter(table, join->SourceRegisters(0), DoublePrecisionSplit, 0);
    const CVorn4LIRInstruction* const high =
        FindWriter(table, join->SourceRegisters(1), DoublePrecisionSplit, 1);
    const bool isSame = low && low == high && low->Source(0).count == registers.size();
    return isSame ? low->SourceRegisters(0) : std::span<const uint32_t>();
}

uint32_t FoldSources(CVorn4LIRInstruction& instruction, CVorn4SSAMappingTable& table) {
    uint32_t result = kSuccess;
    for (uint32_t i = 0; i < instruction.GetSourceCount() && Succeeded(result); ++i) {
        const auto registers = instruction.SourceRegisters(i);
        const auto whole = FindWholeDoubles(table, registers);
        if (!whole.empty())
            result = ReplaceReads(instruction, registers, whole, table);
    }
    return result;
}

} // namespace

uint32_t FoldDoublePrecisionSplitJoins(CVorn4LIRControlFlowGraph& graph) {
    return VisitBlocksInOrder(graph, [](CVorn4LIRBasicBlock& block) {
        uint32_t result = kSuccess;
        for (CVorn4LIRInstruction* instruction : block.GetInstructions()) {
            const EInstructionKind kind = instruction->GetKind();
            const bool computes = instruction->IsDoublePrecision() &&
                                  kind != EInstructionKind::DoublePrecisionJoin &&
                                  kind != EInstructionKind::DoublePrecisionSplit;
            if (computes && Succeeded(result))
                result = FoldSources(*instruction, block.GetSSAMappingTable());
        }
        return result;
    });
}

} // namespace Dovr3D
