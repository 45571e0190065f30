// Discards. A pixel that dies goes on computing for its neighbours' sake; only its bit leaves the
// mask in the row's header, which the writes to the render targets carry.

#include <array>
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
    CVorn4LIRInstructionList& list = builder.GetList();
    SDiscardTest test = GetDiscardTest(instruction.GetOpcodeToken());
    if (!IsBetween(test.comparison, EComparison::Greater, EComparison::LessEqual))
        builder.Report(kInvalidRequest);

    const uint32_t sourceCount = instruction.GetSourceOperandCount();
    const bool testsFlag = instruction.GetSourceOperand(0).GetType() == ERegisterType::Predicate;
    for (uint32_t source = 0; builder.HasSucceeded() && source < sourceCount; ++source) {
        builder.Report(testsFlag
                           ? translator_->LoadSourceFlag(instruction, source, component, list)
                           : translator_->LoadSourceOperand(instruction, source, component, list));
    }
    if (testsFlag && instruction.GetSourceOperand(0).IsNegated())
        test.comparison = Complement(test.comparison);
    const bool isPredicated = instruction.GetOpcodeToken().IsPredicated();
    if (isPredicated && builder.HasSucceeded())
        builder.Report(
            translator_->LoadPredicateFlag(instruction, kPredicateFlag, component, list));

    ForEachRow(builder, [&](const CLirBuilder& b, uint32_t row) {
        std::array values = {Int(0), Int(0)};
        for (uint32_t source = 0; source < sourceCount; ++source) {
            const SSourceToken token = instruction.GetSourceOperand(source);
            values[source] = Value(symbols_.sources, source, component, row);
            if (testsFlag)
                b.Move(ECommonOpcode::FLAGTOREG, {values[source]}, {Flag(source, row)});
            else
                values[source] =
                    values[source].AbsoluteIf(token.IsAbsolute()).NegatedIf(token.IsNegated());
        }
        // By way of a value: only a discard that compares spares the channels that do not run.
        SDiscardTest last = test;
        if (isPredicated) {
            const SLirOperand dies = Value(symbols_.results, 1, component, row);
            b.Compare(test.comparisonOpcode, test.comparison, Flag(kResultFlag, row), values[0],
                values[1], dies);
            b.If(Flag(kPredicateFlag, row)
                     .NegatedIf(!instruction.GetPredicateOperand().IsNegated()))
                .Alu(MOV_I, dies, Int(0));
            values = {dies, Int(0)};
            last = {UCMP, DISCARD_UCMP, EComparison::NotEqual};
        }
        const SLirOperand header =
            isOneOfSeveral ? Reg(symbols_.results.Get(0, component, row, 0)) : RowHeader(row);
        if (auto* discard = b.NoMask().Add<CVorn6CSComparisonInstruction>(
                {Flag(kResultFlag, row), header}, {values[0], values[1], RowHeader(row)},
                last.discardOpcode, GetSimdWidth(), symbols_.GetHalfCount(), false))
            discard->SetConditionalModifier(last.comparison);
        NotePixelKill();
    });
}

uint32_t CVorn6_0PixelShaderDecomposer::NotePixelKill() {
    const SShaderData& data = GetShaderData();
    isKillPending_ |= ++killCount_ <= data.discardCount && data.hasEarlyDiscardHint;
    return kSuccess;
}

uint32_t CVorn6_0PixelShaderDecomposer::FlushPendingPixelKill(CVorn4LIRInstructionList& list) {
    // No row may be waiting for its turn.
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
