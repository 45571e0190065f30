/*
 * Walks an index back through copies, additions of constants and writers that kept the indexed
 * component, and moves the constants it meets into the offset, so that loads with a common origin
 * become comparable.
 */
#include "dovr3d/compiler/passes/loads/constant_index_folding.h"

#include "dovr3d/compiler/lir/constant_buffer_block_desc.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

// Whether the instruction computes this component of its result by adding a constant to the same
// component of its source.
bool AddsConstant(const CVorn4LIRInstruction& instruction, uint32_t component) {
    return instruction.GetKind() == EInstructionKind::ChannelParallelAlu &&
           instruction.Is(EParallelOpcode::IADD) && instruction.IsImmediate(1) &&
           IsPlainResult(instruction) && IsPlainRegister(instruction, 0) &&
           !instruction.Source(0).subRegister &&
           GetSelector(instruction.Source(0).swizzle, component) == component;
}

} // namespace

void FoldConstantIndex(const CVorn4SSAMappingTable& table, SConstantBufferBlockDesc& load) {
    // The walk stays with this one component; AddsConstant accepts an addition only if its source
    // isn't swizzled there.
    const uint32_t component = GetSelector(load.indexSwizzle, 0);
    uint32_t& reg = load.indexRegister;
    for (;;) {
        reg = FindCopySource(table, reg);
        CVorn4LIRInstruction* const writer = table.GetInstruction(reg);
        if (!writer)
            return;
        if (writer->GetDestinationCount() != 1 || writer->Destination(0).count != 1 ||
            writer->DestinationRegisters(0)[0] != reg)
            return;
        if (writer->Destination(0).GetEffectiveMask() >> component & 1) {
            if (!AddsConstant(*writer, component))
                return;
            // Added as unsigned, so that an overflow wraps. With r7 = r5 + 4, a load at r7 and
            // offset 1 becomes one at r5 and offset 5.
            load.offset =
                static_cast<int32_t>(static_cast<uint32_t>(load.offset) + writer->GetImmediate(1));
            // Moves together with the offset, so that the pair keeps giving the same address. Over
            // copies and kept values only indexRegister moves.
            reg = load.loadIndexRegister = writer->SourceRegisters(0)[0];
            continue;
        }
        // The writer wrote other components and kept this one: its value is older.
        const SReadSlot* const old = writer->FindOldValue(0);
        if (!old || old->count != 1 || !(old->neededMask >> component & 1))
            return;
        reg = writer->RegistersOf(*old)[0];
    }
}

} // namespace Dovr3D
