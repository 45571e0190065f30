#include "dovr3d/compiler/passes/motion/sinking.h"

#include <algorithm>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/dominators.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

bool IsStrictlyDominated(const CBlock* block, const CBlock& dominator) {
    if (block == &dominator)
        return false;
    while (block && block != &dominator)
        block = block->immediateDominator == block ? nullptr : block->immediateDominator;
    return block;
}

class CSinking {
public:
    explicit CSinking(CVorn4LIRControlFlowGraph& graph)
        : graph_(graph), table_(*graph.GetKernel().ssa) {}

    uint32_t Run(bool& changed) {
        if (!Prepare())
            return kOutOfMemory;
        // An instruction's readers sink before it, so that it may follow them.
        for (uint32_t i = graph_.reversePostorder.GetSize(); i--;) {
            CBlock* const block = graph_.FindBlockById(graph_.reversePostorder.GetElement(i));
            if (!block)
                return kInvalidRequest;
            SinkFrom(*block, changed);
        }
        return kSuccess;
    }

private:
    // Collects the registers of which a channel needs more than its own value. They would not be
    // complete if they were computed where only a part of the channels runs.
    bool Prepare() {
        Ktl::CDynamicArray<uint32_t, CAllocator> found;
        const auto share = [&](std::span<const uint32_t> registers) {
            return std::ranges::all_of(registers, [&](uint32_t reg) {
                if (shared_.IsSet(reg))
                    return true;
                shared_.SetBit(reg);
                return shared_.IsSet(reg) && found.Append(reg);
            });
        };
        for (const CBlock* block : graph_.GetBlocks()) {
            contents_.Add(block->contents);
            for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
                const bool readsAll = instruction->IsNoMask() || instruction->DependsOnNeighbours();
                for (const SReadSlot& slot : instruction->ReadSlots()) {
                    if ((readsAll || slot.isScalar || slot.isReplicatedVector) &&
                        !share(instruction->RegistersOf(slot)))
                        return false;
                }
            }
        }
        // Values may have come into the registers collected above through copies, joins and splits.
        for (uint32_t i = 0; i < found.GetSize(); ++i) {
            const CVorn4LIRInstruction* const writer = table_.GetInstruction(found.GetElement(i));
            if (writer && (writer->IsCopy() || writer->IsJoin() || writer->IsSplit()) &&
                !share(writer->ReadRegisters()))
                return false;
        }
        return true;
    }

    void SinkFrom(CBlock& block, bool& changed) {
        CInstructionList& instructions = block.GetInstructions();
        CBlock::CPosition next = instructions.End();
        while (next != instructions.Begin()) {
            CBlock::CPosition position = next;
            CVorn4LIRInstruction& instruction = **--position;
            CBlock* const target = FindTarget(instruction, block);
            if (!target) {
                next = position;
                continue;
            }
            target->GetInstructions().Splice(FindStart(*target), instructions, position, next);
            instruction.passState.block = target;
            changed = true;
        }
    }

    // Answers the position behind the block's phis and labels.
    static CBlock::CPosition FindStart(CBlock& block) {
        CBlock::CPosition position = block.GetInstructions().Begin();
        while (position != block.GetInstructions().End() &&
               ((*position)->IsPhi() || (*position)->IsLabel()))
            ++position;
        return position;
    }
    static bool HasLabel(const CBlock& block) {
        return std::ranges::any_of(block.GetInstructions(),
            [](const CVorn4LIRInstruction* instruction) { return instruction->IsLabel(); });
    }

    // ---- Where to

    // The block into which the instruction can go; null when it must stay.
    CBlock* FindTarget(const CVorn4LIRInstruction& instruction, const CBlock& block) const {
        if (!instruction.IsPlainComputation() || instruction.DependsOnNeighbours())
            return nullptr;
        CBlock* target = nullptr;
        const bool canSink = AllReaders(instruction, [&](const CVorn4LIRInstruction* reader) {
            CBlock* const user = reader->passState.block;
            // A phi reads its values where its predecessors end.
            if (reader->IsPhi() || !user || user->nesting.ifDepth <= block.nesting.ifDepth ||
                !IsStrictlyDominated(user, block))
                return false;
            target = target ? FindCommonDominator(target, user) : user;
            return true;
        });
        if (!canSink || !target || IsShared(instruction))
            return nullptr;

        // The instruction must not go into a loop, nor out of one loop into the next.
        const uint32_t loopDepth = block.nesting.loopDepth;
        while (target->nesting.loopDepth > loopDepth)
            target = target->immediateDominator;
        for (const CBlock* crossed = target; crossed != &block;
             crossed = crossed->immediateDominator) {
            if (crossed->nesting.loopDepth < loopDepth)
                return nullptr;
        }
        if (target->nesting.ifDepth <= block.nesting.ifDepth ||
            !CanCross(instruction, block, *target))
            return nullptr;
        // A part of a conditional that begins with a label is entered by a jump. Only what this
        // part itself reads goes there.
        const auto isInTarget = [&](const CVorn4LIRInstruction* reader) {
            return reader->passState.block == target;
        };
        return !HasLabel(*target) || AllReaders(instruction, isInTarget) ? target : nullptr;
    }

    template <class Test>
    bool AllReaders(const CVorn4LIRInstruction& instruction, Test test) const {
        return std::ranges::all_of(instruction.WrittenRegisters(),
            [&](uint32_t reg) { return table_.AllUses(reg, test); });
    }

    bool IsShared(const CVorn4LIRInstruction& instruction) const {
        return !instruction.IsNoMask() && std::ranges::any_of(instruction.WrittenRegisters(),
                                              [&](uint32_t reg) { return shared_.IsSet(reg); });
    }

    // Whether the instruction computes the same behind all that lies between, whichever way the
    // code takes.
    bool CanCross(
        const CVorn4LIRInstruction& instruction, const CBlock& from, const CBlock& to) const {
        if (CanCross(instruction, contents_))
            return true;
        SBlockContents crossed;
        bool isBetween = false;
        for (const CBlock* block : graph_.GetBlocks()) {
            isBetween |= block == &from;
            if (isBetween)
                crossed.Add(block->contents);
            if (block == &to)
                break;
        }
        return CanCross(instruction, crossed);
    }
    static bool CanCross(const CVorn4LIRInstruction& instruction, const SBlockContents& crossed) {
        constexpr SBlockContents kAllWrites = {true, true, true, true};
        // Other threads may write the memory that it reads while this one waits for them.
        const bool readsMemory = !instruction.CanMoveAcrossBarrier(kAllWrites);
        return !crossed.changesRounding && !(readsMemory && crossed.synchronizes) &&
               instruction.CanMoveAcrossBarrier(crossed);
    }

    CVorn4LIRControlFlowGraph& graph_;
    const CVorn4SSAMappingTable& table_;
    CRegisterSet shared_;
    SBlockContents contents_; // of the whole function
};

} // namespace

uint32_t SinkInstructions(CVorn4LIRControlFlowGraph& graph, bool& changed) {
    return CSinking(graph).Run(changed);
}

} // namespace Dovr3D
