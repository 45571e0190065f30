#include "dovr3d/compiler/lir/channel_parallel/alu_vorn7.h"

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

namespace {

using SExecution = CNativeEmitter::SExecution;

uint32_t EmitCarryArithmetic(
    CVorn4CodeGeneratorContext& context, const CVorn4CPALUInstruction& instruction) {
    constexpr EUType kType = EUType::UD;
    const EUOpcode native = GetParallelOperation(instruction.GetParallelOpcode()).native;
    CVectorEmitter emitter(context, instruction);
    emitter.ComputeTwoResults(kType, [&](const SNativeOperand& sum) {
        SExecution execution = emitter.IfPredicated(emitter.GetWhole());
        execution.writesAccumulator = true;
        emitter.EmitVector(
            native, execution, sum, emitter.GetVector(0, kType), emitter.GetVector(1, kType));
    });
    return emitter.GetResult();
}

uint32_t EmitBitFieldInsert(
    CVorn4CodeGeneratorContext& context, const CVorn4CPALUInstruction& instruction) {
    enum { Width, Offset, Value, Base };
    constexpr EUType kType = EUType::UD;
    CVectorEmitter emitter(context, instruction);
    const SNativeOperand result = emitter.GetResultPlace(0, kType);
    const SExecution execution = emitter.IfPredicated(emitter.GetWhole());
    emitter.KeepPreviousValue();
    // "bfi1" puts the field's mask into the destination, "bfi2" the field itself.
    emitter.EmitVector(EUOpcode::Bfi1, execution, result, emitter.GetVector(Width, kType),
        emitter.GetVector(Offset, kType));
    emitter.EmitVector(EUOpcode::Bfi2, execution, result, result, emitter.GetVector(Value, kType),
        emitter.GetVector(Base, kType));
    return emitter.GetResult();
}

} // namespace

uint32_t CVorn7CPALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    switch (GetParallelOperation(GetParallelOpcode()).form) {
    case EAluForm::CarryArithmetic:
        return EmitCarryArithmetic(context, *this);
    case EAluForm::BitFieldInsert:
        return EmitBitFieldInsert(context, *this);
    default:
        return CVorn4CPALUInstruction::EmitCode(context);
    }
}

} // namespace Dovr3D
