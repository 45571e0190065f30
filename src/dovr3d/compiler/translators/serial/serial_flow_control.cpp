/*
 * Translates the flow control of pixel and compute shaders by driving the block writer that the
 * context holds. FindFlowControlHandler answers the handler for an opcode. A handler with a
 * condition has Evaluate compare one row of channels after another, and JoinFlags makes one flag
 * of the results for the whole dispatch. That flag, or its inverse, goes to the block writer's If,
 * Break, Continue or EndLoop. Since the writer outlives a single instruction, the opening and the
 * closing of a block are separate handlers that meet in its state. Loops with a condition emit its
 * code between two calls of the writer, so that it runs in each round.
 */
#include "dovr3d/compiler/translators/serial/serial_flow_control.h"

#include <bit>

#include "dovr3d/compiler/translators/serial/serial_handlers.h"
#include "dovr3d/compiler/translators/serial/serial_operands.h"

namespace Dovr3D {

using enum EAluOpcode;

SLirOperand JoinFlags(CSerialEmitter& e, const COperandList& rows) {
    // A single row needs no joining and keeps its own flag. The list must hold at least one flag,
    // as its first entry is read unchecked.
    if (rows.size() < 2)
        return rows[0];
    // Generation 6 translates a kernel with branches for one row of channels at a time.
    e.Require(!e.IsGeneration6());
    const SLirOperand joined = Regs({e.NewFlag().GetRegister(), e.NewFlag().GetRegister()});
    e.GetBuilder().Join(ECommonOpcode::JOINFLAG, joined, rows);
    return joined;
}

namespace {

using EBlock = CBlockWriter::EBlock;

CBlockWriter& GetBlocks(const CSerialEmitter& e) {
    return e.GetContext().blocks;
}

// ---- Conditions

SLirOperand GetRowFlag(const CSerialEmitter& e) {
    return Reg(e.GetSymbols().flags.Get(0, e.GetRow()));
}

// Component x of source 0 is compared with that of source 1, or tested against 0.
struct SCondition {
    ESourceDataType type;
    EComparison comparison;
    bool isTest;

    SLirOperand GetSecond(CSerialEmitter& e) const { return isTest ? Int(0) : e.Source(1, kX); }
};

// Opcodes with a comparison function carry their comparison in the token and compare two sources.
// The others test one source against 0, so Zero becomes Equal and NonZero becomes NotEqual. Signed
// does for these, as equality with 0 is the same for signed and unsigned bits.
SCondition GetCondition(CSerialEmitter& e) {
    const SOpcodeToken token = e.GetInstruction().GetOpcodeToken();
    if (HasComparisonFunction(token.GetOpcode()))
        return {e.GetInstruction().GetSourceDataType(0), token.GetComparison(), false};
    const ETestSelector test = token.GetTestSelector();
    e.Require(test == ETestSelector::Zero || test == ETestSelector::NonZero);
    return {ESourceDataType::Signed,
        test == ETestSelector::Zero ? EComparison::Equal : EComparison::NotEqual, true};
}

bool TestsPredicate(const CSerialEmitter& e) {
    return e.GetInstruction().GetSourceOperand(0).GetType() == ERegisterType::Predicate;
}

// Answers the flag that is set where the condition holds.
SLirOperand Evaluate(CSerialEmitter& e) {
    const SCondition condition = GetCondition(e);
    COperandList flags;
    // A predicate is a flag already, so nothing is compared. A test for zero arrives as Equal and
    // asks where the predicate is false, hence the negation.
    if (TestsPredicate(e)) {
        const SSourceToken token = e.GetInstruction().GetSourceOperand(0);
        e.ForEachRow([&] { flags.Add(e.GetPredicateFlag(token, kX)); });
        return JoinFlags(e, flags).NegatedIf(condition.comparison == EComparison::Equal);
    }
    // A type that is neither Float nor Signed is compared as unsigned.
    const EAluOpcode opcode = condition.type == ESourceDataType::Float    ? FCMP
                              : condition.type == ESourceDataType::Signed ? ICMP
                                                                          : UCMP;
    e.ForEachRow([&] {
        // A statement of its own emits the code of source 0 ahead of that of source 1. Within one
        // call, C++ would leave the order of the arguments open.
        const SLirOperand first = e.Source(0, kX);
        flags.Add(
            e.Compare(opcode, condition.comparison, first, condition.GetSecond(e), GetRowFlag(e)));
    });
    return JoinFlags(e, flags);
}

// ---- Ifs

void TranslateIf(CSerialEmitter& e) {
    // On generation 6 the If takes the comparison itself, with its two operands. A predicate has
    // no operands to compare, so it goes in as a flag there too.
    if (!e.IsGeneration6() || TestsPredicate(e))
        return GetBlocks(e).If(e.GetDispatchBuilder(), Evaluate(e));
    const SCondition condition = GetCondition(e);
    // The block is opened inside ForEachRow, so a second row would open a second If that no EndIf
    // closes.
    e.Require(e.GetSymbols().rows.GetCount() == 1);
    e.ForEachRow([&] {
        const SLirOperand first =
            e.InRegisters(e.Source(0, kX), condition.type == ESourceDataType::Float);
        GetBlocks(e).If(e.GetDispatchBuilder(), condition.type, condition.comparison, first,
            condition.GetSecond(e));
    });
}

// Translates blocks that need nothing but the builder.
template <void (CBlockWriter::*kWrite)(const CLirBuilder&)>
void TranslatePlain(CSerialEmitter& e) {
    (GetBlocks(e).*kWrite)(e.GetDispatchBuilder());
}

// ---- Loops. Those with a condition at their head begin with a break.

template <EBlock kKind>
void BeginLoop(CSerialEmitter& e) {
    GetBlocks(e).Loop(e.GetDispatchBuilder(), kKind, e.GetInstruction().GetLoopFlag());
}

template <EBlock kKind>
void TranslateEndLoop(CSerialEmitter& e) {
    // The end of a loop takes two steps, and EndLoopIf puts the code of its condition between
    // them.
    GetBlocks(e).BeginLoopEnd(e.GetDispatchBuilder(), kKind);
    GetBlocks(e).EndLoop(e.GetDispatchBuilder());
}

void EndLoopIf(CSerialEmitter& e) {
    GetBlocks(e).BeginLoopEnd(e.GetDispatchBuilder(), EBlock::Loop);
    // Loaded after the loop's end has begun, because the body may have changed an index register
    // that a shared value depends on.
    e.LoadSharedValues();
    GetBlocks(e).EndLoop(e.GetDispatchBuilder(), !Evaluate(e));
}

void BeginWhileLoop(CSerialEmitter& e) {
    BeginLoop<EBlock::WhileLoop>(e);
    e.LoadSharedValues();
    // The flag is inverted, as channels leave where the condition fails.
    GetBlocks(e).Break(e.GetDispatchBuilder(), !Evaluate(e));
}

// The counter begins one step early, so that every round can begin with its step.
void BeginCountedLoop(CSerialEmitter& e) {
    enum { Start, Limit, Step };
    const uint32_t mask = e.GetWriteMask(0);
    // Without a written component no flag would be added below, and JoinFlags would read an empty
    // list.
    if (!e.Require(mask && !e.GetInstruction().GetOpcodeToken().IsPredicated()))
        return;
    e.ForEachRow([&] {
        const SLirOperand start = e.Source(Start, kX);
        // With start 0, limit 3 and step 1 the counter is first set to -1. The rounds then see 0,
        // 1 and 2, and the loop is left when the step gives 3. With a start at or past the limit,
        // the body does not run at all.
        const SLirOperand early = e.Alu(IADD, start, -e.Source(Step, kX));
        e.ForEachWritten([&](uint32_t) { e.WriteBits(early); });
    });
    // The early value must be complete before the loop opens. Set inside, it would start the
    // counter anew in each round.
    e.Finish();

    BeginLoop<EBlock::CountedLoop>(e);
    e.LoadSharedValues();
    COperandList flags;
    e.ForEachRow([&] {
        e.ForEachWritten([&](uint32_t c) {
            // The counter is read back from its destination, so a change that the body makes to it
            // counts in the next round. Limit and step are read again in each round too.
            const SLirOperand old = ReadDestination(e, 0, c, e.NewValue());
            const SLirOperand counter = e.Alu(IADD, old, e.Source(Step, kX));
            e.WriteBits(counter);
            // Each written component is stepped, but the lowest one alone is compared, which gives
            // one flag for a row. For mask 0b0110 that is component 1.
            if (c == static_cast<uint32_t>(std::countr_zero(mask))) {
                flags.Add(e.Compare(
                    ICMP, EComparison::Less, counter, e.Source(Limit, kX), GetRowFlag(e)));
            }
        });
    });
    e.Finish();
    GetBlocks(e).Break(e.GetDispatchBuilder(), !JoinFlags(e, flags));
}

// Breaks and continues: with a source they have a condition.
template <void (CBlockWriter::*kLeave)(const CLirBuilder&, const SLirOperand&)>
void TranslateLeave(CSerialEmitter& e) {
    // Without a source there is nothing to evaluate, and kNoOperand stands for an unconditional
    // leave.
    const bool hasCondition = e.GetInstruction().GetSourceOperandCount() != 0;
    (GetBlocks(e).*kLeave)(e.GetDispatchBuilder(), hasCondition ? Evaluate(e) : kNoOperand);
}

// ---- Switches

// Copies the selector, as the cases may overwrite the shader's register.
void TranslateSwitch(CSerialEmitter& e) {
    // As with If on generation 6, a second row would open a second block.
    e.Require(e.GetSymbols().rows.GetCount() == 1);
    e.ForEachRow([&] {
        const SLirOperand selector =
            Reg(e.GetContext().symbols.TakeVirtualRegisters(e.GetRegisterCount()));
        e.Move(selector, e.Source(0, kX));
        GetBlocks(e).Switch(e.GetDispatchBuilder(), selector);
    });
}

void TranslateCase(CSerialEmitter& e) {
    const CShaderInstruction& instruction = e.GetInstruction();
    // The case's value becomes part of the code, so it must be known now. For another kind of
    // operand no case is written.
    if (e.Require(instruction.GetSourceOperand(0).GetType() == ERegisterType::Immediate))
        GetBlocks(e).Case(e.GetDispatchBuilder(), instruction.GetSourceImmediate(0, kX));
}

// ---- Functions

template <void (CBlockWriter::*kWrite)(const CLirBuilder&, uint32_t)>
void TranslateLabelled(CSerialEmitter& e) {
    (GetBlocks(e).*kWrite)(e.GetDispatchBuilder(), e.GetInstruction().GetLabelIndex());
}

// Source 0 says how far away the called function's body is. The distance depends on the kernel's
// width, and each width has a component for it.
void TranslateFunctionTableCall(CSerialEmitter& e) {
    // The set's number doubles as the component of source 0 that holds the distance, so it must
    // lie below kW.
    const uint32_t component = e.GetSymbols().functionTableSet;
    SLirOperand distance;
    if (!e.Require(!e.IsGeneration6() && component < kW))
        return;
    e.ForEachRow([&] {
        // One distance serves the whole dispatch, so the first row's is enough.
        if (e.GetRow() != 0)
            return;
        distance = e.GetSourceStaging(0, component);
        e.Move(distance, e.Source(0, component));
    });
    GetBlocks(e).CallInterface(e.GetBuilder(), e.GetInstruction(), distance);
}

void TranslateFunctionBody(CSerialEmitter& e) {
    GetBlocks(e).BeginBody(e.GetBuilder(), e.GetInstruction().GetLabelIndex());
}

void TranslateFunctionReturn(CSerialEmitter& e) {
    GetBlocks(e).ReturnFromBody(e.GetBuilder());
}

} // namespace

CSerialHandler FindFlowControlHandler(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    // Variants share a handler where the instruction itself tells them apart: GetCondition looks
    // at the token for the If opcodes, and TranslateLeave at the number of sources for breaks and
    // continues. Loop and Do begin alike and differ in their ends. An opcode may stand here once,
    // as FindIn answers the first match.
    static constexpr SSerialHandler kHandlers[] = {
        {If, TranslateIf},
        {IfCompare, TranslateIf},
        {IfSignedCompare, TranslateIf},
        {IfUnsignedCompare, TranslateIf},
        {Else, TranslatePlain<&CBlockWriter::Else>},
        {EndIf, TranslatePlain<&CBlockWriter::EndIf>},
        {Loop, BeginLoop<EBlock::Loop>},
        {Do, BeginLoop<EBlock::Loop>},
        {EndLoop, TranslateEndLoop<EBlock::Loop>},
        {EndDoIf, EndLoopIf},
        {While, BeginWhileLoop},
        {EndWhile, TranslateEndLoop<EBlock::WhileLoop>},
        {Repeat, BeginCountedLoop},
        {EndRepeat, TranslateEndLoop<EBlock::CountedLoop>},
        {Break, TranslateLeave<&CBlockWriter::Break>},
        {BreakIf, TranslateLeave<&CBlockWriter::Break>},
        {BreakCompare, TranslateLeave<&CBlockWriter::Break>},
        {Continue, TranslateLeave<&CBlockWriter::Continue>},
        {ContinueIf, TranslateLeave<&CBlockWriter::Continue>},
        {Switch, TranslateSwitch},
        {Case, TranslateCase},
        {Default, TranslatePlain<&CBlockWriter::Default>},
        {EndSwitch, TranslatePlain<&CBlockWriter::EndSwitch>},
        {Call, TranslateLabelled<&CBlockWriter::Call>},
        {Label, TranslateLabelled<&CBlockWriter::BeginFunction>},
        {Return, TranslateLabelled<&CBlockWriter::Return>},
        {InterfaceCall, TranslateFunctionTableCall},
        {FunctionBody, TranslateFunctionBody},
        {FunctionReturn, TranslateFunctionReturn},
    };
    return FindIn(kHandlers, opcode);
}

} // namespace Dovr3D
