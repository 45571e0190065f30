/*
 * Lays out the operands of arithmetic on doubles and of conversions between doubles and 32-bit
 * values, and emits their code. SetUpOperands fixes the register counts that the emission relies
 * on, and EmitCode then picks one of four paths in CDoubleEmission by opcode. Doubles are handled
 * register by register. A conversion goes through a temporary, destination 1, in which 32-bit
 * values lie as far apart as doubles do.
 */
#include "dovr3d/compiler/lir/channel_serial/double_alu.h"

#include "dovr3d/compiler/lir/channel_serial/double_emitter.h"

namespace Dovr3D {

using enum EAluOpcode;

// Rests on the order of EAluOpcode: DTOU has to lie between DTOF and DTOI, and no other opcode
// may.
bool CVorn7CSALUDPInstruction::IsFromDouble() const {
    return IsBetween(GetAluOpcode(), DTOF, DTOI);
}

// Depends on the enumeration in the same way, with UTOD between FTOD and ITOD.
bool CVorn7CSALUDPInstruction::IsToDouble() const {
    return IsBetween(GetAluOpcode(), FTOD, ITOD);
}

uint32_t CVorn7CSALUDPInstruction::SetUpOperands() {
    constexpr uint32_t kTemporaryRegisters = 2;
    const uint32_t doubles = GetRegisterCount();
    // A 32-bit value takes half the room of a double, so eight doubles fill two registers and
    // eight singles one.
    const uint32_t singles = doubles / 2;
    uint32_t sources = 1;
    switch (GetAluOpcode()) {
    case DMOV:
    case DTOF:
    case DTOU:
    case DTOI:
    case FTOD:
    case UTOD:
    case ITOD:
        break;
    case DADD:
    case DMUL:
    case DMIN:
    case DMAX:
        sources = 2;
        break;
    case DMAD:
    case DMOVC:
        sources = 3;
        break;
    default:
        return kInvalidRequest;
    }
    const bool isConversion = IsFromDouble() || IsToDouble();
    // DMOVC needs the fixed destination for the flag into which its condition goes. The second
    // destination of a conversion is its temporary.
    const uint32_t result = AllocateOperandTables({.sources = sources,
        .fixedDestinations = Is(DMOVC),
        .destinations = isConversion ? 2u : 1u,
        .immediates = sources});
    if (!Succeeded(result))
        return result;
    // The condition of DMOVC is a 32-bit value, unlike the two doubles it chooses between.
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, IsToDouble() || (Is(DMOVC) && i == 0) ? singles : doubles);
    SetDestinationRegisterCount(0, IsFromDouble() ? singles : doubles);
    if (isConversion)
        SetDestinationRegisterCount(1, kTemporaryRegisters);
    // Comes last because the register arrays are sized by the counts set above.
    return AllocateRegisterArrays();
}

bool CVorn7CSALUDPInstruction::IsFixedRegisterWrittenSlot(uint32_t destination) const {
    return destination == 1;
}

bool CVorn7CSALUDPInstruction::HasSourceDestinationConflict() const {
    // The temporary is filled while the source is still read.
    return GetDestinationCount() > 1 || CVorn4LIRInstruction::HasSourceDestinationConflict();
}

uint32_t CVorn7CSALUDPInstruction::GetMaskedPlacement(uint32_t destination) const {
    // Only the 32-bit result is placed by quarter; the temporary follows the rule of the base
    // class.
    if (IsFromDouble() && destination == 0)
        return kQuarterPlacement + GetQuarter();
    return CVorn4CSALUInstruction::GetMaskedPlacement(destination);
}

// ---- Emission

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

// Meant for conversions only. The last case covers DTOI and ITOD, but would answer D for any other
// opcode as well.
EUType GetSingleType(EAluOpcode opcode) {
    return opcode == DTOF || opcode == FTOD   ? EUType::F
           : opcode == DTOU || opcode == UTOD ? EUType::UD
                                              : EUType::D;
}

class CDoubleEmission {
public:
    CDoubleEmission(
        CVorn4CodeGeneratorContext& context, const CVorn7CSALUDPInstruction& instruction)
        : instruction_(instruction), emitter_(context, instruction) {}

    uint32_t Compute();
    uint32_t Select();
    uint32_t ConvertToDouble();
    uint32_t ConvertFromDouble();

private:
    // Belongs on the instruction that produces the final value. In ConvertFromDouble that is the
    // conversion into the temporary, so the packing move after it does not saturate again.
    SExecution ForResult(SExecution execution) const {
        execution.saturates = instruction_.IsDestinationSaturated(0);
        return execution;
    }

    const CVorn7CSALUDPInstruction& instruction_;
    CDoubleEmitter emitter_;
};

uint32_t CDoubleEmission::Compute() {
    emitter_.KeepDenormals();
    emitter_.ForEachRegister([&](const SExecution& part, uint32_t index) {
        SExecution execution = ForResult(part);
        const SNativeOperand result = emitter_.GetPlace(0, index);
        const SNativeOperand first = emitter_.GetDouble(0, index);
        // Has to return before source 1 is read, because a move has only one source.
        if (instruction_.Is(DMOV))
            return emitter_.Move(execution, result, first);
        const SNativeOperand second = emitter_.GetDouble(1, index);
        // "mad" adds source 0 to the product of the others.
        if (instruction_.Is(DMAD))
            return emitter_.Emit(
                EUOpcode::Mad, execution, result, emitter_.GetDouble(2, index), first, second);
        // The select takes the first operand where the condition holds, else the second. For 2 and
        // 3, DMIN tests 2 < 3 and takes 2, while DMAX tests 2 >= 3 and takes 3.
        if (instruction_.Is(DMIN) || instruction_.Is(DMAX))
            execution.condition =
                instruction_.Is(DMIN) ? EUCondition::Less : EUCondition::GreaterEqual;
        emitter_.Emit(instruction_.Is(DADD)   ? EUOpcode::Add
                      : instruction_.Is(DMUL) ? EUOpcode::Mul
                                              : EUOpcode::Sel,
            execution, result, first, second);
    });
    return emitter_.GetResult();
}

uint32_t CDoubleEmission::Select() {
    enum { Condition, Chosen, Otherwise };
    const uint32_t flag = instruction_.FixedDestinationRegister(0);
    emitter_.KeepDenormals();
    // The flag must be complete before the loop, since the select for each register uses it as its
    // predicate.
    emitter_.WriteFlag({}, flag, emitter_.GetSingle(Condition, EUType::UD));
    emitter_.ForEachRegister([&](const SExecution& part, uint32_t index) {
        SExecution execution = ForResult(part);
        execution.predicate = EUPredicate::Normal;
        execution.flag = flag;
        emitter_.Emit(EUOpcode::Sel, execution, emitter_.GetPlace(0, index),
            emitter_.GetDouble(Chosen, index), emitter_.GetDouble(Otherwise, index));
    });
    return emitter_.GetResult();
}

// Works in two steps: the 32-bit values are first spread over the two temporary registers, four to
// each, and then converted in place-for-place order to doubles.
uint32_t CDoubleEmission::ConvertToDouble() {
    constexpr uint32_t kPerRegister = 4;
    const EUType type = GetSingleType(instruction_.GetAluOpcode());
    SNativeOperand values = emitter_.GetSingle(0, type);
    // The conversion applies the modifiers, not this move.
    values.isNegated = values.isAbsolute = false;
    for (const uint32_t index : {0u, 1u}) {
        // A scalar or an immediate has a single value, so skipping ahead would read something
        // else. Otherwise the second pass skips 4 and takes values 4 to 7.
        const bool isSame = instruction_.Source(0).isScalar || values.IsImmediate();
        // The stride of 2 puts the four values at places 0, 2, 4 and 6, where doubles would begin.
        // Copying switched-off channels too does no harm, as this is not yet the result.
        emitter_.Move({.channels = kPerRegister, .mask = EMask::All},
            emitter_.GetDestination(1, index).As(type).WithStride(2),
            isSame ? values : values.Skip(kPerRegister * index));
    }
    emitter_.ForEachRegister([&](const SExecution& execution, uint32_t index) {
        SNativeOperand spread = emitter_.GetSpread(emitter_.GetDestination(1, index), type);
        // Puts back the modifiers that were taken off for the first move, so that they act exactly
        // once.
        spread.isNegated = instruction_.IsSourceNegated(0);
        spread.isAbsolute = instruction_.IsSourceAbsolute(0);
        emitter_.Move(ForResult(execution), emitter_.GetPlace(0, index), spread);
    });
    return emitter_.GetResult();
}

uint32_t CDoubleEmission::ConvertFromDouble() {
    const EUType type = GetSingleType(instruction_.GetAluOpcode());
    emitter_.ForEachRegister([&](const SExecution& execution, uint32_t index) {
        emitter_.Move(ForResult(execution),
            emitter_.GetSpread(emitter_.GetDestination(1, index), type),
            emitter_.GetDouble(0, index));
    });
    // Packs the results once all registers are converted: the values lie at every second place of
    // the temporary and end up side by side in the destination.
    emitter_.Move({}, emitter_.GetDestination(0).As(type),
        emitter_.GetDestination(1).As(type).In(kHalvesOfDoubles));
    return emitter_.GetResult();
}

} // namespace

uint32_t CVorn7CSALUDPInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CDoubleEmission emission(context, *this);
    if (IsToDouble())
        return emission.ConvertToDouble();
    if (IsFromDouble())
        return emission.ConvertFromDouble();
    return Is(DMOVC) ? emission.Select() : emission.Compute();
}

} // namespace Dovr3D
