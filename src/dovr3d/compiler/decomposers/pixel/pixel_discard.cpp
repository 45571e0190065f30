// Discards. A pixel that dies goes on computing for its neighbours' sake; only its bit leaves the
// mask in the row's header, which the writes to the render targets carry.

#include <utility>

#include "dovr3d/compiler/decomposers/pixel/pixel_decomposer.h"
#include "dovr3d/compiler/lir/channel_serial/comparison.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

enum EFlagUse : uint32_t { kResultFlag, kPredicateFlag };

struct SDiscardTest {
    EAluOpcode comparisonOpcode;
    EAluOpcode discardOpcode;
    EComparison comparison;
};

bool TestsFlag(const CShaderInstruction& instruction) {
    return instruction.GetSourceOperand(0).GetType() == ERegisterType::Predicate;
}

SDiscardTest GetDiscardTest(SOpcodeToken token) {
    switch (token.GetOpcode()) {
    case EShaderOpcode::DiscardIf:
        return {UCMP, DISCARD_UCMP,
            token.GetTestSelector() == ETestSelector::Zero      ? EComparison::Equal
            : token.GetTestSelector() == ETestSelector::NonZero ? EComparison::NotEqual
                                                                : EComparison::None};
    case EShaderOpcode::DiscardSignedCompare:
        return {ICMP, DISCARD_ICMP, token.GetComparison()};
    case EShaderOpcode::DiscardUnsignedCompare:
        return {UCMP, DISCARD_UCMP, token.GetComparison()};
    default:
        return {FCMP, DISCARD_FCMP, token.GetComparison()};
    }
}

} // namespace

void CVorn6_0PixelShaderDecomposer::DecomposeDiscard(
    const CLirBuilder& builder, const CShaderInstruction& instruction) {
    if (instruction.GetOpcode() != EShaderOpcode::DiscardVectorCompare) {
        DiscardComponent(builder, instruction, 0, false);
    } else {
        for (uint32_t component = 0; component < symbols_.kComponents; ++component)
            DiscardComponent(builder, instruction, component, true);
        ForEachRow(builder, [&](const CLirBuilder& b, uint32_t row) {
            const auto kept = [&](uint32_t c) { return Reg(symbols_.results.Get(0, c, row, 0)); };
            b.Alu(AND_COMPOSED, RowHeader(row), kept(0), kept(1), kept(2), kept(3), RowHeader(row));
        });
    }
    if (builder.HasSucceeded() && translator_->IsOutsideAllBlocks())
        builder.Report(FlushPendingPixelKill(builder.GetList()));
}

void CVorn6_0PixelShaderDecomposer::DiscardComponent(const CLirBuilder& builder,
    const CShaderInstruction& instruction, uint32_t component, bool isOneOfSeveral) {
    SDiscardTest test = GetDiscardTest(instruction.GetOpcodeToken());
    if (!IsBetween(test.comparison, EComparison::Greater, EComparison::LessEqual))
        builder.Report(kInvalidRequest);
    if (TestsFlag(instruction) && instruction.GetSourceOperand(0).IsNegated())
        test.comparison = Complement(test.comparison);
    StageDiscardOperands(builder, instruction, component);

    ForEachRow(builder, [&](const CLirBuilder& b, uint32_t row) {
        SLirOperand first = ReadDiscardSource(b, instruction, 0, component, row);
        SLirOperand second = ReadDiscardSource(b, instruction, 1, component, row);
        // Under a predicate, the outcome of the test is kept as a value, which is cleared where the
        // predicate fails. The discard then compares that value, because only a discard that
        // compares spares the channels that do not run.
        SDiscardTest last = test;
        if (instruction.GetOpcodeToken().IsPredicated()) {
            const SLirOperand dies = Value(symbols_.results, 1, component, row);
            b.Compare(test.comparisonOpcode, test.comparison, Flag(kResultFlag, row), first, second,
                dies);
            b.If(Flag(kPredicateFlag, row)
                     .NegatedIf(!instruction.GetPredicateOperand().IsNegated()))
                .Alu(MOV_I, dies, Int(0));
            first = dies;
            second = Int(0);
            last = {UCMP, DISCARD_UCMP, EComparison::NotEqual};
        }
        const SLirOperand header =
            isOneOfSeveral ? Reg(symbols_.results.Get(0, component, row, 0)) : RowHeader(row);
        if (auto* discard = b.NoMask().Add<CVorn6CSComparisonInstruction>(
                {Flag(kResultFlag, row), header}, {first, second, RowHeader(row)},
                last.discardOpcode, GetSimdWidth(), symbols_.GetHalfCount(), false))
            discard->SetConditionalModifier(last.comparison);
        NotePixelKill();
    });
}

void CVorn6_0PixelShaderDecomposer::StageDiscardOperands(
    const CLirBuilder& b, const CShaderInstruction& instruction, uint32_t component) {
    CVorn4LIRInstructionList& list = b.GetList();
    for (uint32_t source = 0; b.HasSucceeded() && source < instruction.GetSourceOperandCount();
         ++source) {
        b.Report(TestsFlag(instruction)
                     ? translator_->LoadSourceFlag(instruction, source, component, list)
                     : translator_->LoadSourceOperand(instruction, source, component, list));
    }
    if (instruction.GetOpcodeToken().IsPredicated() && b.HasSucceeded())
        b.Report(translator_->LoadPredicateFlag(instruction, kPredicateFlag, component, list));
}

// Answers 0 where the instruction has no such source.
SLirOperand CVorn6_0PixelShaderDecomposer::ReadDiscardSource(const CLirBuilder& b,
    const CShaderInstruction& instruction, uint32_t source, uint32_t component,
    uint32_t row) const {
    if (source >= instruction.GetSourceOperandCount())
        return Int(0);
    const SLirOperand value = Value(symbols_.sources, source, component, row);
    if (TestsFlag(instruction)) {
        b.Move(ECommonOpcode::FLAGTOREG, {value}, {Flag(source, row)});
        return value;
    }
    const SSourceToken token = instruction.GetSourceOperand(source);
    return value.AbsoluteIf(token.IsAbsolute()).NegatedIf(token.IsNegated());
}

uint32_t CVorn6_0PixelShaderDecomposer::NotePixelKill() {
    const SShaderData& data = GetShaderData();
    isKillPending_ |= ++killCount_ <= data.discardCount && data.hasEarlyDiscardHint;
    return kSuccess;
}

uint32_t CVorn6_0PixelShaderDecomposer::FlushPendingPixelKill(CVorn4LIRInstructionList& list) {
    // The thread may end early only if no further row waits for its turn.
    if (!std::exchange(isKillPending_, false) || !IsLastRow(0))
        return kSuccess;
    uint32_t result = kSuccess;
    const CLirBuilder b = MakeBuilder(list, result);
    const SLirOperand isDead = Flag(kResultFlag, 0);
    b.Width(1).Move(ECommonOpcode::MASKTOFLAG, {isDead}, {RowHeader(0)});
    if (b.HasSucceeded())
        b.Report(translator_->EmitIfOnFlag(false, true, list));
    WriteRenderTargets(b, false);
    return b.HasSucceeded() ? translator_->EmitEndIf(list) : result;
}

} // namespace Dovr3D
