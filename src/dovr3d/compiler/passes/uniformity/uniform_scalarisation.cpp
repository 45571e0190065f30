/*
 * Takes the mark in passState.uniformMark away from candidates for which one element would not do,
 * and converts the rest. The order of the stages matters: upper halves must be known before
 * readers are judged, one walk then dismisses candidates by local rules, and the list of the
 * dismissed is worked off until it stops growing. Instructions change only after that, so running
 * out of memory earlier leaves the code itself unchanged. The mapping table supplies writers and
 * readers throughout and is kept up to date by the conversion.
 */
#include "dovr3d/compiler/passes/uniformity/uniform_scalarisation.h"

#include <algorithm>

#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/ssa/phi_instruction.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;

bool IsCandidate(const CVorn4LIRInstruction* instruction) {
    return instruction && instruction->passState.uniformMark == SPassState::kUniformCandidate;
}

// First dismisses the candidates of which some reader needs more than one element, and the
// candidates that read those; what is left is converted.
//
// A value of sixteen channels has its upper half in a second register, which is gone when the value
// has become a single element. So nobody may read the upper half by itself, and the phis for it go,
// too.
class CUniformScalarisation {
public:
    explicit CUniformScalarisation(CVorn4LIRControlFlowGraph& graph)
        : graph_(graph), table_(*graph.GetKernel().ssa) {}

    uint32_t Run() {
        FindUpperHalves();
        ForEachInstruction([&](CVorn4LIRInstruction& instruction) {
            if (IsCandidate(&instruction) && !CanBeComputedOnce(instruction))
                Dismiss(&instruction);
            // Looks at every reader, candidate or not, since one that needs a full register keeps
            // its writers from becoming single elements. An empty slot is passed over because
            // CanReadOneElement looks at the slot's first register.
            for (const SReadSlot& slot : instruction.ReadSlots()) {
                if (slot.count && !CanReadOneElement(instruction, slot))
                    DismissWriters(instruction.RegistersOf(slot));
            }
        });
        // The size is read anew each time, as the list grows while it is worked off. This ends
        // because Dismiss appends an instruction only while it is marked, hence at most once.
        for (uint32_t i = 0; i < dismissed_.GetSize(); ++i)
            DismissThoseAround(*dismissed_.GetElement(i));
        return isOutOfMemory_ ? kOutOfMemory : Convert();
    }

private:
    template <class Visit>
    void ForEachInstruction(Visit visit) const {
        for (CBlock* block : graph_.GetBlocks()) {
            for (CVorn4LIRInstruction* instruction : block->GetInstructions())
                visit(*instruction);
        }
    }

    // ---- Halves

    void FindUpperHalves() {
        ForEachInstruction([&](const CVorn4LIRInstruction& instruction) {
            for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
                const auto registers = instruction.DestinationRegisters(i);
                if (registers.size() == 2)
                    NoteUpperHalf(registers[1], registers[0]);
            }
        });
        // Follows the upper halves through phis. Results found here are appended and visited in
        // turn, which covers chains of phis, and the test for known ones ends the walk when the
        // phis of a loop read each other.
        for (uint32_t i = 0; i < upperHalves_.GetSize(); ++i) {
            table_.AllUses(upperHalves_.GetElement(i), [&](CVorn4LIRInstruction* reader) {
                if (reader->IsPhi() && !IsUpperHalf(AsPhi(reader).Result()))
                    NoteUpperHalf(AsPhi(reader).Result(), FindLowerHalf(AsPhi(reader)));
                return true;
            });
        }
    }
    // For a value in registers 40 and 41 this gets 41 and 40. Entry 41 then holds 40, so
    // AreHalves(40, 41) is true, while AreHalves(41, 40) is false as long as 40 is no upper half.
    void NoteUpperHalf(uint32_t upper, uint32_t lower) {
        isOutOfMemory_ |=
            !lowerHalves_.SetElement(upper, {true, lower}) || !upperHalves_.Append(upper);
    }
    bool IsUpperHalf(uint32_t reg) const { return lowerHalves_.GetElement(reg).isKnown; }
    bool AreHalves(uint32_t lower, uint32_t upper) const {
        return IsUpperHalf(upper) && lowerHalves_.GetElement(upper).reg == lower;
    }
    // Finds the phi for a value's lower half by that for its upper half: the two were made for
    // neighbouring registers. Answers the upper half itself when there is no phi for the lower one.
    static uint32_t FindLowerHalf(CVorn4PhiInstruction& upper) {
        for (CVorn4LIRInstruction* phi : upper.passState.block->GetPhis()) {
            if (AsPhi(phi).GetKey() + 1 == upper.GetKey())
                return AsPhi(phi).Result();
        }
        return upper.Result();
    }
    // Compares the two phis value by value: with 40 and 50 in the lower one, the upper one must
    // have their upper halves, say 41 and 51, in the same places. Otherwise the lower phi could
    // not stand for both once the upper one is removed.
    bool HasCompleteValues(CVorn4PhiInstruction& upper) const {
        CVorn4LIRInstruction* const lower =
            table_.GetInstruction(lowerHalves_.GetElement(upper.Result()).reg);
        // The upper phi itself turns up here when FindLowerHalf found no partner for it.
        if (lower == &upper || !lower || !lower->IsPhi())
            return false;
        for (uint32_t i = 0; i < upper.GetValueCount(); ++i) {
            if (!AreHalves(AsPhi(lower).Value(i), upper.Value(i)))
                return false;
        }
        return true;
    }

    // ---- Values that stay as they are

    bool CanBeComputedOnce(CVorn4LIRInstruction& instruction) const {
        // Holds also for an instruction that reads no registers. A source that is dismissed later
        // in the walk is not noticed here; DismissThoseAround catches up on that.
        const bool hasUniformSources = std::ranges::all_of(instruction.ReadRegisters(),
            [&](uint32_t reg) { return IsCandidate(table_.GetInstruction(reg)); });
        if (!hasUniformSources)
            return false;
        if (instruction.IsPhi()) {
            CVorn4PhiInstruction& phi = AsPhi(&instruction);
            return !FollowsLoopEnd(*phi.passState.block) &&
                   (!IsUpperHalf(phi.Result()) || HasCompleteValues(phi));
        }
        return instruction.GetDestinationCount() == 1 && instruction.Destination(0).count <= 2 &&
               !instruction.IsDoublePrecision();
    }

    // When all channels have left a loop by a break, its last instructions still run, for none of
    // them. Only the channel mask then keeps these instructions from writing over the value that
    // the channels took along.
    static bool FollowsLoopEnd(const CBlock& block) {
        return std::ranges::any_of(block.predecessors, [&](const CBlock* predecessor) {
            // The order tells a block behind the loop from the loop's head, which the loop end
            // precedes, too: with the loop end at 5, a block at 6 counts and the head at 2 does
            // not.
            return predecessor->isLoopEnd && predecessor->forwardOrder < block.forwardOrder;
        });
    }

    bool CanReadOneElement(const CVorn4LIRInstruction& instruction, const SReadSlot& slot) const {
        if (instruction.IsPhi())
            return IsCandidate(&instruction);
        // A marker keeps the very registers that it names.
        if (!instruction.IsUnconditionalResult() || instruction.IsMarker() ||
            (instruction.IsCopy() && !IsCandidate(&instruction)))
            return false;
        // With 40 and 41 as the halves of a value, a slot may read 40 alone or both in this order,
        // but not 41 alone, nor 40 and 42, nor three registers.
        const auto registers = instruction.RegistersOf(slot);
        return !IsUpperHalf(registers[0]) &&
               (slot.count == 1 || (slot.count == 2 && AreHalves(registers[0], registers[1])));
    }

    void Dismiss(CVorn4LIRInstruction* instruction) {
        if (!IsCandidate(instruction))
            return;
        instruction->passState.uniformMark = 0;
        isOutOfMemory_ |= !dismissed_.Append(instruction);
    }
    void DismissWriters(std::span<const uint32_t> registers) {
        for (const uint32_t reg : registers)
            Dismiss(table_.GetInstruction(reg));
    }
    // Carries a dismissal on to the readers, which can be computed once only from candidates, and
    // to the writers of whatever else is read in the same slot.
    void DismissThoseAround(const CVorn4LIRInstruction& instruction) {
        for (const uint32_t reg : instruction.WrittenRegisters()) {
            table_.AllUses(reg, [&](CVorn4LIRInstruction* reader) {
                Dismiss(reader);
                // A value's halves stay together: if one is dismissed, so is the other.
                for (const SReadSlot& slot : reader->ReadSlots()) {
                    const auto registers = reader->RegistersOf(slot);
                    if (std::ranges::find(registers, reg) != registers.end())
                        DismissWriters(registers);
                }
                return true;
            });
        }
        // CanReadOneElement accepted this copy or phi as a reader only while it was a candidate.
        // Now that it is none, its sources have to stay whole.
        if (instruction.IsCopy() || instruction.IsPhi())
            DismissWriters(instruction.ReadRegisters());
    }

    // ---- Values that become a single element

    uint32_t Convert() {
        for (CBlock* block : graph_.GetBlocks()) {
            CBlock::CPosition next = block->GetInstructions().Begin();
            while (next != block->GetInstructions().End()) {
                CBlock::CPosition position = next++;
                CVorn4LIRInstruction& instruction = **position;
                uint32_t result = kSuccess;
                if (!instruction.IsPhi())
                    result = Convert(*block, position);
                else if (!IsCandidate(&instruction))
                    continue;
                else if (IsUpperHalf(AsPhi(&instruction).Result()))
                    block->RemoveInstruction(position);
                else
                    instruction.passState.uniformMark = SPassState::kScalarForm;
                if (!Succeeded(result))
                    return result;
            }
        }
        return kSuccess;
    }

    uint32_t Convert(CBlock& block, const CBlock::CPosition& position) {
        CVorn4LIRInstruction& instruction = **position;
        uint32_t result = instruction.RemoveFromSSAMappingTable(table_);
        CVorn4LIRInstruction* replacement = nullptr;
        if (Succeeded(result) && IsCandidate(&instruction))
            result = CreateScalarForm(block, instruction, replacement);
        if (!Succeeded(result))
            return result;
        if (replacement) {
            block.GetInstructions().Set(position, replacement);
            instruction.Release();
            return replacement->AddToSSAMappingTable(table_);
        }
        for (uint32_t i = 0; i < instruction.GetSourceCount(); ++i) {
            const auto registers = instruction.SourceRegisters(i);
            const CVorn4LIRInstruction* const writer =
                registers.empty() ? nullptr : table_.GetInstruction(registers[0]);
            // Any mark will do, not only a candidate's, because a phi converted earlier has
            // kScalarForm. The first register suffices: for a pair, CanReadOneElement has made
            // sure that the second is merely its upper half.
            if (writer && writer->passState.uniformMark)
                instruction.SetScalarSource(i, registers[0], 0);
        }
        return instruction.AddToSSAMappingTable(table_);
    }

    // Phis are dealt with before this, so a candidate that is no copy has to be a channel-serial
    // computation; the cast does not check it. The new computation goes without a mask because
    // channels other than the element's own read it, even when that one is off.
    static uint32_t CreateScalarForm(
        const CBlock& block, CVorn4LIRInstruction& instruction, CVorn4LIRInstruction*& out) {
        uint32_t result;
        if (instruction.IsCopy()) {
            CVorn4CommonDataMovementInstruction* copy;
            result = static_cast<CVorn4CommonDataMovementInstruction&>(instruction)
                         .CreateScalarVariant(block.GetKernel().descriptor, copy);
            out = copy;
        } else {
            CVorn4CSALUInstruction* computation;
            result = static_cast<CVorn4CSALUInstruction&>(instruction)
                         .CreateUnmaskedSIMD8Copy(computation);
            out = computation;
        }
        return result;
    }

    CVorn4LIRControlFlowGraph& graph_;
    CVorn4SSAMappingTable& table_;
    // Once set it stays set, and Run then gives up before converting: with an entry missing from
    // the lists, readers of a dismissed value could still be marked.
    bool isOutOfMemory_ = false;

    struct SLowerHalf {
        bool isKnown;
        uint32_t reg;
    };
    Ktl::CDynamicArray<SLowerHalf, CAllocator> lowerHalves_; // by register
    Ktl::CDynamicArray<uint32_t, CAllocator> upperHalves_;
    // Former candidates, in the order in which they were dismissed.
    Ktl::CDynamicArray<CVorn4LIRInstruction*, CAllocator> dismissed_;
};

} // namespace

uint32_t ScalarizeUniformValues(CVorn4LIRControlFlowGraph& graph) {
    return CUniformScalarisation(graph).Run();
}

} // namespace Dovr3D
