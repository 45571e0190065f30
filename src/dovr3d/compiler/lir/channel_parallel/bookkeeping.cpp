#include "dovr3d/compiler/lir/channel_parallel/bookkeeping.h"

#include <algorithm>

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

uint32_t CBookkeepingInstruction::SetUpOperands() {
    if (!CVectorEmitter::HasWidth(GetSimdWidth()))
        return kInvalidRequest;
    const uint32_t result = AllocateOperandTables({.fixedSources = operation_.isPredicated,
        .sources = operation_.hasSource,
        .fixedDestinations = operation_.condition != EUCondition::None,
        .destinations = operation_.hasResult,
        .immediates = 1});
    if (!Succeeded(result))
        return result;
    if (operation_.hasSource)
        SetSourceRegisterCount(0, registerCount_);
    if (operation_.hasResult)
        SetDestinationRegisterCount(0, registerCount_);
    return AllocateRegisterArrays();
}

void CBookkeepingInstruction::KeepRest(
    CVorn4CodeGeneratorContext& context, CVectorEmitter& emitter) const {
    if (!GetAddedSourceCount())
        return;
    const uint32_t perRegister = context.GetChannelsPerRegister();
    const SReadSlot& old = Source(GetSourceCount() - 1);
    for (uint32_t i = 0; i < old.count; ++i) {
        const SNativeOperand from = emitter.GetRegister(RegistersOf(old)[i]);
        const SNativeOperand to = emitter.GetDestination(0, i);
        if (from.number == to.number && from.element == to.element)
            continue;
        const uint32_t before = std::min(i * perRegister, GetSimdWidth());
        const uint32_t computed = std::min(GetSimdWidth() - before, perRegister);
        if (computed) {
            emitter.EmitVector(
                EUOpcode::Mov, {.channels = computed}, to.Masked(old.neededMask), from);
        }
        if (computed < perRegister) {
            emitter.EmitVector(EUOpcode::Mov, {.channels = perRegister - computed},
                to.Skip(computed), from.Skip(computed));
        }
    }
}

// Whether the instruction would move a register onto itself.
bool CBookkeepingInstruction::IsInPlace() const {
    if (operation_.native != EUOpcode::Mov || !operation_.hasSource || passState.writesPayload ||
        SourceRegisters(0)[0] != DestinationRegisters(0)[0])
        return false;
    for (uint32_t i = 0; i < CVectorEmitter::kComponents; ++i) {
        const bool isWritten = Destination(0).GetEffectiveMask() >> i & 1;
        if (isWritten && GetSelector(Source(0).swizzle, i) != i)
            return false;
    }
    return true;
}

uint32_t CBookkeepingInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const auto& [native, hasSource, hasImmediate, type, condition, hasResult, isPredicated] =
        operation_;
    CVectorEmitter emitter(context, *this);
    emitter.KeepPreviousFlag();
    KeepRest(context, emitter);
    const SNativeOperand result = hasResult ? emitter.GetResultPlace(0, type) : NullRegister(type);
    if (IsInPlace() || !result.writeMask)
        return emitter.GetResult();

    CNativeEmitter::SExecution execution = emitter.IfPredicated(emitter.GetWhole());
    if (condition != EUCondition::None) {
        execution.condition = condition;
        execution.flag = FixedDestinationRegister(0);
    }
    const SNativeOperand immediate = Immediate(hasImmediate ? GetImmediate(0) : 0, type);
    if (!hasSource)
        emitter.EmitVector(native, execution, result, immediate);
    else if (!hasImmediate)
        emitter.EmitVector(native, execution, result, emitter.GetVector(0, type));
    else
        emitter.EmitVector(native, execution, result, emitter.GetVector(0, type), immediate);
    return emitter.GetResult();
}

} // namespace Dovr3D
