/*
 * Leads from an opcode to the function that translates it. Two lists of rows and the test for flow
 * control are merged at compile time into kByOpcode, an array with the opcode as its index.
 * TranslateOperation looks the instruction's opcode up there, checks that the generation has it,
 * and calls the handler with the row's low-level operation. To support another opcode, add a row
 * to the list that fits its generation.
 */
#include "dovr3d/compiler/translators/parallel/handlers.h"

#include <array>

#include "dovr3d/compiler/translators/parallel/vector_translation.h"

namespace Dovr3D {

namespace {

using namespace VectorHandlers;
using enum EShaderOpcode;
using enum EParallelOpcode;

// The defaults matter: an entry of kByOpcode that no row fills keeps them, and so has no handler.
struct SHandler {
    EShaderOpcode opcode = None;
    // Null marks an opcode that cannot be translated; TranslateOperation refuses it before the
    // call.
    FHandler* translate = nullptr;
    // Rows may leave this out when their handler has no use for it, as TranslateMove, which
    // ignores the parameter. MOV_I is then a mere filler.
    EParallelOpcode operation = MOV_I;
    bool isFromGeneration7 = false;
};

// Rows open to both generations. Their order is free, but an opcode listed twice would keep its
// later row. Where opcodes share a handler, the operation tells them apart, as FDP2, FDP3 and FDP4
// do for the three normalizations. ArcCosine and ArcSine both pass FACOS, so that handler has to
// look at the opcode as well. The integer divisions name the operation for the quotient, and the
// handler picks the matching one for the remainder.
constexpr SHandler kHandlers[] = {
    {Move, TranslateMove},
    {CompareSelect, TranslateCompareSelect, FCMP},
    {SignedCompareSelect, TranslateCompareSelect, ICMP},
    {UnsignedCompareSelect, TranslateCompareSelect, UCMP},
    {ConditionalSelect, TranslateConditionalSelect},
    {ComponentMove, TranslateComponentMove},
    {Clamp, TranslateClamp},
    {Sign, TranslateSign},
    {SetCompare, TranslateComparison, FCMP},
    {SetSignedCompare, TranslateComparison, ICMP},
    {SetUnsignedCompare, TranslateComparison, UCMP},

    {Add, TranslateDirectly, FADD},
    {Multiply, TranslateDirectly, FMUL},
    {MultiplyAdd, TranslateDirectly, FMAD},
    {Interpolate, TranslateDirectly, FLERP},
    {Maximum, TranslateDirectly, FMAX},
    {Minimum, TranslateDirectly, FMIN},
    {Fraction, TranslateFraction},
    {RoundNearest, TranslateDirectly, FRND_NE},
    {RoundDown, TranslateDirectly, FRND_NI},
    {RoundUp, TranslateDirectly, FRND_PI},
    {RoundTowardZero, TranslateDirectly, FRND_Z},

    {CrossProduct, TranslateCrossProduct},
    {DotProduct2, TranslateDotProduct2},
    {DotProduct3, TranslateDirectly, FDP3},
    {DotProduct4, TranslateDirectly, FDP4},
    {HomogeneousDotProduct, TranslateHomogeneousDotProduct},
    {Normalize2, TranslateNormalize, FDP2},
    {Normalize3, TranslateNormalize, FDP3},
    {Normalize4, TranslateNormalize, FDP4},

    {Divide, TranslateDirectly, FDIV},
    {Reciprocal, TranslateDirectly, FRCP},
    {SquareRoot, TranslateDirectly, FSQRT},
    {ReciprocalSquareRoot, TranslateDirectly, FRSQ},
    {Exponent2, TranslateDirectly, FEXP2},
    {ExponentE, TranslateExponential},
    {Logarithm2, TranslateDirectly, FLOG2},
    {LogarithmE, TranslateLogarithm},
    {Power, TranslatePower},
    {Sine, TranslateDirectly, FSIN},
    {Cosine, TranslateDirectly, FCOS},
    {Tangent, TranslateTangent},
    {SineCosine, TranslateSinCosPair},
    {SineCosineVector, TranslateSinCosVector},
    {ArcCosine, TranslateInverseTrigonometric, FACOS},
    {ArcSine, TranslateInverseTrigonometric, FACOS},
    {ArcTangent, TranslateInverseTrigonometric, FATAN},

    {SignedAdd, TranslateDirectly, IADD},
    {SignedNegate, TranslateNegation},
    {SignedMultiply, TranslateTwoResults, IMUL},
    {UnsignedMultiply, TranslateTwoResults, UMUL},
    {SignedMultiplyAdd, TranslateDirectly, IMAD},
    {UnsignedMultiplyAdd, TranslateDirectly, UMAD},
    {SignedDivide, TranslateIntegerDivide, IDIV_Q},
    {UnsignedDivide, TranslateIntegerDivide, UDIV_Q},
    {SignedMaximum, TranslateDirectly, IMAX},
    {SignedMinimum, TranslateDirectly, IMIN},
    {UnsignedMaximum, TranslateDirectly, UMAX},
    {UnsignedMinimum, TranslateDirectly, UMIN},

    {And, TranslateDirectly, AND},
    {Or, TranslateDirectly, OR},
    {ExclusiveOr, TranslateDirectly, XOR},
    {Not, TranslateDirectly, NOT},
    {ShiftLeft, TranslateDirectly, SHL},
    {ShiftRight, TranslateDirectly, SHR},
    {ArithmeticShiftRight, TranslateDirectly, ASR},

    {FloatToSigned, TranslateDirectly, FTOI},
    {FloatToUnsigned, TranslateDirectly, FTOU},
    {SignedToFloat, TranslateDirectly, ITOF},
    {UnsignedToFloat, TranslateDirectly, UTOF},

    {Load, TranslateSample, LOAD_L},
    {LoadMultisampled, TranslateSample, LOAD2DMS},
    {SampleLod, TranslateSample, SAMPLE_L},
    {SampleLodProjected, TranslateSample, SAMPLE_PL},
    {SampleCompareLodZero, TranslateSample, SAMPLE_C_LZ},
    {SampleCompareLod, TranslateSample, SAMPLE_LC},
    {SampleCompareLodProjected, TranslateSample, SAMPLE_PLC},
    {Gather, TranslateSample, GATHER4},
    {SampleGradient, TranslateGradientSample},
    {ResourceInfo, TranslateResourceInfo},
    {ResourceInfoUnsigned, TranslateResourceInfo},
    {ResourceInfoReciprocal, TranslateResourceInfo},
    {SampleCount, TranslateSampleCount},
    {SampleCountUnsigned, TranslateSampleCount},
    {SamplePosition, TranslateSamplePosition},
    {LoadRaw, TranslateBufferLoad, LD_RAW_SRV},
    {LoadStructured, TranslateBufferLoad, LD_STRUCTURED_SRV},
};

// Rows that generation 6 is refused. An opcode must not stand in both lists: this one is merged
// last, so its row would replace the other and take the opcode away from generation 6.
constexpr SHandler kHandlersOfGeneration7[] = {
    {ConditionalSwap, TranslateConditionalSwap},
    {AddCarry, TranslateTwoResults, UADDC},
    {SubtractBorrow, TranslateTwoResults, USUBB},
    {MaskedDifferenceSum, TranslateMaskedByteDifferenceSum},
    {FloatToHalfTowardZero, TranslateWithRoundingMode, F32TO16},
    {HalfToFloat, TranslateDirectly, F16TO32},

    {SignedShiftLeft, TranslateDirectly, ISHL},
    {SignedShiftRight, TranslateDirectly, ISHR},
    {FirstBitHigh, TranslateDirectly, FIRSTBIT_HI},
    {FirstBitLow, TranslateDirectly, FIRSTBIT_LO},
    {FirstBitSignedHigh, TranslateDirectly, FIRSTBIT_SHI},
    {BitCount, TranslateDirectly, COUNTBITS},
    {BitReverse, TranslateDirectly, BFREV},
    {UnsignedBitFieldExtract, TranslateDirectly, UBFE},
    {SignedBitFieldExtract, TranslateSignedBitFieldExtract},
    {BitFieldInsert, TranslateDirectly, BFI},

    {DoubleMove, TranslateDirectly, DMOV},
    {DoubleConditionalSelect, TranslateDoubleConditionalMove},
    {DoubleAdd, TranslateDirectly, DADD},
    {DoubleMultiply, TranslateDirectly, DMUL},
    {DoubleMultiplyAdd, TranslateDirectly, DMAD},
    {DoubleMinimum, TranslateDirectly, DMIN},
    {DoubleMaximum, TranslateDirectly, DMAX},
    {DoubleDivide, TranslateDoubleDivideOrReciprocal, DDIV},
    {DoubleReciprocal, TranslateDoubleDivideOrReciprocal, DRCP},
    {SetDoubleCompare, TranslateDoubleCompare},
    {DoubleToFloat, TranslateDoubleToSingle, DTOF},
    {DoubleToUnsigned, TranslateDoubleToSingle, DTOU},
    {DoubleToSigned, TranslateDoubleToSingle, DTOI},
    {FloatToDouble, TranslateDirectly, FTOD},
    {UnsignedToDouble, TranslateDirectly, UTOD},
    {SignedToDouble, TranslateDirectly, ITOD},

    {GatherCompare, TranslateSample, GATHER4_C},
    {GatherOffset, TranslateSample, GATHER4_PO},
    {GatherOffsetCompare, TranslateSample, GATHER4_PO_C},
    {SampleCompareGradient, TranslateGradientCompareSample},
    {BufferInfo, TranslateBufferInfo},
};

// Run by the compiler, so nothing is built at start-up. An opcode in a row that lay beyond the
// table would index past the array, which a constant expression may not do, and so would fail to
// compile.
constexpr auto kByOpcode = [] {
    std::array<SHandler, kShaderOpcodeCount> table{};
    for (uint32_t opcode = 0; opcode < table.size(); ++opcode) {
        // Comes first, so a row for the same opcode would win over it. The operation keeps its
        // default, which TranslateFlowControl ignores.
        if (IsFlowControlOpcode(EShaderOpcode{opcode}))
            table[opcode].translate = TranslateFlowControl;
    }
    for (const SHandler& handler : kHandlers)
        table[static_cast<uint32_t>(handler.opcode)] = handler;
    // Taken by value, because the rows are constant and the mark has to be set on a copy.
    for (SHandler handler : kHandlersOfGeneration7) {
        handler.isFromGeneration7 = true;
        table[static_cast<uint32_t>(handler.opcode)] = handler;
    }
    return table;
}();

} // namespace

void TranslateOperation(CVectorTranslation& t) {
    const auto opcode = static_cast<uint32_t>(t.GetOpcode());
    // An opcode past the end of the table is looked up as opcode 0, so that the array is not read
    // out of bounds.
    const SHandler& handler = kByOpcode[opcode < kByOpcode.size() ? opcode : 0];
    // DoubleAdd, for example, has a handler but carries the mark, so generation 6 refuses it and
    // later ones translate it; Add carries no mark and passes in both. When the check fails, the
    // handler is not called, which also keeps a null pointer from being followed.
    if (t.Require(handler.translate && !(handler.isFromGeneration7 && t.IsGeneration6())))
        handler.translate(t, handler.operation);
}

} // namespace Dovr3D
