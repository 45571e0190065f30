// Arithmetic on vectors, as far as all generations compute it in the same way.

#include "dovr3d/compiler/lir/channel_parallel/alu.h"
#include "dovr3d/compiler/lir/channel_parallel/inverse_trigonometry.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

namespace {

using SExecution = CNativeEmitter::SExecution;

// Emits one instruction. The steps return nothing: errors gather in the emitter, and Emit asks it
// for the result once at the end.
class CAluEmission {
public:
    CAluEmission(CVorn4CodeGeneratorContext& context, const CVorn4CPALUInstruction& instruction)
        : instruction_(instruction),
          operation_(GetParallelOperation(instruction.GetParallelOpcode())),
          emitter_(context, instruction) {}

    uint32_t Emit();

private:
    void Compute();
    void Multiply();
    void MultiplyAdd();

    const CVorn4CPALUInstruction& instruction_;
    const SParallelOperation& operation_;
    CVectorEmitter emitter_;
};

// Only the forms listed here are computed. Another one, such as DotProduct, is refused, so it has
// to be handled before control gets here.
uint32_t CAluEmission::Emit() {
    switch (operation_.form) {
    case EAluForm::MoveImmediate:
    case EAluForm::OneSource:
    case EAluForm::TwoSources:
    case EAluForm::ThreeSources:
    case EAluForm::Select:
        Compute();
        break;
    case EAluForm::WideProduct:
        Multiply();
        break;
    case EAluForm::MultiplyAdd:
        MultiplyAdd();
        break;
    default:
        return kInvalidRequest;
    }
    return emitter_.GetResult();
}

// Emits one vector operation with one to three operands. A mathematical function with a single
// operand gets the null register as its second.
void CAluEmission::Compute() {
    const bool isMove = operation_.form == EAluForm::MoveImmediate;
    // Only floats can be saturated, so a saturated move is one of floats.
    const bool isSaturatedMove = isMove && instruction_.IsDestinationSaturated(0);
    // Source and result change to float together. If only one did, the "mov" would convert the
    // bits of the immediate instead of copying them.
    const EUType type = isSaturatedMove ? EUType::F : operation_.type;
    const EUOpcode native = isMove ? EUOpcode::Mov : operation_.native;
    const SNativeOperand result =
        emitter_.GetResultPlace(0, isSaturatedMove ? EUType::F : operation_.resultType);
    // This comes before the check of the mask, so it also happens when there is nothing to
    // compute.
    emitter_.KeepPreviousValue();
    if (!result.writeMask)
        return;

    // For a select the flag chooses between the sources, so IfChosen adds it to the execution.
    SExecution execution = emitter_.ForResult(emitter_.GetWhole());
    if (operation_.form == EAluForm::Select)
        execution = emitter_.IfChosen(execution);
    execution.condition = operation_.condition;
    execution.function = operation_.function;
    const auto get = [&](uint32_t operand) {
        return emitter_.GetOperand(operation_, operand, type);
    };
    // For 2 × 3 + 4 the operands are 2, 3 and 4, and "mad" gets them as 4, 2, 3.
    if (native == EUOpcode::Mad) // adds its first source to the product of the others
        emitter_.EmitVector(native, execution, result, get(2), get(0), get(1));
    else if (operation_.operandCount == 3)
        emitter_.EmitVector(native, execution, result, get(0), get(1), get(2));
    else if (operation_.operandCount == 2)
        emitter_.EmitVector(native, execution, result, get(0), get(1));
    else if (native == EUOpcode::Math)
        emitter_.EmitVector(native, execution, result, get(0), NullRegister(EUType::F));
    else
        emitter_.EmitVector(native, execution, result, get(0));
}

// "mul" begins a product of doublewords and "mach" completes it: the accumulator then has all of
// it.
void CAluEmission::Multiply() {
    const EUType type = operation_.type;
    SNativeOperand first = emitter_.GetOperand(operation_, 0, type);
    SNativeOperand second = emitter_.GetOperand(operation_, 1, type);
    // A native instruction with two sources takes an immediate only as its last one. Exchanging
    // the factors does not change the product.
    if (first.IsImmediate())
        std::swap(first, second);
    emitter_.ComputeTwoResults(type, [&](const SNativeOperand& high) {
        // The "mul" runs for the whole vector, and only the "mach" that writes the high half is
        // predicated. For 0x10000 × 0x10000 the high half is 1 and the low half 0.
        SExecution completion = emitter_.IfPredicated(emitter_.GetWhole());
        completion.writesAccumulator = true;
        emitter_.EmitVector(EUOpcode::Mul, emitter_.GetWhole(),
            CVectorEmitter::GetAccumulator(high), first, second);
        emitter_.EmitVector(EUOpcode::Mach, completion, high, first, second);
    });
}

// Keeps the product in the accumulator and adds the third operand to it, so no temporary register
// is needed. The three instructions must stay in this order, with nothing between them that writes
// the accumulator.
void CAluEmission::MultiplyAdd() {
    const EUType type = operation_.type;
    const SNativeOperand result = emitter_.GetResultPlace(0, type);
    const SNativeOperand accumulator = CVectorEmitter::GetAccumulator(result);
    const SNativeOperand first = emitter_.GetOperand(operation_, 0, type);
    const SNativeOperand second = emitter_.GetOperand(operation_, 1, type);
    emitter_.KeepPreviousValue();
    emitter_.EmitVector(EUOpcode::Mul, emitter_.GetWhole(), accumulator, first, second);
    // A float product is complete after "mul". For integers "mach" has to follow; its high half
    // goes to the null register, since only the accumulator is of use. The null register is placed
    // at the element of the result, from which the accumulator was chosen too.
    if (type != EUType::F) {
        SExecution completion = emitter_.GetWhole();
        completion.writesAccumulator = true;
        emitter_.EmitVector(
            EUOpcode::Mach, completion, NullRegister(type).Skip(result.element), first, second);
    }
    // Only this last step writes the result, so it alone uses the execution made for the result.
    emitter_.EmitVector(EUOpcode::Add, emitter_.ForResult(emitter_.GetWhole()), result, accumulator,
        emitter_.GetOperand(operation_, 2, type));
}

// Reads one byte, in a single channel.
uint32_t EmitReadElement(
    CVorn4CodeGeneratorContext& context, const CVorn4CPALUInstruction& instruction) {
    // This path emits a plain move and has no way to write to a payload, so it refuses such a
    // request.
    if (instruction.passState.writesPayload)
        return kInvalidRequest;
    CNativeEmitter emitter(context, instruction);
    // The source register is seen as unsigned bytes, and the source's subregister is the index: 5
    // takes the sixth byte. The move converts it to the type of the destination.
    const SNativeOperand bytes = emitter.GetRegister(instruction.SourceRegisters(0)[0], EUType::UB);
    emitter.Move({.channels = 1, .saturates = instruction.IsDestinationSaturated(0)},
        emitter.GetDestination(0), bytes.Skip(instruction.Source(0).subRegister).ForAllChannels());
    return emitter.GetResult();
}

} // namespace

// These two forms have emitters of their own; the rest goes through CAluEmission, which refuses
// what it does not know.
uint32_t CVorn4CPALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    switch (GetParallelOperation(GetParallelOpcode()).form) {
    case EAluForm::InverseTrigonometry:
        return EmitInverseTrigonometry(context, *this);
    case EAluForm::ReadElement:
        return EmitReadElement(context, *this);
    default:
        return CAluEmission(context, *this).Emit();
    }
}

} // namespace Dovr3D
