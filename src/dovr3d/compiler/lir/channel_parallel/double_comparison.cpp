/*
 * Compares doubles and delivers the outcome both as a flag and as 32-bit answers. EmitCode sets
 * the flag, builds one double for yes and one for no in the work register, selects between them
 * and copies the lower halves to destination 0. SetUpOperands reserves the work register as
 * destination 1, and the test comes from the base class.
 */
#include "dovr3d/compiler/lir/channel_parallel/double_comparison.h"

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

uint32_t CVorn7CPComparisonDPInstruction::SetUpOperands() {
    if (!Is(EParallelOpcode::DCMP) || !CVectorEmitter::HasWidth(GetSimdWidth()))
        return kInvalidRequest;
    const uint32_t result = AllocateOperandTables(
        {.sources = 2, .fixedDestinations = 1, .destinations = 2, .immediates = 2});
    if (!Succeeded(result))
        return result;
    // One loop serves both kinds, as there are two of each. Only the sources can span several
    // registers.
    for (uint32_t i = 0; i < 2; ++i) {
        SetSourceRegisterCount(i, registerCount_);
        SetDestinationRegisterCount(i, 1);
    }
    return AllocateRegisterArrays();
}

uint32_t CVorn7CPComparisonDPInstruction::GetMaskedPlacement(uint32_t destination) const {
    // EmitCode fills all four components of destination 1, so that register is never placed as a
    // quarter.
    const bool isPart = !IsFixedRegisterWrittenSlot(destination) && !GetQuarter();
    return isPart ? kQuarterPlacement : kWholePlacement;
}

// The flag has bits for doubles, not for components, so it cannot guard a move of doublewords.
// Instead it selects between two doubles whose lower halves are the answers.
uint32_t CVorn7CPComparisonDPInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    constexpr uint32_t kX = 1, kY = 2, kZW = 12;
    constexpr uint32_t kFirstDouble = SEUSwizzle{0, 1, 0, 1}.Pack();
    constexpr uint32_t kSecondDouble = SEUSwizzle{2, 3, 2, 3}.Pack();
    constexpr uint32_t kLowerHalves = SEUSwizzle{0, 2, 0, 2}.Pack();
    // Above a lower half of all ones this gives the largest finite double; all ones here too would
    // give a NaN.
    constexpr uint32_t kUpperHalfOfLargest = 0x7FEFFFFF;

    const EUCondition condition = ToEUCondition(GetConditionalModifier());
    if (condition == EUCondition::None)
        return kInvalidRequest;
    CVectorEmitter emitter(context, *this);
    emitter.KeepDenormals();
    emitter.KeepPreviousValue();

    CNativeEmitter::SExecution all = emitter.GetWhole();
    all.mask = CNativeEmitter::EMask::All;
    CNativeEmitter::SExecution doubles = all;
    doubles.channels = emitter.GetDoubleChannels(GetSimdWidth());
    doubles.flag = FixedDestinationRegister(0);

    // Working on a copy keeps the condition out of the select, which reuses the channels and the
    // flag.
    CNativeEmitter::SExecution comparison = doubles;
    comparison.condition = condition;
    emitter.EmitVector(EUOpcode::Cmp, comparison, NullRegister(EUType::DF),
        emitter.GetVector(0, EUType::DF), emitter.GetVector(1, EUType::DF));

    const SNativeOperand answers = emitter.GetDestination(1);
    emitter.EmitVector(EUOpcode::Mov, all, answers.Masked(kX), Immediate(~0u));
    emitter.EmitVector(EUOpcode::Mov, all, answers.Masked(kY), Immediate(kUpperHalfOfLargest));
    emitter.EmitVector(EUOpcode::Mov, all, answers.Masked(kZW), Immediate(0));
    CNativeEmitter::SExecution selection = doubles;
    selection.predicate = EUPredicate::Normal;
    const SNativeOperand pair = answers.As(EUType::DF);
    // Each double becomes xy, the yes, where its flag is set, else zw, the no.
    emitter.EmitVector(
        EUOpcode::Sel, selection, pair, pair.Swizzled(kFirstDouble), pair.Swizzled(kSecondDouble));
    // If only the first comparison holds, x is all ones and z is 0, so xzxz offers ones, 0, ones,
    // 0 to the result's mask.
    emitter.EmitVector(EUOpcode::Mov, emitter.GetWhole(), emitter.GetResultPlace(0, EUType::UD),
        answers.Swizzled(kLowerHalves));
    return emitter.GetResult();
}

} // namespace Dovr3D
