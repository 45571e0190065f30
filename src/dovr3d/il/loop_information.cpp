/*
 * Recognises which components of temporaries change by a constant in each pass of a loop, and
 * derives how often the loop runs. RecognizeInductionStep hands an instruction to the routine for
 * moves, additions or divisions, which looks its source up among the counter and the variables
 * found so far. It then adds variables, records the counter's step or does nothing. Lookups see
 * just what came earlier, so instructions must arrive in program order. At the end
 * ComputeTripCount turns the counter's start, bound and step into a count, from which
 * FinishInductionVariables derives final values before it drops invalid variables.
 */
#include "dovr3d/il/loop_information.h"

#include <bit>
#include <cmath>

namespace Dovr3D {

namespace {

// Saturation would clamp the sum and break the constant step, and with an index the register
// number alone does not say what is written.
bool IsPlainTemporary(SDestinationToken token) {
    return token.GetType() == ERegisterType::Temporary && !token.IsSaturated() &&
           !token.HasRelativeIndex() && !token.HasIndexOffset();
}

// Whether the token reads one component of a temporary without changing it.
bool IsPlainTemporary(SSourceToken token) {
    return token.GetType() == ERegisterType::Temporary && !token.HasIndexOrOffsets() &&
           !token.IsNegated() && !token.IsAbsolute() && token.IsReplicating();
}

bool IsImmediate(const CShaderInstruction& instruction, uint32_t slot) {
    return instruction.GetSourceOperand(slot).GetType() == ERegisterType::Immediate;
}

// What an immediate source holds for a component of the result.
uint32_t GetImmediate(const CShaderInstruction& instruction, uint32_t slot, uint32_t component) {
    // An immediate with a single component serves all components of the result, so its component 0
    // is read whichever one is asked for.
    const bool isScalar = instruction.GetSourceOperand(slot).number == 1;
    return instruction.GetSourceImmediate(slot, isScalar ? 0 : component);
}

// Compares the number and the mask but not the register type, so callers check first that the
// destination is a temporary.
bool WritesComponent(SDestinationToken token, uint32_t reg, uint32_t component) {
    return token.number == reg && (token.GetWriteMask() >> component & 1);
}

bool IsInteger(ESourceDataType type) {
    return type == ESourceDataType::Signed || type == ESourceDataType::Unsigned;
}

// Divides the distance by the step and rounds up: start 0, bound 10 and step 3 give (10 + 2) / 3 =
// 4 passes, with the values 0, 3, 6 and 9. The 64-bit operands keep the inclusive bound and the
// last sum from overflowing.
std::optional<uint32_t> CountIntegerPasses(
    int64_t start, int64_t bound, int64_t step, bool includesBound, int64_t highestValue) {
    // A counter that stands still or runs downwards gets no count.
    if (step <= 0)
        return {};
    const int64_t end = bound + includesBound;
    if (start >= end)
        return 0;
    const int64_t count = (end - start + step - 1) / step;
    // A loop whose counter wraps around before it passes its bound goes on.
    if (start + count * step > highestValue)
        return {};
    // The cast loses nothing: the step is at least 1, so the check above also keeps the count
    // within 32 bits.
    return static_cast<uint32_t>(count);
}

// The range divided by the step may be a pass off, as each step of the loop rounds: the passes are
// counted one by one.
std::optional<uint32_t> CountFloatPasses(float start, float bound, float step, bool includesBound) {
    constexpr uint32_t kMaxCount = 4096; // nobody unrolls so long a loop
    // The negated test also refuses a step that is NaN, for which every ordered comparison is
    // false.
    if (!(step > 0) || std::isunordered(start, bound))
        return {};
    uint32_t count = 0;
    // Adds just as the loop does. From 0 to 1 inclusive by 0.1, the tenth sum lies slightly above
    // 1, which makes 10 passes where a division suggests 11. A step too small to change the value
    // runs into the limit.
    for (float value = start; includesBound ? value <= bound : value < bound; value += step) {
        if (++count > kMaxCount)
            return {};
    }
    return count;
}

} // namespace

uint32_t CShaderLoopInformation::Initialize() {
    // The product is formed in 64 bits so that a huge count is refused instead of wrapping around
    // to a small set.
    const uint64_t size = uint64_t{temporaryCount_} * 4;
    return size <= UINT32_MAX && writtenComponents_.Resize(static_cast<uint32_t>(size))
               ? kSuccess
               : kOutOfMemory;
}

// Invalid variables are found too, so callers test isValid themselves, and a component once
// tracked is not added a second time.
SShaderLoopInductionVar* CShaderLoopInformation::FindInductionVar(
    uint32_t reg, uint32_t component) {
    if (counter_.reg == reg && counter_.component == component)
        return &counter_;
    for (SShaderLoopInductionVar& variable : inductionVars_) {
        if (variable.reg == reg && variable.component == component)
            return &variable;
    }
    return nullptr;
}

// Entries are marked and not removed, because dependent variables still point to their bases.
// FinishInductionVariables removes them.
void CShaderLoopInformation::InvalidateInductionVars() {
    counter_.isValid = false;
    for (SShaderLoopInductionVar& variable : inductionVars_)
        variable.isValid = false;
}

uint32_t CShaderLoopInformation::AddInductionVar(
    const SShaderLoopInductionVar& variable, SStep& step) {
    if (!inductionVars_.AddTail(variable))
        return kOutOfMemory;
    step.mask |= 1 << variable.component;
    return kSuccess;
}

// Each component takes its own part of the constant: the counter plus (1, 2), written to two
// components, gives two variables with steps 1 and 2. The address of `base` is kept, so it must be
// the counter or an element of the list, not a local copy.
uint32_t CShaderLoopInformation::AddDependentVars(const CShaderInstruction& instruction,
    uint32_t index, const SShaderLoopInductionVar& base, uint32_t constantSlot, SStep& step) {
    SShaderLoopInductionVar variable;
    variable.reg = step.reg;
    variable.definitionCount = 1;
    variable.definitionIndex = index;
    variable.base = &base;
    variable.opcode = instruction.GetOpcode();
    const bool isCopy = variable.opcode == EShaderOpcode::Move;
    variable.dataType = isCopy ? base.dataType : instruction.GetSourceDataType(0);

    uint32_t result = kSuccess;
    for (uint32_t component = 0; component < 4 && Succeeded(result); ++component) {
        // Components that were written before or are already tracked stay out of the mask.
        if (!(instruction.GetDestinationOperand(0).GetWriteMask() >> component & 1) ||
            !IsFreeComponent(step.reg, component) || FindInductionVar(step.reg, component))
            continue;
        variable.component = component;
        variable.step = isCopy ? 0 : GetImmediate(instruction, constantSlot, component);
        result = AddInductionVar(variable, step);
    }
    return result;
}

// The count of 1 keeps RecognizeAdd and RecognizeMove from accepting a second step, and
// ComputeTripCount insists on it.
void CShaderLoopInformation::StepCounter(uint32_t constant, uint32_t index, SStep& step) {
    counter_.step = constant;
    counter_.definitionCount = 1;
    counter_.definitionIndex = index;
    step.mask |= 1 << counter_.component;
}

uint32_t CShaderLoopInformation::RecognizeInductionStep(
    const CShaderInstruction& instruction, uint32_t index, SStep& step) {
    // Success with an empty mask means that nothing was recognised; an error means that a variable
    // could not be stored.
    step = {};
    const SDestinationToken destination = instruction.GetDestinationOperand(0);
    // A predicated instruction may be skipped in some passes, so what it adds is not constant.
    if (instruction.GetOpcodeToken().IsPredicated() || !IsPlainTemporary(destination))
        return kSuccess;
    step.reg = destination.number;
    switch (instruction.GetOpcode()) {
    case EShaderOpcode::Move:
        return RecognizeMove(instruction, index, step);
    case EShaderOpcode::Add:
    case EShaderOpcode::SignedAdd:
        return RecognizeAdd(instruction, index, step);
    case EShaderOpcode::UnsignedDivide:
        return RecognizeDivide(instruction, index, step);
    default:
        return kSuccess;
    }
}

uint32_t CShaderLoopInformation::RecognizeMove(
    const CShaderInstruction& instruction, uint32_t index, SStep& step) {
    const SSourceToken token = instruction.GetSourceOperand(0);
    const SShaderLoopInductionVar* source =
        IsPlainTemporary(token) ? FindInductionVar(token.number, token.GetSelector(0)) : nullptr;
    if (!source || !source->isValid)
        return kSuccess;
    if (!source->base)
        return AddDependentVars(instruction, index, *source, 0, step);
    // A copy of a copy counts as a copy of the first variable, unless that was stepped between
    // them.
    const SShaderLoopInductionVar& root = *source->base;
    // With the first copy at instruction 5 and the root's step at 7, a second copy at 9 holds the
    // value from before the step and is not recorded. The definition count is tested first because
    // a root without a step has the index UINT32_MAX, which would look later than any copy.
    const bool isSteppedSince =
        root.definitionCount && root.definitionIndex > source->definitionIndex;
    if (source->opcode == EShaderOpcode::Move && root.isValid && !isSteppedSince)
        return AddDependentVars(instruction, index, root, 0, step);
    // The counter may be stepped in another register and then brought back.
    const bool isStepped =
        source->base == &counter_ &&
        (source->opcode == EShaderOpcode::Add || source->opcode == EShaderOpcode::SignedAdd);
    // After r2 = counter + 1, the move counter = r2 becomes the counter's one definition, with the
    // step 1 taken from the addition.
    if (isStepped && counter_.definitionCount == 0 &&
        IsFreeComponent(counter_.reg, counter_.component) &&
        WritesComponent(instruction.GetDestinationOperand(0), counter_.reg, counter_.component))
        StepCounter(source->step, index, step);
    return kSuccess;
}

uint32_t CShaderLoopInformation::RecognizeAdd(
    const CShaderInstruction& instruction, uint32_t index, SStep& step) {
    // The constant may stand on either side. If both sources are immediates, the other one fails
    // the test for a temporary.
    const uint32_t constantSlot = IsImmediate(instruction, 0) ? 0 : 1;
    const SSourceToken token = instruction.GetSourceOperand(1 - constantSlot);
    if (!IsImmediate(instruction, constantSlot) || !IsPlainTemporary(token))
        return kSuccess;
    const uint32_t component = token.GetSelector(0);
    const SShaderLoopInductionVar* source = FindInductionVar(token.number, component);
    // True for an addition that writes back to the component it reads, as long as the body has not
    // written that component before.
    const bool isOwnStep =
        WritesComponent(instruction.GetDestinationOperand(0), token.number, component) &&
        IsFreeComponent(token.number, component);
    const uint32_t constant = GetImmediate(instruction, constantSlot, component);
    const ESourceDataType dataType = instruction.GetSourceDataType(0);
    // An unknown component that steps itself becomes a variable of its own; the destination's
    // other components are not tracked.
    if (!source) {
        if (!isOwnStep)
            return kSuccess;
        SShaderLoopInductionVar variable;
        variable.reg = token.number;
        variable.component = component;
        variable.definitionCount = 1;
        variable.definitionIndex = index;
        variable.dataType = dataType;
        variable.step = constant;
        return AddInductionVar(variable, step);
    }
    // Additions to the counter count only until it is stepped. Signed and unsigned may mix, as
    // their sums have the same bits, but integers and floats may not.
    if (source != &counter_ || !counter_.isValid || counter_.definitionCount != 0 ||
        IsInteger(dataType) != IsInteger(counter_.dataType))
        return kSuccess;
    if (!isOwnStep)
        return AddDependentVars(instruction, index, counter_, constantSlot, step);
    StepCounter(constant, index, step);
    return kSuccess;
}

// The constant must be source 1, since the operands of a division can't be swapped. The new
// variable keeps the divisor as its step.
uint32_t CShaderLoopInformation::RecognizeDivide(
    const CShaderInstruction& instruction, uint32_t index, SStep& step) {
    const SSourceToken token = instruction.GetSourceOperand(0);
    if (!IsImmediate(instruction, 1) || !IsPlainTemporary(token))
        return kSuccess;
    const SShaderLoopInductionVar* source = FindInductionVar(token.number, token.GetSelector(0));
    // Only one level is kept: nothing follows from a variable that itself follows from another.
    if (!source || !source->isValid || source->base)
        return kSuccess;
    return AddDependentVars(instruction, index, *source, 1, step);
}

void CShaderLoopInformation::ComputeTripCount() {
    // Unless all of this holds, the trip count stays empty, which means unknown and not zero.
    if (!counter_.isValid || !counter_.start.IsImmediate() || !counter_.bound.IsImmediate() ||
        !facts_.hasExitTest || counter_.definitionCount != 1)
        return;
    // These pairs let the body run once more when the counter equals the bound: from 0 to 4 by 1
    // that makes five passes, otherwise four.
    const bool includesBound = (counter_.comparison == EComparison::Less &&
                                   counter_.testSelector == ETestSelector::NonZero) ||
                               (counter_.comparison == EComparison::GreaterEqual &&
                                   counter_.testSelector == ETestSelector::Zero);
    const uint32_t start = counter_.start.value;
    const uint32_t bound = counter_.bound.value;
    const uint32_t step = counter_.step;
    switch (counter_.dataType) {
    case ESourceDataType::Float:
        tripCount_ = CountFloatPasses(std::bit_cast<float>(start), std::bit_cast<float>(bound),
            std::bit_cast<float>(step), includesBound);
        break;
    // The casts extend the sign: a start of 0xFFFFFFFF counts as -1, so with step 1 and an
    // exclusive bound of 3 there are four passes.
    case ESourceDataType::Signed:
        tripCount_ = CountIntegerPasses(static_cast<int32_t>(start), static_cast<int32_t>(bound),
            static_cast<int32_t>(step), includesBound, INT32_MAX);
        break;
    case ESourceDataType::Unsigned:
        tripCount_ = CountIntegerPasses(start, bound, step, includesBound, UINT32_MAX);
        break;
    default:
        break;
    }
}

// Looks for the value in the moves directly before the loop.
uint32_t CShaderLoopInformation::FindInitialValue(
    const CShaderInstructionList& instructions, SShaderLoopInductionVar& variable) const {
    CShaderInstruction instruction;
    // Walks backwards so that the write nearest to the loop decides. A loop that starts at
    // instruction 0 has nothing to search.
    for (uint32_t number = facts_.startIndex; number-- > 0;) {
        const uint32_t result = instructions.GetInstruction(number, instruction);
        if (!Succeeded(result))
            return result;
        if (instruction.GetOpcode() != EShaderOpcode::Move)
            break;
        const SDestinationToken destination = instruction.GetDestinationOperand(0);
        if (destination.GetType() != ERegisterType::Temporary ||
            !WritesComponent(destination, variable.reg, variable.component))
            continue;
        // This write decides the value but may clamp it or not happen, so the start stays unknown
        // and older moves no longer matter.
        if (!IsPlainTemporary(destination) || instruction.GetOpcodeToken().IsPredicated())
            break;
        const SSourceToken source = instruction.GetSourceOperand(0);
        // An element counts only when fixed numbers name it; a relative index depends on a
        // register's value.
        const bool isElement = source.GetType() == ERegisterType::ConstantBuffer &&
                               source.HasIndexOffset() && !source.HasRelativeIndex() &&
                               !source.HasSecondRelativeIndex();
        if (source.GetType() == ERegisterType::Immediate)
            variable.start =
                SLoopValue::FromImmediate(GetImmediate(instruction, 0, variable.component));
        else if (source.IsReplicating() &&
                 (isElement || source.GetType() == ERegisterType::DirectConstant))
            variable.start = {source, 0, isElement ? instruction.GetSourceIndexOffset(0) : 0};
        break;
    }
    return kSuccess;
}

uint32_t CShaderLoopInformation::FinishInductionVariables(
    const CShaderInstructionList& instructions) {
    // Variables that step themselves come first, because their copies take over the bound below.
    for (SShaderLoopInductionVar& variable : inductionVars_) {
        if (!variable.isValid || variable.base)
            continue;
        const uint32_t result = FindInitialValue(instructions, variable);
        if (!Succeeded(result))
            return result;
        // Unsigned wrap-around makes this right for negative steps too: start 10, step 0xFFFFFFFF
        // and 4 passes give 6. Floats get no bound, as repeated rounding may lead elsewhere than
        // one multiplication.
        if (variable.start.IsImmediate() && tripCount_ && IsInteger(variable.dataType))
            variable.bound =
                SLoopValue::FromImmediate(variable.start.value + *tripCount_ * variable.step);
    }
    // One pass over the list is enough, since a base never follows from another variable itself.
    for (SShaderLoopInductionVar& variable : inductionVars_) {
        if (!variable.base)
            continue;
        const SShaderLoopInductionVar& base = *variable.base;
        // A variable falls with its base, so none that survives the removal below points to a
        // removed one.
        variable.isValid &= base.isValid;
        if (variable.opcode != EShaderOpcode::Move)
            continue;
        // Replaces the 0 that AddDependentVars stored for a copy; sums and quotients keep their
        // own constant.
        variable.step = base.step;
        variable.bound = base.bound;
        // A copy that is made before its base is stepped stays one step behind it.
        if (variable.definitionIndex < base.definitionIndex && base.bound.IsImmediate() &&
            IsInteger(base.dataType))
            variable.bound.value -= base.step;
    }
    // The position moves on before the removal, so it never rests on a removed element.
    for (auto position = inductionVars_.Begin(); position != inductionVars_.End();) {
        const auto variable = position++;
        if (!(*variable).isValid)
            inductionVars_.Remove(variable);
    }
    return kSuccess;
}

} // namespace Dovr3D
