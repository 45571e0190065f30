#include "dovr3d/compiler/passes/motion/loop_hoisting.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/motion/loop_forest.h"
#include "dovr3d/compiler/passes/registers/register_moves.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

const SLoopElement* GetLoopOf(const CVorn4LIRInstruction& instruction) {
    return instruction.passState.block->innermostLoop;
}

// Whether code may leave the loop at all. What it computes must not depend on how the loop sets the
// rounding mode, or on what other threads do while it waits for them.
bool IsOpen(const SLoopElement& loop) {
    return loop.preheader && loop.lastBlock && !loop.isCompilerMade &&
           !loop.contents.changesRounding && !loop.contents.synchronizes;
}

class CLoopHoisting {
public:
    CLoopHoisting(
        CVorn4LIRControlFlowGraph& graph, uint32_t registerBudget, CVorn4ShaderSymbolTable& symbols)
        : graph_(graph), budget_(registerBudget), symbols_(symbols), table_(*graph.GetKernel().ssa),
          loops_(graph) {}

    uint32_t Run(bool& changed) {
        uint32_t result = loops_.Build();
        // One walk over the blocks is enough: an instruction stands behind those whose results it
        // reads, and they may leave the loop before it.
        for (CBlock* block : graph_.GetBlocks()) {
            CBlock::CPosition next = block->GetInstructions().Begin();
            while (Succeeded(result) && block->innermostLoop &&
                   next != block->GetInstructions().End()) {
                const CBlock::CPosition position = next++;
                SLoopElement* target;
                result = FindTarget(**position, *block->innermostLoop, target);
                if (!Succeeded(result) || !target)
                    continue;
                changed = true;
                result = Move(*block, position, *target);
            }
        }
        return result;
    }

private:
    // The outermost loop that the instruction can leave, or null.
    uint32_t FindTarget(
        const CVorn4LIRInstruction& instruction, SLoopElement& loop, SLoopElement*& target) {
        target = nullptr;
        if (!IsOpen(loop) || !instruction.IsPlainComputation())
            return kSuccess;
        if (!FindSources(instruction))
            return kOutOfMemory;
        int64_t load = 0;
        for (SLoopElement* left = &loop; left && CanLeave(instruction, *left);
             left = left->parent) {
            load += EstimateLoad(instruction, *left);
            // An instruction that would take too much room further out does not leave at all.
            if (load + left->hoistingLoad + left->pressure > budget_) {
                target = nullptr;
                return kSuccess;
            }
            target = left;
        }
        load = 0;
        for (SLoopElement* left = &loop; target; left = left->parent) {
            load += EstimateLoad(instruction, *left);
            left->hoistingLoad += static_cast<int32_t>(load);
            if (left == target)
                break;
        }
        return kSuccess;
    }

    // ---- What the instruction reads

    // Collects the registers that the instruction will read in its new place: copies may stay
    // behind.
    bool FindSources(const CVorn4LIRInstruction& instruction) {
        const auto read = instruction.ReadRegisters();
        const auto count = static_cast<uint32_t>(read.size());
        if (!sources_.Resize(count))
            return false;
        std::ranges::copy(read, sources_.begin());
        for (const SReadSlot& slot : instruction.ReadSlots()) {
            const std::span<uint32_t> registers(sources_.begin() + slot.offset, slot.count);
            while (!registers.empty() && StepOverCopy(registers)) {
            }
        }
        return true;
    }

    // Replaces the registers by those that a copy took them from, unless these don't lie in a row.
    bool StepOverCopy(std::span<uint32_t> registers) const {
        const CVorn4LIRInstruction* const copy = table_.GetInstruction(registers[0]);
        if (!copy || !copy->IsCopy() || !IsMove(*copy))
            return false;
        const auto written = copy->WrittenRegisters();
        const auto first = std::ranges::search(written, registers);
        if (first.empty())
            return false;
        const auto read =
            copy->ReadRegisters().subspan(first.begin() - written.begin(), registers.size());
        for (size_t i = 0; i < read.size(); ++i) {
            // A copy that isolates a phi must stay: the phi's own register is free for other values
            // behind it.
            const CVorn4LIRInstruction* const writer = table_.GetInstruction(read[i]);
            if (read[i] != read[0] + i || (writer && writer->IsPhi()))
                return false;
        }
        std::ranges::copy(read, registers.begin());
        return true;
    }

    bool CanLeave(const CVorn4LIRInstruction& instruction, const SLoopElement& loop) const {
        const auto isOutside = [&](uint32_t reg) {
            const CVorn4LIRInstruction* const writer = table_.GetInstruction(reg);
            if (!writer)
                return reg < symbols_.GetFirstVirtualRegister();
            return writer->passState.block && !loop.Contains(GetLoopOf(*writer));
        };
        return IsOpen(loop) && instruction.CanMoveAcrossBarrier(loop.contents) &&
               std::all_of(sources_.begin(), sources_.begin() + instruction.ReadRegisters().size(),
                   isOutside);
    }

    // ---- Registers. A value that leaves the loop occupies them all through it, but those that
    // only its computation needs become free.

    int64_t EstimateLoad(const CVorn4LIRInstruction& instruction, const SLoopElement& loop) {
        int64_t load = 0;
        for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i)
            load += instruction.Destination(i).count;
        const auto read = instruction.ReadRegisters();
        const uint32_t flagCount = instruction.GetFixedSourceCount();
        for (size_t i = flagCount; i < read.size(); ++i) {
            const bool isNew = std::find(read.begin(), read.begin() + i, read[i]) - read.begin() ==
                               static_cast<ptrdiff_t>(i);
            load -= isNew && !IsNeededWithout(instruction, read[i], loop);
        }
        return load;
    }
    // Whether anybody else needs the register in the loop or behind it. That the next pass of the
    // loop will read it here again does not count.
    bool IsNeededWithout(
        const CVorn4LIRInstruction& instruction, uint32_t reg, const SLoopElement& loop) {
        const auto needsIt = [&](const CVorn4LIRInstruction* reader) {
            const CBlock* const block = reader->passState.block;
            return reader != &instruction &&
                   !(block && block->forwardOrder < loop.firstBlock->forwardOrder);
        };
        // Thousands may read the register, those first that have left their loops. Whoever needed
        // it the last time mostly still does.
        const CVorn4LIRInstruction* const known = knownReaders_.GetElement(reg);
        if (known && table_.IsUse(reg, known) && needsIt(known))
            return true;
        return !table_.AllUses(reg, [&](const CVorn4LIRInstruction* reader) {
            if (!needsIt(reader))
                return true;
            (void)knownReaders_.SetElement(reg, reader); // Without memory, the next search is long.
            return false;
        });
    }

    // ---- Moving

    uint32_t Move(CBlock& block, const CBlock::CPosition& position, SLoopElement& target) {
        CVorn4LIRInstruction& instruction = **position;
        CBlock::CPosition next = position;
        ++next;
        target.preheader->GetInstructions().Splice(
            target.insertionPoint, block.GetInstructions(), position, next);
        instruction.passState.block = target.preheader;

        return instruction.ChangeOperands(table_, [&] {
            const auto read = instruction.ReadRegisters();
            std::copy_n(sources_.begin(), read.size(), read.begin());
            return IsNeededBehind(instruction, target) ? LeaveCopies(instruction, block, next)
                                                       : kSuccess;
        });
    }

    static bool IsNeededBehind(const CVorn4LIRInstruction& instruction, const SLoopElement& loop) {
        // The halves of a double lie in different channels: copies would not keep to those that
        // run.
        return !instruction.IsDoublePrecision() &&
               std::ranges::any_of(instruction.WrittenRegisters(),
                   [&](uint32_t reg) { return loop.lastBlock->live.out.IsSet(reg); });
    }

    // Leaves copies behind, which write the results into their old registers: so these need not be
    // kept free all through the loop. The instruction gets new ones.
    uint32_t LeaveCopies(
        CVorn4LIRInstruction& instruction, CBlock& block, const CBlock::CPosition& next) {
        for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
            const auto registers = instruction.DestinationRegisters(i);
            if (registers.empty() || instruction.IsFixedRegisterWrittenSlot(i))
                continue;
            CVorn4CommonDataMovementInstruction* copy;
            const auto count = static_cast<uint32_t>(registers.size());
            uint32_t result = CVorn4CommonDataMovementInstruction::Create(block.GetPool(),
                block.GetKernel().descriptor, ECommonOpcode::COPYREG, instruction.GetSimdWidth(),
                count, copy);
            if (!Succeeded(result))
                return result;
            std::ranges::copy(registers, copy->WrittenRegisters().begin());
            uint32_t own = symbols_.TakeVirtualRegisters(count);
            for (uint32_t k = 0; k < count; ++k)
                copy->ReadRegisters()[k] = registers[k] = own++;
            copy->SetFlags(
                instruction.GetFlags() | (instruction.WritesAllChannels(i) ? kNoMask : 0u));
            copy->SetQuarter(instruction.GetQuarter());
            copy->passState.uniformMark = instruction.passState.uniformMark;
            copy->passState.block = &block;
            result = block.InsertNewInstruction(next, copy);
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

    CVorn4LIRControlFlowGraph& graph_;
    const int64_t budget_;
    CVorn4ShaderSymbolTable& symbols_;
    CVorn4SSAMappingTable& table_;
    CLoopForest loops_;
    // The registers that the instruction under test is to read in its new place, in the order of
    // its reads.
    Ktl::CDynamicArray<uint32_t, CAllocator> sources_;
    // By register: one that needed it in or behind a loop.
    Ktl::CDynamicArray<const CVorn4LIRInstruction*, CAllocator> knownReaders_;
};

} // namespace

uint32_t HoistLoopInvariantCode(CVorn4LIRControlFlowGraph& graph, uint32_t registerBudget,
    CVorn4ShaderSymbolTable& symbols, bool& changed) {
    return CLoopHoisting(graph, registerBudget, symbols).Run(changed);
}

} // namespace Dovr3D
