#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"

namespace Dovr3D {

using enum EAluOpcode;
using enum EAluForm;
using enum EUType;

namespace {

struct SEntry {
    EAluOpcode opcode;
    SAluOperation operation;
};

constexpr SEntry Use(EAluOpcode opcode, EAluForm form, EUType type = UD) {
    return {opcode, {.form = form, .type = type, .resultType = type}};
}
constexpr SEntry Use(EAluOpcode opcode, EAluForm form, EUOpcode native, EUType type) {
    return {opcode, {.form = form, .native = native, .type = type, .resultType = type}};
}
constexpr SEntry Convert(
    EAluOpcode opcode, EUType to, EUType from, EUOpcode native = EUOpcode::Mov) {
    return {opcode, {.form = OneSource, .native = native, .type = from, .resultType = to}};
}
constexpr SEntry ConvertRounded(
    EAluOpcode opcode, EUType to, EUType from, EUOpcode native = EUOpcode::Mov) {
    SEntry entry = Convert(opcode, to, from, native);
    entry.operation.followsRoundingMode = true;
    return entry;
}
constexpr SEntry Choose(EAluOpcode opcode, EUCondition condition, EUType type) {
    SEntry entry = Use(opcode, TwoSources, EUOpcode::Sel, type);
    entry.operation.condition = condition;
    return entry;
}
constexpr SEntry Math(EAluOpcode opcode, EUMathFunction function) {
    SEntry entry = Use(opcode, OneSource, EUOpcode::Math, F);
    entry.operation.function = function;
    return entry;
}
constexpr SEntry Math(EAluOpcode opcode, EUMathFunction function, EUType type) {
    SEntry entry = Use(opcode, TwoSources, EUOpcode::Math, type);
    entry.operation.function = function;
    return entry;
}

constexpr EUCondition kGreatest = EUCondition::GreaterEqual;
constexpr EUCondition kLeast = EUCondition::Less;

constexpr SEntry kEntries[] = {
    Use(MOV_I, MoveImmediate),
    Use(IMOV, OneSource, EUOpcode::Mov, D),
    Use(SMOV, OneSource, EUOpcode::Mov, W),
    Use(BMOV, OneSource, EUOpcode::Mov, B),
    Use(FMOV, OneSource, EUOpcode::Mov, F),

    Convert(FTOI, D, F),
    Convert(ITOF, F, D),
    ConvertRounded(ITOF_NI, F, D),
    ConvertRounded(ITOF_PI, F, D),
    ConvertRounded(ITOF_Z, F, D),
    Convert(FTOU, UD, F),
    Convert(UTOF, F, UD),
    ConvertRounded(UTOF_NI, F, UD),
    ConvertRounded(UTOF_PI, F, UD),
    ConvertRounded(UTOF_Z, F, UD),
    Convert(FTOS, W, F),
    Convert(STOF, F, W),
    Convert(FTOB, B, F),
    Convert(BTOF, F, B),
    Convert(FTOUS, UW, F),
    Convert(USTOF, F, UW),
    Convert(FTOUB, UB, F),
    Convert(UBTOF, F, UB),
    Convert(UTOI, D, UD),
    Convert(ITOU, UD, D),
    Convert(STOUS, UW, W),
    Convert(USTOS, W, UW),
    Convert(BTOUB, UB, B),
    Convert(UBTOB, B, UB),
    Convert(UTOS, W, UD),
    Convert(STOU, UD, W),
    Convert(UTOB, B, UD),
    Convert(BTOU, UD, B),
    Convert(ITOUS, UW, D),
    Convert(USTOI, D, UW),
    Convert(ITOUB, UB, D),
    Convert(UBTOI, D, UB),
    Convert(STOI, D, W),
    Convert(ITOS, W, D),
    Convert(BTOI, D, B),
    Convert(ITOB, B, D),
    Convert(USTOU, UD, UW),
    Convert(UTOUS, UW, UD),
    Convert(UBTOU, UD, UB),
    Convert(UTOUB, UB, UD),
    Convert(STOB, B, W),
    Convert(BTOS, W, B),
    Convert(STOUB, UB, W),
    Convert(UBTOS, W, UB),
    Convert(USTOB, B, UW),
    Convert(BTOUS, UW, B),
    Convert(USTOUB, UB, UW),
    Convert(UBTOUS, UW, UB),
    Convert(F32TO16, UD, F, EUOpcode::F32To16),
    ConvertRounded(F32TO16_NE, UD, F, EUOpcode::F32To16),
    ConvertRounded(F32TO16_NI, UD, F, EUOpcode::F32To16),
    ConvertRounded(F32TO16_PI, UD, F, EUOpcode::F32To16),
    Convert(F16TO32, F, W, EUOpcode::F16To32),

    Use(LZD, OneSource, EUOpcode::Lzd, UD),
    Use(FIRSTBIT_HI, OneSource, EUOpcode::Fbh, UD),
    Use(FIRSTBIT_LO, OneSource, EUOpcode::Fbl, UD),
    Use(FIRSTBIT_SHI, OneSource, EUOpcode::Fbh, D),
    Use(UBCOUNTBITS, OneSource, EUOpcode::Cbit, UB),
    Use(USCOUNTBITS, OneSource, EUOpcode::Cbit, UW),
    Use(COUNTBITS, OneSource, EUOpcode::Cbit, UD),
    Use(BFREV, OneSource, EUOpcode::Bfrev, UD),
    Use(NOT, OneSource, EUOpcode::Not, UD),
    Use(FFRC, OneSource, EUOpcode::Frc, F),
    Use(FRND_NE, OneSource, EUOpcode::Rnde, F),
    Use(FRND_NI, OneSource, EUOpcode::Rndd, F),
    Use(FRND_PI, OneSource, EUOpcode::Rndu, F),
    Use(FRND_Z, OneSource, EUOpcode::Rndz, F),
    Use(GRADIENT_X, Gradient, F),
    Use(GRADIENT_Y, Gradient, F),
    Use(DERIV_RTX_FINE, Gradient, F),
    Use(DERIV_RTY_FINE, VerticalGradient, F),

    Math(FCOS, EUMathFunction::Cosine),
    Math(FEXP2, EUMathFunction::Exp2),
    Math(FLOG2, EUMathFunction::Log2),
    Math(FRCP, EUMathFunction::Reciprocal),
    Math(FRSQ, EUMathFunction::ReciprocalSquareRoot),
    Math(FSIN, EUMathFunction::Sine),
    Math(FSQRT, EUMathFunction::SquareRoot),
    Math(FPOW, EUMathFunction::Power, F),
    Math(FDIV, EUMathFunction::Divide, F),
    Math(IDIV_Q, EUMathFunction::Quotient, D),
    Math(IDIV_R, EUMathFunction::Remainder, D),
    Math(UDIV_Q, EUMathFunction::Quotient, UD),
    Math(UDIV_R, EUMathFunction::Remainder, UD),

    Use(AND, TwoSources, EUOpcode::And, UD),
    Use(OR, TwoSources, EUOpcode::Or, UD),
    Use(XOR, TwoSources, EUOpcode::Xor, UD),
    Use(ASR, TwoSources, EUOpcode::Asr, D),
    Use(SHL, TwoSources, EUOpcode::Shl, UD),
    Use(SHR, TwoSources, EUOpcode::Shr, UD),
    Use(ISHL, TwoSources, EUOpcode::Shl, D),
    Use(ISHR, TwoSources, EUOpcode::Asr, D),
    Use(FADD, TwoSources, EUOpcode::Add, F),
    Use(IADD, TwoSources, EUOpcode::Add, D),
    Use(UADD, TwoSources, EUOpcode::Add, UD),
    Use(SADD, TwoSources, EUOpcode::Add, W),
    Use(USADD, TwoSources, EUOpcode::Add, UW),
    Use(BADD, TwoSources, EUOpcode::Add, B),
    Use(UBADD, TwoSources, EUOpcode::Add, UB),
    Use(TGSM_OFFSET_IADD, TwoSources, EUOpcode::Add, D),
    Use(USUB, Difference, EUOpcode::Add, UD),
    Use(USSUB, Difference, EUOpcode::Add, UW),
    Use(UBSUB, Difference, EUOpcode::Add, UB),
    Use(FMUL, TwoSources, EUOpcode::Mul, F),
    Use(SMUL, TwoSources, EUOpcode::Mul, W),
    Use(USMUL, TwoSources, EUOpcode::Mul, UW),
    Use(BMUL, TwoSources, EUOpcode::Mul, B),
    Use(UBMUL, TwoSources, EUOpcode::Mul, UB),
    Use(UADDC, CarryArithmetic, EUOpcode::Addc, UD),
    Use(USUBB, CarryArithmetic, EUOpcode::Subb, UD),

    Use(FCMP, Comparison, EUOpcode::Cmp, F),
    Use(FCMPN, Comparison, EUOpcode::Cmpn, F),
    Use(ICMP, Comparison, EUOpcode::Cmp, D),
    Use(UCMP, Comparison, EUOpcode::Cmp, UD),
    Use(SCMP, Comparison, EUOpcode::Cmp, W),
    Use(USCMP, Comparison, EUOpcode::Cmp, UW),
    Use(BCMP, Comparison, EUOpcode::Cmp, B),
    Use(UBCMP, Comparison, EUOpcode::Cmp, UB),
    Use(DISCARD_FCMP, ComparisonDiscard, EUOpcode::Cmp, F),
    Use(DISCARD_ICMP, ComparisonDiscard, EUOpcode::Cmp, D),
    Use(DISCARD_UCMP, ComparisonDiscard, EUOpcode::Cmp, UD),

    Use(FSEL, Select, EUOpcode::Sel, F),
    Use(ISEL, Select, EUOpcode::Sel, D),
    Use(USEL, Select, EUOpcode::Sel, UD),
    Choose(FMAX, kGreatest, F),
    Choose(IMAX, kGreatest, D),
    Choose(UMAX, kGreatest, UD),
    Choose(SMAX, kGreatest, W),
    Choose(USMAX, kGreatest, UW),
    Choose(BMAX, kGreatest, B),
    Choose(UBMAX, kGreatest, UB),
    Choose(FMIN, kLeast, F),
    Choose(IMIN, kLeast, D),
    Choose(UMIN, kLeast, UD),
    Choose(SMIN, kLeast, W),
    Choose(USMIN, kLeast, UW),
    Choose(BMIN, kLeast, B),
    Choose(UBMIN, kLeast, UB),

    Use(IMUL, WideProduct, D),
    Use(UMUL, WideProduct, UD),
    Use(IMAD, MultiplyAdd, D),
    Use(UMAD, MultiplyAdd, UD),
    Use(IMAD_32, MixedMultiplyAdd, D),
    Use(SMAD, MultiplyAdd, W),
    Use(USMAD, MultiplyAdd, UW),
    Use(BMAD, MultiplyAdd, B),
    Use(UBMAD, MultiplyAdd, UB),
    Use(FMAD, ThreeSources, EUOpcode::Mad, F),
    Use(FLERP, ThreeSources, EUOpcode::Lrp, F),
    Use(UBFE, ThreeSources, EUOpcode::Bfe, UD),
    Use(IBFE, ThreeSources, EUOpcode::Bfe, D),
    Use(BFI, BitFieldInsert),
    Use(FDP3, DotProduct, F),
    Use(FDP4, DotProduct, F),

    Use(FBARYCENTRICINTERPOLATE, Interpolation, F),
    Use(FBARYCENTRICINTERPOLATE2, Interpolation, F),
    Use(PULL_LINEAR_INTERPOLATION, PullInterpolation),
    Use(PULL_PERSPECTIVE_INTERPOLATION, PullInterpolation),

    Use(AND_COMPOSED, MaskConjunction),
    Use(REPLACE_SUBREG, ReplaceElement),
    Use(UNPACK_WORD_TO_DWORD, UnpackWords),
    Use(RECALC_SCRATCH_PTR, RecalculateScratch),
    Use(SCALAR_ATOMIC_IADD, ChannelSum),
    Use(SCALAR_ATOMIC_IADD_PSMASK, ChannelSum),
    Use(SCALAR_ATOMIC_ALLOC, ChannelSum),
    Use(SCALAR_ATOMIC_ALLOC_PSMASK, ChannelSum),
    Use(SCALAR_ATOMIC_IADD_POST, ChannelSumRest),
    Use(SCALAR_ATOMIC_IADD_POST_PSMASK, ChannelSumRest),
    Use(SCALAR_ATOMIC_ALLOC_POST_PSMASK, ChannelSumRest),
};

constexpr COperationTable<FBARYCENTRICINTERPOLATE2, SAluOperation> kOperations(kEntries);

} // namespace

const SAluOperation& GetAluOperation(EAluOpcode opcode) {
    return kOperations[opcode];
}

} // namespace Dovr3D
