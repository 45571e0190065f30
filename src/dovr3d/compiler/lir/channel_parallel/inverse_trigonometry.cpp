#include "dovr3d/compiler/lir/channel_parallel/inverse_trigonometry.h"

#include <algorithm>
#include <array>
#include <bit>
#include <span>

#include "dovr3d/compiler/lir/channel_parallel/alu.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

namespace {

using SExecution = CNativeEmitter::SExecution;

// The operands that a step of the computation can name: first the temporary registers, then the
// accumulator and a constant. The hardware's functions (square root, reciprocal) compute in U and Q
// alone.
enum EPlace : uint8_t { U, Q, U2, U4, A, B, Accumulator, Constant };
static_assert(Accumulator == kInverseTrigonometryRegisters);

// One step of the computation, a native instruction. "mac" adds the product of its sources to the
// accumulator.
struct SStep {
    EUOpcode native;
    EPlace result;
    EPlace first;
    EPlace second;
    float constant = 0;
};

constexpr SStep Load(float constant) {
    return {EUOpcode::Mov, Accumulator, Constant, Constant, constant};
}
constexpr SStep Multiply(EPlace result, EPlace first, EPlace second) {
    return {EUOpcode::Mul, result, first, second};
}
constexpr SStep MultiplyAdd(EPlace result, EPlace first, EPlace second) {
    return {EUOpcode::Mac, result, first, second};
}
constexpr SStep MultiplyAdd(EPlace result, EPlace first, float factor) {
    return {EUOpcode::Mac, result, first, Constant, factor};
}

// With u = 1 − |x| the arc cosine is A / √(2u).
constexpr SStep kArcCosine[] = {
    Multiply(U2, U, U),
    Load(0.16391061f),
    MultiplyAdd(A, U, 0.047654245f),
    Multiply(U4, U2, U2),
    Load(-0.005516444f),
    MultiplyAdd(B, U, 0.015098966f),
    Load(-7.239284e-6f),
    MultiplyAdd(Accumulator, U, 2.0002916f),
    MultiplyAdd(Accumulator, A, U2),
    MultiplyAdd(A, B, U4),
    {EUOpcode::Mul, Q, U, Constant, 2.0f},
};
// The arc cosine of a number from this one up to 1 counts as 0.
constexpr float kLargestCosine = 0.999998f;
constexpr float kPi = 3.1415925f;

// For u up to 1 the arc tangent is B / Q.
constexpr SStep kArcTangent[] = {
    Multiply(U2, U, U),
    Load(0.00202308f),
    MultiplyAdd(A, U, -0.000121387f),
    Load(1.12158f),
    MultiplyAdd(B, U, 0.395889f),
    Multiply(U4, U2, U2),
    Load(0.182569f),
    MultiplyAdd(Accumulator, U, -0.0149145f),
    MultiplyAdd(A, A, U2),
    Load(1.0f),
    MultiplyAdd(Accumulator, U, 0.636918f),
    MultiplyAdd(Accumulator, B, U2),
    MultiplyAdd(Q, A, U4),
    Load(0.63693f),
    MultiplyAdd(A, U, 0.787997f),
    Load(1.0e-14f),
    MultiplyAdd(Accumulator, U, 1.0f),
    MultiplyAdd(Accumulator, A, U2),
    MultiplyAdd(B, U4, 0.185696f),
};
constexpr float kHalfPi = 1.5707964f;

constexpr SNativeOperand Float(float value) {
    return Immediate(std::bit_cast<uint32_t>(value), EUType::F);
}

constexpr SNativeOperand Negate(SNativeOperand operand) {
    operand.isNegated = !operand.isNegated;
    return operand;
}

class CInverseTrigonometry {
public:
    CInverseTrigonometry(
        CVorn4CodeGeneratorContext& context, const CVorn4CPALUInstruction& instruction);

    uint32_t Emit();

private:
    void ComputeArcCosine();
    void ComputeArcTangent();
    void Run(std::span<const SStep> steps);
    void Apply(EUMathFunction function, EPlace place, const SExecution& execution);
    // Sets the flag where `value` compared with the limit meets the condition.
    void Compare(const SNativeOperand& value, EUCondition condition, float limit);
    SExecution IfFlag(bool isSet) const;

    const CVorn4CPALUInstruction& instruction_;
    CVectorEmitter emitter_;
    const SExecution whole_;
    std::array<SNativeOperand, kInverseTrigonometryRegisters> places_;
    SNativeOperand source_;
    SNativeOperand magnitude_;
    SNativeOperand result_;
};

CInverseTrigonometry::CInverseTrigonometry(
    CVorn4CodeGeneratorContext& context, const CVorn4CPALUInstruction& instruction)
    : instruction_(instruction), emitter_(context, instruction), whole_(emitter_.GetWhole()),
      source_(emitter_.GetVector(0, EUType::F)), magnitude_(source_) {
    magnitude_.isAbsolute = true;
    magnitude_.isNegated = false;
    const auto registers = instruction.DestinationRegisters(1);
    for (uint32_t i = 0; i < places_.size(); ++i)
        places_[i] = emitter_.GetRegister(registers[i], EUType::F);
    // The hardware's functions read their source from the beginning of a native register, so
    // registers that begin there go first. Otherwise the order stays. std::stable_partition would
    // allocate.
    auto first = places_.begin();
    for (auto place = first; place != places_.end(); ++place) {
        if (place->element == 0)
            std::rotate(first++, place, place + 1);
    }
    result_ = places_[A];
}

uint32_t CInverseTrigonometry::Emit() {
    emitter_.KeepPreviousValue();
    if (instruction_.Is(EParallelOpcode::FACOS))
        ComputeArcCosine();
    else
        ComputeArcTangent();
    emitter_.EmitVector(
        EUOpcode::Mov, emitter_.ForResult(whole_), emitter_.GetResultPlace(0, EUType::F), result_);
    return emitter_.GetResult();
}

void CInverseTrigonometry::ComputeArcCosine() {
    emitter_.EmitVector(EUOpcode::Add, whole_, places_[U], Negate(magnitude_), Float(1.0f));
    Run(kArcCosine);
    Apply(EUMathFunction::SquareRoot, Q, whole_);
    Apply(EUMathFunction::Reciprocal, Q, whole_);
    emitter_.EmitVector(EUOpcode::Mul, whole_, result_, places_[A], places_[Q]);
    Compare(magnitude_, EUCondition::Less, kLargestCosine);
    emitter_.EmitVector(EUOpcode::Mov, IfFlag(false), result_, Float(0.0f));
    Compare(source_, EUCondition::LessEqual, 0.0f);
    emitter_.EmitVector(EUOpcode::Add, IfFlag(true), result_, Negate(result_), Float(kPi));
}

void CInverseTrigonometry::ComputeArcTangent() {
    // The arc tangent of a number above 1 is a right angle less that of its reciprocal.
    emitter_.EmitVector(EUOpcode::Mov, whole_, places_[U], magnitude_);
    Compare(places_[U], EUCondition::Greater, 1.0f);
    Apply(EUMathFunction::Reciprocal, U, IfFlag(true));
    Run(kArcTangent);
    Apply(EUMathFunction::Reciprocal, Q, whole_);
    emitter_.EmitVector(EUOpcode::Mul, whole_, result_, places_[B], places_[Q]);
    emitter_.EmitVector(EUOpcode::Add, IfFlag(true), result_, Negate(result_), Float(kHalfPi));
    Compare(source_, EUCondition::LessEqual, 0.0f);
    emitter_.EmitVector(EUOpcode::Mov, IfFlag(true), result_, Negate(result_));
}

void CInverseTrigonometry::Run(std::span<const SStep> steps) {
    for (auto step = steps.begin(); step != steps.end(); ++step) {
        // The accumulator must lie in the same half of its register as the place that takes the sum
        // in the end.
        const auto last = std::find_if(
            step, steps.end(), [](const SStep& later) { return later.result != Accumulator; });
        const auto get = [&](EPlace place) {
            return place == Constant      ? Float(step->constant)
                   : place == Accumulator ? CVectorEmitter::GetAccumulator(places_[last->result])
                                          : places_[place];
        };
        if (step->native == EUOpcode::Mov)
            emitter_.EmitVector(step->native, whole_, get(step->result), get(step->first));
        else
            emitter_.EmitVector(
                step->native, whole_, get(step->result), get(step->first), get(step->second));
    }
}

void CInverseTrigonometry::Apply(
    EUMathFunction function, EPlace place, const SExecution& execution) {
    SExecution math = execution;
    math.function = function;
    emitter_.Emit(EUOpcode::Math, math, places_[place], places_[place], NullRegister(EUType::F));
}

void CInverseTrigonometry::Compare(
    const SNativeOperand& value, EUCondition condition, float limit) {
    SExecution execution = whole_;
    execution.condition = condition;
    execution.flag = instruction_.FixedDestinationRegister(0);
    emitter_.EmitVector(EUOpcode::Cmp, execution, NullRegister(EUType::F), value, Float(limit));
}

SExecution CInverseTrigonometry::IfFlag(bool isSet) const {
    SExecution execution = whole_;
    execution.predicate = EUPredicate::Normal;
    execution.isPredicateInverted = !isSet;
    execution.flag = instruction_.FixedDestinationRegister(0);
    return execution;
}

} // namespace

uint32_t EmitInverseTrigonometry(
    CVorn4CodeGeneratorContext& context, const CVorn4CPALUInstruction& instruction) {
    return CInverseTrigonometry(context, instruction).Emit();
}

} // namespace Dovr3D
