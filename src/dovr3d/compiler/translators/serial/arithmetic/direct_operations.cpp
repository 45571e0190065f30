// The opcodes that are one low-level instruction for each component.

#include <array>
#include <optional>
#include <utility>

#include "dovr3d/compiler/translators/serial/serial_handlers.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;
using enum EAluOpcode;

// Sources are handed over in the shader's order and only one result is written, so an opcode fits
// here only if its low-level instruction agrees on both. Division of integers, for example, takes
// the divisor first and has its own handler. Several shader opcodes may share one instruction, as
// DerivativeX and DerivativeXCoarse do.
constexpr std::pair<EShaderOpcode, EAluOpcode> kEntries[] = {
    // Floats
    {Add, FADD}, {Multiply, FMUL}, {MultiplyAdd, FMAD}, {Divide, FDIV}, {Interpolate, FLERP},
    {Maximum, FMAX}, {Minimum, FMIN}, {Reciprocal, FRCP}, {ReciprocalSquareRoot, FRSQ},
    {SquareRoot, FSQRT}, {Exponent2, FEXP2}, {Logarithm2, FLOG2}, {Sine, FSIN}, {Cosine, FCOS},
    {RoundNearest, FRND_NE}, {RoundDown, FRND_NI}, {RoundUp, FRND_PI}, {RoundTowardZero, FRND_Z},
    {DerivativeX, GRADIENT_X}, {DerivativeY, GRADIENT_Y}, {DerivativeXCoarse, GRADIENT_X},
    {DerivativeYCoarse, GRADIENT_Y}, {DerivativeXFine, DERIV_RTX_FINE},
    {DerivativeYFine, DERIV_RTY_FINE},

    // Integers of 32 bits
    {SignedAdd, IADD}, {SignedMultiplyAdd, IMAD}, {SignedMaximum, IMAX}, {SignedMinimum, IMIN},
    {UnsignedAdd, UADD}, {UnsignedSubtract, USUB}, {UnsignedMultiplyAdd, UMAD},
    {UnsignedMaximum, UMAX}, {UnsignedMinimum, UMIN},

    // Integers of 16 bits
    {SignedShortAdd, SADD}, {SignedShortMultiply, SMUL}, {SignedShortMultiplyAdd, SMAD},
    {SignedShortMaximum, SMAX}, {SignedShortMinimum, SMIN}, {UnsignedShortAdd, USADD},
    {UnsignedShortSubtract, USSUB}, {UnsignedShortMultiply, USMUL},
    {UnsignedShortMultiplyAdd, USMAD}, {UnsignedShortMaximum, USMAX}, {UnsignedShortMinimum, USMIN},

    // Integers of 8 bits
    {SignedByteAdd, BADD}, {SignedByteMultiply, BMUL}, {SignedByteMultiplyAdd, BMAD},
    {SignedByteMaximum, BMAX}, {SignedByteMinimum, BMIN}, {UnsignedByteAdd, UBADD},
    {UnsignedByteSubtract, UBSUB}, {UnsignedByteMultiply, UBMUL}, {UnsignedByteMultiplyAdd, UBMAD},
    {UnsignedByteMaximum, UBMAX}, {UnsignedByteMinimum, UBMIN},

    // Bits
    {And, AND}, {Or, OR}, {ExclusiveOr, XOR}, {Not, NOT}, {ShiftLeft, SHL}, {ShiftRight, SHR},
    {ArithmeticShiftRight, ASR}, {SignedShiftLeft, ISHL}, {SignedShiftRight, ISHR},
    {LeadingZeros, LZD}, {FirstBitHigh, FIRSTBIT_HI}, {FirstBitLow, FIRSTBIT_LO},
    {FirstBitSignedHigh, FIRSTBIT_SHI}, {BitCount, COUNTBITS}, {ShortBitCount, USCOUNTBITS},
    {ByteBitCount, UBCOUNTBITS}, {BitReverse, BFREV},

    // Conversions, by the type that they begin with
    {FloatToSigned, FTOI}, {FloatToUnsigned, FTOU}, {FloatToSignedShort, FTOS},
    {FloatToUnsignedShort, FTOUS}, {FloatToSignedByte, FTOB}, {FloatToUnsignedByte, FTOUB},
    {SignedToFloat, ITOF}, {SignedToUnsigned, ITOU}, {SignedToSignedShort, ITOS},
    {SignedToUnsignedShort, ITOUS}, {SignedToSignedByte, ITOB}, {SignedToUnsignedByte, ITOUB},
    {UnsignedToFloat, UTOF}, {UnsignedToSigned, UTOI}, {UnsignedToSignedShort, UTOS},
    {UnsignedToUnsignedShort, UTOUS}, {UnsignedToSignedByte, UTOB}, {UnsignedToUnsignedByte, UTOUB},
    {SignedShortToFloat, STOF}, {SignedShortToSigned, STOI}, {SignedShortToUnsigned, STOU},
    {SignedShortToUnsignedShort, STOUS}, {SignedShortToSignedByte, STOB},
    {SignedShortToUnsignedByte, STOUB}, {UnsignedShortToFloat, USTOF},
    {UnsignedShortToSigned, USTOI}, {UnsignedShortToUnsigned, USTOU},
    {UnsignedShortToSignedShort, USTOS}, {UnsignedShortToSignedByte, USTOB},
    {UnsignedShortToUnsignedByte, USTOUB}, {SignedByteToFloat, BTOF}, {SignedByteToSigned, BTOI},
    {SignedByteToUnsigned, BTOU}, {SignedByteToSignedShort, BTOS},
    {SignedByteToUnsignedShort, BTOUS}, {SignedByteToUnsignedByte, BTOUB},
    {UnsignedByteToFloat, UBTOF}, {UnsignedByteToSigned, UBTOI}, {UnsignedByteToUnsigned, UBTOU},
    {UnsignedByteToSignedShort, UBTOS}, {UnsignedByteToUnsignedShort, UBTOUS},
    {UnsignedByteToSignedByte, UBTOB}};

// Turns the pairs into an array indexed by the opcode's number while compiling, so a lookup needs
// no search. Opcodes without a pair keep an empty optional. A number outside kShaderOpcodeSpace
// would stop the build, since constant evaluation does not permit an access past the array.
constexpr auto kLirOpcodes = [] {
    std::array<std::optional<EAluOpcode>, kShaderOpcodeSpace> opcodes;
    // The pairs are applied in order, so if an opcode were listed twice, the later pair would
    // silently win.
    for (const auto& [opcode, lirOpcode] : kEntries)
        opcodes[static_cast<uint32_t>(opcode)] = lirOpcode;
    return opcodes;
}();

// The remainder keeps the index inside the array whatever value the opcode has. An empty result
// means that the opcode is not a direct one.
constexpr std::optional<EAluOpcode> GetLIROpcode(EShaderOpcode opcode) {
    return kLirOpcodes[static_cast<uint32_t>(opcode) % kShaderOpcodeSpace];
}

// Runs once for each component and passes on as many sources as the instruction has, so one
// function serves NOT with one source as well as FMAD with three.
void TranslateDirect(CSerialEmitter& e) {
    COperandList sources;
    for (uint32_t i = 0; i < e.GetInstruction().GetSourceOperandCount(); ++i)
        sources.Add(e.Source(i));
    // Dereferenced without a check: FindDirectHandler hands out this function only for opcodes
    // that have an entry.
    e.WriteTo(0, *GetLIROpcode(e.GetOpcode()), sources);
}

// A derivative is a difference between neighbouring pixels, so the source has to be in registers,
// with values for the neighbours too, before the gradient instruction reads it. Only that
// preparation runs inside ForNeighboursToo; the result is written outside it. The operand is
// declared outside the lambda because both steps need it.
void TranslateDerivative(CSerialEmitter& e) {
    SLirOperand value;
    e.ForNeighboursToo([&] { value = e.InRegisters(e.Source(0), true); });
    e.WriteTo(0, *GetLIROpcode(e.GetOpcode()), {value});
}

} // namespace

// Returns nullptr for opcodes without an entry. The derivatives are in the table as well, since
// TranslateDerivative looks up its instruction there, so they must be caught before the default
// case, which would give them TranslateDirect and leave out the neighbours.
CSerialHandler FindDirectHandler(EShaderOpcode opcode) {
    switch (opcode) {
    case DerivativeX:
    case DerivativeY:
    case DerivativeXCoarse:
    case DerivativeYCoarse:
    case DerivativeXFine:
    case DerivativeYFine:
        return EachComponent<TranslateDerivative>;
    default:
        return GetLIROpcode(opcode) ? EachComponent<TranslateDirect> : nullptr;
    }
}

} // namespace Dovr3D
