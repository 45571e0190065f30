/*
 * Computes thread numbers as group number times size plus place, with one more summand in the
 * offset forms. The part that all channels share is computed once, in the first element of the
 * destination, and then added to each channel's place. FindOperands brings the rows for these
 * opcodes, and the inherited SetUpOperands reserves operands by them.
 */
#include "dovr3d/compiler/lir/compute/compute_alu_vorn7.h"

#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

using enum EComputeOpcode;

const CVorn7ComputeShaderALUInstruction::SOperands*
CVorn7ComputeShaderALUInstruction::FindOperands() const {
    // Places are doublewords here, so source 1 has the registers of a value. In the other two rows
    // they are words in one register.
    static constexpr SOperands kThreadIdI = {THREAD_ID_I_VORN7, 2, 0b10, EResult::Value};
    static constexpr SOperands kOffsetThreadIdI = {OFFSET_THREAD_ID_I, 3, 0, EResult::Value};
    static constexpr SOperands kOffsetThreadId = {OFFSET_THREAD_ID, 4, 0, EResult::Value};
    return Is(THREAD_ID_I_VORN7)    ? &kThreadIdI
           : Is(OFFSET_THREAD_ID_I) ? &kOffsetThreadIdI
           : Is(OFFSET_THREAD_ID)   ? &kOffsetThreadId
                                    : nullptr;
}

uint32_t CVorn7ComputeShaderALUInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CNativeEmitter emitter(context, *this);
    const auto getElement = [&](uint32_t source) {
        return emitter.GetSource(source).ForAllChannels();
    };

    const bool hasSizeSource = Is(OFFSET_THREAD_ID);
    const uint32_t placeSource = hasSizeSource ? 2 : 1;
    const SNativeOperand first = emitter.GetDestination(0).ForAllChannels();
    // Group 3, size 64, summand 10 and place 5 give 192, then 202, then 207.
    emitter.Emit(EUOpcode::Mul, kOnce, first, getElement(0),
        hasSizeSource ? getElement(1) : Immediate(GetImmediate(0)));
    if (!Is(THREAD_ID_I_VORN7))
        emitter.Emit(EUOpcode::Add, kOnce, first, first, getElement(placeSource + 1));

    // The first half comes last, because it overwrites the sum.
    for (uint32_t half = GetSimdWidth() / 8; half-- > 0;) {
        // Doubleword places of the second half are in the next register, word places 8 elements
        // further on.
        SNativeOperand place = emitter.GetSource(placeSource, half);
        if (!Is(THREAD_ID_I_VORN7)) {
            place = place.As(EUType::UW);
            place = Source(placeSource).isScalar ? place : place.Skip(8 * half);
        }
        emitter.Emit(EUOpcode::Add, {.isSecondPart = half != 0}, emitter.GetDestination(0, half),
            first, place);
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
