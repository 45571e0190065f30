/*
 * Walks each block forwards once, remembering which general register keeps a flag's value and
 * which slot of scratch memory a general register matches. An instruction passes through
 * FollowFlags and, unless that drops it, FollowRegisters; both ask their table before they update
 * it. A fill whose value is found gives way to copies or to nothing, while writes, spills and
 * calls remove the entries they make stale. The tables start empty in each block, so nothing is
 * assumed about the blocks that ran before.
 */
#include "dovr3d/compiler/passes/registers/redundant_fills.h"

#include <algorithm>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kNothing = 0xFFFFFFFF;

// Knows for each register of one kind where else its value is.
class CMirrors {
public:
    // Whether two places hold the same value in the channels that run only, or in all.
    enum class EChannels : uint8_t { Running, All };

    uint32_t Initialize(uint32_t registerCount) {
        return mirrors_.Resize(registerCount) ? kSuccess : kOutOfMemory;
    }
    void Clear() { std::fill(mirrors_.begin(), mirrors_.end(), SMirror()); }

    uint32_t GetCount() const { return mirrors_.GetSize(); }
    // A match in all channels also serves a request for the running ones, but not the other way
    // round; the order of the enumerators in EChannels matters for this.
    bool Holds(uint32_t reg, uint32_t place, EChannels channels) const {
        const SMirror& mirror = mirrors_.GetElement(reg);
        return mirror.place == place && mirror.channels >= channels;
    }
    void Set(uint32_t reg, uint32_t place, EChannels channels) {
        // Numbers beyond the table are passed over, so callers needn't check them.
        if (mirrors_.IsValidIndex(reg))
            mirrors_.GetElement(reg) = {place, channels};
    }
    void Forget(uint32_t reg) { Set(reg, kNothing, EChannels::Running); }
    // Called when `count` places from `first` on get new values.
    void ForgetPlaces(uint32_t first, uint32_t count) {
        for (SMirror& mirror : mirrors_) {
            // The unsigned subtraction tests both ends at once: with first 5 and count 2, places 5
            // and 6 give 0 and 1, while place 4 wraps to a huge number and is kept.
            if (mirror.place - first < count)
                mirror = {};
        }
    }

private:
    struct SMirror {
        uint32_t place = kNothing;
        EChannels channels = EChannels::Running;
    };
    Ktl::CDynamicArray<SMirror, CAllocator> mirrors_;
};

class CFillRemover {
public:
    CFillRemover(uint32_t simdWidth, bool isMainProgram)
        : simdWidth_(simdWidth), isMainProgram_(isMainProgram) {}
    uint32_t Initialize(uint32_t flagCount, uint32_t registerCount) {
        const uint32_t result = homes_.Initialize(flagCount);
        return Succeeded(result) ? slots_.Initialize(registerCount) : result;
    }
    uint32_t Visit(CVorn4LIRBasicBlock& block);

private:
    using CPosition = CVorn4LIRBasicBlock::CPosition;
    using CRegisters = std::span<const uint32_t>;
    using EChannels = CMirrors::EChannels;

    // For which channels a fill or a spill makes two places the same.
    EChannels GetChannels(const CVorn4LIRInstruction& instruction) const {
        return allRun_ || instruction.IsNoMask() ? EChannels::All : EChannels::Running;
    }

    // FollowFlags and FollowRegisters set `isRedundant` when the instruction can go.
    uint32_t FollowFlags(CVorn4LIRBasicBlock& block, const CPosition& position, bool& isRedundant);
    uint32_t FollowRegisters(
        CVorn4LIRBasicBlock& block, const CPosition& position, bool& isRedundant);
    uint32_t CopyFlag(CVorn4LIRBasicBlock& block, const CPosition& position, uint32_t from);
    uint32_t CopyRegisters(CVorn4LIRBasicBlock& block, const CPosition& position, uint32_t from);
    // Looks for registers that hold what the filled ones are to get from their slots. Answers the
    // first of them, or kNothing.
    uint32_t FindHolder(uint32_t slot, CRegisters filled, EChannels channels) const;

    const uint32_t simdWidth_;
    const bool isMainProgram_;
    // No channel waits elsewhere while the current block runs.
    bool allRun_ = false;
    CMirrors homes_; // for each flag the general register that keeps it, or the first of two
    CMirrors slots_; // for each general register its slot in scratch memory
};

uint32_t CFillRemover::Visit(CVorn4LIRBasicBlock& block) {
    homes_.Clear();
    slots_.Clear();
    // Inside an if or a loop some channels may be switched off, and a function other than the main
    // program may be called with some off already.
    allRun_ = isMainProgram_ && !block.nesting.ifDepth && !block.nesting.loopDepth;
    CInstructionList& instructions = block.GetInstructions();
    for (CPosition position = instructions.Begin(); position != instructions.End();) {
        bool isRedundant = false;
        uint32_t result = FollowFlags(block, position, isRedundant);
        if (Succeeded(result) && !isRedundant)
            result = FollowRegisters(block, position, isRedundant);
        if (!Succeeded(result))
            return result;
        // Steps on before the removal, which would otherwise take away the element the loop stands
        // on.
        CPosition current = position++;
        if (isRedundant)
            block.RemoveInstruction(current);
    }
    return kSuccess;
}

// ---- Flags

uint32_t CFillRemover::FollowFlags(
    CVorn4LIRBasicBlock& block, const CPosition& position, bool& isRedundant) {
    const CVorn4LIRInstruction& instruction = **position;
    const bool isFill = instruction.GetKind() == EInstructionKind::DataMovement &&
                        instruction.Is(ECommonOpcode::REGTOFLAG);
    if (isFill) {
        const uint32_t filled = instruction.FixedDestinationRegister(0);
        const uint32_t home = instruction.SourceRegisters(0)[0];
        uint32_t holder = 0;
        const EChannels channels = GetChannels(instruction);
        // The filled flag may itself turn out to be the holder; the fill then goes without a copy.
        while (holder < homes_.GetCount() && !homes_.Holds(holder, home, channels))
            ++holder;
        isRedundant = holder < homes_.GetCount();
        homes_.Set(filled, home, channels);
        return isRedundant && holder != filled ? CopyFlag(block, position, holder) : kSuccess;
    }

    for (uint32_t i = 0; i < instruction.GetFixedDestinationCount(); ++i) {
        for (uint32_t flag : instruction.RegistersOf(instruction.WrittenSlots()[i]))
            homes_.Forget(flag);
    }
    // Two registers are a flag's home in wide dispatches: it is lost with either of them.
    const uint32_t homeSize = simdWidth_ > 8 ? 2 : 1;
    // A home that begins one register lower also covers the written one: in a wide dispatch,
    // writing register 21 drops homes at 20 and 21. For register 0 the start wraps to 0xFFFFFFFF,
    // and the subtraction in ForgetPlaces still matches place 0.
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        for (uint32_t reg : instruction.DestinationRegisters(i))
            homes_.ForgetPlaces(reg - (homeSize - 1), homeSize);
    }
    // Has to come after the loops above: saving the flag writes its home register, and
    // ForgetPlaces would wipe the new entry at once.
    if (instruction.IsFlagToRegister()) {
        homes_.Set(instruction.FixedSourceRegister(0), instruction.DestinationRegisters(0)[0],
            GetChannels(instruction));
    }
    // What the called function leaves in flags and registers isn't known here.
    if (instruction.IsCall())
        homes_.Clear();
    return kSuccess;
}

uint32_t CFillRemover::CopyFlag(
    CVorn4LIRBasicBlock& block, const CPosition& position, uint32_t from) {
    const CVorn4LIRInstruction& fill = **position;
    CVorn4LIRInstruction* copy;
    const uint32_t result = block.InsertCopy(CVorn4LIRBasicBlock::ECopy::Flag, simdWidth_, 1,
        fill.FixedDestinationRegister(0), from, position, copy);
    if (Succeeded(result)) {
        copy->SetFlags(fill.GetFlags() & kNoMask);
        copy->SetQuarter(fill.GetQuarter());
    }
    return result;
}

// ---- Registers

uint32_t CFillRemover::FollowRegisters(
    CVorn4LIRBasicBlock& block, const CPosition& position, bool& isRedundant) {
    const CVorn4LIRInstruction& instruction = **position;
    uint32_t result = kSuccess;
    if (instruction.IsFill()) {
        const uint32_t holder = FindHolder(instruction.GetImmediate(0),
            instruction.DestinationRegisters(0), GetChannels(instruction));
        isRedundant = holder != kNothing;
        if (isRedundant)
            result = CopyRegisters(block, position, holder);
    }
    // A replaced fill needs no forgetting, since Set below gives each of its registers a new entry
    // anyway.
    if (!isRedundant) {
        for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
            for (uint32_t reg : instruction.DestinationRegisters(i))
                slots_.Forget(reg);
        }
    }
    if (instruction.IsCall())
        slots_.Clear();
    if (!instruction.IsFill() && !instruction.IsSpill())
        return result;

    const CRegisters registers =
        instruction.IsFill() ? instruction.DestinationRegisters(0) : instruction.SourceRegisters(1);
    uint32_t slot = instruction.GetImmediate(0);
    // Registers that matched the old contents of these slots are dropped before the spilled ones
    // are entered, or the new entries could be lost too. Spilling 30 and 31 to slot 8 leaves them
    // matching 8 and 9, so a later fill from slot 8 into 40 and 41 can become two copies.
    if (instruction.IsSpill())
        slots_.ForgetPlaces(slot, static_cast<uint32_t>(registers.size()));
    for (uint32_t reg : registers)
        slots_.Set(reg, slot++, GetChannels(instruction));
    return result;
}

// Tries the runs from the lowest register up and takes the first that matches slot by slot.
// Adjacent runs are refused as well: for a fill of 40 and 41, a run at 38 fails because 38 + 2
// isn't below 40, while one at 37 may pass.
uint32_t CFillRemover::FindHolder(uint32_t slot, CRegisters filled, EChannels channels) const {
    const auto count = static_cast<uint32_t>(filled.size());
    for (uint32_t first = 0; first + count <= slots_.GetCount(); ++first) {
        // The copies may be joined into one later, so the two runs of registers must not touch.
        const bool isApart = first + count < filled[0] || filled[0] + count < first;
        uint32_t held = 0;
        while (isApart && held < count && slots_.Holds(first + held, slot + held, channels))
            ++held;
        if (held == count)
            return first;
    }
    return kNothing;
}

// Makes one copy for each filled register. If one can't be made, those before it stay in the block
// and so does the fill, as Visit returns before removing it.
uint32_t CFillRemover::CopyRegisters(
    CVorn4LIRBasicBlock& block, const CPosition& position, uint32_t from) {
    constexpr uint32_t kLargestWidth = 8;
    const CVorn4LIRInstruction& fill = **position;
    const CRegisters filled = fill.DestinationRegisters(0);
    for (uint32_t i = 0; i < filled.size(); ++i) {
        CVorn4LIRInstruction* copy;
        const uint32_t result = block.InsertCopy(CVorn4LIRBasicBlock::ECopy::Register,
            std::min(simdWidth_, kLargestWidth), 1, filled[i], from + i, position, copy);
        if (!Succeeded(result))
            return result;
        // A fill of 16 channels spreads them over two registers, so the odd ones belong to the
        // next quarter: four registers filled from quarter 0 get copies for quarters 0, 1, 0 and
        // 1.
        const bool isUpperHalf = fill.GetSimdWidth() > kLargestWidth && i % 2;
        copy->SetFlags(fill.GetFlags());
        copy->SetQuarter(fill.GetQuarter() + isUpperHalf);
    }
    return kSuccess;
}

} // namespace

uint32_t RemoveRedundantFills(CVorn4LIRControlFlowGraph& graph, uint32_t simdWidth,
    uint32_t flagCount, uint32_t registerCount) {
    const CVorn4KernelFunction* const function = graph.GetFunction();
    // A graph without a function is treated as the main program, so its blocks outside ifs and
    // loops count as running in all channels.
    CFillRemover remover(simdWidth, !function || function->IsMainProgram());
    uint32_t result = remover.Initialize(flagCount, registerCount);
    for (CVorn4LIRBasicBlock* block : graph.GetBlocks()) {
        if (Succeeded(result))
            result = remover.Visit(*block);
    }
    return result;
}

} // namespace Dovr3D
