#include "dovr3d/compiler/passes/liveness/component_liveness.h"

#include <algorithm>

#include "dovr3d/compiler/passes/functions/kernel_function.h"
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
        CRegisterSet waiting(count); // the blocks that wait for a visit, by their place in the code
        if (waiting.GetSize() != count || !FindPlaces())
            return kOutOfMemory;
        const uint32_t registerCount = alive_.general.GetRegisters().GetSize();
        if (!siblings_.Resize(registerCount))
            return kOutOfMemory;
        waiting.SetAll();
        // Goes against the order of the code. A loop whose end learns something is finished before
        // the code in front of it, which is then visited only once, and while its instructions are
        // still in the cache.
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
        return options_.collectsSiblings ? CollectSiblings() : kSuccess;
    }

private:
    using CBlock = CVorn4LIRBasicBlock;
    using CRegisters = CLiveComponents::CRegisters;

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
            result = Store(alive_.flags.GetRegisters(), block.live.flagsIn, isStable);
        return result;
    }

    static uint32_t Store(const CRegisters& from, CBlock::CLiveSet& to, bool& isStable) {
        if (to == from)
            return kSuccess;
        isStable = false;
        return to.Assign(from) ? kSuccess : kOutOfMemory;
    }

    uint32_t CollectAtExit(CBlock& block) {
        alive_.general.Clear();
        alive_.flags.Clear();
        const CVorn4KernelFunction* const function = graph_.GetFunction();
        if (&block == graph_.exit && function && !function->IsMainProgram()) {
            if (!alive_.general.AddWhole(function->registers.liveOut) ||
                !alive_.flags.AddWhole(function->registers.liveOutFlags))
                return kOutOfMemory;
        }
        for (CBlock* successor : block.successors) {
            if (!CollectFrom(*successor, block))
                return kOutOfMemory;
        }
        return block.live.out.Assign(alive_.general.GetRegisters()) &&
                       block.live.flagsOut.Assign(alive_.flags.GetRegisters())
                   ? kSuccess
                   : kOutOfMemory;
    }

    // False when memory ran out.
    bool CollectFrom(CBlock& successor, const CBlock& block) {
        const CBlock::SLiveness& next = successor.live;
        if (successor.GetPhis().IsEmpty())
            return alive_.general.AddWhole(next.in) && alive_.flags.AddWhole(next.flagsIn);
        if (!alive_.general.AddWhole(next.behindPhis) ||
            !alive_.flags.AddWhole(next.flagsBehindPhis))
            return false;
        const auto& predecessors = successor.predecessors;
        const uint32_t predecessor = static_cast<uint32_t>(
            std::find(predecessors.begin(), predecessors.end(), &block) - predecessors.begin());
        for (CVorn4LIRInstruction* instruction : successor.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            if (phi.passState.isDead || predecessor >= phi.GetValueCount())
                continue;
            // The successor may not have been visited yet. Its sets are then empty.
            const uint32_t reg = phi.Value(predecessor);
            if ((phi.IsFlagPhi() ? next.flagsIn : next.in).IsSet(reg) &&
                !GetKind(phi).Add(reg, kAllChannels))
                return false;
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

        uint32_t result = Store(alive_.general.GetRegisters(), block.live.behindPhis, isStable);
        if (Succeeded(result))
            result = Store(alive_.flags.GetRegisters(), block.live.flagsBehindPhis, isStable);
        for (CVorn4LIRInstruction* instruction : block.GetPhis()) {
            CVorn4PhiInstruction& phi = AsPhi(instruction);
            for (uint32_t i = 0; !phi.passState.isDead && i < phi.GetValueCount(); ++i) {
                if (!GetKind(phi).Add(phi.Value(i), kAllChannels))
                    return kOutOfMemory;
            }
        }
        return result;
    }

    uint32_t CollectSiblings() {
        CRegisterSet dominatesExit(graph_.GetBlockCount()); // by place
        if (dominatesExit.GetSize() != graph_.GetBlockCount())
            return kOutOfMemory;
        const CBlock* above = nullptr;
        for (const CBlock* block = graph_.exit; block && block != above;
             above = block, block = block->immediateDominator)
            dominatesExit.SetBit(places_.GetElement(block->id));
        // A block inherits what its dominator keeps for siblings; the dominator stands in front of
        // it and is done by then. A dominator that every path to the exit crosses has nothing to
        // hand on: above it all paths cross the same blocks.
        for (CBlock* block : graph_.GetBlocks()) {
            const CBlock* const dominator = block->immediateDominator;
            siblings_.Clear();
            if (dominator && !dominatesExit.IsSet(places_.GetElement(dominator->id)) &&
                !siblings_.SetBits(dominator->live.siblings))
                return kOutOfMemory;
            if (!AddSiblings(*block, true))
                return kOutOfMemory;
            block->live.knowsSiblings = true;
        }
        // What follows a loop comes last, so that nobody inherits it: for blocks behind the loop
        // that the loop dominates it is no sibling.
        for (CBlock* block : graph_.GetBlocks()) {
            siblings_.Clear();
            if (!siblings_.SetBits(block->live.siblings) || !AddSiblings(*block, false))
                return kOutOfMemory;
        }
        return kSuccess;
    }

    // Adds what is alive at those dominator siblings that have the same immediate dominator as the
    // block, or at the others. False when memory ran out.
    bool AddSiblings(CBlock& block, bool ofDominator) {
        for (const CBlock* sibling : block.dominatorSiblings) {
            if ((sibling->immediateDominator == block.immediateDominator) == ofDominator &&
                !siblings_.SetBits(sibling->live.in))
                return false;
        }
        return block.live.siblings.Assign(siblings_);
    }

    CVorn4LIRControlFlowGraph& graph_;
    SLivenessWorkspace& alive_;
    const SLivenessOptions& options_;
    CLivenessTransfer transfer_;
    // Where each block stands in the code, by its id.
    Ktl::CDynamicArray<uint32_t, CAllocator> places_;
    CRegisters siblings_; // of the block that is visited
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
                   AddRegisters(use.liveInFlags, graph.entry->live.flagsIn, hasNews)
               ? kSuccess
               : kOutOfMemory;
}

} // namespace Dovr3D
