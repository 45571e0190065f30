#include "dovr3d/compiler/passes/uniformity/uniform_analysis.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/channel_serial/load_vorn7.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

bool DependsOnSourcesAlone(const CVorn4CommonDataMovementInstruction& movement) {
    switch (movement.GetCommonOpcode()) {
    case ECommonOpcode::COPYREG:
    case ECommonOpcode::COPYFLAG:
    case ECommonOpcode::FLAGTOREG:
    case ECommonOpcode::REGTOFLAG:
    case ECommonOpcode::REPLICATECOMPONENT:
    case ECommonOpcode::REPLICATEVECTOR:
        // Copies with fixed registers hand values from function to function.
        return !movement.HasFixedRegisters();
    default:
        return movement.IsConstantLoad();
    }
}

bool DependsOnSourcesAlone(const CVorn4CSALUInstruction& instruction) {
    switch (GetAluOperation(instruction.GetAluOpcode()).form) {
    case EAluForm::MaskConjunction:
    case EAluForm::ReplaceElement:
    case EAluForm::UnpackWords:
    case EAluForm::ChannelSum:
    case EAluForm::ChannelSumRest:
        return false;
    default:
        return true;
    }
}

// Whether channels with the same operands get the same result.
bool DependsOnSourcesAlone(const CVorn4LIRInstruction& instruction) {
    switch (instruction.GetKind()) {
    case EInstructionKind::DataMovement:
        return DependsOnSourcesAlone(
            static_cast<const CVorn4CommonDataMovementInstruction&>(instruction));
    case EInstructionKind::ChannelSerialAlu:
        return DependsOnSourcesAlone(static_cast<const CVorn4CSALUInstruction&>(instruction));
    case EInstructionKind::ChannelParallelAlu:
        return !instruction.Is(EParallelOpcode::VFMOV_I);
    case EInstructionKind::ChannelSerialComparison:
    case EInstructionKind::ChannelParallelComparison:
        return !instruction.IsDiscard();
    case EInstructionKind::ChannelSerialLoadVorn7:
        return !static_cast<const CVorn7CSLdInstruction&>(instruction).IsAtomicOperation();
    case EInstructionKind::Join:
    case EInstructionKind::Split:
    case EInstructionKind::FlowControl:
    case EInstructionKind::ChannelSerialSample:
    case EInstructionKind::ChannelParallelSample:
    case EInstructionKind::ChannelSerialLoadVorn6:
    case EInstructionKind::Init:
    case EInstructionKind::Phi:
        return true;
    default:
        return false;
    }
}

// Begins with everything uniform and follows from there what differs between channels: results to
// their readers, and branches to the blocks that then run without some of the channels.
class CUniformAnalysis {
public:
    CUniformAnalysis(CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols)
        : graph_(graph), symbols_(symbols), table_(*graph.GetKernel().ssa) {}

    uint32_t Run() {
        for (CBlock* block : graph_.GetBlocks()) {
            isOutOfMemory_ |= !blocks_.SetElement(block->id, block);
            for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
                instruction->passState.uniformRegion = 0;
                instruction->passState.block = block;
            }
        }
        for (CBlock* block : graph_.GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
                if (DiffersAtFirst(*block, *instruction))
                    MakeVarying(instruction);
            }
        }
        // A subroutine may be called for some channels alone.
        if (const CVorn4KernelFunction* function = graph_.GetFunction();
            function && !function->IsMainProgram()) {
            for (CBlock* block : graph_.GetBlocks())
                MakePartial(*block);
        }
        for (uint32_t i = 0; i < varying_.GetSize(); ++i)
            Follow(*varying_.GetElement(i));
        for (CBlock* block : graph_.GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions())
                Conclude(*block, *instruction);
        }
        SpareSourcesOfPhis();
        return isOutOfMemory_ ? kOutOfMemory : kSuccess;
    }

private:
    static bool IsVarying(const CVorn4LIRInstruction& instruction) {
        return instruction.passState.uniformRegion == SPassState::kVarying;
    }

    // Whether the instruction belongs to this function. Callers and callees read each other's
    // values, but each has an analysis of its own, and blocks with the same ids.
    bool IsOwn(const CVorn4LIRInstruction& instruction) const {
        const CBlock* const block = instruction.passState.block;
        return block && blocks_.GetElement(block->id) == block;
    }

    void MakeVarying(CVorn4LIRInstruction* instruction) {
        if (IsVarying(*instruction) || !IsOwn(*instruction))
            return;
        instruction->passState.uniformRegion = SPassState::kVarying;
        isOutOfMemory_ |= !varying_.Append(instruction);
    }

    // ---- Values that differ between channels by themselves

    bool DiffersAtFirst(const CBlock& block, const CVorn4LIRInstruction& instruction) const {
        if (!DependsOnSourcesAlone(instruction))
            return true;
        // The callers hand in different values.
        if (instruction.IsPhi() && &block == graph_.entry)
            return true;
        return AnyWholeRegister(instruction, [&](uint32_t reg) {
            return reg < symbols_.GetFirstVirtualRegister() && reg != symbols_.threadHeader.Get();
        });
    }

    // A source that is one element is the same for all channels, whatever the register holds.
    template <class Test>
    static bool AnyWholeRegister(const CVorn4LIRInstruction& instruction, Test test) {
        return std::ranges::any_of(instruction.ReadSlots(), [&](const SReadSlot& slot) {
            return !slot.isScalar && !slot.isReplicatedVector &&
                   std::ranges::any_of(instruction.RegistersOf(slot), test);
        });
    }

    // ---- Values that differ because others do

    void Follow(CVorn4LIRInstruction& instruction) {
        ForEachReader(instruction, [&](CVorn4LIRInstruction& reader) { MakeVarying(&reader); });
        if (instruction.IsFlowControl())
            Separate(*instruction.passState.block);
    }
    template <class Visit>
    void ForEachReader(const CVorn4LIRInstruction& instruction, Visit visit) const {
        for (const uint32_t reg : instruction.WrittenRegisters()) {
            table_.AllUses(reg, [&](CVorn4LIRInstruction* reader) {
                if (AnyWholeRegister(*reader, [&](uint32_t read) { return read == reg; }))
                    visit(*reader);
                return true;
            });
        }
    }

    // The channels part at the end of this block. Until they meet again each block runs for some of
    // them only; in a loop that some leave early that goes for all of its blocks.
    void Separate(const CBlock& branch) {
        reached_.Clear();
        pending_.Delete();
        const auto enterSuccessors = [&](const CBlock& block) {
            for (CBlock* successor : block.successors) {
                if (successor == branch.immediatePostDominator || reached_.IsSet(successor->id))
                    continue;
                reached_.SetBit(successor->id);
                isOutOfMemory_ |= !reached_.IsSet(successor->id) || !pending_.Append(successor);
            }
        };
        enterSuccessors(branch);
        for (uint32_t i = 0; i < pending_.GetSize() && !isOutOfMemory_; ++i) {
            CBlock& block = *pending_.GetElement(i);
            if (!partial_.IsSet(block.id))
                MakePartial(block);
            enterSuccessors(block);
        }
    }

    void MakePartial(CBlock& block) {
        partial_.SetBit(block.id);
        isOutOfMemory_ |= !partial_.IsSet(block.id);
        // The phis of the following blocks differ between channels, too: channels that came another
        // way bring other values.
        for (CBlock* successor : block.successors) {
            for (CVorn4LIRInstruction* phi : successor->GetPhis())
                MakeVarying(phi);
        }
        // For readers outside this block its values differ: each channel has the value of the last
        // time that it ran through the block itself.
        for (const CVorn4LIRInstruction* instruction : block.GetInstructions()) {
            ForEachReader(*instruction, [&](CVorn4LIRInstruction& reader) {
                if (reader.passState.block != &block)
                    MakeVarying(&reader);
            });
        }
    }

    // ---- Results

    void Conclude(const CBlock& block, CVorn4LIRInstruction& instruction) const {
        SPassState& state = instruction.passState;
        if (!IsVarying(instruction))
            state.uniformRegion = partial_.IsSet(block.id) ? block.id : 0;
        const bool isCandidate = !state.uniformRegion && instruction.IsPlainAssignment();
        state.uniformMark = isCandidate ? SPassState::kUniformCandidate : 0;
    }

    // Keeps values that go into a varying phi from being computed once: each channel needs its own.
    void SpareSourcesOfPhis() {
        varying_.Delete();
        for (const CBlock* block : graph_.GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions()) {
                if (instruction->IsPhi() && IsVarying(*instruction))
                    isOutOfMemory_ |= !varying_.Append(instruction);
            }
        }
        for (uint32_t i = 0; i < varying_.GetSize(); ++i) {
            const CVorn4LIRInstruction& instruction = *varying_.GetElement(i);
            if (instruction.IsReplicateComponent() || instruction.IsReplicateVector())
                continue;
            for (const uint32_t reg : instruction.ReadRegisters()) {
                CVorn4LIRInstruction* const writer = table_.GetInstruction(reg);
                if (!writer || !IsOwn(*writer))
                    continue;
                writer->passState.uniformMark = 0;
                MakeVarying(writer);
            }
        }
    }

    CVorn4LIRControlFlowGraph& graph_;
    const CVorn4ShaderSymbolTable& symbols_;
    const CVorn4SSAMappingTable& table_;
    bool isOutOfMemory_ = false;

    // Instructions whose results differ between channels, in the order in which they were found.
    Ktl::CDynamicArray<CVorn4LIRInstruction*, CAllocator> varying_;
    // The function's blocks by id.
    Ktl::CArray<const CBlock*, CAllocator> blocks_;
    // Blocks that may run without some of the function's channels, by id.
    CRegisterSet partial_;
    // The blocks that Separate has reached, and those whose successors it has still to visit.
    CRegisterSet reached_;
    Ktl::CDynamicArray<CBlock*, CAllocator> pending_;
};

} // namespace

uint32_t AnalyzeUniformValues(
    CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols) {
    return CUniformAnalysis(graph, symbols).Run();
}

} // namespace Dovr3D
