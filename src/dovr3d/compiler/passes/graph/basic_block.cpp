#include "dovr3d/compiler/passes/graph/basic_block.h"

#include <algorithm>

#include "containers/release.h"
#include "dovr3d/compiler/lir/control_bases.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "services/result.h"

namespace Dovr3D {

CVorn4LIRBasicBlock::CVorn4LIRBasicBlock(
    const SKernel& kernel, uint32_t id, const SNesting& nesting)
    : id(id), nesting(nesting), kernel_(kernel) {}

CVorn4LIRBasicBlock* CVorn4LIRBasicBlock::Create(
    const SKernel& kernel, uint32_t id, const SNesting& nesting) {
    auto* block = new CVorn4LIRBasicBlock(kernel, id, nesting);
    if (block)
        block->IncRefCount();
    return block;
}

CVorn4LIRBasicBlock* CVorn4LIRBasicBlock::Clone(
    uint32_t cloneId, uint32_t ifDepthOffset, uint32_t loopDepthOffset) const {
    SNesting cloneNesting = nesting;
    cloneNesting.ifDepth += ifDepthOffset;
    cloneNesting.loopDepth += loopDepthOffset;
    CVorn4LIRBasicBlock* clone = Create(kernel_, cloneId, cloneNesting);
    if (!clone)
        return nullptr;
    clone->isLoopStart = isLoopStart;
    clone->isLoopEnd = isLoopEnd;
    clone->isConditionalLoop = isConditionalLoop;
    for (CVorn4LIRInstruction* instruction : instructions_) {
        instruction->IncRefCount();
        if (!Succeeded(clone->AppendInstruction(instruction))) {
            SafeRelease(clone);
            return nullptr;
        }
    }
    return clone;
}

CVorn4LIRBasicBlock::~CVorn4LIRBasicBlock() {
    for (CVorn4LIRInstruction* instruction : instructions_)
        instruction->Release();
}

uint32_t CVorn4LIRBasicBlock::AppendInstruction(CVorn4LIRInstruction* instruction) {
    return InsertInstruction(instructions_.End(), instruction);
}

uint32_t CVorn4LIRBasicBlock::InsertInstruction(
    const CPosition& position, CVorn4LIRInstruction* instruction) {
    if (instructions_.Insert(position, instruction))
        return kSuccess;
    instruction->Release();
    return kOutOfMemory;
}

uint32_t CVorn4LIRBasicBlock::InsertNewInstruction(
    const CPosition& position, CVorn4LIRInstruction* instruction) {
    const uint32_t result = InsertInstruction(position, instruction);
    return Succeeded(result) ? instruction->AddToSSAMappingTable(GetSSAMappingTable()) : result;
}

uint32_t CVorn4LIRBasicBlock::InsertInstructionAfter(
    CPosition& position, CVorn4LIRInstruction* instruction) {
    return InsertInstruction(++position, instruction);
}

void CVorn4LIRBasicBlock::RemoveInstruction(CPosition& position) {
    CVorn4LIRInstruction* instruction = *position;
    if (instruction->IsPhi())
        phis_.Remove(instruction);
    instructions_.Remove(position);
    instruction->RemoveFromSSAMappingTable(GetSSAMappingTable());
    instruction->Release();
}

void CVorn4LIRBasicBlock::RemoveLastInstruction() {
    if (instructions_.IsEmpty())
        return;
    CPosition last = --instructions_.End();
    RemoveInstruction(last);
}

CVorn4LIRInstruction* CVorn4LIRBasicBlock::GetLastInstruction() const {
    return instructions_.IsEmpty() ? nullptr : *--instructions_.End();
}

uint32_t CVorn4LIRBasicBlock::GetLastInstructionLabel() const {
    const CVorn4LIRInstruction* last = GetLastInstruction();
    return last && last->GetImmediateCount() ? last->GetImmediate(0) : 0;
}

bool CVorn4LIRBasicBlock::EndsWithEndIf() const {
    const auto* const last = AsFlowControl(GetLastInstruction());
    return last && last->IsEndIf();
}

bool CVorn4LIRBasicBlock::HasPredecessor(const CVorn4LIRBasicBlock* block) const {
    return std::find(predecessors.begin(), predecessors.end(), block) != predecessors.end();
}

uint32_t CVorn4LIRBasicBlock::AddEdgeTo(CVorn4LIRBasicBlock& successor) {
    return successors.Append(&successor) && successor.predecessors.Append(this) ? kSuccess
                                                                                : kOutOfMemory;
}

} // namespace Dovr3D
