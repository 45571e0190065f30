#include "dovr3d/compiler/lir/channel_parallel/alu_operations.h"

namespace Dovr3D {

using enum EParallelOpcode;
using enum EAluForm;
using enum EUType;

namespace {

struct SEntry {
    EParallelOpcode opcode;
    SParallelOperation operation;
};

constexpr uint32_t CountOperands(EAluForm form) {
    switch (form) {
    case MoveImmediate:
    case OneSource:
    case InverseTrigonometry:
    case ReadElement:
        return 1;
    case ThreeSources:
    case MultiplyAdd:
        return 3;
    case BitFieldInsert:
        return 4;
    default:
        return 2;
    }
}

constexpr SEntry Use(EParallelOpcode opcode, EAluForm form, EUOpcode native, EUType type) {
    return {opcode,
        {{.form = form, .native = native, .type = type, .resultType = type}, CountOperands(form)}};
}
constexpr SEntry Use(EParallelOpcode opcode, EAluForm form, EUType type = UD) {
    return Use(opcode, form, EUOpcode::Illegal, type);
}
constexpr SEntry Convert(EParallelOpcode opcode, EUType to, EUType from) {
    SEntry entry = Use(opcode, OneSource, EUOpcode::Mov, from);
    entry.operation.resultType = to;
    return entry;
}
constexpr SEntry Choose(EParallelOpcode opcode, EUCondition condition, EUType type) {
    SEntry entry = Use(opcode, TwoSources, EUOpcode::Sel, type);
    entry.operation.condition = condition;
    return entry;
}
constexpr SEntry Math(EParallelOpcode opcode, EAluForm form, EUMathFunction function, EUType type) {
    SEntry entry = Use(opcode, form, EUOpcode::Math, type);
    entry.operation.function = function;
    return entry;
}

enum EOperands : uint32_t { kFirst = 1, kSecond = 2, kThird = 4 };

// The operands named are immediates of the instruction.
constexpr SEntry WithImmediates(uint32_t operands, SEntry entry) {
    entry.operation.immediateOperands = operands;
    return entry;
}
constexpr SEntry WithPackedImmediate(uint32_t operand, SEntry entry) {
    entry = WithImmediates(operand, entry);
    entry.operation.isPacked = true;
    return entry;
}

constexpr EUCondition kGreatest = EUCondition::GreaterEqual;
constexpr EUCondition kLeast = EUCondition::Less;

constexpr SEntry kEntries[] = {
    WithImmediates(kFirst, Use(MOV_I, MoveImmediate)),
    WithPackedImmediate(kFirst, Use(VFMOV_I, MoveImmediate, F)),
    Use(IMOV, OneSource, EUOpcode::Mov, D),
    Use(FMOV, OneSource, EUOpcode::Mov, F),
    Use(READSUBREGISTER, ReadElement, UB),
    Convert(FTOI, D, F),
    Convert(ITOF, F, D),
    Convert(FTOU, UD, F),
    Convert(UTOF, F, UD),
    Use(F32TO16, OneSource, EUOpcode::F32To16, F),
    Use(F16TO32, OneSource, EUOpcode::F16To32, F),

    Use(NOT, OneSource, EUOpcode::Not, UD),
    Use(FIRSTBIT_HI, OneSource, EUOpcode::Fbh, UD),
    Use(FIRSTBIT_LO, OneSource, EUOpcode::Fbl, UD),
    Use(FIRSTBIT_SHI, OneSource, EUOpcode::Fbh, D),
    Use(COUNTBITS, OneSource, EUOpcode::Cbit, UD),
    Use(BFREV, OneSource, EUOpcode::Bfrev, UD),
    Use(FFRC, OneSource, EUOpcode::Frc, F),
    Use(FRND_NI, OneSource, EUOpcode::Rndd, F),
    Use(FRND_NE, OneSource, EUOpcode::Rnde, F),
    Use(FRND_Z, OneSource, EUOpcode::Rndz, F),
    Use(FRND_PI, OneSource, EUOpcode::Rndu, F),

    Math(FCOS, OneSource, EUMathFunction::Cosine, F),
    Math(FEXP2, OneSource, EUMathFunction::Exp2, F),
    Math(FLOG2, OneSource, EUMathFunction::Log2, F),
    Math(FRCP, OneSource, EUMathFunction::Reciprocal, F),
    Math(FRSQ, OneSource, EUMathFunction::ReciprocalSquareRoot, F),
    Math(FSIN, OneSource, EUMathFunction::Sine, F),
    Math(FSQRT, OneSource, EUMathFunction::SquareRoot, F),
    Math(FSINCOS, OneSource, EUMathFunction::SineAndCosine, F),
    Math(FPOW, TwoSources, EUMathFunction::Power, F),
    Math(FDIV, TwoSources, EUMathFunction::Divide, F),
    Math(IDIV_Q, TwoSources, EUMathFunction::Quotient, D),
    Math(IDIV_R, TwoSources, EUMathFunction::Remainder, D),
    Math(UDIV_Q, TwoSources, EUMathFunction::Quotient, UD),
    Math(UDIV_R, TwoSources, EUMathFunction::Remainder, UD),
    Use(FACOS, InverseTrigonometry, F),
    Use(FATAN, InverseTrigonometry, F),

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
    Use(FMUL, TwoSources, EUOpcode::Mul, F),
    Use(FDP2, TwoSources, EUOpcode::Dp2, F),
    Use(FDP3, TwoSources, EUOpcode::Dp3, F),
    Use(FDP4, TwoSources, EUOpcode::Dp4, F),
    Choose(FMAX, kGreatest, F),
    Choose(IMAX, kGreatest, D),
    Choose(UMAX, kGreatest, UD),
    Choose(FMIN, kLeast, F),
    Choose(IMIN, kLeast, D),
    Choose(UMIN, kLeast, UD),
    Use(FSEL, Select, EUOpcode::Sel, F),
    Use(ISEL, Select, EUOpcode::Sel, D),
    Use(USEL, Select, EUOpcode::Sel, UD),
    Use(UADDC, CarryArithmetic, EUOpcode::Addc, UD),
    Use(USUBB, CarryArithmetic, EUOpcode::Subb, UD),
    Use(IMUL, WideProduct, D),
    Use(UMUL, WideProduct, UD),

    WithImmediates(kSecond, Use(FADD_I, TwoSources, EUOpcode::Add, F)),
    WithPackedImmediate(kSecond, Use(VFADD_I, TwoSources, EUOpcode::Add, F)),
    WithImmediates(kSecond, Use(FMUL_I, TwoSources, EUOpcode::Mul, F)),
    WithPackedImmediate(kSecond, Use(VFMUL_I, TwoSources, EUOpcode::Mul, F)),
    WithImmediates(kSecond, Use(IADD_I, TwoSources, EUOpcode::Add, D)),
    WithImmediates(kSecond, Use(UADD_I, TwoSources, EUOpcode::Add, UD)),
    WithImmediates(kSecond, Use(IMUL_I, WideProduct, D)),
    WithImmediates(kSecond, Use(UMUL_I, WideProduct, UD)),
    // Both factors have 16 bits.
    WithImmediates(kSecond, Use(IMUL_I_16BITRESULT, TwoSources, EUOpcode::Mul, D)),
    WithImmediates(kSecond, Use(UMUL_I_16BITRESULT, TwoSources, EUOpcode::Mul, UD)),
    WithImmediates(kSecond, Use(UOR_I, TwoSources, EUOpcode::Or, UD)),
    WithImmediates(kSecond, Use(UAND_I, TwoSources, EUOpcode::And, UD)),
    WithImmediates(kSecond, Use(UXOR_I, TwoSources, EUOpcode::Xor, UD)),
    WithImmediates(kSecond, Use(SHL_I, TwoSources, EUOpcode::Shl, UD)),
    WithImmediates(kSecond, Use(SHR_I, TwoSources, EUOpcode::Shr, UD)),
    WithImmediates(kSecond, Use(FSEL_I, Select, EUOpcode::Sel, F)),
    WithPackedImmediate(kSecond, Use(VFSEL_I, Select, EUOpcode::Sel, F)),
    WithImmediates(kSecond, Use(ISEL_I, Select, EUOpcode::Sel, D)),
    WithImmediates(kSecond, Use(USEL_I, Select, EUOpcode::Sel, UD)),

    Use(FMAD, ThreeSources, EUOpcode::Mad, F),
    Use(FLERP, ThreeSources, EUOpcode::Lrp, F),
    Use(UBFE, ThreeSources, EUOpcode::Bfe, UD),
    Use(IBFE, ThreeSources, EUOpcode::Bfe, D),
    Use(BFI, BitFieldInsert),
    Use(IMAD, MultiplyAdd, D),
    Use(UMAD, MultiplyAdd, UD),
    WithImmediates(kSecond | kThird, Use(FMAD_II, MultiplyAdd, F)),
    WithImmediates(kSecond | kThird, Use(UMAD_II, MultiplyAdd, UD)),
    WithImmediates(kSecond, Use(FMAD_IR, MultiplyAdd, F)),
    WithImmediates(kSecond, Use(IMAD_IR, MultiplyAdd, D)),
    WithImmediates(kThird, Use(FMAD_RI, MultiplyAdd, F)),

    Use(VFCMP, Comparison, EUOpcode::Cmp, F),
    Use(FCMP, Comparison, EUOpcode::Cmp, F),
    Use(FCMPN, Comparison, EUOpcode::Cmpn, F),
    Use(ICMP, Comparison, EUOpcode::Cmp, D),
    Use(UCMP, Comparison, EUOpcode::Cmp, UD),
};

constexpr COperationTable<FDIV, SParallelOperation> kOperations(kEntries);

} // namespace

const SParallelOperation& GetParallelOperation(EParallelOpcode opcode) {
    return kOperations[opcode];
}

} // namespace Dovr3D
