// The copies that passes put into a block, recorded in the SSA mapping table.

#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/basic_block.h"
#include "services/result.h"

namespace Dovr3D {

uint32_t CVorn4LIRBasicBlock::InsertCopy(ECopy copy, uint32_t simdWidth, uint32_t count,
    uint32_t firstDestination, uint32_t firstSource, const CPosition& position,
    CVorn4LIRInstruction*& out) {
    out = nullptr;
    CVorn4CommonDataMovementInstruction* instruction;
    uint32_t result = CVorn4CommonDataMovementInstruction::Create(GetPool(), kernel_.descriptor,
        copy == ECopy::Register ? ECommonOpcode::COPYREG : ECommonOpcode::COPYFLAG, simdWidth,
        count, instruction);
    if (!Succeeded(result))
        return result;
    for (uint32_t& reg : instruction->ReadRegisters())
        reg = firstSource++;
    for (uint32_t& reg : instruction->WrittenRegisters())
        reg = firstDestination++;
    result = InsertInstruction(position, instruction);
    if (!Succeeded(result))
        return result;
    out = instruction;
    return instruction->AddToSSAMappingTable(GetSSAMappingTable());
}

uint32_t CVorn4LIRBasicBlock::AppendCopyBeforeLast(ECopy copy, uint32_t simdWidth, uint32_t count,
    uint32_t firstDestination, uint32_t firstSource) {
    CPosition last = instructions_.End();
    if (!instructions_.IsEmpty())
        --last;
    CVorn4LIRInstruction* instruction;
    return InsertCopy(copy, simdWidth, count, firstDestination, firstSource, last, instruction);
}

uint32_t CVorn4LIRBasicBlock::InsertCopyAtEnd(
    ECopy copy, uint32_t simdWidth, uint32_t destination, uint32_t source) {
    // What ends the block, and in a loop's last block the labels before it, must stay last.
    const auto endsBlock = [&](const CVorn4LIRInstruction& instruction) {
        return instruction.IsFlowControl() || (isLoopEnd && instruction.IsLabel()) ||
               (instruction.IsFunction() && !instruction.IsVirtualFunctionBody() &&
                   !instruction.IsCall());
    };
    CPosition position = instructions_.End();
    while (position != instructions_.Begin()) {
        CPosition previous = position;
        if (!endsBlock(**--previous))
            break;
        position = previous;
    }

    const CVorn4LIRInstruction* const writer = GetSSAMappingTable().GetInstruction(source);
    const bool isScalar = writer && writer->passState.uniformMark == SPassState::kScalarForm;
    const uint32_t copyWidth = isScalar ? 8 : GetCopyWidth(copy, simdWidth);
    CVorn4LIRInstruction* instruction;
    const uint32_t result =
        InsertCopy(copy, copyWidth, 1, destination, source, position, instruction);
    if (!Succeeded(result))
        return result;
    if (writer)
        instruction->TakeChannelsOf(*writer, source);
    // Phi isolation needs these entries even while nobody keeps the table up to date.
    const uint32_t recorded = GetSSAMappingTable().SetInstruction(destination, instruction);
    return Succeeded(recorded) ? GetSSAMappingTable().AddUse(source, instruction) : recorded;
}

} // namespace Dovr3D
