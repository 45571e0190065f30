/*
 * Finds instructions that can't run, and ifs whose outcome is known, while walking an instruction
 * list once from front to back. It keeps two stacks: the open blocks, and facts of the form "this
 * component equals, or doesn't equal, this constant", each tied to the depth of the block in which
 * it holds. Entering an `if` or a `case` may add a fact, writes and block ends remove facts, and
 * later conditions are evaluated against those that are left. For each instruction `drop` tells
 * the caller whether to leave it out; isSkipping_ carries that answer from one instruction to the
 * next.
 */
#include "dovr3d/il/conditional_simplifier.h"

#include <algorithm>

#include "dovr3d/il/block_nesting.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

// Whether a float equals the constant just when their bits are the same. Zero has two signs, what
// is smaller than the smallest normal number may count as zero, and NaN equals nothing.
constexpr bool IsComparedByBits(uint32_t constant) {
    constexpr uint32_t kInfinity = 0x7F800000;
    // Without the sign, NaNs lie above infinity, and zero and denormal numbers have no exponent
    // bits. So 1.0 (0x3F800000) and infinity pass, while 0x80000000 (minus zero) and 0x7FC00000 (a
    // NaN) don't.
    const uint32_t magnitude = constant & 0x7FFFFFFF;
    return magnitude <= kInfinity && (magnitude & kInfinity) != 0;
}

} // namespace

// The counts alone decide which elements of the stacks are valid, so the stacks needn't be
// cleared.
void CShaderConditionalExpressionSimplifier::Reset() {
    factCount_ = 0;
    depth_ = 0;
    loopDepth_ = 0;
    isSkipping_ = false;
}

uint32_t CShaderConditionalExpressionSimplifier::ProcessInstruction(
    const CShaderInstruction& instruction, bool& drop) {
    using enum EShaderOpcode;
    // This is the answer for ordinary instructions. Those that open or close blocks go through the
    // switch below even while skipping, since the depth must stay right, and may overrule it.
    drop = isSkipping_;
    if (!drop)
        ForgetOverwritten(instruction);
    // Nothing is concluded from an instruction that its predicate may hold back.
    const bool isSureToRun = !drop && !instruction.GetOpcodeToken().IsPredicated();
    switch (instruction.GetOpcode()) {
    case IfCompare:
    case IfSignedCompare:
    case IfUnsignedCompare:
    case If:
        return BeginIf(instruction, isSureToRun, drop);
    case Else:
        return BeginElse(drop);
    case EndIf:
        return End(EBlockKind::If, drop);
    case Loop:
    case While:
    case Do:
    case Repeat:
        return BeginLoop();
    case EndLoop:
    case EndWhile:
    case EndDoIf:
    case EndRepeat:
        return End(EBlockKind::Loop, drop);
    case Switch:
        return BeginSwitch(instruction, isSureToRun);
    case Case:
    case Default:
        return BeginCase(instruction, drop);
    case EndSwitch:
        return End(EBlockKind::Switch, drop);
    case Break:
        // A break under a condition or a predicate doesn't end the case for certain, so what
        // follows it is kept.
        if (isSureToRun)
            LeaveCase();
        return kSuccess;
    default:
        return kSuccess;
    }
}

auto CShaderConditionalExpressionSimplifier::GetTemporary(const CShaderInstruction& instruction)
    -> std::optional<SValue> {
    // Accepts an operand that is one plain component of a temporary. With a negation or an
    // absolute value the comparison would be about another value than the register holds, and an
    // index would leave the register unknown.
    const SSourceToken token = instruction.GetSourceOperand(0);
    if (token.GetType() != ERegisterType::Temporary || token.HasIndexOrOffsets() ||
        token.IsNegated() || token.IsAbsolute() || !token.IsReplicating())
        return {};
    return SValue{token.number, token.GetSelector(0)};
}

// What is sure to hold inside an `if`, because its condition does.
auto CShaderConditionalExpressionSimplifier::GetCondition(const CShaderInstruction& instruction)
    -> std::optional<SFact> {
    const std::optional<SValue> value = GetTemporary(instruction);
    if (!value)
        return {};
    const SOpcodeToken token = instruction.GetOpcodeToken();
    // An `if` that tests for zero tells inside that the value equals 0; one that tests for
    // non-zero tells that it differs from 0.
    if (token.GetOpcode() == EShaderOpcode::If)
        return SFact{*value, token.GetTestSelector() == ETestSelector::Zero, 0};
    // Equality is the same for signed and unsigned integers, so just the float form needs the
    // check of its constant. Comparisons of order, such as less-than, yield no fact.
    const EComparison comparison = token.GetComparison();
    const uint32_t constant = instruction.GetSourceImmediate(1, 0);
    if (instruction.GetSourceOperand(1).GetType() != ERegisterType::Immediate ||
        (comparison != EComparison::Equal && comparison != EComparison::NotEqual) ||
        (token.GetOpcode() == EShaderOpcode::IfCompare && !IsComparedByBits(constant)))
        return {};
    return SFact{*value, comparison == EComparison::Equal, constant};
}

uint32_t CShaderConditionalExpressionSimplifier::BeginIf(
    const CShaderInstruction& instruction, bool isSureToRun, bool& drop) {
    SBlock block{EBlockKind::If};
    if (!isSureToRun)
        return PushBlock(block);

    const std::optional<SFact> condition = GetCondition(instruction);
    std::optional<bool> outcome;
    if (condition) {
        outcome = Evaluate(*condition);
    } else if (instruction.GetOpcode() == EShaderOpcode::If &&
               instruction.GetSourceOperand(0).GetType() == ERegisterType::Immediate) {
        // A constant condition: for a constant 0 and a test for non-zero, isZero is true and
        // passesZero is false, so the outcome is false and the body is skipped.
        const bool isZero = instruction.GetSourceImmediate(0, 0) == 0;
        const bool passesZero =
            instruction.GetOpcodeToken().GetTestSelector() == ETestSelector::Zero;
        outcome = isZero == passesZero;
    }
    // When the outcome is known, the `if` itself goes and one of its branches stays. Inside `if
    // r0.x == 3`, a second `if r0.x == 3` loses its frame but keeps its body, while `if r0.x == 5`
    // loses the body too.
    if (outcome) {
        block.isDecided = true;
        drop = true;
        isSkipping_ = !*outcome;
    }
    // The block has to be pushed before the fact is added, because AddFact stamps the fact with
    // the current depth and it must vanish with this block.
    const uint32_t result = PushBlock(block);
    return Succeeded(result) && condition && !outcome ? AddFact(*condition) : result;
}

uint32_t CShaderConditionalExpressionSimplifier::BeginElse(bool& drop) {
    const SBlock* block = FindBlock(EBlockKind::If);
    if (!block)
        return kInvalidRequest;
    // What held in the first branch doesn't hold here. The opposite isn't noted either, so the
    // `else` starts without a fact of its own.
    ForgetBlockFacts();
    if (block->isDecided) {
        drop = true;
        isSkipping_ = !isSkipping_;
    }
    return kSuccess;
}

uint32_t CShaderConditionalExpressionSimplifier::BeginLoop() {
    SBlock block{EBlockKind::Loop};
    block.outerLoopDepth = loopDepth_;
    const uint32_t result = PushBlock(block);
    // Facts from here outwards are set aside while the loop is open: a write further down in the
    // body may change a value before the next round. For a loop at depth 2, a fact of depth 1 is
    // ignored, but one from an `if` at depth 3 counts.
    loopDepth_ = depth_;
    return result;
}

uint32_t CShaderConditionalExpressionSimplifier::BeginSwitch(
    const CShaderInstruction& instruction, bool isSureToRun) {
    SBlock block{EBlockKind::Switch};
    if (const std::optional<SValue> selector = GetTemporary(instruction); selector && isSureToRun) {
        block.isTracked = true;
        block.selector = *selector;
        // Instructions between the `switch` and its first case never run.
        isSkipping_ = true;
    }
    return PushBlock(block);
}

uint32_t CShaderConditionalExpressionSimplifier::BeginCase(
    const CShaderInstruction& instruction, bool& drop) {
    SBlock* block = FindBlock(EBlockKind::Switch);
    if (!block)
        return kInvalidRequest;
    if (!block->isTracked)
        return kSuccess;

    std::optional<SFact> condition;
    std::optional<bool> outcome;
    if (instruction.GetOpcode() == EShaderOpcode::Case &&
        instruction.GetSourceOperand(0).GetType() == ERegisterType::Immediate) {
        condition = SFact{block->selector, true, instruction.GetSourceImmediate(0, 0)};
        // Must come before ForgetBlockFacts. While skipping, the switch has no facts of its own
        // here, so the answer rests on outer blocks. Otherwise the case before may still run on
        // into this one, and a false outcome doesn't remove it.
        outcome = Evaluate(*condition);
    }
    // The case can't be reached: neither from the `switch` nor from the case before.
    if (drop && outcome == false)
        return kSuccess;
    drop = false;
    isSkipping_ = false;
    ForgetBlockFacts();
    // Only the first case that is entered tells the value: into a later one, the case before may
    // run on with another value.
    const bool isFirst = !block->isCaseEntered;
    block->isCaseEntered = true;
    return condition && !outcome && isFirst ? AddFact(*condition) : kSuccess;
}

// Called for a break that ends a case whatever happens.
void CShaderConditionalExpressionSimplifier::LeaveCase() {
    // Looks at the innermost block alone: a break within an `if` inside the case, or one that
    // leaves a loop, changes nothing here.
    SBlock* block = FindBlock(EBlockKind::Switch);
    if (!block || !block->isTracked)
        return;
    ForgetBlockFacts();
    // Control can't run on into the next case, so that case is reached from the `switch` alone and
    // may tell the selector's value again.
    block->isCaseEntered = false;
    isSkipping_ = true;
}

uint32_t CShaderConditionalExpressionSimplifier::End(EBlockKind kind, bool& drop) {
    const SBlock* block = FindBlock(kind);
    if (!block)
        return kInvalidRequest;
    ForgetBlockFacts();
    if (block->isDecided) {
        // The `if` was dropped, so its end goes as well. Skipping can simply be switched off: a
        // block is decided or tracked only if nothing was being skipped when it began.
        drop = true;
        isSkipping_ = false;
    } else if (block->isTracked) {
        // The `switch` itself was kept, so its end must stay even if a break in the last case has
        // started skipping.
        drop = false;
        isSkipping_ = false;
    }
    if (kind == EBlockKind::Loop)
        loopDepth_ = block->outerLoopDepth;
    --depth_;
    return kSuccess;
}

uint32_t CShaderConditionalExpressionSimplifier::PushBlock(const SBlock& block) {
    if (!blocks_.SetElement(depth_, block))
        return kOutOfMemory;
    ++depth_;
    return kSuccess;
}

// Answers null unless the innermost open block is of this kind, which is how BeginElse, BeginCase
// and End notice wrongly nested blocks.
auto CShaderConditionalExpressionSimplifier::FindBlock(EBlockKind kind) -> SBlock* {
    SBlock* block = depth_ ? &blocks_.GetElement(depth_ - 1) : nullptr;
    return block && block->kind == kind ? block : nullptr;
}

uint32_t CShaderConditionalExpressionSimplifier::AddFact(SFact fact) {
    fact.depth = depth_;
    if (!facts_.SetElement(factCount_, fact))
        return kOutOfMemory;
    ++factCount_;
    return kSuccess;
}

void CShaderConditionalExpressionSimplifier::ForgetBlockFacts() {
    // Facts are added at the current depth and leave with their block, so they lie in order of
    // depth and those of this block are at the end.
    while (factCount_ && facts_.GetElement(factCount_ - 1).depth == depth_)
        --factCount_;
}

void CShaderConditionalExpressionSimplifier::ForgetOverwritten(
    const CShaderInstruction& instruction) {
    if (!factCount_) [[likely]]
        return;
    if (WritesManyTemporaries(instruction.GetOpcode())) {
        factCount_ = 0;
        return;
    }
    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
        const SDestinationToken token = instruction.GetDestinationOperand(slot);
        // Facts are about single temporaries: an index reaches into an array, about which there are
        // none.
        if (token.GetType() != ERegisterType::Temporary || token.HasRelativeIndex() ||
            token.HasIndexOffset())
            continue;
        // The write mask decides by component: a write to x and y of r2 removes facts about r2.x
        // and r2.y and keeps one about r2.z. std::remove_if keeps the order of the rest, on which
        // ForgetBlockFacts relies.
        SFact* const end =
            std::remove_if(facts_.begin(), facts_.begin() + factCount_, [token](const SFact& fact) {
                return fact.value.reg == token.number &&
                       (token.GetWriteMask() >> fact.value.component & 1);
            });
        factCount_ = static_cast<uint32_t>(end - facts_.begin());
    }
}

std::optional<bool> CShaderConditionalExpressionSimplifier::Evaluate(const SFact& condition) const {
    for (uint32_t i = 0; i < factCount_; ++i) {
        const SFact& fact = facts_.GetElement(i);
        if (fact.depth <= loopDepth_ || fact.value != condition.value)
            continue;
        const bool isSameConstant = fact.constant == condition.constant;
        // An equality settles each condition on the value: knowing that it is 3, `== 5` is false
        // and `!= 5` is true. An inequality settles just conditions with the same constant:
        // knowing that it isn't 3, `== 3` is false, but `== 5` stays open and the search goes on.
        if (fact.isEqual)
            return isSameConstant == condition.isEqual;
        if (isSameConstant)
            return !condition.isEqual;
    }
    return {};
}

} // namespace Dovr3D
