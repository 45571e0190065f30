/*
 * Describes registers of doubles as native operands and hides how differently the generations
 * count them. The constructor settles once whether channels are doublewords, and the operand
 * methods choose their regions by that.
 */
#include "dovr3d/compiler/lir/channel_serial/double_emitter.h"

namespace Dovr3D {

CDoubleEmitter::CDoubleEmitter(
    CVorn4CodeGeneratorContext& context, const CVorn4LIRInstruction& instruction)
    : CNativeEmitter(context, instruction), instruction_(instruction),
      countsDoublewords_(context.GetAlign1Encoder().IsPlatform(kGeneration7)) {
    if (instruction.GetSimdWidth() != 8)
        Follow(kInvalidRequest);
}

SNativeOperand CDoubleEmitter::Modify(SNativeOperand operand, uint32_t source) const {
    // Immediates are passed on without modifiers.
    if (!operand.IsImmediate()) {
        operand.isNegated = instruction_.IsSourceNegated(source);
        operand.isAbsolute = instruction_.IsSourceAbsolute(source);
    }
    return operand;
}

SNativeOperand CDoubleEmitter::GetDouble(uint32_t source, uint32_t index) const {
    constexpr SEURegion kBothHalves = {0, 2, 1};
    const SNativeOperand value = Modify(GetSource(source, index).As(EUType::DF), source);
    // When channels are doublewords, a scalar double must be read as low, high, low, high and so
    // on. The region repeats its two doublewords for every pair of channels.
    const bool isPair = instruction_.Source(source).isScalar && countsDoublewords_;
    return isPair ? value.In(kBothHalves) : value;
}

SNativeOperand CDoubleEmitter::GetSingle(uint32_t source, EUType type) const {
    return Modify(GetSource(source).As(type), source);
}

SNativeOperand CDoubleEmitter::GetSpread(
    const SNativeOperand& registerOfDoubles, EUType type) const {
    const SNativeOperand values = registerOfDoubles.As(type);
    // With channels counted in doubles, four 32-bit values stand at doublewords 0, 2, 4 and 6. The
    // stride serves the operand as a destination, the region as a source.
    return countsDoublewords_ ? values : values.WithStride(2).In(kHalvesOfDoubles);
}

} // namespace Dovr3D
