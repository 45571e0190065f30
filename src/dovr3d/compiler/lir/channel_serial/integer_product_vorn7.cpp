// Products of doublewords from generation 7 on.

#include <utility>

#include "dovr3d/compiler/lir/channel_serial/alu_vorn7.h"
#include "dovr3d/compiler/lir/channel_serial/channel_emitter.h"

namespace Dovr3D {

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

// Emits one product or multiply-add, split into parts where the accumulator is needed. Parts that
// cannot use the accumulator under their own channel mask compute in a temporary with all channels
// enabled, and only the last move obeys the real mask.
class CProductEmission {
public:
    CProductEmission(CVorn4CodeGeneratorContext& context, const CVorn7CSALUInstruction& instruction)
        : instruction_(instruction), type_(GetAluOperation(instruction.GetAluOpcode()).type),
          accumulator_(CChannelEmitter::GetAccumulator(type_)), emitter_(context, instruction) {}

    uint32_t Multiply();
    uint32_t MultiplyAdd();
    // Computes a product with a short factor in the destination, without the accumulator.
    uint32_t MultiplyAddShort();

private:
    bool HasAccumulator(uint32_t half) const;
    std::pair<SNativeOperand, SNativeOperand> GetFactors(uint32_t half) const;
    // Leaves the low half of the product in the accumulator.
    void MultiplyWide(const SExecution& execution, uint32_t half, const SNativeOperand& high);
    SNativeOperand GetPlace(uint32_t destination, uint32_t half) const {
        return emitter_.GetDestination(destination, half).As(type_);
    }
    // The temporary is the last destination. Its first register serves whichever half needs it.
    SNativeOperand GetTemporary() const {
        return GetPlace(instruction_.GetDestinationCount() - 1, 0);
    }

    // Used for halves without an accumulator of their own: they compute as if in the first
    // quarter. The mask of that quarter belongs to other channels, so it has to be ignored.
    static constexpr SExecution kElsewhere = {.mask = EMask::All, .isInFirstQuarter = true};

    const CVorn7CSALUInstruction& instruction_;
    const EUType type_;
    const SNativeOperand accumulator_;
    CChannelEmitter emitter_;
};

// Halves in even quarters can use the accumulator directly. An instruction of sixteen channels in
// quarter 0 does so for half 0, while half 1 goes through the temporary.
bool CProductEmission::HasAccumulator(uint32_t half) const {
    return (instruction_.GetQuarter() + half) % 2 == 0;
}

// "mul" reads only 16 bits of the second factor, and an immediate can stand nowhere else.
std::pair<SNativeOperand, SNativeOperand> CProductEmission::GetFactors(uint32_t half) const {
    const SNativeOperand first = emitter_.GetValue(0, type_, half);
    const SNativeOperand second = emitter_.GetValue(1, type_, half);
    return first.IsImmediate() ? std::pair(second, first) : std::pair(first, second);
}

// Takes two steps: "mul" leaves a partial product in the accumulator, and "mach" completes it,
// writing the high half to `high`. Nothing may write the accumulator between the two, nor before
// the caller has read the low half.
void CProductEmission::MultiplyWide(
    const SExecution& execution, uint32_t half, const SNativeOperand& high) {
    const auto [first, second] = GetFactors(half);
    SExecution beginning = execution;
    // The partial product is no result yet; clamping it would spoil what "mach" builds on.
    beginning.saturates = false;
    SExecution completion = execution;
    // Without this, "mach" would deliver the high half only and the low half would not be left in
    // the accumulator.
    completion.writesAccumulator = true;
    emitter_.Emit(EUOpcode::Mul, beginning, accumulator_, first, second);
    emitter_.Emit(EUOpcode::Mach, completion, high, first, second);
}

// Destination 0 takes the high half and destination 1 the low half; a destination without
// registers is not wanted and costs no move.
uint32_t CProductEmission::Multiply() {
    enum { High, Low };
    const bool hasHigh = instruction_.Destination(High).count;
    const bool hasLow = instruction_.Destination(Low).count;
    if (hasHigh)
        emitter_.KeepPreviousValue(High);
    if (hasLow)
        emitter_.KeepPreviousValue(Low);

    // With a short factor a single "mul" gives the low 32 bits, so neither the accumulator nor a
    // split into halves is needed.
    if (!hasHigh && hasLow && instruction_.HasShortFactor()) {
        const auto [first, second] = GetFactors(0);
        emitter_.Emit(EUOpcode::Mul, emitter_.ForResult(emitter_.GetWhole(), Low), GetPlace(Low, 0),
            first, second);
        return emitter_.GetResult();
    }
    emitter_.ForEachPart(false, [&](const SExecution& execution, uint32_t half) {
        const SExecution highExecution = emitter_.ForResult(execution, High);
        const SExecution lowExecution = emitter_.ForResult(execution, Low);
        if (HasAccumulator(half)) {
            // Even if only the low half is wanted, "mach" has to run to complete the accumulator;
            // its high half then goes to the null register.
            MultiplyWide(highExecution, half, hasHigh ? GetPlace(High, half) : NullRegister(type_));
            if (hasLow)
                emitter_.Move(lowExecution, GetPlace(Low, half), accumulator_);
            return;
        }
        MultiplyWide(kElsewhere, half, GetTemporary());
        // The high half must leave the temporary first, because the low half passes through the
        // same register next.
        if (hasHigh)
            emitter_.Move(highExecution, GetPlace(High, half), GetTemporary());
        if (hasLow) {
            emitter_.Move(kElsewhere, GetTemporary(), accumulator_);
            emitter_.Move(lowExecution, GetPlace(Low, half), GetTemporary());
        }
    });
    return emitter_.GetResult();
}

// Adds source 2 to the low half of the product, which is read straight from the accumulator; the
// high half is dropped.
uint32_t CProductEmission::MultiplyAdd() {
    emitter_.KeepPreviousValue();
    emitter_.ForEachPart(false, [&](const SExecution& execution, uint32_t half) {
        const SNativeOperand addend = emitter_.GetValue(2, type_, half);
        if (HasAccumulator(half)) {
            MultiplyWide(execution, half, NullRegister(type_));
            emitter_.Emit(EUOpcode::Add, emitter_.ForResult(execution), GetPlace(0, half),
                accumulator_, addend);
            return;
        }
        SExecution sum = kElsewhere;
        // Saturation belongs to the addition here, as the move that follows only copies the
        // finished sum under the predicate.
        sum.saturates = instruction_.IsDestinationSaturated(0);
        MultiplyWide(kElsewhere, half, NullRegister(type_));
        emitter_.Emit(EUOpcode::Add, sum, GetTemporary(), accumulator_, addend);
        emitter_.Move(emitter_.IfPredicated(execution), GetPlace(0, half), GetTemporary());
    });
    return emitter_.GetResult();
}

// Destination 0 holds the product between the two instructions. Source 2 is read only after that,
// so it must not share registers with the destination.
uint32_t CProductEmission::MultiplyAddShort() {
    const SExecution execution = emitter_.GetWhole();
    const auto [first, second] = GetFactors(0);
    emitter_.KeepPreviousValue();
    // The product is an intermediate value, so only the addition gets the execution meant for
    // results.
    emitter_.Emit(EUOpcode::Mul, emitter_.IfPredicated(execution), GetPlace(0, 0), first, second);
    emitter_.Emit(EUOpcode::Add, emitter_.ForResult(execution), GetPlace(0, 0), GetPlace(0, 0),
        emitter_.GetValue(2, type_));
    return emitter_.GetResult();
}

} // namespace

uint32_t CVorn7CSALUInstruction::EmitProduct(CVorn4CodeGeneratorContext& context) const {
    return CProductEmission(context, *this).Multiply();
}

uint32_t CVorn7CSALUInstruction::EmitMultiplyAdd(CVorn4CodeGeneratorContext& context) const {
    CProductEmission emission(context, *this);
    // One factor of IMAD_32 has 16 bits by definition.
    return HasShortFactor() || Is(EAluOpcode::IMAD_32) ? emission.MultiplyAddShort()
                                                       : emission.MultiplyAdd();
}

} // namespace Dovr3D
