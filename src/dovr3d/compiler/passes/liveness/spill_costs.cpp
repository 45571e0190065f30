/*
 * Estimates what each register would cost in memory by walking every block backwards from its live
 * sets. A register pays for each definition and for each group of reads that is cut off from
 * others by the start of another value's range. Registers that spilling can't help, or that an
 * instruction needs in place, are marked to stay. General registers and flags have separate walk
 * states but share the counters, and the counts of all blocks are turned into costs at the end of
 * the run.
 */
#include "dovr3d/compiler/passes/liveness/spill_costs.h"

#include <algorithm>

#include "containers/scattered_bit_set.h"
#include "containers/sparse_set.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/called_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

// A value that is read right behind its definition would gain nothing in memory.
constexpr float kShortRangeBonus = 9.0f;
constexpr float kAccessCost = 2.0f;

// What the walk knows of registers of one kind.
struct SWalkState {
    Ktl::CSparseSet<CAllocator> alive;
    // Registers read since the last place where another value is read for the last time.
    Ktl::CSparseSet<CAllocator> recent;
};

class CSpillCostEstimate {
public:
    CSpillCostEstimate(CVorn4LIRControlFlowGraph& graph, SSpillCosts& costs)
        : graph_(graph), costs_(costs) {}

    uint32_t Run() {
        const uint32_t registerCount = costs_.costs.GetSize();
        for (SWalkState* state : {&general_, &flags_}) {
            if (!state->alive.Resize(registerCount) || !state->recent.Resize(registerCount))
                return kOutOfMemory;
        }
        if (!spanning_.Resize(registerCount) || !crossings_.Resize(registerCount) ||
            !definitions_.Resize(registerCount))
            return kOutOfMemory;
        // Each block starts afresh from its own live sets; only the counters, the marks and the
        // maximum carry over to the next.
        for (uint32_t i = graph_.GetBlockCount(); i--;)
            Visit(*graph_.GetBlocks().GetElement(i));
        for (uint32_t reg = 0; reg < registerCount; ++reg) {
            float& cost = costs_.costs.GetElement(reg);
            // The old cost is added because functions of the same kernel share the array. A
            // register with 2 crossings and 1 definition adds 2 * 2 + 1 * 2 = 6 here.
            cost = crossings_.GetElement(reg) * kAccessCost +
                   definitions_.GetElement(reg) * kAccessCost + cost;
        }
        return kSuccess;
    }

private:
    void Visit(const CBlock& block) {
        const CVorn4KernelFunction* const function = graph_.GetFunction();
        // A graph without a function is treated as the main program. Nothing runs behind the main
        // program's exit, so its live sets are ignored there.
        BeginBlock(block, &block == graph_.exit && (!function || function->IsMainProgram()));
        const CInstructionList& instructions = block.GetInstructions();
        for (auto position = instructions.End(); position != instructions.Begin();) {
            const CVorn4LIRInstruction& instruction = **--position;
            // The registers that an instruction needs for itself must stay, even those of a join
            // that finds its flags in place.
            KeepOwnRegisters(instruction);
            if (!instruction.IsSelfCopy({}))
                Visit(instruction);
            if (instruction.IsCall())
                ReadArguments(FindCalledFunction(graph_, instruction));
        }
        // What is still in `recent` at the block's start was read since the last count, and its
        // value comes from in front of the block, so these reads are counted now.
        for (SWalkState* state : {&general_, &flags_}) {
            for (const uint32_t reg : state->recent)
                crossings_.GetElement(reg) += 1.0f;
            if (&block != graph_.entry)
                continue;
            // What is alive at the function's entry counts as defined there.
            for (const uint32_t reg : state->alive)
                definitions_.GetElement(reg) += 1.0f;
        }
    }

    // `recent` starts empty even for registers alive behind the block, since that is no read
    // inside it. They are put into `spanning_`, which denies them the bonus for short ranges.
    void BeginBlock(const CBlock& block, bool endsKernel) {
        for (SWalkState* state : {&general_, &flags_}) {
            state->alive.Clear();
            state->recent.Clear();
        }
        spanning_.Clear();
        if (endsKernel)
            return;
        const auto add = [&](const CBlock::CLiveSet& registers, SWalkState& state) {
            for (const uint32_t reg : registers) {
                state.alive.Add(reg);
                spanning_.SetBit(reg);
            }
        };
        add(block.live.out, general_);
        add(block.live.flagsOut, flags_);
    }

    // The order of the steps matters. Definitions are judged by what is alive behind the
    // instruction, ranges begin before its own reads are noted, and writes are removed before
    // reads are added, so that a register both written and read stays alive above.
    void Visit(const CVorn4LIRInstruction& instruction) {
        KeepRegistersOfSpilling(instruction);
        const auto written = instruction.WrittenSlots();
        const auto read = instruction.ReadSlots();
        const uint32_t fixedWritten = instruction.GetFixedDestinationCount();
        const uint32_t fixedRead = instruction.GetFixedSourceCount();
        if (!instruction.IsInit()) {
            for (uint32_t i = 0; i < written.size(); ++i) {
                // The fixed slots come first and hold flags; the destinations follow. With 1 fixed
                // slot, slot 3 is destination 2. Registers that the instruction needs for itself
                // are not counted here, as KeepOwnRegisters deals with them.
                if (i < fixedWritten || !instruction.IsFixedRegisterWrittenSlot(i - fixedWritten)) {
                    CountDefinitions(
                        i < fixedWritten ? flags_ : general_, instruction.RegistersOf(written[i]));
                }
            }
        }
        // The two kinds are handled apart: a flag whose range begins here cuts off no reads of
        // general registers, and the other way round.
        BeginRanges(general_, instruction, read.subspan(fixedRead));
        BeginRanges(flags_, instruction, read.first(fixedRead));
        for (uint32_t i = 0; i < written.size(); ++i) {
            SWalkState& state = i < fixedWritten ? flags_ : general_;
            for (const uint32_t reg : instruction.RegistersOf(written[i])) {
                state.alive.Remove(reg);
                state.recent.Remove(reg);
            }
        }
        for (uint32_t i = 0; i < read.size(); ++i) {
            SWalkState& state = i < fixedRead ? flags_ : general_;
            for (const uint32_t reg : instruction.RegistersOf(read[i])) {
                state.recent.Add(reg);
                if (state.alive.IsMember(reg))
                    continue;
                state.alive.Add(reg);
                // Flags don't enter the maximum, which is about general registers only.
                if (i >= fixedRead)
                    costs_.mostAlive = std::max(costs_.mostAlive, state.alive.GetCount());
            }
        }
    }

    // A call names no registers, but what the function needs is alive in front of it.
    void ReadArguments(const CVorn4KernelFunction* callee) {
        const auto read = [](const CRegisterSet& registers, SWalkState& state) {
            for (const uint32_t reg : registers) {
                state.alive.Add(reg);
                state.recent.Add(reg);
            }
        };
        // A call whose function is not found adds nothing.
        if (!callee)
            return;
        read(callee->registers.liveIn, general_);
        read(callee->registers.liveInFlags, flags_);
    }

    // To spill the registers of spill code would need more of it, without end.
    void KeepRegistersOfSpilling(const CVorn4LIRInstruction& instruction) {
        const auto read = instruction.ReadRegisters();
        const auto written = instruction.WrittenRegisters();
        // Doubles must stay: memory is masked by doublewords, of which a double has two.
        if (instruction.IsDoublePrecision()) {
            constexpr uint32_t kRegistersOfDouble = 2;
            for (const SReadSlot& slot : instruction.ReadSlots()) {
                if (slot.count == kRegistersOfDouble)
                    Keep(instruction.RegistersOf(slot));
            }
            for (const SWrittenSlot& slot : instruction.WrittenSlots()) {
                if (slot.count == kRegistersOfDouble)
                    Keep(instruction.RegistersOf(slot));
            }
        }
        if (instruction.IsSpill())
            Keep(read);
        else if (instruction.IsFill())
            Keep(written);
        // Of a move between flags and general registers only the first register on the flag's side
        // is kept. There must be one, as `first(1)` of an empty span is undefined.
        if (instruction.IsFlagToRegister())
            Keep(read.first(1));
        else if (instruction.IsRegisterToFlag())
            Keep(written.first(1));
    }
    void Keep(std::span<const uint32_t> registers) {
        for (const uint32_t reg : registers)
            costs_.mustStay.GetElement(reg) = true;
    }

    void KeepOwnRegisters(const CVorn4LIRInstruction& instruction) {
        for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
            if (!instruction.IsInit() && instruction.IsFixedRegisterWrittenSlot(i))
                KeepOwnRegisters(instruction, i);
        }
    }
    // A payload register that is just one of the sources may be spilled with that source; others
    // must stay.
    void KeepOwnRegisters(const CVorn4LIRInstruction& instruction, uint32_t destination) {
        const auto registers = instruction.DestinationRegisters(destination);
        for (uint32_t i = 0; i < registers.size(); ++i) {
            // The registers are judged one by one: if only the third of four is no source,
            // `subspan(2, 1)` keeps that one and the others may still be spilled.
            if (!IsSourceRegister(
                    instruction, instruction.LocatePayloadElement(destination, i), registers[i]))
                Keep(registers.subspan(i, 1));
        }
    }
    static bool IsSourceRegister(const CVorn4LIRInstruction& instruction,
        const CVorn4LIRInstruction::SPayloadElement& element, uint32_t reg) {
        // When in doubt the answer is false and the register stays: the element may not be found,
        // or its index may lie beyond the registers of the slot.
        if (!element.isFound)
            return false;
        const auto source = instruction.RegistersOf(instruction.ReadSlots()[element.readSlot]);
        return element.index < source.size() && source[element.index] == reg;
    }

    void CountDefinitions(const SWalkState& state, std::span<const uint32_t> registers) {
        for (const uint32_t reg : registers) {
            float& count = definitions_.GetElement(reg);
            // The value was read below and no other range has begun since, so its whole range is
            // short. Its definition then counts 9 + 1 = 10, which makes 20 in the final cost,
            // against 2 for an ordinary definition.
            if (state.recent.IsMember(reg) && !spanning_.IsSet(reg))
                count += kShortRangeBonus;
            // Nothing reads this result further down, so its range is already as short as it can
            // be and memory would free no register.
            if (!state.alive.IsMember(reg))
                costs_.mustStay.GetElement(reg) = true;
            count += 1.0f;
        }
    }

    // A value that is read here for the last time begins to compete with those read further down.
    void BeginRanges(SWalkState& state, const CVorn4LIRInstruction& instruction,
        std::span<const SReadSlot> slots) {
        // One register that is not yet alive is enough. The instruction's own reads enter `recent`
        // only afterwards, so they are first counted at the next such place above.
        const bool begins = std::ranges::any_of(slots, [&](const SReadSlot& slot) {
            return std::ranges::any_of(instruction.RegistersOf(slot),
                [&](uint32_t reg) { return !state.alive.IsMember(reg); });
        });
        if (!begins)
            return;
        // Take a value read at the bottom, then another value's last read above it: the first gets
        // one crossing and leaves `recent`. If it is read again further up, it enters once more
        // and the next range that begins adds a second crossing. Several reads between two such
        // places count once, as one load could serve them all.
        for (const uint32_t reg : state.recent) {
            crossings_.GetElement(reg) += 1.0f;
            spanning_.SetBit(reg);
        }
        state.recent.Clear();
    }

    CVorn4LIRControlFlowGraph& graph_;
    SSpillCosts& costs_;
    SWalkState general_;
    SWalkState flags_;
    // Registers that were counted where another value's range begins, or that are needed behind the
    // block.
    Ktl::CScatteredBitSet<CAllocator> spanning_;
    // How many groups of reads each register has, each standing for one load from memory.
    Ktl::CArray<float, CAllocator> crossings_;
    // How many definitions each register has, each standing for one store, with the bonus for
    // short ranges added in.
    Ktl::CArray<float, CAllocator> definitions_;
};

} // namespace

// This must come before the first function is estimated, since the estimate takes the number of
// registers from the size of `costs`.
uint32_t SSpillCosts::Initialize(uint32_t registerCount) {
    return costs.Resize(registerCount) && mustStay.Resize(registerCount) ? kSuccess : kOutOfMemory;
}

// Functions can be added one after another into the same record: costs are summed, `mustStay` is
// only ever set and `mostAlive` only raised.
uint32_t ComputeSpillCosts(CVorn4LIRControlFlowGraph& graph, SSpillCosts& costs) {
    return CSpillCostEstimate(graph, costs).Run();
}

} // namespace Dovr3D
