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
    if (instruction.IsNoMask())
        return;
    const bool isWide = instruction.GetSimdWidth() == kWide;
    // Copies of one half say which: nothing else may tell it of a value that only passes through.
    const bool isHalfCopy = instruction.IsPlainAssignment() && !instruction.IsPhi() &&
                            (instruction.GetFlags() & kUpperHalf);
    if (!isWide && !isHalfCopy)
        return;
    const auto learn = [&](std::span<const uint32_t> registers) {
        for (uint32_t i = 0; i < registers.size() && registers.size() % 2 == !isWide; ++i)
            Note(registers[i], isWide ? instruction.GetQuarterAt(i) : instruction.GetQuarter() | 1);
    };
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i)
        learn(instruction.DestinationRegisters(i));
    for (uint32_t i = 0; i < instruction.GetSourceCount(); ++i)
        learn(instruction.SourceRegisters(i));
}

void CValueChannels::LearnWriter(const CVorn4LIRInstruction& instruction) {
    if (instruction.IsInit())
        return;
    const auto learn = [&](std::span<const uint32_t> registers, bool isUnmasked) {
        for (const uint32_t reg : registers) {
            const uint8_t kind = isUnmasked ? kUnmasked : kMasked;
            hasFailed_ |= !writers_.SetElement(reg, writers_.GetElement(reg) | kind);
        }
    };
    for (uint32_t i = 0; i < instruction.GetFixedDestinationCount(); ++i)
        learn(instruction.RegistersOf(instruction.WrittenSlots()[i]), instruction.IsNoMask());
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i)
        learn(instruction.DestinationRegisters(i), instruction.WritesAllChannels(i));
}

bool CValueChannels::Note(uint32_t reg, uint32_t quarter) {
    if (quarters_.GetElement(reg))
        return false;
    hasFailed_ |= !quarters_.SetElement(reg, static_cast<uint8_t>(quarter + 1));
    return !hasFailed_;
}

bool CValueChannels::Unite(const CVorn4LIRInstruction& phi) {
    // Flags hold all channels in one register.
    if (!phi.GetDestinationCount())
        return false;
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
    copy.RunInQuarter(known - 1);
}

} // namespace Dovr3D
