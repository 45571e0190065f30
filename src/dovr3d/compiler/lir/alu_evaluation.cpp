/*
 * Evaluates in three steps: operands are read by the operation's type, the operation is computed
 * on float bits or on 64-bit integers, and the result is converted to the destination's type.
 * EvaluateAlu picks the path by the operation's form, and the Compute functions pick the formula
 * by opcode. An empty optional from any step passes through to the caller, who must then leave the
 * instruction in place. Saturation belongs to the last step, so most formulas need not know of it.
 */
#include "dovr3d/compiler/lir/alu_evaluation.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "dovr3d/compiler/lir/exact_float.h"
#include "dovr3d/compiler/lir/typed_value.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kSign = 0x80000000;

float ToFloat(uint32_t bits) {
    return std::bit_cast<float>(bits);
}

// Gives every NaN from the host's math library the same bits, so that the result does not depend
// on the host.
uint32_t ToBits(float value) {
    return std::isnan(value) ? kNotANumber : std::bit_cast<uint32_t>(value);
}

// ---- Results take the type of the destination

uint32_t StoreInteger(int64_t value, EUType type, bool saturates) {
    // An integer that goes to a float register saturates as a float does: 5 becomes 1.0.
    if (type == EUType::F) {
        const auto bits = std::bit_cast<uint32_t>(static_cast<float>(value));
        return saturates ? SaturateFloat(bits) : bits;
    }
    if (saturates) {
        // The value is still 64 bits wide, so what exceeds the type can be seen and clamped: 40000
        // becomes 32767 as a W, and -40000 becomes -32768.
        const int64_t highest = type == EUType::D   ? INT32_MAX
                                : type == EUType::W ? INT16_MAX
                                : type == EUType::B ? INT8_MAX
                                                    : ReadInteger(~0u, type);
        value = std::clamp(value, IsSignedInteger(type) ? -highest - 1 : 0, highest);
    }
    // Without saturation the value wraps: 0x100000005 leaves 5 in a UD.
    return static_cast<uint32_t>(ReadInteger(static_cast<uint32_t>(value), type));
}

// Cuts the fraction off. A value that does not fit becomes the lowest number: of 32 bits for a
// signed type, of 64 for an unsigned one, which keeps its low bits.
int64_t Truncate(float value, bool isSigned) {
    // The upper limit itself does not fit, hence the strict comparison. NaN fails both comparisons
    // and gives the lowest number, whose low 32 bits are 0 for an unsigned type. A float of -1
    // becomes 0xFFFFFFFF as a UD.
    const float limit = isSigned ? 0x1p31f : 0x1p63f;
    const bool isInRange = value >= -limit && value < limit;
    return isInRange  ? static_cast<int64_t>(value)
           : isSigned ? std::numeric_limits<int32_t>::min()
                      : std::numeric_limits<int64_t>::min();
}

uint32_t StoreFloat(uint32_t bits, EUType type, bool saturates) {
    if (type == EUType::F)
        return saturates ? SaturateFloat(bits) : bits;
    const float value = ToFloat(bits);
    // NaN must not get here: std::clamp would let it pass, and casting it to an integer is
    // undefined. It takes the path of Truncate instead, even when the instruction saturates.
    if (saturates && !std::isnan(value)) {
        // Floats are cut to this limit before the cast to an integer: it is far beyond every type,
        // and safe to cast.
        constexpr float kLimit = 0x1p40f;
        return StoreInteger(static_cast<int64_t>(std::clamp(value, -kLimit, kLimit)), type, true);
    }
    return StoreInteger(Truncate(value, IsSignedInteger(type)), type, false);
}

// ---- Operations

constexpr uint32_t ReverseBits(uint32_t value) {
    uint32_t reversed = 0;
    for (uint32_t i = 0; i < 32; ++i)
        reversed |= (value >> i & 1) << (31 - i);
    return reversed;
}

// The position of the highest bit that is 1, or in a negative number 0, counted from the top; −1
// when there is none.
constexpr int64_t FindHighestBit(int64_t value) {
    // Positions count from the top, so 1 gives 31 and -2, whose complement is 1, gives 31 too. The
    // sign of the 64-bit value decides: 0x80000000 gives 0 when read as UD, but 1 when read as D.
    const auto bits = static_cast<uint32_t>(value < 0 ? ~value : value);
    return bits ? std::countl_zero(bits) : -1;
}

// Drops an infinite result: under the rules of the old shader models the hardware's functions
// answer the greatest float instead, which a zero can still cancel. Whether those rules hold is
// state of the GPU, and unknown here.
std::optional<uint32_t> UnlessInfinite(std::optional<uint32_t> bits) {
    return bits && std::isinf(ToFloat(*bits)) ? std::nullopt : bits;
}

std::optional<uint32_t> ComputeMath(EUMathFunction function, uint32_t bits) {
    constexpr uint32_t kOne = std::bit_cast<uint32_t>(1.0f);
    const float value = ToFloat(bits);
    // The hardware takes denormals for zeros.
    const bool isPositive = std::isnormal(value) && value > 0;
    switch (function) {
    case EUMathFunction::Cosine:
        return ToBits(std::cos(value));
    case EUMathFunction::Sine:
        return ToBits(std::sin(value));
    case EUMathFunction::Exp2:
        return ToBits(std::exp2(value));
    case EUMathFunction::Reciprocal:
        return DivideHardwareExact(kOne, bits);
    case EUMathFunction::Log2:
        // isPositive also fails for infinity and NaN, so the logarithm and both roots are folded
        // for positive normal numbers only.
        return isPositive ? std::optional(ToBits(std::log2(value))) : std::nullopt;
    case EUMathFunction::SquareRoot:
        return isPositive ? std::optional(ToBits(std::sqrt(value))) : std::nullopt;
    case EUMathFunction::ReciprocalSquareRoot:
        return isPositive ? std::optional(DivideHardwareExact(kOne, ToBits(std::sqrt(value))))
                          : std::nullopt;
    default:
        return std::nullopt;
    }
}

std::optional<uint32_t> ComputeFloat(const SAluOperation& operation, uint32_t bits) {
    const float value = ToFloat(bits);
    switch (operation.native) {
    case EUOpcode::Mov:
        return bits;
    case EUOpcode::Frc:
        // The fraction is the value minus its floor, with the floor's sign bit flipped to make an
        // addition: -0.25 gives -0.25 + 1 = 0.75.
        return AddHardwareExact(bits, std::bit_cast<uint32_t>(std::floor(value)) ^ kSign);
    case EUOpcode::Rndd:
        return std::bit_cast<uint32_t>(std::floor(value));
    case EUOpcode::Rndu:
        return std::bit_cast<uint32_t>(std::ceil(value));
    case EUOpcode::Rndz:
        return std::bit_cast<uint32_t>(std::trunc(value));
    case EUOpcode::Math:
        return UnlessInfinite(ComputeMath(operation.function, bits));
    default:
        return std::nullopt;
    }
}

std::optional<int64_t> ComputeInteger(EUOpcode native, int64_t value, EUType type) {
    const auto bits = static_cast<uint32_t>(value);
    switch (native) {
    case EUOpcode::Mov:
        return value;
    case EUOpcode::Not:
        return ~value;
    case EUOpcode::Lzd:
        // Zero gives 32 here, whereas Fbh and Fbl answer -1 when they find no bit.
        return std::countl_zero(bits);
    case EUOpcode::Fbh:
        return FindHighestBit(value);
    case EUOpcode::Fbl:
        return bits ? std::countr_zero(bits) : -1;
    case EUOpcode::Cbit:
        return std::popcount(static_cast<uint32_t>(ReadInteger(bits, type)));
    case EUOpcode::Bfrev:
        return ReverseBits(bits);
    default:
        return std::nullopt;
    }
}

// A zero divisor gives the same answer for quotient and remainder. Every function other than
// Quotient counts as the remainder, so the caller must not bring others.
std::optional<int64_t> Divide(
    EUMathFunction function, int64_t dividend, int64_t divisor, EUType type) {
    if (divisor == 0) {
        if (type == EUType::UD)
            return UINT32_MAX;
        return dividend < 0 ? INT32_MIN : INT32_MAX;
    }
    // This is the only quotient that does not fit; its result is whatever the hardware makes of it.
    if (type == EUType::D && dividend == INT32_MIN && divisor == -1)
        return std::nullopt;
    // C++ cuts the quotient towards zero and gives the remainder the dividend's sign: -7 by 2 is
    // -3, remainder -1.
    return function == EUMathFunction::Quotient ? dividend / divisor : dividend % divisor;
}

std::optional<uint32_t> ComputeFloat(
    const SAluOperation& operation, uint32_t a, uint32_t b, bool isGeneration7) {
    switch (operation.native) {
    case EUOpcode::Add:
        return AddHardwareExact(a, b);
    case EUOpcode::Mul:
        return MultiplyHardwareExact(a, b);
    case EUOpcode::Sel:
        // Any condition but Less selects the maximum.
        return operation.condition == EUCondition::Less ? MinHardwareExact(a, b, isGeneration7)
                                                        : MaxHardwareExact(a, b, isGeneration7);
    case EUOpcode::Math:
        if (operation.function == EUMathFunction::Divide)
            return UnlessInfinite(DivideHardwareExact(a, b));
        // The rules of the old shader models also take the magnitude of a power's base.
        if (a & kSign)
            return std::nullopt;
        // Every math function that is not Divide is taken for the power. A base of negative zero
        // has its sign bit set and is left to the hardware as well.
        return UnlessInfinite(ToBits(std::pow(ToFloat(a), ToFloat(b))));
    default:
        return std::nullopt;
    }
}

std::optional<int64_t> ComputeInteger(const SAluOperation& operation, int64_t a, int64_t b) {
    // Only the low five bits of the count matter: 33 shifts by 1.
    const auto shift = static_cast<uint32_t>(b & 31);
    switch (operation.native) {
    case EUOpcode::And:
        return a & b;
    case EUOpcode::Or:
        return a | b;
    case EUOpcode::Xor:
        return a ^ b;
    case EUOpcode::Shl:
        return static_cast<int64_t>(static_cast<uint64_t>(a) << shift);
    case EUOpcode::Shr:
    case EUOpcode::Asr:
        // One shift serves both opcodes, because the type with which the operand was read decides
        // what moves in from the top: -8 as a D gives -4, and 0xFFFFFFF8 as a UD gives 0x7FFFFFFC.
        return a >> shift;
    case EUOpcode::Add:
        // The sum keeps its carry for StoreInteger: 0xFFFFFFFF + 1 as a UD wraps to 0, or stays at
        // 0xFFFFFFFF when saturating.
        return a + b;
    case EUOpcode::Mul:
        return a * b;
    case EUOpcode::Sel:
        return operation.condition == EUCondition::Less ? std::min(a, b) : std::max(a, b);
    case EUOpcode::Math:
        return Divide(operation.function, a, b, operation.type);
    default:
        return std::nullopt;
    }
}

} // namespace

uint32_t SaturateFloat(uint32_t value) {
    constexpr uint32_t kOne = std::bit_cast<uint32_t>(1.0f);
    // Negative zero is not less than 0 and keeps its sign.
    return ToFloat(value) > 1 ? kOne : ToFloat(value) < 0 ? 0 : value;
}

// The sources must be as many as the form reads, up to four for a bit field insert; the count is
// not checked.
std::optional<uint32_t> EvaluateAlu(
    const SAluOperation& operation, const SAluConstants& constants) {
    const std::span<const uint32_t> sources = constants.sources;
    const EUType type = operation.type;
    const bool isFloat = type == EUType::F;
    const auto read = [&](uint32_t source) { return ReadInteger(sources[source], type); };
    const auto storeInteger = [&](std::optional<int64_t> value) -> std::optional<uint32_t> {
        if (!value)
            return std::nullopt;
        return StoreInteger(*value, operation.resultType, constants.saturates);
    };
    const auto storeFloat = [&](std::optional<uint32_t> value) -> std::optional<uint32_t> {
        if (!value)
            return std::nullopt;
        return StoreFloat(*value, operation.resultType, constants.saturates);
    };

    // The rounding mode is not among the inputs, so such a result cannot be known.
    if (operation.followsRoundingMode)
        return std::nullopt;
    switch (operation.form) {
    case EAluForm::OneSource:
        switch (operation.native) {
        case EUOpcode::F32To16:
            // The half-float's bits are the result as they stand; neither the destination's type
            // nor saturation is applied.
            return FloatToHalf(sources[0]);
        case EUOpcode::F16To32:
            return storeFloat(HalfToFloat(sources[0]));
        default:
            return isFloat ? storeFloat(ComputeFloat(operation, sources[0]))
                           : storeInteger(ComputeInteger(operation.native, read(0), type));
        }
    case EAluForm::TwoSources:
        return isFloat ? storeFloat(ComputeFloat(
                             operation, sources[0], sources[1], constants.isGeneration7))
                       : storeInteger(ComputeInteger(operation, read(0), read(1)));
    case EAluForm::Select:
        // Which source is chosen is unknown here, so the result is constant only if both have the
        // same bits. 0 and -0 do not.
        if (sources[0] != sources[1])
            return std::nullopt;
        return isFloat ? storeFloat(sources[0]) : storeInteger(read(0));
    case EAluForm::ThreeSources:
        if (operation.native != EUOpcode::Mad)
            return std::nullopt;
        // The product is rounded to a float before the addition, unlike in a fused multiply-add.
        return storeFloat(
            AddHardwareExact(MultiplyHardwareExact(sources[0], sources[1]), sources[2]));
    case EAluForm::WideProduct:
        // The low 32 bits of a product are the same for signed and unsigned operands.
        return sources[0] * sources[1];
    case EAluForm::MultiplyAdd:
        if (IsNarrow(type))
            return std::nullopt;
        // The product wraps to 32 bits before the addition, so only the sum can saturate: 0x10000
        // * 0x10000 + 5 as a UD gives 5.
        return storeInteger(ReadInteger(sources[0] * sources[1], type) + read(2));
    case EAluForm::BitFieldInsert: {
        // The sources are width, offset, inserted bits and base. Width 8 and offset 4 give the
        // mask 0xFF0, so 0xAB put into 0xFFFF0000 makes 0xFFFF0AB0. A width of 32 counts as 0 and
        // leaves the base unchanged.
        const uint32_t offset = sources[1] & 31;
        const uint32_t mask = ((1u << (sources[0] & 31)) - 1) << offset;
        return (sources[2] << offset & mask) | (sources[3] & ~mask);
    }
    default:
        return std::nullopt;
    }
}

} // namespace Dovr3D
