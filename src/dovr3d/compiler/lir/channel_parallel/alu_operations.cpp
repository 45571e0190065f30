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

// `operands` tells, a bit for each, which operands are immediates of the instruction.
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
#include "dovr3d/compiler/lir/alu_operations.inc"

    WithImmediates(kFirst, Use(MOV_I, MoveImmediate)),
    WithPackedImmediate(kFirst, Use(VFMOV_I, MoveImmediate, F)),
    Use(READSUBREGISTER, ReadElement, UB),
    Use(F32TO16, OneSource, EUOpcode::F32To16, F),
    Use(F16TO32, OneSource, EUOpcode::F16To32, F),

    Math(FSINCOS, OneSource, EUMathFunction::SineAndCosine, F),
    Use(FACOS, InverseTrigonometry, F),
    Use(FATAN, InverseTrigonometry, F),

    Use(FDP2, TwoSources, EUOpcode::Dp2, F),
    Use(FDP3, TwoSources, EUOpcode::Dp3, F),
    Use(FDP4, TwoSources, EUOpcode::Dp4, F),

    WithImmediates(kSecond, Use(FADD_I, TwoSources, EUOpcode::Add, F)),
    WithPackedImmediate(kSecond, Use(VFADD_I, TwoSources, EUOpcode::Add, F)),
    WithImmediates(kSecond, Use(FMUL_I, TwoSources, EUOpcode::Mul, F)),
    WithPackedImmediate(kSecond, Use(VFMUL_I, TwoSources, EUOpcode::Mul, F)),
    WithImmediates(kSecond, Use(IADD_I, TwoSources, EUOpcode::Add, D)),
    WithImmediates(kSecond, Use(UADD_I, TwoSources, EUOpcode::Add, UD)),
    WithImmediates(kSecond, Use(IMUL_I, WideProduct, D)),
    WithImmediates(kSecond, Use(UMUL_I, WideProduct, UD)),
    // The factors of IMUL_I_16BITRESULT and UMUL_I_16BITRESULT have 16 bits.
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

    WithImmediates(kSecond | kThird, Use(FMAD_II, MultiplyAdd, F)),
    WithImmediates(kSecond | kThird, Use(UMAD_II, MultiplyAdd, UD)),
    WithImmediates(kSecond, Use(FMAD_IR, MultiplyAdd, F)),
    WithImmediates(kSecond, Use(IMAD_IR, MultiplyAdd, D)),
    WithImmediates(kThird, Use(FMAD_RI, MultiplyAdd, F)),

    Use(VFCMP, Comparison, EUOpcode::Cmp, F),
};

constexpr COperationTable<FDIV, SParallelOperation> kOperations(kEntries);

} // namespace

const SParallelOperation& GetParallelOperation(EParallelOpcode opcode) {
    return kOperations[opcode];
}

} // namespace Dovr3D
