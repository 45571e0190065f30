#include "dovr3d/compiler/passes/ssa/value_channels.h"

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

uint32_t CValueChannels::Find(CVorn4LIRControlFlowGraph& graph) {
    quarters_.Delete();
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions())
            Learn(*instruction);
    }
    for (bool changed = true; changed && !hasFailed_;) {
        changed = false;
        for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
            for (const CVorn4LIRInstruction* phi : block->GetPhis())
                changed |= Unite(*phi);
        }
    }
    return hasFailed_ ? kOutOfMemory : kSuccess;
}

uint32_t CValueChannels::Add(CVorn4LIRControlFlowGraph& graph) {
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            Learn(*instruction);
            LearnWriter(*instruction);
        }
    }
    return hasFailed_ ? kOutOfMemory : kSuccess;
}

void CValueChannels::Learn(const CVorn4LIRInstruction& instruction) {
    // A value of sixteen channels has its lower eight in one register and the upper eight in the
    // next. What narrower instructions read may be either half, or a vector.
    constexpr uint32_t kWide = 16;
    if (instruction.IsNoMask() || instruction.IsInit() || instruction.IsPhi())
        return;
    const bool isWide = instruction.GetSimdWidth() == kWide;
    const uint32_t quarter = instruction.GetQuarter();
    // Copies may be all that tells the channels of a value that only passes through. But a copy may
    // run in the first quarter only because its value's channels were not known.
    const bool isCopy = instruction.IsPlainAssignment();
    if (!isCopy || quarter)
        LearnFlags(instruction);
    if (!isWide && !(isCopy && quarter))
        return;
    const auto learn = [&](std::span<const uint32_t> registers) {
        for (uint32_t i = 0; i < registers.size() && registers.size() % 2 == !isWide; ++i)
            Note(registers[i], isWide ? instruction.GetQuarterAt(i) : quarter);
    };
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i)
        learn(instruction.DestinationRegisters(i));
    for (uint32_t i = 0; i < instruction.GetSourceCount(); ++i)
        learn(instruction.SourceRegisters(i));
}

// A flag has the bits of sixteen channels. Joins and branches may read flags of both halves of a
// dispatch.
void CValueChannels::LearnFlags(const CVorn4LIRInstruction& instruction) {
    const auto learn = [&](std::span<const uint32_t> flags, uint32_t half) {
        for (const uint32_t flag : flags)
            Note(flag, 2 * half++);
    };
    const uint32_t half = instruction.GetQuarter() / 2;
    for (uint32_t i = 0; i < instruction.GetFixedSourceCount(); ++i) {
        learn(instruction.RegistersOf(instruction.ReadSlots()[i]),
            instruction.IsJoin() ? half + i : half);
    }
    for (uint32_t i = 0; i < instruction.GetFixedDestinationCount(); ++i)
        learn(instruction.RegistersOf(instruction.WrittenSlots()[i]), half);
}

void CValueChannels::LearnWriter(const CVorn4LIRInstruction& instruction) {
    if (instruction.IsInit())
        return;
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        const uint8_t kind = instruction.WritesAllChannels(i) ? kUnmasked : kMasked;
        for (const uint32_t reg : instruction.DestinationRegisters(i))
            hasFailed_ |= !writers_.SetElement(reg, writers_.GetElement(reg) | kind);
    }
}

bool CValueChannels::Note(uint32_t reg, uint32_t quarter) {
    if (quarters_.GetElement(reg))
        return false;
    hasFailed_ |= !quarters_.SetElement(reg, static_cast<uint8_t>(quarter + 1));
    return !hasFailed_;
}

bool CValueChannels::Unite(const CVorn4LIRInstruction& phi) {
    uint8_t known = quarters_.GetElement(phi.WrittenRegisters()[0]);
    for (const uint32_t reg : phi.ReadRegisters())
        known = known ? known : quarters_.GetElement(reg);
    if (!known)
        return false;
    bool changed = Note(phi.WrittenRegisters()[0], known - 1);
    for (const uint32_t reg : phi.ReadRegisters())
        changed |= Note(reg, known - 1);
    return changed;
}

void CValueChannels::Apply(uint32_t reg, CVorn4LIRInstruction& copy) const {
    if (writers_.GetElement(reg) == kUnmasked)
        copy.SetFlags(copy.GetFlags() | kNoMask);
    const uint32_t known = quarters_.GetElement(reg);
    if (!known || copy.IsNoMask())
        return;
    copy.SetQuarter(known - 1);
}

} // namespace Dovr3D
