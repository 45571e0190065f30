// The conditions of ifs and loops; CBlockWriter makes the branches. A vertex goes one way as a
// whole: of a condition that is a vector, x counts.

#include "dovr3d/compiler/translators/parallel/handlers.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"

namespace Dovr3D::VectorHandlers {

using enum EParallelOpcode;
using EBlock = CBlockWriter::EBlock;

namespace {

bool TestsForZero(CVectorTranslation& t) {
    const ETestSelector test = t.GetInstruction().GetOpcodeToken().GetTestSelector();
    // Any other selector is refused; the answer then returned is that for NonZero.
    t.Require(test == ETestSelector::Zero || test == ETestSelector::NonZero);
    return test == ETestSelector::Zero;
}

bool TestsPredicate(const CVectorTranslation& t) {
    return t.GetInstruction().GetSourceOperand(0).GetType() == ERegisterType::Predicate;
}

// The flag of an instruction that tests source 0.
SLirOperand TestSource(CVectorTranslation& t) {
    // A predicate is a flag already. Anything else is compared as an integer, so the bits of -0.0
    // (0x80000000) count as set.
    const SLirOperand isSet = TestsPredicate(t)
                                  ? t.ReadPredicate(t.GetInstruction().GetSourceOperand(0))
                                  : t.Test(ICMP, EComparison::NotEqual, t.Source(0), Int(0));
    return isSet.Component(kX).NegatedIf(TestsForZero(t));
}

// The flag of an instruction that compares its sources.
SLirOperand CompareSources(CVectorTranslation& t) {
    const ESourceDataType type = t.GetInstruction().GetSourceDataType(0);
    // What is neither float nor signed is compared as unsigned.
    const EParallelOpcode compare = type == ESourceDataType::Float    ? FCMP
                                    : type == ESourceDataType::Signed ? ICMP
                                                                      : UCMP;
    const SLirOperand a = t.Source(0), b = t.Source(1);
    return t.Test(compare, t.GetComparison(), a, b).Component(kX);
}

void BeginTestingIf(CVectorTranslation& t, CBlockWriter& blocks) {
    // Generation 6 gets the comparison inside the branch itself, which spares the flag. A
    // predicate has nothing left to compare, so it takes the way by the flag there too.
    if (!t.IsGeneration6() || TestsPredicate(t))
        return blocks.If(t, TestSource(t));
    // The block is entered when the comparison holds, so a test for zero becomes Equal, where
    // TestSource would negate the flag.
    const EComparison comparison = TestsForZero(t) ? EComparison::Equal : EComparison::NotEqual;
    blocks.If(t, ESourceDataType::Signed, comparison, t.Source(0).Component(kX), Int(0));
}

void BeginComparingIf(CVectorTranslation& t, CBlockWriter& blocks) {
    if (!t.IsGeneration6())
        return blocks.If(t, CompareSources(t));
    const SLirOperand a = t.Source(0).Component(kX), b = t.Source(1).Component(kX);
    // The comparison goes straight into the branch, so it must be known by now.
    t.Require(t.GetComparison() != kDeferredComparison);
    blocks.If(t, t.GetInstruction().GetSourceDataType(0), t.GetComparison(), a, b);
}

// The loop's counter is the last component that the destination has. It begins a step below its
// start, so that the loop's head alone counts.
void BeginCountedLoop(CVectorTranslation& t, CBlockWriter& blocks) {
    enum { kStart, kLimit, kStep };
    // With an empty mask there is no counter, and the bit width of 0 less 1 would wrap round.
    if (!t.Require(t.GetMask()))
        return;
    // The highest bit that is set: the mask xy is 3, its width is 2, and the counter is component
    // 1, which is y.
    const uint32_t component = std::bit_width(t.GetMask()) - 1;
    // Reads the destination afresh at each use, because the counter changes between the uses.
    const auto readCounter = [&] {
        return t.Read(SRegisterAddress::OfDestination(t.GetInstruction(), 0)).Component(component);
    };
    const SLirOperand start = t.Source(kStart);
    // With start 0, limit 3 and step 1 this writes -1. The head then makes it 0, 1 and 2 for three
    // rounds of the body, and 3 leaves the loop. A start at or above the limit leaves before the
    // first round.
    t.Result(IADD, start, -t.Source(kStep));

    blocks.Loop(t, EBlock::CountedLoop, t.GetInstruction().GetLoopFlag());
    // Asked for after the loop has begun, so that whatever code the reads need stands inside it
    // and runs again in each round.
    const SLirOperand limit = t.Source(kLimit), step = t.Source(kStep);
    t.Result(IADD, readCounter(), step);
    // The break takes the negated test, and looks at the counter's component alone.
    blocks.Break(t, !t.Test(ICMP, EComparison::Less, readCounter(), limit).Component(component));
}

void CloseLoop(CVectorTranslation& t, CBlockWriter& blocks, EBlock kind) {
    // Must come before TestSource, so that the code of the test belongs to the end of the loop and
    // not to its body.
    blocks.BeginLoopEnd(t, kind);
    // EndDoIf alone brings a condition, and hands it over negated; the other ends pass none.
    blocks.EndLoop(t, t.GetOpcode() == EShaderOpcode::EndDoIf ? !TestSource(t) : kNoOperand);
}

// Source 0 says how far away the called function's body is, with a component for each set of
// function tables.
void CallInterface(CVectorTranslation& t, CBlockWriter& blocks) {
    // The set's number picks the component: set 1 reads y. Sets beyond z are refused.
    const uint32_t set = t.GetSymbols().functionTableSet;
    t.Require(set <= kZ);
    blocks.CallInterface(t, t.GetInstruction(), t.Value(IMOV, t.Source(0).Plain().Component(set)));
}

} // namespace

// Reached for the opcodes that IsFlowControlOpcode names in handlers.cpp; those without a case
// here are refused. The block writer belongs to the translation and outlasts the call, so an
// opening and its end, translated by separate calls, meet in the same writer.
void TranslateFlowControl(CVectorTranslation& t, EParallelOpcode) {
    using enum EShaderOpcode;
    CBlockWriter& blocks = t.GetBlocks();
    const CShaderInstruction& instruction = t.GetInstruction();
    switch (t.GetOpcode()) {
    case If:
        return BeginTestingIf(t, blocks);
    case IfCompare:
    case IfSignedCompare:
    case IfUnsignedCompare:
        return BeginComparingIf(t, blocks);
    case Else:
        return blocks.Else(t);
    case EndIf:
        return blocks.EndIf(t);

    case Loop:
    case Do:
        return blocks.Loop(t, EBlock::Loop, instruction.GetLoopFlag());
    case While:
        // The loop is opened before the test is emitted, so that the condition is worked out anew
        // in each round. The break is taken when the test fails.
        blocks.Loop(t, EBlock::WhileLoop, instruction.GetLoopFlag());
        return blocks.Break(t, !TestSource(t));
    case Repeat:
        return BeginCountedLoop(t, blocks);
    case EndLoop:
    case EndDoIf:
        return CloseLoop(t, blocks, EBlock::Loop);
    case EndWhile:
        return CloseLoop(t, blocks, EBlock::WhileLoop);
    case EndRepeat:
        return CloseLoop(t, blocks, EBlock::CountedLoop);
    case Break:
        return blocks.Break(t);
    case BreakIf:
        return blocks.Break(t, TestSource(t));
    case BreakCompare:
        return blocks.Break(t, CompareSources(t));
    case Continue:
        return blocks.Continue(t);
    case ContinueIf:
        return blocks.Continue(t, TestSource(t));

    case Switch:
        // The selector is computed once, from x, before the cases begin.
        return blocks.Switch(t, t.Value(IMOV, t.Source(0).Component(kX)));
    case Case:
        // The case's value is an immediate of the instruction, so it is known during translation
        // and needs no register.
        return blocks.Case(t, instruction.GetSourceImmediate(0, kX));
    case Default:
        return blocks.Default(t);
    case EndSwitch:
        return blocks.EndSwitch(t);

    case Call:
        return blocks.Call(t, instruction.GetLabelIndex());
    case Label:
        return blocks.BeginFunction(t, instruction.GetLabelIndex());
    case Return:
        return blocks.Return(t, instruction.GetLabelIndex());
    case InterfaceCall:
        return CallInterface(t, blocks);
    case FunctionBody:
        return blocks.BeginBody(t, instruction.GetLabelIndex());
    case FunctionReturn:
        return blocks.ReturnFromBody(t);
    default:
        t.Refuse();
    }
}

} // namespace Dovr3D::VectorHandlers
