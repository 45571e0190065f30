#include "dovr3d/compiler/passes/ssa/phi_placement.h"

#include <algorithm>

#include "containers/sparse_set.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/called_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

uint32_t CreatePhi(CBlock& block, EPhiOpcode opcode, uint32_t reg, uint32_t valueCount,
    CVorn4PhiInstruction*& out) {
    const uint32_t result = CVorn4PhiInstruction::Create(
        block.GetPool(), block.GetKernel().descriptor, opcode, valueCount, reg, out);
    if (Succeeded(result))
        out->Result() = reg;
    return result;
}

class CPhiPlacement {
public:
    explicit CPhiPlacement(CVorn4LIRControlFlowGraph& graph) : graph_(graph) {}

    uint32_t Run(uint32_t registerCount) {
        if (!meeting_.Resize(registerCount) || !phiBlocks_.Resize(graph_.GetBlockCount()))
            return kOutOfMemory;
        // Only registers that are alive where ways meet need phis: most serve one block alone.
        for (const CBlock* block : graph_.GetBlocks()) {
            if (block->predecessors.GetSize() < 2)
                continue;
            for (const CBlock::CLiveSet* alive : {&block->live.in, &block->live.flagsIn}) {
                for (const uint32_t reg : *alive)
                    meeting_.SetBit(reg);
            }
        }
        uint32_t result = CollectWrites();
        std::sort(writes_.begin(), writes_.end(),
            [](const SWrite& left, const SWrite& right) { return left.reg > right.reg; });
        // Begins with the highest register, since each phi goes in front of the others.
        for (const SWrite* write = writes_.begin(); Succeeded(result) && write != writes_.end();) {
            const uint32_t reg = write->reg;
            phiBlocks_.Clear();
            for (; write != writes_.end() && write->reg == reg; ++write)
                AddFrontier(*write->block);
            // A phi is a write, too, whose value meets others further on.
            for (uint32_t i = 0; i < phiBlocks_.GetCount(); ++i)
                AddFrontier(*graph_.FindBlockById(phiBlocks_.GetMember(i)));
            result = PlaceFor(reg);
        }
        return result;
    }

private:
    struct SWrite {
        uint32_t reg;
        CBlock* block;
    };

    uint32_t CollectWrites() {
        for (CBlock* block : graph_.GetBlocks()) {
            for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
                for (const uint32_t reg : instruction->WrittenRegisters()) {
                    if (!AddWrite(reg, block))
                        return kOutOfMemory;
                }
                if (!instruction->IsCall())
                    continue;
                const CVorn4KernelFunction* const callee = FindCalledFunction(graph_, *instruction);
                if (!callee || !callee->GetRegisterMap())
                    return kInvalidRequest;
                const CVorn4KernelFunction::CRegisterMap& names = *callee->GetRegisterMap();
                for (uint32_t reg = 0; reg < names.GetSize(); ++reg) {
                    if (names.GetElement(reg) != CVorn4KernelFunction::kNoRegister &&
                        !AddWrite(reg, block))
                        return kOutOfMemory;
                }
            }
        }
        return kSuccess;
    }
    bool AddWrite(uint32_t reg, CBlock* block) {
        return !meeting_.IsSet(reg) || writes_.Append({reg, block});
    }

    void AddFrontier(const CBlock& block) {
        for (const uint32_t id : block.dominanceFrontier)
            phiBlocks_.Add(id);
    }

    uint32_t PlaceFor(uint32_t reg) {
        for (const uint32_t id : phiBlocks_) {
            CBlock& block = *graph_.FindBlockById(id);
            const bool isRegister = block.live.in.IsSet(reg);
            if (!isRegister && !block.live.flagsIn.IsSet(reg))
                continue;
            CVorn4PhiInstruction* phi;
            uint32_t result = CreatePhi(block, isRegister ? EPhiOpcode::Register : EPhiOpcode::Flag,
                reg, block.predecessors.GetSize(), phi);
            if (Succeeded(result))
                result = InsertPhi(block, phi);
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

    CVorn4LIRControlFlowGraph& graph_;
    // Registers that are alive on entry to a block with several predecessors.
    CRegisterSet meeting_;
    Ktl::CDynamicArray<SWrite, CAllocator> writes_;
    // The ids of the blocks that get a phi for the register at hand.
    Ktl::CSparseSet<CAllocator> phiBlocks_;
};

} // namespace

uint32_t PlacePhis(CVorn4LIRControlFlowGraph& graph, uint32_t registerCount) {
    return CPhiPlacement(graph).Run(registerCount);
}

uint32_t AddEntryPhi(
    CVorn4LIRControlFlowGraph& graph, EPhiOpcode opcode, uint32_t reg, uint32_t callSiteCount) {
    CBlock& entry = *graph.entry;
    CVorn4PhiInstruction* phi;
    uint32_t result = CreatePhi(entry, opcode, reg, callSiteCount, phi);
    if (!Succeeded(result))
        return result;
    // The phi goes behind the label and the instruction with which every subroutine begins.
    CBlock::CPosition position = entry.GetInstructions().GetIterator(2);
    while (position != entry.GetInstructions().End() && (*position)->IsPhi())
        ++position;
    result = entry.InsertInstruction(position, phi);
    if (!Succeeded(result))
        return result;
    return entry.GetPhis().AddTail(phi) ? kSuccess : kOutOfMemory;
}

uint32_t InsertPhi(CVorn4LIRBasicBlock& block, CVorn4PhiInstruction* phi) {
    const uint32_t result = block.InsertInstruction(block.GetInstructions().Begin(), phi);
    if (!Succeeded(result))
        return result;
    return block.GetPhis().AddHead(phi) ? kSuccess : kOutOfMemory;
}

} // namespace Dovr3D
