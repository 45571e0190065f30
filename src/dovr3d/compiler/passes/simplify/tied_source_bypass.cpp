/*
 * Walks from each source of a channel-parallel instruction back through the partial writes that
 * kept the components it needs, then redirects the source to the oldest value found. The outer
 * BypassWrites works out the needed components, the inner one follows the chain, and FindOldValue
 * takes a single step. Old values carried by writes are sources too, so chains shrink for
 * instructions visited later.
 */
#include "dovr3d/compiler/passes/simplify/tied_source_bypass.h"

#include <algorithm>

#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/block_walk.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

// The registers with the old value, if these hold the result of a partial write that left the
// components alone.
std::span<const uint32_t> FindOldValue(
    const CVorn4SSAMappingTable& table, std::span<const uint32_t> registers, uint8_t components) {
    // An empty source has no first register to look up, and one that needs no components gives no
    // ground for choosing a value.
    const CVorn4LIRInstruction* const write =
        registers.empty() || !components ? nullptr : table.GetInstruction(registers[0]);
    // The write must produce exactly the registers read; a result that only overlaps them ends the
    // walk.
    const bool isWrite = write && write->GetDestinationCount() == 1 && !write->IsPredicated() &&
                         std::ranges::equal(write->DestinationRegisters(0), registers);
    return isWrite ? GetKeptValue(*write, components) : std::span<const uint32_t>();
}

// Moves a source past all writes that left these components alone.
uint32_t BypassWrites(CVorn4LIRInstruction& reader, uint32_t source, uint8_t components,
    CVorn4SSAMappingTable& table, bool& changed) {
    const auto registers = reader.SourceRegisters(source);
    std::span<const uint32_t> oldest = registers;
    // If r1 writes x over r0 and r2 writes y over r1, a reader of r2.z steps to r1, then r0.
    // Stopping at kLongestChain is still correct, as each step yields a valid value.
    for (uint32_t steps = 0; steps < kLongestChain; ++steps) {
        const auto old = FindOldValue(table, oldest, components);
        if (old.empty())
            break;
        oldest = old;
    }
    // Comparing addresses tells whether any step was taken.
    if (oldest.data() == registers.data())
        return kSuccess;
    changed = true;
    return ReplaceReads(reader, registers, oldest, table);
}

uint32_t BypassWrites(CVorn4LIRInstruction& reader, CVorn4SSAMappingTable& table, bool& changed) {
    if (reader.GetKind() != EInstructionKind::ChannelParallelAlu || reader.IsDotProduct())
        return kSuccess;
    const uint32_t added = reader.GetAddedSourceCount();
    uint32_t result = kSuccess;
    for (uint32_t i = 0; i < reader.GetSourceCount() && Succeeded(result); ++i) {
        // With three sources, one of them added, only index 2 is an old value; neededMask says
        // what it must supply.
        const bool isOldValue = i + added >= reader.GetSourceCount();
        const uint8_t components =
            isOldValue ? reader.Source(i).neededMask : GetReadComponents(reader, i);
        result = BypassWrites(reader, i, components, table, changed);
    }
    return result;
}

} // namespace

uint32_t BypassTiedSources(CVorn4LIRControlFlowGraph& graph, bool& changed) {
    return VisitBlocksInOrder(graph, [&](CVorn4LIRBasicBlock& block) {
        uint32_t result = kSuccess;
        for (CVorn4LIRInstruction* instruction : block.GetInstructions()) {
            if (Succeeded(result))
                result = BypassWrites(*instruction, block.GetSSAMappingTable(), changed);
        }
        return result;
    });
}

} // namespace Dovr3D
