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
        const uint32_t count = graph_.GetBlockCount();
        CRegisterSet waiting(count); // by place in the code
        if (waiting.GetSize() != count || !FindPlaces())
            return kOutOfMemory;
        for (CRegisterSet* set : {&flagsOut_, &passing_, &phiSources_}) {
            if (!set->Resize(alive_.general.GetRegisters().GetSize()))
                return kOutOfMemory;
        }
        waiting.SetAll();
        // Against the order of the code. A loop whose end learns something is finished before the
        // code in front of it, which is then visited once, and while its instructions are still in
        // the cache.
        for (uint32_t end = count; end;) {
            const uint32_t place = --end;
            if (!waiting.IsSet(place))
                continue;
            waiting.ClearBit(place);
            CBlock& block = *graph_.GetBlocks().GetElement(place);
            bool isStable = true;
            const uint32_t result = Visit(block, isStable);
            if (!Succeeded(result))
                return result;
            if (isStable)
                continue;
            for (const CBlock* predecessor : block.predecessors) {
                const uint32_t before = places_.GetElement(predecessor->id);
                waiting.SetBit(before);
                end = std::max(end, before + 1);
            }
        }
        return kSuccess;
    }

private:
    using CBlock = CVorn4LIRBasicBlock;

    bool FindPlaces() {
        for (uint32_t place = 0; place < graph_.GetBlockCount(); ++place) {
            if (!places_.SetElement(graph_.GetBlocks().GetElement(place)->id, place))
                return false;
        }
        return true;
    }

    uint32_t Visit(CBlock& block, bool& isStable) {
        uint32_t result = CollectAtExit(block);
        if (Succeeded(result))
            result = WalkInstructions(block);
        if (Succeeded(result))
            result = EnterPhis(block, isStable);
        if (Succeeded(result))
            result = Store(alive_.general.GetRegisters(), block.live.in, isStable);
        if (Succeeded(result))
            result = StoreFew(alive_.flags.GetRegisters(), block.live.flagsIn, isStable);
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

    // For sets that are mostly empty: a bit for each register in each block of a large kernel is
    // more than the cache holds.
    static uint32_t StoreFew(const CRegisterSet& from, CRegisterSet& to, bool& isStable) {
        if (!from.IsEmpty())
            return Store(from, to, isStable);
        isStable &= to.IsEmpty();
        to.Delete();
        return kSuccess;
    }

    uint32_t CollectAtExit(CBlock& block) {
        CBlock::SLiveness& live = block.live;
        if (!live.out.Resize(alive_.general.GetRegisters().GetSize()))
            return kOutOfMemory;
        live.out.Clear();
        flagsOut_.Clear();
        const CVorn4KernelFunction* const function = graph_.GetFunction();
        if (&block == graph_.exit && function && !function->IsMainProgram()) {
            live.out.Union(function->registers.liveOut);
            flagsOut_.Union(function->registers.liveOut2);
        }
        for (CBlock* successor : block.successors) {
            if (!CollectFrom(*successor, block))
                return kOutOfMemory;
        }
        bool ignored = true;
        const uint32_t result = StoreFew(flagsOut_, live.flagsOut, ignored);
        if (!Succeeded(result))
            return result;
        return alive_.general.Assign(live.out) && alive_.flags.Assign(flagsOut_) ? kSuccess
                                                                                 : kOutOfMemory;
    }

    // False when memory ran out.
    bool CollectFrom(CBlock& successor, CBlock& block) {
        CRegisterSet& out = block.live.out;
        const CBlock::SLiveness& next = successor.live;
        if (successor.GetPhis().IsEmpty()) {
            out.Union(next.in);
            flagsOut_.Union(next.flagsIn);
            return true;
        }
        const auto addUnlessForPhis = [&](const CRegisterSet& from, CRegisterSet& to) {
            if (!from.GetSize())
                return true;
            passing_ = from;
            if (passing_.GetSize() != from.GetSize())
                return false;
            passing_.Subtract(next.phiSources);
            to.Union(passing_);
            return true;
        };
        if (!addUnlessForPhis(next.in, out) || !addUnlessForPhis(next.flagsIn, flagsOut_))
            return false;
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
                (phi.IsFlagPhi() ? flagsOut_ : out).SetBit(reg);
        }
        return true;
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

        phiSources_.Clear();
        for (CVorn4LIRInstruction* instruction : block.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            for (uint32_t i = 0; !phi.passState.isDead && i < phi.GetValueCount(); ++i) {
                const uint32_t reg = phi.Value(i);
                if (GetKind(phi).GetComponents(reg))
                    continue;
                phiSources_.SetBit(reg);
                if (!phiSources_.IsSet(reg) || !GetKind(phi).Add(reg, kAllChannels))
                    return kOutOfMemory;
            }
        }
        return StoreFew(phiSources_, block.live.phiSources, isStable);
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
    // Where each block stands in the code, by its id.
    Ktl::CDynamicArray<uint32_t, CAllocator> places_;
    // What the visit of a block works on.
    CRegisterSet flagsOut_;
    CRegisterSet passing_; // from a successor, around its phis
    CRegisterSet phiSources_;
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
