/*
 * Turns an arithmetic opcode into a description of how to compute it: the form of its operands,
 * the native instruction, the types, and where needed a condition, a mathematical function or a
 * dependence on the rounding mode. Small constant functions build the rows, so that a row names
 * only what sets it apart. The rows of an included list come first, and those written out here
 * follow. From them a table indexed by opcode is made at compile time, and GetAluOperation returns
 * references into it. Nothing changes at run time, so calls need no order.
 */
#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"

namespace Dovr3D {

using enum EAluOpcode;
using enum EAluForm;
using enum EUType;

namespace {

// Carries the opcode along, because the lookup goes by opcode and not by a row's place in the
// list.
struct SEntry {
    EAluOpcode opcode;
    SAluOperation operation;
};

// For forms whose emission code picks the native instructions itself, as DotProduct does with
// "mul" and "mac". `native` keeps its default, and the type counts for sources and result alike.
constexpr SEntry Use(EAluOpcode opcode, EAluForm form, EUType type = UD) {
    return {opcode, {.form = form, .type = type, .resultType = type}};
}
// For forms in which one native instruction does the work on a single type: SADD adds two words
// and gives a word.
constexpr SEntry Use(EAluOpcode opcode, EAluForm form, EUOpcode native, EUType type) {
    return {opcode, {.form = form, .native = native, .type = type, .resultType = type}};
}
// The result's type stands before the source's, as in an assignment: FTOS has W, F and reads
// floats to write words. Both parameters have the same C++ type, so the compiler does not notice
// if they are exchanged.
constexpr SEntry Convert(
    EAluOpcode opcode, EUType to, EUType from, EUOpcode native = EUOpcode::Mov) {
    return {opcode, {.form = OneSource, .native = native, .type = from, .resultType = to}};
}
// The row says only that the rounding mode matters, not which one applies: ITOF_NI, ITOF_PI and
// ITOF_Z differ in nothing but the opcode.
constexpr SEntry ConvertRounded(
    EAluOpcode opcode, EUType to, EUType from, EUOpcode native = EUOpcode::Mov) {
    SEntry entry = Convert(opcode, to, from, native);
    entry.operation.followsRoundingMode = true;
    return entry;
}
// "sel" with a condition compares its sources itself and needs no flag from an earlier comparison.
// It takes the first source where the condition holds, otherwise the second.
constexpr SEntry Choose(EAluOpcode opcode, EUCondition condition, EUType type) {
    SEntry entry = Use(opcode, TwoSources, EUOpcode::Sel, type);
    entry.operation.condition = condition;
    return entry;
}
// The form is a parameter because some functions have one source and others two. For OneSource,
// CAluEmission::Compute fills the second place with the null register.
constexpr SEntry Math(EAluOpcode opcode, EAluForm form, EUMathFunction function, EUType type) {
    SEntry entry = Use(opcode, form, EUOpcode::Math, type);
    entry.operation.function = function;
    return entry;
}

// For the sources 3 and 7, 3 >= 7 fails, so a maximum takes the second source, 7. With "less" the
// test 3 < 7 holds, and the minimum is the first source, 3.
constexpr EUCondition kGreatest = EUCondition::GreaterEqual;
constexpr EUCondition kLeast = EUCondition::Less;

// Subtractions such as USUB name "add" as their instruction, because the form Difference makes the
// emission code negate the second source. Conversions between integers are moves whose two types
// differ; the types alone decide how a value is extended or cut.
constexpr SEntry kEntries[] = {
#include "dovr3d/compiler/lir/alu_operations.inc"

    Use(MOV_I, MoveImmediate),
    Use(SMOV, OneSource, EUOpcode::Mov, W),
    Use(BMOV, OneSource, EUOpcode::Mov, B),

    ConvertRounded(ITOF_NI, F, D),
    ConvertRounded(ITOF_PI, F, D),
    ConvertRounded(ITOF_Z, F, D),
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
    Use(UBCOUNTBITS, OneSource, EUOpcode::Cbit, UB),
    Use(USCOUNTBITS, OneSource, EUOpcode::Cbit, UW),
    Use(GRADIENT_X, Gradient, F),
    Use(GRADIENT_Y, Gradient, F),
    Use(DERIV_RTX_FINE, Gradient, F),
    Use(DERIV_RTY_FINE, VerticalGradient, F),

    Use(UADD, TwoSources, EUOpcode::Add, UD),
    Use(SADD, TwoSources, EUOpcode::Add, W),
    Use(USADD, TwoSources, EUOpcode::Add, UW),
    Use(BADD, TwoSources, EUOpcode::Add, B),
    Use(UBADD, TwoSources, EUOpcode::Add, UB),
    Use(TGSM_OFFSET_IADD, TwoSources, EUOpcode::Add, D),
    Use(USUB, Difference, EUOpcode::Add, UD),
    Use(USSUB, Difference, EUOpcode::Add, UW),
    Use(UBSUB, Difference, EUOpcode::Add, UB),
    Use(SMUL, TwoSources, EUOpcode::Mul, W),
    Use(USMUL, TwoSources, EUOpcode::Mul, UW),
    Use(BMUL, TwoSources, EUOpcode::Mul, B),
    Use(UBMUL, TwoSources, EUOpcode::Mul, UB),

    Use(SCMP, Comparison, EUOpcode::Cmp, W),
    Use(USCMP, Comparison, EUOpcode::Cmp, UW),
    Use(BCMP, Comparison, EUOpcode::Cmp, B),
    Use(UBCMP, Comparison, EUOpcode::Cmp, UB),
    Use(DISCARD_FCMP, ComparisonDiscard, EUOpcode::Cmp, F),
    Use(DISCARD_ICMP, ComparisonDiscard, EUOpcode::Cmp, D),
    Use(DISCARD_UCMP, ComparisonDiscard, EUOpcode::Cmp, UD),

    Choose(SMAX, kGreatest, W),
    Choose(USMAX, kGreatest, UW),
    Choose(BMAX, kGreatest, B),
    Choose(UBMAX, kGreatest, UB),
    Choose(SMIN, kLeast, W),
    Choose(USMIN, kLeast, UW),
    Choose(BMIN, kLeast, B),
    Choose(UBMIN, kLeast, UB),

    Use(IMAD_32, MixedMultiplyAdd, D),
    Use(SMAD, MultiplyAdd, W),
    Use(USMAD, MultiplyAdd, UW),
    Use(BMAD, MultiplyAdd, B),
    Use(UBMAD, MultiplyAdd, UB),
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

// The reference points into a constant of static lifetime. Callers may keep it, as CAluEmission
// does in a member.
const SAluOperation& GetAluOperation(EAluOpcode opcode) {
    return kOperations[opcode];
}

} // namespace Dovr3D
