#include "dovr3d/compiler/passes/ssa/register_renumbering.h"

#include <algorithm>

#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

template <class Rename>
void RenameAll(CVorn4LIRInstruction& instruction, Rename rename) {
    for (uint32_t& reg : instruction.WrittenRegisters())
        reg = rename(reg);
    for (uint32_t& reg : instruction.ReadRegisters())
        reg = rename(reg);
}

uint32_t GetClassValue(std::span<CRegisterClass> classes, uint32_t reg) {
    return reg < classes.size() ? classes[reg].GetValue() : 0;
}

} // namespace

uint32_t ApplyRegisterClasses(CVorn4LIRControlFlowGraph& graph, std::span<CRegisterClass> classes,
    CRegisterList& endOfThreadRegisters) {
    for (uint32_t i = graph.GetBlockCount(); i--;) {
        CVorn4LIRBasicBlock& block = *graph.GetBlocks().GetElement(i);
        const CInstructionList& instructions = block.GetInstructions();
        for (auto position = instructions.End(); position != instructions.Begin();) {
            CVorn4LIRInstruction& instruction = **--position;
            RenameAll(instruction, [&](uint32_t reg) { return GetClassValue(classes, reg); });
            if (instruction.IsEndOfThread() &&
                !endOfThreadRegisters.Append(instruction.GetPayloadRegister()))
                return kOutOfMemory;
        }
        block.ForgetRegisters();
    }
    return kSuccess;
}

uint32_t ApplyRegisterClasses(CRegisterSet& registers, std::span<CRegisterClass> classes) {
    if (!registers.GetSize())
        return kSuccess;
    CRegisterSet values(registers.GetSize());
    if (!values.GetSize())
        return kOutOfMemory;
    for (const uint32_t reg : registers) {
        const uint32_t value = GetClassValue(classes, reg);
        values.SetBit(value);
        if (!values.IsSet(value))
            return kOutOfMemory;
    }
    registers = values;
    return registers == values ? kSuccess : kOutOfMemory;
}

void RenameAuxiliaryResults(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols,
    const Ktl::CSparseSet<CAllocator>& registers) {
    const auto isRenamed = [&](const CVorn4LIRInstruction& instruction) {
        for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
            if (instruction.IsFixedRegisterWrittenSlot(i) &&
                std::ranges::any_of(instruction.DestinationRegisters(i),
                    [&](uint32_t reg) { return registers.IsMember(reg); }))
                return true;
        }
        return false;
    };
    for (uint32_t i = graph.GetBlockCount(); i--;) {
        const CInstructionList& instructions = graph.GetBlocks().GetElement(i)->GetInstructions();
        for (auto position = instructions.End(); position != instructions.Begin();) {
            CVorn4LIRInstruction& instruction = **--position;
            if (isRenamed(instruction))
                instruction.RenameWrittenRegisters(symbols);
        }
    }
}

void RenumberRegisters(CVorn4LIRControlFlowGraph& graph, const CRegisterList& map) {
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (CVorn4LIRInstruction* instruction : block->GetInstructions())
            RenameAll(*instruction, [&](uint32_t reg) { return map.GetElement(reg); });
        block->ForgetRegisters();
    }
}

} // namespace Dovr3D
