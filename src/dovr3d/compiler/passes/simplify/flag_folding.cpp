#include "dovr3d/compiler/passes/simplify/flag_folding.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "dovr3d/compiler/lir/channel_parallel/comparison.h"
#include "dovr3d/compiler/lir/channel_serial/alu.h"
#include "dovr3d/compiler/lir/channel_serial/comparison.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/simplify/replacement.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

constexpr bool IsEqualityTest(EComparison comparison) {
    return comparison == EComparison::Equal || comparison == EComparison::NotEqual;
}

bool IsImmediateZero(const CVorn4LIRInstruction& instruction, uint32_t source) {
    return instruction.IsImmediate(source) && instruction.GetImmediate(source) == 0;
}

const CVorn4CSComparisonInstruction* AsComparison(const CVorn4LIRInstruction* instruction) {
    return instruction && instruction->IsComparison()
               ? static_cast<const CVorn4CSComparisonInstruction*>(instruction)
               : nullptr;
}

// The comparison whose result, all ones or 0 in each channel, the source reads.
const CVorn4CSComparisonInstruction* FindComparison(
    const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& reader, uint32_t source) {
    const CVorn4CSComparisonInstruction* const comparison =
        AsComparison(TraceSourceDefinition(table, reader, source, kAllChannels).producer);
    return comparison && CoverSameChannels(*comparison, reader) ? comparison : nullptr;
}

// Whether a float differs from 0 in a comparison. Denormals don't.
constexpr bool IsFloatNotZero(uint32_t bits) {
    constexpr uint32_t kExponent = 0x7F800000;
    return bits & kExponent;
}

// ---- Flags made from the result of a comparison

struct SFlag {
    uint32_t reg;
    bool isInverted;
};

// The flag that an instruction reads may come from a test whether bits of a comparison's result are
// set. As that result has all bits or none, the comparison's own flag says the same.
std::optional<SFlag> FindTestedFlag(
    const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& reader) {
    const CVorn4CSComparisonInstruction* const test =
        AsComparison(SkipFlagCopies(table, reader.FixedSourceRegister(0), reader.GetQuarter()));
    const bool isFloat = test && test->Is(EAluOpcode::FCMP);
    const bool testsZero =
        test && (isFloat || test->Is(EAluOpcode::ICMP) || test->Is(EAluOpcode::UCMP)) &&
        IsEqualityTest(test->GetConditionalModifier()) && IsImmediateZero(*test, 1);
    if (!testsZero)
        return std::nullopt;

    const CVorn4LIRInstruction* const bits =
        TraceSourceDefinition(table, *test, 0, kAllChannels).producer;
    const bool selectsBits = bits && bits->GetKind() == EInstructionKind::ChannelSerialAlu &&
                             bits->Is(EAluOpcode::AND) && IsPlainResult(*bits) &&
                             bits->IsImmediate(1) && IsPlainRegister(*bits, 0);
    // Denormal floats count as 0 in the test.
    if (!selectsBits || !(isFloat ? IsFloatNotZero(bits->GetImmediate(1)) : bits->GetImmediate(1)))
        return std::nullopt;
    const CVorn4CSComparisonInstruction* const comparison = FindComparison(table, *bits, 0);
    if (!comparison || !CoverSameChannels(*comparison, *test))
        return std::nullopt;
    return SFlag{comparison->FixedDestinationRegister(0),
        test->GetConditionalModifier() == EComparison::Equal};
}

uint32_t ReadTestedFlag(CVorn4LIRInstruction& reader, CVorn4SSAMappingTable& table, bool& changed) {
    const auto flag = FindTestedFlag(table, reader);
    if (!flag)
        return kSuccess;
    changed = true;
    reader.SetPredicateInverse(reader.IsPredicateInverted() != flag->isInverted);
    return ReplaceReads(
        reader, reader.RegistersOf(reader.ReadSlots()[0]), std::span(&flag->reg, 1), table);
}

} // namespace

uint32_t FoldBranchCondition(
    CVorn6CommonFlowControlInstruction& branch, CVorn4SSAMappingTable& table, bool& changed) {
    const bool isCandidate = (branch.Is(IF_F) || branch.Is(CONTINUE_F) || branch.Is(BREAK_F)) &&
                             !branch.IsAlign16() && !branch.IsAllChannels() &&
                             branch.ReadSlots()[0].count == 1;
    return isCandidate ? ReadTestedFlag(branch, table, changed) : kSuccess;
}

uint32_t FoldSelectCondition(
    CVorn4CSALUInstruction& select, CVorn4SSAMappingTable& table, bool& changed) {
    return select.IsPredicated() ? kSuccess : ReadTestedFlag(select, table, changed);
}

// ---- Branches that compare

namespace {

struct SCompare {
    // None for comparisons that a branch can't make.
    EComparison comparison = EComparison::None;
    ECommonOpcode branch{};
    ECommonOpcode branchWithImmediate{};
};

template <class Opcode>
constexpr SCompare Describe(Opcode opcode, EComparison comparison) {
    if (comparison == kDeferredComparison)
        return {};
    switch (opcode) {
    case Opcode::FCMP:
        return {comparison, IF_FCMP, IF_FCMP_I};
    case Opcode::ICMP:
        return {comparison, IF_ICMP, IF_ICMP_I};
    case Opcode::UCMP:
        return {comparison, IF_UCMP, IF_UCMP_I};
    default:
        return {};
    }
}

SCompare Describe(const CVorn4LIRInstruction* instruction) {
    if (!instruction)
        return {};
    if (instruction->GetKind() == EInstructionKind::ChannelSerialComparison) {
        const auto& comparison = static_cast<const CVorn4CSComparisonInstruction&>(*instruction);
        return Describe(comparison.GetAluOpcode(), comparison.GetConditionalModifier());
    }
    if (instruction->GetKind() == EInstructionKind::ChannelParallelComparison) {
        const auto& comparison = static_cast<const CVorn4CPComparisonInstruction&>(*instruction);
        return Describe(comparison.GetParallelOpcode(), comparison.GetConditionalModifier());
    }
    return {};
}

// Whether the swizzle selects one component for the whole vector, or each for itself.
bool IsUsualSwizzle(uint32_t swizzle) {
    return swizzle == kIdentitySwizzle || IsReplicated(swizzle);
}

} // namespace

uint32_t FoldComparisonIntoBranch(
    const CVorn6CommonFlowControlInstruction& branch, CReplacement& replacement) {
    const bool testsResult = IsBetween(branch.GetCommonOpcode(), IF_FCMP_I, IF_UCMP_I) &&
                             branch.GetConditionalModifier() == EComparison::NotEqual &&
                             branch.GetImmediate(0) == 0 &&
                             IsUsualSwizzle(branch.Source(0).swizzle);
    if (!testsResult)
        return kSuccess;
    const CVorn4SSAMappingTable& table = replacement.GetSSAMappingTable();
    const SDefinition result = TraceSourceDefinition(table, branch, 0, kAllChannels);
    const SCompare compare = Describe(result.producer);
    if (compare.comparison == EComparison::None || !CoverSameChannels(*result.producer, branch))
        return kSuccess;

    const CVorn4LIRInstruction& comparison = *result.producer;
    const auto constant = GetConstantSource(table, comparison, 1);
    const uint32_t sourceCount = constant ? 1 : 2;
    CVorn6CommonFlowControlInstruction* fused;
    uint32_t created =
        replacement.CreateBranch(branch, constant ? compare.branchWithImmediate : compare.branch,
            std::max(comparison.Source(0).count, comparison.Source(1).count), fused);
    for (uint32_t i = 0; i < sourceCount && Succeeded(created); ++i) {
        created = CopyOperand(comparison, i, *fused, i);
        fused->Source(i).swizzle =
            ComposeSwizzles(result.swizzle, comparison.Source(i).swizzle, kAllChannels);
    }
    if (!Succeeded(created))
        return created;
    if (constant)
        fused->SetImmediate(0, *constant);
    fused->SetImmediate(constant ? 1 : 0, branch.GetJumpTarget());
    fused->SetConditionalModifier(compare.comparison);
    return kSuccess;
}

// ---- Comparisons

namespace {

// Whether the reader is a branch for all channels together. It also looks at those that are
// switched off, where the flags may differ.
bool ReadsAllChannels(const CVorn4LIRInstruction& reader) {
    return reader.GetKind() == EInstructionKind::FlowControl &&
           static_cast<const CVorn6CommonFlowControlInstruction&>(reader).IsAllChannels();
}

uint32_t ReplaceFlagReaders(
    uint32_t oldFlag, uint32_t newFlag, CVorn4SSAMappingTable& table, bool& changed) {
    // Goes from the last reader to the first, as a reader that gets the new flag leaves the list.
    for (uint32_t i = table.GetUseCount(oldFlag); i--;) {
        CVorn4LIRInstruction& reader = *table.GetUse(oldFlag, i);
        if (ReadsAllChannels(reader))
            continue;
        for (const SReadSlot& slot : reader.ReadSlots().first(reader.GetFixedSourceCount())) {
            const auto flag = reader.RegistersOf(slot);
            if (flag.size() != 1 || flag[0] != oldFlag)
                continue;
            changed = true;
            const uint32_t result = ReplaceReads(reader, flag, std::span(&newFlag, 1), table);
            if (!Succeeded(result))
                return result;
        }
    }
    return kSuccess;
}

bool AreEqual(const CVorn4CSComparisonInstruction& comparison, uint32_t a, uint32_t b) {
    if (!comparison.Is(EAluOpcode::FCMP) && !comparison.Is(EAluOpcode::FCMPN))
        return a == b;
    if (!IsFloatNotZero(a) || !IsFloatNotZero(b))
        return IsFloatNotZero(a) == IsFloatNotZero(b);
    return std::bit_cast<float>(a) == std::bit_cast<float>(b);
}

// Whether the comparison holds where the select chose its first constant, and only there.
bool FindsFirstConstant(const CVorn4SSAMappingTable& table,
    const CVorn4CSComparisonInstruction& comparison, const CVorn4LIRInstruction& select) {
    const auto first = GetConstantSource(table, select, 0);
    const auto second = GetConstantSource(table, select, 1);
    if (!first || !second || !IsPlainResult(select) || select.IsPredicateInverted() ||
        !IsUnmodified(comparison, 0))
        return false;
    const bool isFirst = AreEqual(comparison, *first, comparison.GetImmediate(1));
    const bool isSecond = AreEqual(comparison, *second, comparison.GetImmediate(1));
    switch (comparison.GetConditionalModifier()) {
    case EComparison::Equal:
        return isFirst && !isSecond;
    case EComparison::NotEqual:
        return !isFirst && isSecond;
    default:
        return false;
    }
}

// The comparison that has already made the flag that this one would make. Null if there is none.
const CVorn4CSComparisonInstruction* FindEqualFlag(
    const CVorn4SSAMappingTable& table, const CVorn4CSComparisonInstruction& comparison) {
    const CVorn4LIRInstruction* const compared =
        TraceSourceDefinition(table, comparison, 0, kAllChannels).producer;
    if (!compared)
        return nullptr;
    if (!IsSerialSelect(*compared)) {
        const bool testsResult = comparison.GetConditionalModifier() == EComparison::NotEqual &&
                                 comparison.GetImmediate(1) == 0;
        return testsResult ? AsComparison(compared) : nullptr;
    }
    if (!FindsFirstConstant(table, comparison, *compared))
        return nullptr;
    return AsComparison(
        SkipFlagCopies(table, compared->FixedSourceRegister(0), comparison.GetQuarter()));
}

constexpr EAluOpcode GetDiscard(EAluOpcode comparison) {
    switch (comparison) {
    case EAluOpcode::FCMP:
        return EAluOpcode::DISCARD_FCMP;
    case EAluOpcode::ICMP:
        return EAluOpcode::DISCARD_ICMP;
    case EAluOpcode::UCMP:
        return EAluOpcode::DISCARD_UCMP;
    default:
        return comparison;
    }
}

uint32_t FoldComparisonIntoDiscard(
    CVorn4CSComparisonInstruction& discard, CVorn4SSAMappingTable& table, bool& changed) {
    const EComparison test = discard.GetConditionalModifier();
    const CVorn4CSComparisonInstruction* const comparison = FindComparison(table, discard, 0);
    if (!comparison || !IsImmediateZero(discard, 1) || !IsEqualityTest(test) ||
        comparison->GetConditionalModifier() == kDeferredComparison ||
        !discard.Is(GetDiscard(comparison->GetAluOpcode())))
        return kSuccess;

    uint32_t kept = 0;
    auto constant = GetConstantSource(table, *comparison, 1);
    if (!constant) {
        kept = 1;
        constant = GetConstantSource(table, *comparison, 0);
    }
    if (!constant)
        return kSuccess;
    EComparison condition = comparison->GetConditionalModifier();
    if (kept == 1)
        condition = Mirror(condition);
    if (test == EComparison::Equal)
        condition = Complement(condition);
    changed = true;
    return discard.ChangeOperands(table, [&] {
        discard.SetConditionalModifier(condition);
        discard.SetImmediate(1, *constant);
        return CopyOperand(*comparison, kept, discard, 0);
    });
}

} // namespace

uint32_t SimplifySerialComparison(
    CVorn4CSComparisonInstruction& comparison, CVorn4SSAMappingTable& table, bool& changed) {
    if (!comparison.IsImmediate(1))
        return kSuccess;
    if (IsBetween(comparison.GetAluOpcode(), EAluOpcode::DISCARD_FCMP, EAluOpcode::DISCARD_UCMP))
        return FoldComparisonIntoDiscard(comparison, table, changed);
    if (!IsBetween(comparison.GetAluOpcode(), EAluOpcode::FCMP, EAluOpcode::UCMP) ||
        comparison.GetDestinationCount())
        return kSuccess;
    const CVorn4CSComparisonInstruction* const equal = FindEqualFlag(table, comparison);
    if (!equal || !CoverSameChannels(*equal, comparison))
        return kSuccess;
    return ReplaceFlagReaders(
        comparison.FixedDestinationRegister(0), equal->FixedDestinationRegister(0), table, changed);
}

} // namespace Dovr3D
