/*
 * Walks every block once and swaps chosen sixteen-channel ALU instructions for two eight-channel
 * ones. Use counts in the kernel's mapping table decide the choice. Split then builds the halves,
 * finds a single register for each half of every paired source, takes the whole instruction out of
 * the table and puts the halves behind it. Last, the readers are redirected: splits of the result
 * disappear, and one join is made if a wide reader is left. Table and operands must change
 * together, because each later decision reads the table again.
 */
#include "dovr3d/compiler/passes/uniformity/simd16_splitting.h"

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/common/join_instruction.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/graph/dead_instructions.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

constexpr uint32_t kHalves = 2;
// Layout of the joins and splits made here: two registers in all, one for each half.
constexpr SRegisterGroup kOneRegisterEach = {.registersPerPart = 1, .registerCount = kHalves};

// Whether the instruction takes the halves of sixteen channels apart.
bool IsHalfSplit(const CVorn4LIRInstruction& instruction) {
    // The count of two written registers matters: a split with the same opcode but more results
    // does not just separate two halves.
    return instruction.IsSplit() && instruction.Is(ECommonOpcode::SIMDSPLITREG) &&
           instruction.WrittenRegisters().size() == kHalves;
}
// Whether the instruction brings the halves together.
bool IsHalfJoin(const CVorn4LIRInstruction& instruction) {
    return instruction.IsJoin() && instruction.Is(ECommonOpcode::JOINREG) &&
           instruction.GetSourceCount() == kHalves && instruction.ReadRegisters().size() == kHalves;
}

class CWideSplitting {
public:
    CWideSplitting(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols)
        : graph_(graph), symbols_(symbols), table_(*graph.GetKernel().ssa) {}

    // A join made for one instruction can be the source of a wide instruction further on, which
    // then takes the joined registers directly, so chains come apart in a single walk. The
    // position stays usable because Split only inserts around it and marks what it replaces. New
    // halves are eight channels wide, so ShouldSplit turns them down.
    uint32_t Run() {
        for (CBlock* block : graph_.GetBlocks()) {
            CBlock::CPosition position = block->GetInstructions().Begin();
            while (position != block->GetInstructions().End()) {
                if (ShouldSplit(**position)) {
                    const uint32_t result =
                        Split(*block, position, static_cast<CVorn4CSALUInstruction&>(**position));
                    if (!Succeeded(result))
                        return result;
                }
                position = NextInstruction(*block, position);
            }
        }
        return kSuccess;
    }

private:
    // ---- Whether it is worth it to split an instruction

    bool ShouldSplit(const CVorn4LIRInstruction& instruction) const {
        // The kind is tested before the cast in HasHalves, and the walk over the readers comes
        // last, when all else fits.
        return !instruction.passState.isDead &&
               instruction.GetKind() == EInstructionKind::ChannelSerialAlu &&
               instruction.GetSimdWidth() == 16 &&
               HasHalves(static_cast<const CVorn4CSALUInstruction&>(instruction)) &&
               HasMoreSplits(instruction);
    }

    // Whether each operand is a value for each half, or the same for both.
    bool HasHalves(const CVorn4CSALUInstruction& instruction) const {
        if (instruction.GetFixedSourceCount() || instruction.GetFixedDestinationCount() ||
            instruction.IsPredicated() || instruction.IsUnsplittable() ||
            instruction.IsDoublePrecision())
            return false;
        for (uint32_t i = 0; i < instruction.GetSourceCount(); ++i) {
            const SReadSlot& source = instruction.Source(i);
            // A source that is not scalar passes only as two registers, the first with a writer in
            // the table, because FindParts examines that writer. Empty slots and scalars pass, as
            // both halves can use them unchanged.
            const bool hasHalves =
                source.count == kHalves && table_.GetInstruction(instruction.SourceRegisters(i)[0]);
            if (source.count && !source.isScalar && !hasHalves)
                return false;
        }
        for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
            const uint32_t count = instruction.Destination(i).count;
            // Zero registers means a dropped result. Fixed registers may have any count, since the
            // halves do not take them over from the whole instruction.
            if (count && count != kHalves && !instruction.IsFixedRegisterWrittenSlot(i))
                return false;
        }
        return true;
    }

    // Whether more readers take the halves of the result apart than need them together.
    bool HasMoreSplits(const CVorn4LIRInstruction& instruction) const {
        // Every reader that is not a split into halves counts against splitting, whatever its
        // width. For a single result, two splits and one other reader give 2 - 1 = 1, so it is
        // split; one of each gives 0, and the instruction stays. Only the first register of a
        // result is looked up.
        int32_t score = 0;
        for (uint32_t i = 0; i < instruction.GetDestinationCount() && score <= 0; ++i) {
            if (!instruction.Destination(i).count)
                continue;
            table_.AllUses(
                instruction.DestinationRegisters(i)[0], [&](const CVorn4LIRInstruction* reader) {
                    score += IsHalfSplit(*reader) ? 1 : -1;
                    return true;
                });
        }
        return score > 0;
    }

    // ---- Splitting an instruction

    struct SHalves {
        // Null until created, which lets Split tell what there is to release after a failure.
        CVorn4CSALUInstruction* half[kHalves] = {};
    };

    uint32_t Split(
        CBlock& block, const CBlock::CPosition& position, CVorn4CSALUInstruction& whole) {
        SHalves halves;
        uint32_t result = CreateHalves(block, whole, halves);
        for (uint32_t i = 0; Succeeded(result) && i < whole.GetSourceCount(); ++i)
            result = SetSource(block, position, whole, i, halves);

        // The two half instructions write the results now, so the whole one goes, and joins may
        // have lost their last reader.
        Retire(whole);
        // The whole instruction has to leave the table first: until then it counts as a reader of
        // its own sources, and no join would look unread.
        for (uint32_t i = 0; i < whole.GetSourceCount(); ++i)
            RetireUnreadJoin(whole.SourceRegisters(i));
        // Insertion puts an instruction in front of the given position. Using the one after the
        // whole instruction gives the order lower half, upper half, then any join, so the join
        // follows the writers of what it reads.
        CBlock::CPosition next = position;
        ++next;
        for (CVorn4CSALUInstruction* half : halves.half) {
            if (Succeeded(result))
                result = block.InsertNewInstruction(next, half);
            else if (half)
                half->Release();
        }
        // Runs after the halves are in place. Fixed registers are left out because their readers
        // keep the names they have.
        for (uint32_t i = 0; Succeeded(result) && i < whole.GetDestinationCount(); ++i) {
            if (whole.Destination(i).count && !whole.IsFixedRegisterWrittenSlot(i))
                result = ServeReaders(block, next, whole, whole.DestinationRegisters(i));
        }
        return result;
    }

    // The instruction stays in its block and its operands are still read afterwards: Split goes
    // through the registers of the retired instruction, and ServeReaders through those of the
    // retired split.
    void Retire(CVorn4LIRInstruction& instruction) {
        instruction.RemoveFromSSAMappingTable(table_);
        instruction.passState.isDead = true;
    }
    void RetireUnreadJoin(std::span<const uint32_t> registers) {
        CVorn4LIRInstruction* const join =
            registers.empty() ? nullptr : table_.GetInstruction(registers[0]);
        const auto isUnread = [&](uint32_t reg) { return !table_.GetUseCount(reg); };
        // Both results must be unread, as a reader of just one half still needs the join.
        if (join && IsHalfJoin(*join) && std::ranges::all_of(join->WrittenRegisters(), isUnread))
            Retire(*join);
    }

    // Creates both halves, with their destinations and all else but the sources.
    uint32_t CreateHalves(CBlock& block, const CVorn4CSALUInstruction& whole, SHalves& halves) {
        for (uint32_t h = 0; h < kHalves; ++h) {
            CVorn4CSALUInstruction*& half = halves.half[h];
            const uint32_t result = CVorn4CSALUInstruction::Create(block.GetPool(),
                block.GetKernel().descriptor, whole.GetAluOpcode(), 8, 1, false, half);
            if (!Succeeded(result))
                return result;
            // Quarters count in eights: a whole instruction in quarter 2 gives halves in quarters
            // 2 and 3.
            half->SetQuarter(whole.GetQuarter() + h);
            half->SetFlags(whole.GetFlags());
            half->SetConditionalModifier(whole.GetConditionalModifier());
            half->passState.uniformRegion = whole.passState.uniformRegion;
            half->passState.uniformMark = whole.passState.uniformMark;
            if (whole.IsMoveImmediate())
                half->SetImmediate(0, whole.GetImmediate(0));
            half->NumberWrittenRegisters(symbols_);
            for (uint32_t i = 0; i < whole.GetDestinationCount(); ++i) {
                half->SetDestinationSaturate(i, whole.IsDestinationSaturated(i));
                if (!whole.Destination(i).count) {
                    half->DropRegisters(half->Destination(i));
                } else if (!whole.IsFixedRegisterWrittenSlot(i)) {
                    // Each half takes over one register of the pair. If the whole instruction
                    // wrote 10 and 11, the lower half writes 10 and the upper 11, so readers of a
                    // single register need no change.
                    half->DestinationRegisters(i)[0] = whole.DestinationRegisters(i)[h];
                }
            }
        }
        return kSuccess;
    }

    uint32_t SetSource(CBlock& block, const CBlock::CPosition& position,
        const CVorn4CSALUInstruction& whole, uint32_t source, const SHalves& halves) {
        const bool isPair = whole.Source(source).count == kHalves;
        uint32_t parts[kHalves] = {};
        if (isPair) {
            // Called once per source, not once per half, so that one split serves both halves.
            const uint32_t result =
                FindParts(block, position, whole, whole.SourceRegisters(source), parts);
            if (!Succeeded(result))
                return result;
        }
        for (uint32_t h = 0; h < kHalves; ++h) {
            CVorn4CSALUInstruction& half = *halves.half[h];
            if (whole.IsImmediate(source)) {
                half.SetSourceImmediate(source, whole.GetImmediate(source));
                continue;
            }
            half.SetSourceNegate(source, whole.IsSourceNegated(source));
            half.SetSourceAbsolute(source, whole.IsSourceAbsolute(source));
            // The parts hold the plain value, so the negate and absolute modifiers set above still
            // apply. A source that is not a pair is the same for all channels and goes to both
            // halves as it is.
            if (isPair)
                half.SourceRegisters(source)[0] = parts[h];
            else
                half.CopySource(whole, source, source);
        }
        return kSuccess;
    }

    // The registers that hold the halves of a value: those that were joined, or else the results of
    // a new split in front of the reader.
    uint32_t FindParts(CBlock& block, const CBlock::CPosition& position,
        const CVorn4LIRInstruction& reader, std::span<const uint32_t> registers,
        std::span<uint32_t, kHalves> parts) {
        const CVorn4LIRInstruction& writer = *table_.GetInstruction(registers[0]);
        // The registers must match in number and order, or the parts would not be the reader's
        // halves. If a join reads 4 and 9 and writes 20 and 21, a source of 20 and 21 yields the
        // parts 4 and 9.
        if (IsHalfJoin(writer) && std::ranges::equal(writer.WrittenRegisters(), registers)) {
            std::ranges::copy(writer.ReadRegisters(), parts.begin());
            return kSuccess;
        }
        CVorn4CommonSplitInstruction* split;
        const uint32_t result = CVorn4CommonSplitInstruction::Create(block.GetPool(),
            block.GetKernel().descriptor, ECommonOpcode::SIMDSPLITREG, 16, kOneRegisterEach, split);
        if (!Succeeded(result))
            return result;
        std::ranges::copy(registers, split->ReadRegisters().begin());
        // The two numbers are consecutive, and the call returns the first.
        parts[0] = symbols_.TakeVirtualRegisters(kHalves);
        parts[1] = parts[0] + 1;
        std::ranges::copy(parts, split->WrittenRegisters().begin());
        split->SetQuarter(reader.GetQuarter());
        split->passState.uniformRegion = reader.passState.uniformRegion;
        return block.InsertNewInstruction(position, split);
    }

    // Removes splits of the value, as its halves stand in registers of their own now. For readers
    // of the whole value the halves are joined.
    uint32_t ServeReaders(CBlock& block, const CBlock::CPosition& next,
        const CVorn4LIRInstruction& whole, std::span<const uint32_t> registers) {
        const auto findReader = [&](auto test) {
            CVorn4LIRInstruction* found = nullptr;
            table_.AllUses(registers[0], [&](CVorn4LIRInstruction* reader) {
                // Returning false ends the search at the first match, so the table is changed only
                // after the walk over the uses is over.
                found = test(*reader) ? reader : nullptr;
                return !found;
            });
            return found;
        };
        // Each round retires the split it found, so the next search finds another one or ends the
        // loop. If a split reads 10 and 11 and writes 12 and 13, readers of 12 now read 10 and
        // readers of 13 read 11.
        while (CVorn4LIRInstruction* split = findReader(IsHalfSplit)) {
            Retire(*split);
            for (uint32_t h = 0; h < kHalves; ++h) {
                const uint32_t result = ReplaceUses(split->WrittenRegisters()[h], registers[h]);
                if (!Succeeded(result))
                    return result;
            }
        }
        const auto readsWhole = [](const CVorn4LIRInstruction& reader) {
            return reader.GetSimdWidth() == 16 && !reader.IsJoin();
        };
        // Narrow readers and joins can take the single registers. One wide reader is enough to
        // call for a join, and then all remaining readers move to its results.
        return findReader(readsWhole) ? Join(block, next, whole, registers) : kSuccess;
    }

    uint32_t Join(CBlock& block, const CBlock::CPosition& next, const CVorn4LIRInstruction& whole,
        std::span<const uint32_t> registers) {
        CVorn4CommonJoinInstruction* join;
        uint32_t result = CVorn4CommonJoinInstruction::Create(block.GetPool(),
            block.GetKernel().descriptor, ECommonOpcode::JOINREG, 16, kOneRegisterEach, join);
        if (!Succeeded(result))
            return result;
        std::ranges::copy(registers, join->ReadRegisters().begin());
        uint32_t joined = symbols_.TakeVirtualRegisters(kHalves);
        // Uses are replaced before the join is inserted. A join already listed as a reader would
        // have its own sources turned into its own results.
        for (uint32_t h = 0; Succeeded(result) && h < kHalves; ++h) {
            join->WrittenRegisters()[h] = joined;
            result = ReplaceUses(registers[h], joined++);
        }
        join->SetQuarter(whole.GetQuarter());
        join->passState.uniformRegion = whole.passState.uniformRegion;
        // Inserted even if replacing failed, so the join has a place in the block; the earlier
        // failure is the one reported.
        const uint32_t inserted = block.InsertNewInstruction(next, join);
        return Succeeded(result) ? inserted : result;
    }

    uint32_t ReplaceUses(uint32_t from, uint32_t to) {
        // Asks for use 0 each time because changing the operands takes the reader off the list; a
        // rising index would skip readers. The two registers must differ, or the loop would not
        // end.
        while (CVorn4LIRInstruction* const reader = table_.GetUse(from, 0)) {
            const uint32_t result = reader->ChangeOperands(
                table_, [&] { std::ranges::replace(reader->ReadRegisters(), from, to); });
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

    CVorn4LIRControlFlowGraph& graph_;
    CVorn4ShaderSymbolTable& symbols_;
    CVorn4SSAMappingTable& table_;
};

} // namespace

// The kernel's mapping table must exist, as the constructor dereferences it. A failure ends the
// walk at once, and instructions split before it stay split.
uint32_t SplitWideALUInstructions(
    CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols) {
    return CWideSplitting(graph, symbols).Run();
}

} // namespace Dovr3D
