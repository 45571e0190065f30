#include "dovr3d/compiler/lir/channel_parallel/alu_vorn6.h"

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

class CMathEmission {
public:
    CMathEmission(CVorn4CodeGeneratorContext& context, const CVorn4CPALUInstruction& instruction)
        : instruction_(instruction),
          operation_(GetParallelOperation(instruction.GetParallelOpcode())),
          emitter_(context, instruction), result_(emitter_.GetResultPlace(0, operation_.type)) {}

    uint32_t Emit();

private:
    SNativeOperand GetSource(uint32_t source);
    // Puts into the accumulators what the mathematical function will overwrite.
    void Save();
    void Restore(const SExecution& execution, uint32_t components);
    template <class Action>
    void ForEachNativeResult(Action action);

    const CVorn4CPALUInstruction& instruction_;
    const SParallelOperation& operation_;
    CVectorEmitter emitter_;
    const SNativeOperand result_;
};

template <class Action>
void CMathEmission::ForEachNativeResult(Action action) {
    const bool hasTwo = operation_.function == EUMathFunction::SineAndCosine;
    SNativeOperand place = result_.As(EUType::UD).Masked(kAllChannels);
    for (uint32_t i = 0; i <= uint32_t{hasTwo}; ++i) {
        action(place, CVectorEmitter::GetAccumulator(place, i));
        ++place.number;
    }
}

uint32_t CMathEmission::Emit() {
    emitter_.KeepPreviousValue();
    if (!result_.writeMask)
        return emitter_.GetResult();
    const SNativeOperand first = GetSource(0);
    const SNativeOperand second =
        operation_.operandCount > 1 ? GetSource(1) : NullRegister(EUType::F);
    // The mathematical function overwrites components outside its result, too. They are restored if
    // somebody reads them.
    uint32_t unwritten = result_.writeMask ^ kAllChannels;
    if (operation_.function != EUMathFunction::SineAndCosine) {
        const uint32_t added = instruction_.GetAddedSourceCount();
        unwritten &=
            added ? instruction_.Source(instruction_.GetSourceCount() - added).neededMask : 0u;
    }
    if (unwritten || instruction_.IsPredicated())
        Save();

    SExecution execution = emitter_.GetWhole();
    execution.function = operation_.function;
    execution.saturates = instruction_.IsDestinationSaturated(0);
    emitter_.Emit(EUOpcode::Math, execution, result_, first, second);

    if (instruction_.IsPredicated()) {
        SExecution elsewhere = emitter_.IfPredicated(emitter_.GetWhole());
        elsewhere.isPredicateInverted = !elsewhere.isPredicateInverted;
        Restore(elsewhere, kAllChannels);
    }
    if (unwritten)
        Restore(emitter_.GetWhole(), unwritten);
    return emitter_.GetResult();
}

// A mathematical function reads its sources from the beginning of a native register.
SNativeOperand CMathEmission::GetSource(uint32_t source) {
    const SNativeOperand vector = emitter_.GetVector(source, operation_.type);
    if (vector.IsImmediate() || !vector.element)
        return vector;
    const SNativeOperand aligned = emitter_.GetTemporary(source, 0, operation_.type);
    SExecution execution = emitter_.GetWhole();
    execution.mask = EMask::All;
    emitter_.EmitVector(EUOpcode::Mov, execution, aligned, vector);
    return aligned;
}

void CMathEmission::Save() {
    ForEachNativeResult([&](const SNativeOperand& place, const SNativeOperand& accumulator) {
        emitter_.EmitVector(EUOpcode::Mov, emitter_.GetWhole(), accumulator, place);
    });
}

void CMathEmission::Restore(const SExecution& execution, uint32_t components) {
    ForEachNativeResult([&](const SNativeOperand& place, const SNativeOperand& accumulator) {
        emitter_.EmitVector(EUOpcode::Mov, execution, place.Masked(components), accumulator);
    });
}

} // namespace

uint32_t CVorn6CPALUInstruction::SetUpOperands() {
    return IsFromGeneration7(GetParallelOpcode()) ? kInvalidRequest
                                                  : CVorn4CPALUInstruction::SetUpOperands();
}

uint32_t CVorn6CPALUInstruction::GetTemporaryRegisterCount() const {
    if (!IsExtendedMath())
        return CVorn4CPALUInstruction::GetTemporaryRegisterCount();
    const uint32_t sources = GetParallelOperation(GetParallelOpcode()).operandCount;
    return GetSimdWidth() == CVectorEmitter::kComponents ? 2 * sources : 0;
}

uint32_t CVorn6CPALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return IsExtendedMath() ? CMathEmission(context, *this).Emit()
                            : CVorn4CPALUInstruction::EmitCode(context);
}

} // namespace Dovr3D
