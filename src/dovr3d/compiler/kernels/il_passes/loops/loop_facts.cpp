/*
 * Gathers facts about every loop of an instruction list in one walk. Run keeps a stack of the open
 * loops: Open pushes one and looks for its counter, Close pops it, computes the trip count and
 * finishes its induction variables. In between, reads, exits and steps are noted for the innermost
 * loop alone, whereas writes and calls are noted for all open loops, since an inner loop also
 * changes registers under the outer ones. CLoopList holds the results, and the stack only points
 * to them. Blocks that do not nest properly end the walk with kInvalidRequest.
 */
#include "dovr3d/compiler/kernels/il_passes/loops/loop_facts.h"

#include <bit>

#include "dovr3d/compiler/kernels/il_passes/operands.h"
#include "dovr3d/il/block_nesting.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

enum ERepeatSource : uint32_t { kStart, kBound, kStep };

// Which source of the exit test is the counter. A test that leaves the loop once the counter has
// passed its bound has the counter on the right.
constexpr uint32_t GetCounterSlot(EComparison comparison, ETestSelector selector) {
    // Four cases: leaving when i >= bound holds or when i < bound fails puts the counter in slot
    // 0; leaving when bound < i holds or when bound >= i fails puts it in slot 1. The formula
    // means nothing for other comparisons, which RecognizeExitTest refuses.
    return (comparison == EComparison::Less) == (selector == ETestSelector::NonZero);
}

// The component that the destination writes; none unless it writes exactly one.
std::optional<uint32_t> GetWrittenComponent(SDestinationToken token) {
    if (!IsPlainTemporary(token) || !std::has_single_bit(token.GetWriteMask()))
        return {};
    return std::countr_zero(token.GetWriteMask());
}

// Reads the loop's bound from a source of its exit test. Answers false if the source cannot be one.
bool ReadBound(const CShaderInstruction& test, uint32_t slot, SLoopValue& bound) {
    const SSourceToken token = test.GetSourceOperand(slot);
    if (token.GetType() == ERegisterType::Immediate && token.number == 1) {
        bound = SLoopValue::FromImmediate(test.GetSourceImmediate(slot, 0));
        return true;
    }
    // The offset of a buffer element is not part of the token, so it is kept beside it in the
    // bound.
    const bool isElement = IsFixedBufferConstant(token) && token.HasIndexOffset();
    const bool isConstant = isElement || token.GetType() == ERegisterType::DirectConstant;
    if (isConstant && token.IsReplicating())
        bound = {token, 0, isElement ? test.GetSourceIndexOffset(slot) : 0};
    // A temporary is accepted too, but `bound` stays as the caller set it, because no value is
    // known for it here. A source that does not replicate one component is refused.
    return token.IsReplicating() && (isConstant || IsTemporary(token));
}

class CLoopScan {
public:
    CLoopScan(uint32_t temporaryCount, const CShaderInstructionList& list, CLoopList& loops)
        : temporaryCount_(temporaryCount), list_(list), loops_(loops) {}
    uint32_t Run();

private:
    struct SOpenLoop {
        CShaderLoopInformation* loop;
        // The blocks that are open inside the loop, without inner loops.
        SBlockNesting nesting;
    };
    // Closing a loop lowers only depth_ and leaves the element in the array, so the array may be
    // longer than the stack. Open overwrites such leftovers, nesting included.
    std::span<SOpenLoop> GetOpenLoops() { return {open_.begin(), depth_}; }
    SOpenLoop& Innermost() { return open_.GetElement(depth_ - 1); }

    uint32_t Open(uint32_t index, const CShaderInstruction& opener);
    void RecognizeRepeat(uint32_t index, const CShaderInstruction& repeat);
    uint32_t RecognizeExitTest(uint32_t index);
    uint32_t Close(uint32_t index);
    uint32_t NoteBodyInstruction(uint32_t index, const CShaderInstruction& instruction);
    void NoteReads(uint32_t index, const CShaderInstruction& instruction);
    void NoteExit(uint32_t index, EShaderOpcode opcode);
    // Notes what the instruction writes. What `step` names stays an induction variable of the
    // innermost loop.
    void NoteWrites(const CShaderInstruction& instruction, CShaderLoopInformation::SStep step);

    const uint32_t temporaryCount_;
    const CShaderInstructionList& list_;
    CLoopList& loops_;
    Ktl::CDynamicArray<SOpenLoop, CAllocator> open_;
    uint32_t depth_ = 0;
};

uint32_t CLoopScan::Run() {
    CShaderInstruction instruction;
    uint32_t result = kSuccess;
    for (uint32_t i = 0; Succeeded(result) && i < list_.GetInstructionCount(); ++i) {
        const EShaderOpcode opcode = list_.GetOpcode(i);
        // Closers need no decoding: their opcode and index are enough for Close.
        if (opcode == EndLoop || opcode == EndRepeat) {
            result = Close(i);
            continue;
        }
        const bool isOpener = opcode == Loop || opcode == Repeat;
        // Outside loops there is nothing to note, so these instructions are not decoded.
        if (!depth_ && !isOpener)
            continue;
        result = list_.GetInstruction(i, instruction);
        if (Succeeded(result))
            result = isOpener ? Open(i, instruction) : NoteBodyInstruction(i, instruction);
    }
    // A loop still open at the end makes the list invalid, but an earlier failure keeps its own
    // result.
    return Succeeded(result) && depth_ ? kInvalidRequest : result;
}

uint32_t CLoopScan::Open(uint32_t index, const CShaderInstruction& opener) {
    // Only the direct parent is marked here; its own parent was marked when the parent opened.
    if (depth_)
        Innermost().loop->GetFacts().hasNestedLoop = true;
    CShaderLoopInformation* const loop = loops_.Add(temporaryCount_);
    // The loop already belongs to loops_ at this point, so a failure to grow the stack does not
    // leak it.
    if (!loop || !open_.SetElement(depth_, {loop, {}}))
        return kOutOfMemory;
    ++depth_;
    loop->GetFacts().startIndex = index;
    // The opener's writes are noted first: once there is a counter, its own start would spoil it.
    NoteWrites(opener, {});
    if (opener.GetOpcode() == Loop)
        return RecognizeExitTest(index);
    RecognizeRepeat(index, opener);
    return kSuccess;
}

void CLoopScan::RecognizeRepeat(uint32_t index, const CShaderInstruction& repeat) {
    CShaderLoopInformation& loop = *Innermost().loop;
    SLoopFacts& facts = loop.GetFacts();
    // Set before anything can be refused, because Close compares it with the closing opcode even
    // for a repeat without a known counter.
    facts.isRepeat = true;
    const SDestinationToken destination = repeat.GetDestinationOperand(0);
    const auto component = GetWrittenComponent(destination);
    const auto getScalar = [&](uint32_t slot) {
        return repeat.GetSourceOperand(slot).number == 1 ? GetImmediate(repeat, slot)
                                                         : std::nullopt;
    };
    // Start and step must be scalar immediates. The bound need not be; without one it stays an
    // empty value.
    if (!component || !getScalar(kStart) || !getScalar(kStep))
        return;
    // A repeat has no test of its own, so one is made up: leave once counter < bound fails. For
    // this pair GetCounterSlot answers 0 and GetBoundSlot 1, which matches kBound among the
    // repeat's sources.
    loop.GetCounter() = {.reg = destination.number,
        .component = *component,
        .dataType = repeat.GetSourceDataType(kStart),
        .start = SLoopValue::FromImmediate(*getScalar(kStart)),
        .bound = getScalar(kBound) ? SLoopValue::FromImmediate(*getScalar(kBound)) : SLoopValue{},
        .step = *getScalar(kStep),
        .comparison = EComparison::Less,
        .testSelector = ETestSelector::Zero};
    facts.testIndex = facts.exitIndex = index;
    facts.hasExitTest = true;
}

// Looks for mov i, start; loop; a comparison; breakc on its outcome. A loop of another shape is no
// error, it just gets no counter. For a loop at index 0, index - 1 wraps around and GetOpcode
// answers None.
uint32_t CLoopScan::RecognizeExitTest(uint32_t index) {
    const EShaderOpcode testOpcode = list_.GetOpcode(index + 1);
    if (list_.GetOpcode(index - 1) != Move || list_.GetOpcode(index + 2) != BreakIf ||
        (testOpcode != SetCompare && testOpcode != SetSignedCompare &&
            testOpcode != SetUnsignedCompare))
        return kSuccess;
    CShaderInstruction start, test, exit;
    for (const auto& [number, instruction] :
        {std::pair{index - 1, &start}, {index + 1, &test}, {index + 2, &exit}}) {
        const uint32_t result = list_.GetInstruction(number, *instruction);
        // Serves two cases: a failed read hands on its error, while a predicated instruction hands
        // on success and leaves the loop without a counter.
        if (!Succeeded(result) || instruction->GetOpcodeToken().IsPredicated())
            return result;
    }

    SShaderLoopInductionVar counter = {.dataType = test.GetSourceDataType(0),
        .comparison = test.GetOpcodeToken().GetComparison(),
        .testSelector = exit.GetOpcodeToken().GetTestSelector()};
    const uint32_t slot = GetCounterSlot(counter.comparison, counter.testSelector);
    const SDestinationToken started = start.GetDestinationOperand(0);
    const SDestinationToken outcome = test.GetDestinationOperand(0);
    const auto outcomeComponent = GetWrittenComponent(outcome);
    counter.reg = started.number;
    // Which component counts is known only from the test, as the move may start several at once.
    counter.component = test.GetSourceOperand(slot).GetSelector(0);
    const bool isStarted = IsPlainTemporary(started) && GetImmediate(start, 0) &&
                           HasComponent(started.GetWriteMask(), counter.component);
    // The exit must look at the very component that the test wrote, otherwise the comparison says
    // nothing about when the loop ends.
    const bool isTested =
        (counter.comparison == EComparison::Less ||
            counter.comparison == EComparison::GreaterEqual) &&
        IsComponentOf(test.GetSourceOperand(slot), counter.reg, counter.component) &&
        outcomeComponent &&
        IsComponentOf(exit.GetSourceOperand(0), outcome.number, *outcomeComponent);
    if (!isStarted || !isTested || !ReadBound(test, 1 - slot, counter.bound))
        return kSuccess;

    // Takes the start from the counter's own component: after mov r0.xy, l(0, 5, 0, 0) a counter
    // in r0.y starts at 5.
    counter.start = SLoopValue::FromImmediate(*GetImmediate(start, 0, counter.component));
    CShaderLoopInformation& loop = *Innermost().loop;
    loop.GetCounter() = counter;
    loop.GetFacts().testIndex = index + 1;
    loop.GetFacts().exitIndex = index + 2;
    loop.GetFacts().hasExitTest = true;
    return kSuccess;
}

uint32_t CLoopScan::Close(uint32_t index) {
    // An if or switch that is still open inside the loop may not reach past its end.
    if (!depth_ || !Innermost().nesting.IsOutsideAll())
        return kInvalidRequest;
    CShaderLoopInformation& loop = *Innermost().loop;
    --depth_;
    SLoopFacts& facts = loop.GetFacts();
    if ((list_.GetOpcode(index) == EndRepeat) != facts.isRepeat)
        return kInvalidRequest;
    facts.endIndex = index;
    if (facts.isRepeat) {
        SShaderLoopInductionVar& counter = loop.GetCounter();
        facts.stepIndex = index;
        // The closer of a repeat does the step and so counts as a definition. If it is the only
        // one, definitionIndex names it; if the body wrote the counter as well, the count reaches
        // 2 and UINT32_MAX says that there is no single definition.
        counter.definitionIndex = ++counter.definitionCount == 1 ? index : UINT32_MAX;
    }
    // Done last, when the whole body has been seen and its writes and exits have had their chance
    // to invalidate the counter.
    loop.ComputeTripCount();
    return loop.FinishInductionVariables(list_);
}

uint32_t CLoopScan::NoteBodyInstruction(uint32_t index, const CShaderInstruction& instruction) {
    auto& [loop, nesting] = Innermost();
    const EShaderOpcode opcode = instruction.GetOpcode();
    // Followed before the check, so an instruction that opens a block already counts as control
    // flow.
    nesting.Follow(opcode);
    loop->GetFacts().hasControlFlow |= !nesting.IsOutsideAll();
    CShaderLoopInformation::SStep step;
    // A step inside a block might not run on each pass, so steps are recognized only outside all
    // of them. It has to happen before NoteWrites, which invalidates what `step` does not name.
    if (loop->GetCounter().isValid && nesting.IsOutsideAll()) {
        const uint32_t result = loop->RecognizeInductionStep(instruction, index, step);
        if (!Succeeded(result))
            return result;
    }
    NoteReads(index, instruction);
    NoteExit(index, opcode);
    NoteWrites(instruction, step);
    return kSuccess;
}

void CLoopScan::NoteReads(uint32_t index, const CShaderInstruction& instruction) {
    CShaderLoopInformation& loop = *Innermost().loop;
    SLoopFacts& facts = loop.GetFacts();
    const SShaderLoopInductionVar& counter = loop.GetCounter();
    const SDestinationToken counted(ERegisterType::Temporary, counter.reg, 1 << counter.component);
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        // The exit test's own read does not count. A step in the body that reads the counter, such
        // as add i, i, 1, does.
        facts.readsCounter |=
            index != facts.testIndex &&
            ReadsFrom(instruction, slot, SDestinationToken::kAllComponents, counted);
        // Notes whether a source's relative index is picked by an induction variable; the flag in
        // the operand says whether there is a picker at all.
        const SSourceToken picker = instruction.GetSourceRelativeIndex(slot);
        facts.indexesWithInductionVar |=
            instruction.GetSourceOperand(slot).HasRelativeIndex() && IsTemporary(picker) &&
            loop.FindInductionVar(picker.number, picker.GetSelector(0));
    }
}

void CLoopScan::NoteExit(uint32_t index, EShaderOpcode opcode) {
    auto& [loop, nesting] = Innermost();
    SLoopFacts& facts = loop->GetFacts();
    // A switch takes breaks for itself, but no continues.
    const bool breaks =
        IsBreakOpcode(opcode) && !nesting.IsInsideBreakable() && index != facts.exitIndex;
    const bool continues = IsContinueOpcode(opcode) && !nesting.loops;
    if (!breaks && !continues)
        return;
    // The first unconditional break outside all ifs becomes the loop's exit. runsOnce needs the
    // facts as they were before this break, so it is computed ahead of the updates below; an
    // earlier exit or continue rules it out.
    if (opcode == Break && !nesting.ifs && !facts.hasTopLevelBreak) {
        // A repeat may not run at all, so it is not taken for a loop that runs once.
        facts.runsOnce = !facts.isRepeat && !facts.hasBreak && !facts.hasContinue &&
                         !facts.hasExitTest && !facts.hasInterfaceCall;
        facts.hasTopLevelBreak = true;
        facts.hasExitTest = false;
        facts.exitIndex = index;
    }
    facts.hasControlFlow = true;
    (continues ? facts.hasContinue : facts.hasBreak) = true;
    // With a further exit or a continue, a pass may not reach the steps, so the induction
    // variables are given up.
    loop->InvalidateInductionVars();
}

void CLoopScan::NoteWrites(
    const CShaderInstruction& instruction, CShaderLoopInformation::SStep step) {
    const EShaderOpcode opcode = instruction.GetOpcode();
    for (const SOpenLoop& open : GetOpenLoops()) {
        CShaderLoopInformation& loop = *open.loop;
        loop.GetFacts().hasCall |= opcode == Call || opcode == CallIf;
        loop.GetFacts().hasInterfaceCall |= opcode == InterfaceCall;
        // For these opcodes the destinations do not tell all that is written. The bit set below
        // still receives only the named ones.
        if (WritesManyTemporaries(opcode))
            loop.InvalidateInductionVars();
        for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
            const SDestinationToken token = instruction.GetDestinationOperand(slot);
            // A step counts for the innermost loop and the first destination only. For an outer
            // loop the same write may happen many times in one pass, so its variable is lost.
            const uint32_t kept = slot == 0 && &open == &Innermost() ? step.mask : 0;
            for (uint32_t component = 0; IsTemporary(token) && component < kComponentCount;
                 ++component) {
                if (!HasComponent(token.GetWriteMask(), component))
                    continue;
                if (auto* variable = loop.FindInductionVar(token.number, component))
                    variable->isValid &= HasComponent(kept, component);
                // One bit for each component of each temporary: r3.z is bit 3 * 4 + 2 = 14.
                loop.GetWrittenComponents().SetBit(token.number * kComponentCount + component);
            }
        }
    }
}

} // namespace

CLoopList::~CLoopList() {
    for (CShaderLoopInformation*& loop : loops_)
        SafeRelease(loop);
}

// Open takes null for a lack of memory, so a loop that could not be appended is released and not
// handed out.
CShaderLoopInformation* CLoopList::Add(uint32_t temporaryCount) {
    CShaderLoopInformation* loop;
    if (Succeeded(CShaderLoopInformation::Create(temporaryCount, loop)) && !loops_.Append(loop))
        SafeRelease(loop);
    return loop;
}

// Loops are added as they open, so an outer loop stands before its inner ones. After a failure the
// list may hold loops whose facts are incomplete.
uint32_t BuildLoopInformation(
    uint32_t temporaryCount, const CShaderInstructionList& list, CLoopList& loops) {
    return CLoopScan(temporaryCount, list, loops).Run();
}

// The answer is a source slot of the instruction at testIndex, so it has a meaning only for a loop
// whose counter was recognized.
uint32_t GetBoundSlot(const CShaderLoopInformation& loop) {
    const SShaderLoopInductionVar& counter = loop.GetCounter();
    return 1 - GetCounterSlot(counter.comparison, counter.testSelector);
}

} // namespace Dovr3D
