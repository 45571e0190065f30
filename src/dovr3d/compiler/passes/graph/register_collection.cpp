#include "dovr3d/compiler/passes/graph/register_collection.h"

#include <algorithm>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

bool AddRegister(CRegisterSet& set, uint32_t reg) {
    set.SetBit(reg);
    return set.IsSet(reg);
}

template <class Slots>
bool AddRegisters(const CVorn4LIRInstruction& instruction, const Slots& slots, uint32_t fixedCount,
    CRegisterSet& general, CRegisterSet& flags) {
    for (uint32_t i = 0; i < slots.size(); ++i) {
        bool isFlag = i < fixedCount;
        for (const uint32_t reg : instruction.RegistersOf(slots[i])) {
            if (!AddRegister(isFlag ? flags : general, reg))
                return false;
            isFlag = false;
        }
    }
    return true;
}

template <class Visit>
uint32_t ForEachInstruction(const CVorn4LIRControlFlowGraph& graph, Visit visit) {
    for (const CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            if (!visit(*instruction))
                return kOutOfMemory;
        }
    }
    return kSuccess;
}

} // namespace

uint32_t CollectWrittenRegisters(
    const CVorn4LIRControlFlowGraph& graph, CRegisterSet& general, CRegisterSet& flags) {
    return ForEachInstruction(graph, [&](const CVorn4LIRInstruction& instruction) {
        return AddRegisters(instruction, instruction.WrittenSlots(),
            instruction.GetFixedDestinationCount(), general, flags);
    });
}

uint32_t CollectReadRegisters(
    const CVorn4LIRControlFlowGraph& graph, CRegisterSet& general, CRegisterSet& flags) {
    return ForEachInstruction(graph, [&](const CVorn4LIRInstruction& instruction) {
        return AddRegisters(instruction, instruction.ReadSlots(), instruction.GetFixedSourceCount(),
            general, flags);
    });
}

namespace {

void ReplaceReadRegisters(
    CVorn4LIRInstruction& instruction, const CRegisterReplacements& replacements) {
    constexpr uint32_t kUpperHalfElement = 4;
    for (SReadSlot& slot : instruction.ReadSlots()) {
        for (uint32_t& reg : instruction.RegistersOf(slot)) {
            const SRegisterReplacement replacement = replacements.GetElement(reg);
            if (!replacement.isReplaced)
                continue;
            reg = replacement.reg;
            if (replacement.isUpperHalf)
                slot.subRegister += kUpperHalfElement;
        }
    }
}

} // namespace

uint32_t ApplyRegisterReplacements(
    CVorn4LIRControlFlowGraph& graph, const CRegisterReplacements& replacements) {
    const auto isReplaced = [&](uint32_t reg) { return replacements.GetElement(reg).isReplaced; };
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        CVorn4SSAMappingTable& table = block->GetSSAMappingTable();
        for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            if (std::ranges::none_of(instruction->ReadRegisters(), isReplaced))
                continue;
            const uint32_t result = instruction->ChangeOperands(
                table, [&] { ReplaceReadRegisters(*instruction, replacements); });
            if (!Succeeded(result))
                return result;
        }
    }
    return kSuccess;
}

} // namespace Dovr3D
