/*
 * Turns a comparison of doubles into flag bits first and a 32-bit mask afterwards. Operand setup
 * fixes the sizes: with a register count of 2, each source has two registers and the destination
 * one. Emission then compares register by register into the flag of fixed destination 0, and only
 * after both halves are done expands that flag to all ones or 0 for the eight channels.
 */
#include "dovr3d/compiler/lir/channel_serial/double_comparison.h"

#include "dovr3d/compiler/lir/channel_serial/double_emitter.h"

namespace Dovr3D {

uint32_t CVorn7CSComparisonDPInstruction::SetUpOperands() {
    if (!Is(EAluOpcode::DCMP))
        return kInvalidRequest;
    const uint32_t result = AllocateOperandTables(
        {.sources = 2, .fixedDestinations = 1, .destinations = 1, .immediates = 2});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(0, GetRegisterCount());
    SetSourceRegisterCount(1, GetRegisterCount());
    SetDestinationRegisterCount(0, GetRegisterCount() / 2);
    return AllocateRegisterArrays();
}

uint32_t CVorn7CSComparisonDPInstruction::GetMaskedPlacement(uint32_t) const {
    // Quarters 0 to 3 each have a placement of their own; a higher number falls back to the one
    // for whole registers.
    return GetQuarter() > 3 ? kWholePlacement : kQuarterPlacement + GetQuarter();
}

uint32_t CVorn7CSComparisonDPInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const EUCondition condition = ToEUCondition(GetConditionalModifier());
    if (condition == EUCondition::None || condition == EUCondition::Deferred)
        return kInvalidRequest;
    const uint32_t flag = FixedDestinationRegister(0);
    CDoubleEmitter emitter(context, *this);
    emitter.KeepDenormals();
    emitter.ForEachRegister([&](CNativeEmitter::SExecution execution, uint32_t index) {
        // The compare writes to the null register, so the flag is its only result. The second pass
        // covers channels 4 to 7 and leaves the bits of the first four alone.
        execution.condition = condition;
        execution.flag = flag;
        emitter.Emit(EUOpcode::Cmp, execution, NullRegister(EUType::DF),
            emitter.GetDouble(0, index), emitter.GetDouble(1, index));
    });
    const SNativeOperand result = emitter.GetDestination(0);
    emitter.Move({}, result, Immediate(~0u));
    // Where the flag is set, the ones just moved in stay; elsewhere 0 is taken. An immediate can
    // only be the second operand, hence the separate move before.
    emitter.Emit(EUOpcode::Sel, {.predicate = EUPredicate::Normal, .flag = flag}, result, result,
        Immediate(0));
    return emitter.GetResult();
}

} // namespace Dovr3D
