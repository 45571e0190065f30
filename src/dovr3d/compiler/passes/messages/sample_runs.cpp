#include "dovr3d/compiler/passes/messages/sample_runs.h"

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

bool BeginsRun(const CVorn4LIRInstruction& instruction) {
    return instruction.GetKind() == EInstructionKind::ChannelSerialSample ||
           instruction.GetKind() == EInstructionKind::RenderTargetWrite;
}

bool BelongTogether(const CVorn4LIRInstruction& one, const CVorn4LIRInstruction& next) {
    return one.GetKind() == next.GetKind() && one.GetMessageGroup() &&
           one.GetMessageGroup() == next.GetMessageGroup() && !one.HasDynamicSurfaceIndex() &&
           !next.HasDynamicSurfaceIndex();
}

// Answers false when the set has one of the instruction's registers already, or cannot grow.
bool AddWrittenRegisters(const CVorn4LIRInstruction& instruction, CRegisterSet& registers) {
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        for (const uint32_t reg : instruction.DestinationRegisters(i)) {
            if (registers.IsSet(reg))
                return false;
            registers.SetBit(reg);
            if (!registers.IsSet(reg))
                return false;
        }
    }
    return true;
}

} // namespace

void MarkSampleRuns(CVorn4LIRControlFlowGraph& graph) {
    CRegisterSet written;
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        const auto end = block->GetInstructions().End();
        for (auto next = block->GetInstructions().Begin(); next != end; ++next) {
            if (!BeginsRun(**next))
                continue;
            written.Clear();
            bool isDistinct = true;
            auto first = next;
            const CVorn4LIRInstruction* last;
            do {
                last = *next;
                isDistinct = isDistinct && AddWrittenRegisters(*last, written);
                ++next;
            } while (next != end && BelongTogether(*last, **next));
            for (; isDistinct && first != next; ++first)
                (*first)->SetUninterrupted(true);
            // The instruction behind a run begins no other one: between two runs the thread may
            // be interrupted.
            if (next == end)
                break;
        }
    }
}

} // namespace Dovr3D
