#include "dovr3d/compiler/passes/simplify/value_numbering.h"

#include <algorithm>

#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/dominator_walk.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_numbering_table.h"

namespace Dovr3D {

namespace {

using CBlock = CVorn4LIRBasicBlock;
using CPosition = CBlock::CPosition;

// The register under which others know the instruction's results: the first of them.
const uint32_t* FindValue(const CVorn4LIRInstruction& instruction) {
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        if (instruction.Destination(i).count && !instruction.IsFixedRegisterWrittenSlot(i))
            return &instruction.DestinationRegisters(i)[0];
    }
    return instruction.GetFixedDestinationCount() ? &instruction.WrittenRegisters()[0] : nullptr;
}

bool HasSameResults(const CVorn4LIRInstruction& first, const CVorn4LIRInstruction& second) {
    return std::ranges::equal(first.WrittenSlots(), second.WrittenSlots(), {}, &SWrittenSlot::count,
        &SWrittenSlot::count);
}

// Whether the instructions are two moves of constants, the second of which changes only some
// channels of what the first one wrote. They share a register as long as nobody comes between them.
bool BeginsSelection(CVorn4LIRInstruction& move, CVorn4LIRInstruction& next) {
    if (!move.IsMoveImmediate() || !next.IsMoveImmediate() || !next.IsPredicated())
        return false;
    const SReadSlot* const old = next.FindOldValue(0);
    return old && old->count && next.RegistersOf(*old)[0] == move.DestinationRegisters(0)[0];
}

class CValueNumbering {
public:
    explicit CValueNumbering(CVorn4LIRControlFlowGraph& graph)
        : graph_(graph), table_(*graph.GetKernel().ssa), known_(graph.GetInstructionCount()) {}

    uint32_t Run() {
        if (!roundsDifferently_.Resize(graph_.GetBlockCount()))
            return kOutOfMemory;
        return WalkDominatorTree(
            graph_, [&](CBlock& block) { return NumberBlock(block); },
            [&](CBlock&) { known_.CloseScope(); });
    }

private:
    uint32_t NumberBlock(CBlock& block) {
        if (!known_.OpenScope())
            return kOutOfMemory;
        // The values that meet in a phi should share a register. The more readers such a value gets
        // further on, the less it can.
        for (const CVorn4LIRInstruction* phi : block.GetPhis()) {
            for (const uint32_t reg : phi->ReadRegisters())
                ForgetValue(reg);
        }
        const bool isNumbered = !NotesOtherRounding(block);
        const CPosition end = block.GetInstructions().End();
        for (CPosition position = block.GetInstructions().Begin(); position != end;) {
            CVorn4LIRInstruction& instruction = **position;
            const CPosition current = position++;
            uint32_t result = ReadOriginals(instruction);
            const bool isPaired = position != end && BeginsSelection(instruction, **position);
            if (Succeeded(result) && isNumbered && !isPaired && CanBeNumbered(instruction))
                result = NumberInstruction(block, current);
            if (!Succeeded(result))
                return result;
        }
        // Some values are the same only as long as the same channels run, and flags are few: the
        // table forgets both at the block's end.
        for (const CVorn4LIRInstruction* instruction : block.GetInstructions()) {
            if (instruction->IsValueNumberingCandidate() &&
                !instruction->IsFullValueNumberingCandidate())
                known_.Remove(*instruction);
        }
        return kSuccess;
    }

    // Whether the block runs with another rounding mode than the usual one. Its instructions may
    // look like others and yet compute something else. Each change of the mode stands in a block of
    // its own.
    bool NotesOtherRounding(const CBlock& block) {
        using enum ECommonOpcode;
        const CVorn4LIRInstruction* const last = block.GetLastInstruction();
        bool isOther = roundsDifferently_.IsSet(block.immediateDominator->id);
        if (last && last->GetKind() == EInstructionKind::DataMovement &&
            IsBetween(static_cast<ECommonOpcode>(last->GetOpcode()), SET_RTZ, SET_RTNE))
            isOther = !last->Is(SET_RTNE);
        if (isOther)
            roundsDifferently_.SetBit(block.id);
        return isOther;
    }

    void ForgetValue(uint32_t reg) {
        const CVorn4LIRInstruction* const writer = table_.GetInstruction(reg);
        const uint32_t* const value = writer ? FindValue(*writer) : nullptr;
        if (value && *value == reg)
            known_.Remove(*writer);
    }

    bool CanBeNumbered(const CVorn4LIRInstruction& instruction) const {
        return FindValue(instruction) && instruction.IsValueNumberingCandidate();
    }

    // ---- Renaming

    uint32_t ReadOriginals(CVorn4LIRInstruction& instruction) {
        const auto isRenamed = [&](uint32_t reg) { return originals_.GetElement(reg) != 0; };
        uint32_t result = kSuccess;
        if (std::ranges::any_of(instruction.ReadRegisters(), isRenamed)) {
            result = instruction.ChangeOperands(table_, [&] {
                for (const SReadSlot& slot : instruction.ReadSlots())
                    ReadOriginals(instruction.RegistersOf(slot));
                return kSuccess;
            });
        }
        return Succeeded(result) && instruction.IsForwardableCopy()
                   ? Rename(instruction.WrittenRegisters(), instruction.ReadRegisters())
                   : result;
    }
    // The originals of a value of several registers must lie in a row, too.
    void ReadOriginals(std::span<uint32_t> value) const {
        for (size_t i = 1; i < value.size(); ++i) {
            if (GetOriginal(value[i]) != GetOriginal(value[0]) + i)
                return;
        }
        for (uint32_t& reg : value)
            reg = GetOriginal(reg);
    }

    uint32_t GetOriginal(uint32_t reg) const {
        const uint32_t entry = originals_.GetElement(reg);
        return entry ? entry - 1 : reg;
    }
    uint32_t Rename(std::span<const uint32_t> registers, std::span<const uint32_t> originals) {
        for (size_t i = 0; i < registers.size(); ++i) {
            if (!originals_.SetElement(registers[i], originals[i] + 1))
                return kOutOfMemory;
        }
        return kSuccess;
    }

    // ---- Numbering

    uint32_t NumberInstruction(CBlock& block, CPosition position) {
        CVorn4LIRInstruction& instruction = **position;
        if (!key_.Describe(instruction))
            return kSuccess;
        const CVorn4LIRInstruction* const earlier = known_.Lookup(key_);
        if (!earlier)
            return known_.Insert(key_, &instruction) ? kSuccess : kOutOfMemory;
        if (!HasSameResults(instruction, *earlier))
            return kSuccess;
        const uint32_t result = InsertCopies(block, position, *earlier);
        if (Succeeded(result))
            block.RemoveInstruction(position);
        return result;
    }

    // Puts copies in the place of the instruction, for readers that were visited before it: phis,
    // as a rule.
    uint32_t InsertCopies(
        CBlock& block, const CPosition& position, const CVorn4LIRInstruction& earlier) {
        const CVorn4LIRInstruction& instruction = **position;
        for (uint32_t i = 0; i < instruction.GetWrittenSlotCount(); ++i) {
            const SWrittenSlot& slot = instruction.WrittenSlots()[i];
            const bool isFlag = i < instruction.GetFixedDestinationCount();
            if (!slot.count || (!isFlag && instruction.IsFixedRegisterWrittenSlot(
                                               i - instruction.GetFixedDestinationCount())))
                continue;
            const auto registers = instruction.RegistersOf(slot);
            const auto originals = earlier.RegistersOf(earlier.WrittenSlots()[i]);
            uint32_t result = InsertCopy(block, position, isFlag, registers, originals);
            if (Succeeded(result))
                result = Rename(registers, originals);
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }

    static uint32_t InsertCopy(CBlock& block, const CPosition& position, bool isFlag,
        std::span<const uint32_t> registers, std::span<const uint32_t> originals) {
        const CVorn4LIRInstruction& instruction = **position;
        CVorn4CommonDataMovementInstruction* copy;
        uint32_t result = CVorn4CommonDataMovementInstruction::Create(block.GetPool(),
            block.GetKernel().descriptor, isFlag ? ECommonOpcode::COPYFLAG : ECommonOpcode::COPYREG,
            instruction.GetSimdWidth(), static_cast<uint32_t>(registers.size()), copy);
        if (!Succeeded(result))
            return result;
        CVorn4LIRInstruction::CopyRegisters(originals, copy->ReadRegisters());
        CVorn4LIRInstruction::CopyRegisters(registers, copy->WrittenRegisters());
        CopyPassState(instruction, *copy);
        return block.InsertNewInstruction(position, copy);
    }

    CVorn4LIRControlFlowGraph& graph_;
    CVorn4SSAMappingTable& table_;
    CVorn4LIRValueNumberingHashTable known_;
    CValueNumberingKey key_;
    CRegisterSet roundsDifferently_; // by block id
    // For a register that is a copy of another one: the other one's number plus 1.
    Ktl::CDynamicArray<uint32_t, CAllocator> originals_;
};

} // namespace

uint32_t NumberValues(CVorn4LIRControlFlowGraph& graph) {
    return CValueNumbering(graph).Run();
}

} // namespace Dovr3D
