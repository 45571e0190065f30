#include "dovr3d/compiler/passes/liveness/component_liveness.h"

#include <algorithm>

#include "dovr3d/compiler/kernels/kernel_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/liveness/liveness_transfer.h"
#include "dovr3d/compiler/passes/liveness/register_sets.h"
#include "dovr3d/compiler/passes/ssa/phi_instruction.h"

namespace Dovr3D {

namespace {

class CFunctionLiveness {
public:
    CFunctionLiveness(CVorn4LIRControlFlowGraph& graph, SLivenessWorkspace& alive,
        const SLivenessOptions& options, bool& changed)
        : graph_(graph), alive_(alive), options_(options),
          transfer_(graph, alive, options, changed) {}

    uint32_t Solve() {
        CRegisterSet waiting(graph_.GetBlockCount()); // by block id
        if (waiting.GetSize() != graph_.GetBlockCount())
            return kOutOfMemory;
        waiting.SetAll();
        while (!waiting.IsEmpty()) {
            // Against the order of the code, so that only loops need another visit.
            for (uint32_t i = graph_.GetBlockCount(); i--;) {
                CBlock& block = *graph_.GetBlocks().GetElement(i);
                if (!waiting.IsSet(block.id))
                    continue;
                waiting.ClearBit(block.id);
                bool isStable = true;
                const uint32_t result = Visit(block, isStable);
                if (!Succeeded(result))
                    return result;
                for (const CBlock* predecessor : block.predecessors) {
                    if (!isStable)
                        waiting.SetBit(predecessor->id);
                }
            }
        }
        return kSuccess;
    }

private:
    using CBlock = CVorn4LIRBasicBlock;

    uint32_t Visit(CBlock& block, bool& isStable) {
        uint32_t result = CollectAtExit(block);
        if (Succeeded(result))
            result = WalkInstructions(block);
        if (Succeeded(result))
            result = EnterPhis(block, isStable);
        if (Succeeded(result))
            result = Store(alive_.general.GetRegisters(), block.live.in, isStable);
        if (Succeeded(result))
            result = Store(alive_.flags.GetRegisters(), block.live.flagsIn, isStable);
        if (Succeeded(result) && options_.collectsSiblings)
            result = CollectSiblings(block);
        return result;
    }

    static uint32_t Store(const CRegisterSet& from, CRegisterSet& to, bool& isStable) {
        if (to == from)
            return kSuccess;
        isStable = false;
        to = from;
        return to == from ? kSuccess : kOutOfMemory;
    }

    uint32_t CollectAtExit(CBlock& block) {
        CBlock::SLiveness& live = block.live;
        const uint32_t registerCount = alive_.general.GetRegisters().GetSize();
        if (!live.out.Resize(registerCount) || !live.flagsOut.Resize(registerCount))
            return kOutOfMemory;
        live.out.Clear();
        live.flagsOut.Clear();
        const CVorn4KernelFunction* const function = graph_.GetFunction();
        if (&block == graph_.exit && function && !function->IsMainProgram()) {
            live.out.Union(function->registers.liveOut);
            live.flagsOut.Union(function->registers.liveOut2);
        }
        for (CBlock* successor : block.successors)
            CollectFrom(*successor, block);
        return alive_.general.Assign(live.out) && alive_.flags.Assign(live.flagsOut) ? kSuccess
                                                                                     : kOutOfMemory;
    }

    void CollectFrom(CBlock& successor, CBlock& block) {
        CBlock::SLiveness& live = block.live;
        const CBlock::SLiveness& next = successor.live;
        if (successor.GetPhis().IsEmpty()) {
            live.out.Union(next.in);
            live.flagsOut.Union(next.flagsIn);
            return;
        }
        const auto addUnlessForPhis = [&](const CRegisterSet& from, CRegisterSet& to) {
            for (const uint32_t reg : from) {
                if (!next.phiSources.IsSet(reg))
                    to.SetBit(reg);
            }
        };
        addUnlessForPhis(next.in, live.out);
        addUnlessForPhis(next.flagsIn, live.flagsOut);
        const auto& predecessors = successor.predecessors;
        const uint32_t predecessor = static_cast<uint32_t>(
            std::find(predecessors.begin(), predecessors.end(), &block) - predecessors.begin());
        for (CVorn4LIRInstruction* instruction : successor.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            if (phi.passState.isDead || predecessor >= phi.GetValueCount())
                continue;
            // The successor may still wait for its first visit.
            const uint32_t reg = phi.Value(predecessor);
            if ((phi.IsFlagPhi() ? next.flagsIn : next.in).IsSet(reg))
                (phi.IsFlagPhi() ? live.flagsOut : live.out).SetBit(reg);
        }
    }

    uint32_t WalkInstructions(CBlock& block) {
        block.needsCopies = false;
        CInstructionList& instructions = block.GetInstructions();
        for (CBlock::CPosition position = instructions.End(); position != instructions.Begin();) {
            CVorn4LIRInstruction& instruction = **--position;
            if (instruction.IsPhi())
                continue;
            CBlock::CPosition previous = position;
            const uint32_t result = transfer_.Apply(
                block, instruction, position == instructions.Begin() ? nullptr : *--previous);
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

    CLiveComponents& GetKind(const CVorn4PhiInstruction& phi) {
        return phi.IsFlagPhi() ? alive_.flags : alive_.general;
    }

    // Phis read all their sources before any of them writes: one may read, round a loop, what
    // another one wrote.
    uint32_t EnterPhis(CBlock& block, bool& isStable) {
        if (block.GetPhis().IsEmpty())
            return kSuccess;
        for (CVorn4LIRInstruction* instruction : block.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            phi.passState.isDead = !GetKind(phi).GetComponents(phi.Result());
        }
        for (CVorn4LIRInstruction* instruction : block.GetPhis())
            GetKind(AsPhi(instruction)).Remove(AsPhi(instruction).Result());

        CRegisterSet sources(alive_.general.GetRegisters().GetSize());
        for (CVorn4LIRInstruction* instruction : block.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            for (uint32_t i = 0; !phi.passState.isDead && i < phi.GetValueCount(); ++i) {
                const uint32_t reg = phi.Value(i);
                if (GetKind(phi).GetComponents(reg))
                    continue;
                sources.SetBit(reg);
                if (!sources.IsSet(reg) || !GetKind(phi).Add(reg, kAllChannels))
                    return kOutOfMemory;
            }
        }
        return Store(sources, block.live.phiSources, isStable);
    }

    uint32_t CollectSiblings(CBlock& block) {
        CRegisterSet& siblings = block.live.siblings;
        if (!siblings.Resize(alive_.general.GetRegisters().GetSize()))
            return kOutOfMemory;
        siblings.Clear();
        for (const CBlock* sibling : block.dominatorSiblings)
            siblings.Union(sibling->live.in);
        return kSuccess;
    }

    CVorn4LIRControlFlowGraph& graph_;
    SLivenessWorkspace& alive_;
    const SLivenessOptions& options_;
    CLivenessTransfer transfer_;
};

} // namespace

uint32_t SLivenessWorkspace::Initialize(uint32_t registerCount) {
    return general.Resize(registerCount) && flags.Resize(registerCount) ? kSuccess : kOutOfMemory;
}

uint32_t ComputeComponentLiveness(CVorn4LIRControlFlowGraph& graph, SLivenessWorkspace& workspace,
    const SLivenessOptions& options, bool& changed) {
    const uint32_t result = CFunctionLiveness(graph, workspace, options, changed).Solve();
    CVorn4KernelFunction* const function = graph.GetFunction();
    if (!Succeeded(result) || !function)
        return result;
    // What the function reads before it writes it is alive before each call. Nobody calls main.
    bool ignored = false;
    bool& hasNews = function->IsMainProgram() ? ignored : changed;
    CVorn4KernelFunction::SRegisterUse& use = function->registers;
    return AddRegisters(use.liveIn, graph.entry->live.in, hasNews) &&
                   AddRegisters(use.liveIn2, graph.entry->live.flagsIn, hasNews)
               ? kSuccess
               : kOutOfMemory;
}

} // namespace Dovr3D
