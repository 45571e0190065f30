/*
 * Carries out one decoded instruction on all its lanes. Execute picks the type to compute in,
 * ExecuteOn loads the sources into arrays of that type, one of the Compute methods fills the
 * results, and Store converts them to the type of the destination and answers in which lanes the
 * condition holds. Integers are computed in 64 bits whatever their size, so carries, high halves
 * and overflow are still there when the result is stored. The accumulator lives on between
 * instructions: a product of doublewords is begun by one and completed by the next.
 */
#include "simulator/eu/alu.h"

#include <algorithm>
#include <limits>

#include "simulator/eu/real.h"
#include "simulator/eu/refusal.h"

namespace eu {
namespace {

// This bit of the control register keeps the denormals of doubles.
constexpr uint32_t kKeepDoubleDenormals = 1u << 6;

// The values are those of the function field of an instruction, so the order must not change:
// Divide is 9, Remainder 13.
enum class EMath : uint8_t {
    Reciprocal = 1,
    Logarithm,
    Exponential,
    SquareRoot,
    ReciprocalSquareRoot,
    Sine,
    Cosine,
    SineAndCosine,
    Divide,
    Power,
    QuotientAndRemainder,
    Quotient,
    Remainder,
};

// Without a condition, or with one not listed here, no lane holds. Store relies on that for plain
// instructions.
template <class T>
bool Holds(ECondition condition, T a, T b) {
    if constexpr (std::is_floating_point_v<T>) {
        a = Comparable(a);
        b = Comparable(b);
    }
    switch (condition) {
    case ECondition::Zero:
        return a == b;
    case ECondition::NotZero:
        return a != b;
    case ECondition::Greater:
        return a > b;
    case ECondition::GreaterOrEqual:
        return a >= b;
    case ECondition::Less:
        return a < b;
    case ECondition::LessOrEqual:
        return a <= b;
    case ECondition::Unordered:
        // Only something that is not a number differs from itself.
        return a != a || b != b;
    default:
        return false;
    }
}

// For reals, "greater or equal" and "less" mean maximum and minimum and go to functions of their
// own, because a plain comparison can't decide about zeros of different sign or about values that
// are not numbers. Integers have neither.
template <class T>
T Select(ECondition condition, T a, T b, bool ordersZeros) {
    if constexpr (std::is_floating_point_v<T>) {
        if (condition == ECondition::GreaterOrEqual) {
            return Maximum(a, b, ordersZeros);
        }
        if (condition == ECondition::Less) {
            return Minimum(a, b, ordersZeros);
        }
    }
    return Holds(condition, a, b) ? a : b;
}

int64_t SignExtend(int64_t value, uint32_t size) {
    const uint32_t unused = 64 - 8 * size;
    // Moves the sign to bit 63 and back: 0xFF of size 1 becomes -1. Shifting left unsigned avoids
    // the overflow of a signed number.
    return int64_t(uint64_t(value) << unused) >> unused;
}

bool IsSigned(EType type) {
    return type == EType::D || type == EType::W || type == EType::B;
}

struct SRange {
    int64_t lowest;
    int64_t highest;
};
// For integer types of up to 32 bits, whose limits all fit into 64: W gives -32768 to 32767, UB
// gives 0 to 255.
SRange GetRange(EType type) {
    const uint32_t bits = 8 * GetSize(type);
    return IsSigned(type) ? SRange{-(int64_t{1} << (bits - 1)), (int64_t{1} << (bits - 1)) - 1}
                          : SRange{0, (int64_t{1} << bits) - 1};
}

// 300 as UB is 255 if it saturates and 300 & 255 = 44 if not; 200 as B wraps to -56.
int64_t ToInteger(int64_t value, EType type, bool saturates) {
    const SRange range = GetRange(type);
    if (saturates) {
        return std::clamp(value, range.lowest, range.highest);
    }
    return IsSigned(type) ? SignExtend(value, GetSize(type)) : value & range.highest;
}

// Cuts the fraction off. A value that does not fit becomes the lowest integer: of 32 bits for a
// signed type, of 64 for an unsigned one, which then keeps its low bits.
int64_t ToInteger(double value, EType type, bool saturates) {
    const SRange range = GetRange(type);
    // What is not a number can't be clamped. It fails both comparisons below and so becomes the
    // lowest integer: -2^31 for D, and 0 for UD, which keeps the low bits of -2^63.
    if (saturates && !std::isnan(value)) {
        return int64_t(std::clamp(value, double(range.lowest), double(range.highest)));
    }
    const double limit = IsSigned(type) ? 0x1p31 : 0x1p63;
    const double whole = std::trunc(value);
    // The range is checked first because converting a double that doesn't fit is undefined.
    // Narrower types wrap afterwards: 40000 as W becomes -25536.
    const int64_t number = whole >= -limit && whole < limit ? int64_t(whole) : int64_t(-limit);
    return ToInteger(number, type, false);
}

// What is not a number fails both comparisons and passes through unchanged.
template <class T>
T Saturate(T value) {
    return value > 1 ? 1 : value < 0 ? 0 : value;
}

// Pushes the field up against bit 31 and back down, which clears or sign-extends what is above it.
// Width 4 at offset 8 of 0xABC: shifted up by 20 and down by 28, it gives 0xA, or -6 for a signed
// type.
int64_t ExtractBits(EType type, int64_t width, int64_t offset, int64_t value) {
    width &= 31;
    offset &= 31;
    // A width of 32 also ends here, as its low five bits are zero. Going on with offset 0 would
    // shift by 32, which is undefined.
    if (width == 0) {
        return 0;
    }
    // Zero if the field reaches beyond bit 31; then only the bits that exist are taken.
    const uint32_t above = uint32_t(std::max<int64_t>(32 - width - offset, 0));
    const uint32_t aligned = uint32_t(value) << above;
    const uint32_t shift = above + uint32_t(offset);
    return IsSigned(type) ? int64_t{int32_t(aligned) >> shift} : int64_t{aligned >> shift};
}

// The lowest set bit of the mask says where the value goes: mask 0xF0, value 5 and base 0x123 give
// 0x153. An empty mask has no such bit, and the shift by 32 would be undefined.
int64_t InsertBits(uint32_t mask, uint32_t value, uint32_t base) {
    return mask ? int64_t{(value << std::countr_zero(mask) & mask) | (base & ~mask)}
                : int64_t{base};
}

uint32_t Reverse(uint32_t value) {
    uint32_t reversed = 0;
    for (uint32_t bit = 0; bit < 32; ++bit) {
        reversed |= (value >> bit & 1) << (31 - bit);
    }
    return reversed;
}

// Counts from the top bit, so 1 gives 31. For a negative number it looks for the highest zero
// instead. If there is nothing to find, as in 0 or a signed -1, the answer is -1.
int64_t FindHighest(EType type, int64_t value) {
    const uint32_t bits = uint32_t(IsSigned(type) && value < 0 ? ~value : value);
    return bits ? std::countl_zero(bits) : -1;
}

} // namespace

uint32_t CAlu::Execute(const SInstruction& in, uint32_t enabled, uint32_t selected) {
    switch (in.computesOn) {
    case kFloats:
        return ExecuteOn<float>(in, enabled, selected);
    case kDoubles:
        // Read anew for each instruction on doubles, since a program may change the control
        // register in between. Load and Store both depend on it.
        keepsDenormals_ =
            registers_.Read<uint32_t>(CRegisterFile::GetOffset(kControl)) & kKeepDoubleDenormals;
        return ExecuteOn<double>(in, enabled, selected);
    default:
        return ExecuteOn<int64_t>(in, enabled, selected);
    }
}

// Only answers the lanes and writes nothing, so it can be used apart from Execute.
uint32_t CAlu::Compare(const SInstruction& in, uint32_t enabled) {
    switch (in.computesOn) {
    case kFloats:
        return CompareOn<float>(in, enabled);
    case kDoubles:
        return CompareOn<double>(in, enabled);
    default:
        return CompareOn<int64_t>(in, enabled);
    }
}

template <class T>
uint32_t CAlu::CompareOn(const SInstruction& in, uint32_t enabled) {
    TLanes<T> a{}, b{};
    Load(in, in.sources[0], enabled, a);
    Load(in, in.sources[1], enabled, b);
    // Lanes that are not enabled are compared too, so their bits are set as it happens.
    uint32_t holds = 0;
    for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
        // "cmpn" holds wherever source 1 is no number, so that "sel" can find an extremum with it.
        const bool isPreferred = in.opcode->code == EOpcode::Cmpn && b[lane] != b[lane];
        holds |= uint32_t{isPreferred || Holds(in.GetCondition(), a[lane], b[lane])} << lane;
    }
    return holds;
}

template <class T>
uint32_t CAlu::ExecuteOn(const SInstruction& in, uint32_t enabled, uint32_t selected) {
    const EOpcode code = in.opcode->code;
    if (code == EOpcode::Cmp || code == EOpcode::Cmpn) {
        const uint32_t holds = Compare(in, enabled);
        for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
            if (enabled >> lane & 1) {
                // All bits or none; StoreBits cuts them to the size of the destination.
                StoreBits(in.destination, lane, holds >> lane & 1 ? ~uint64_t{0} : 0);
            }
        }
        return holds;
    }

    TLanes<T> a{}, b{}, c{}, result{};
    Load(in, in.sources[0], enabled, a);
    if (in.opcode->sourceCount > 1) {
        Load(in, in.sources[1], enabled, b);
    }
    // "pln" is asked for by name because ComputeReals reads c for it, whatever its count of
    // sources says.
    if (in.opcode->sourceCount > 2 || code == EOpcode::Plane) {
        Load(in, in.sources[2], enabled, c);
    }

    if (code == EOpcode::Math) {
        ComputeMath(in, a, b, enabled, result);
    } else if constexpr (std::is_same_v<T, int64_t>) {
        ComputeIntegers(in, a, b, c, selected, result);
        // These three have more than 32 bits of result to share between destination and
        // accumulator, which a plain Store would not do.
        if (code == EOpcode::Mach || code == EOpcode::Addc || code == EOpcode::Subb) {
            return StoreWideResult(in, enabled, result);
        }
    } else {
        if constexpr (std::is_same_v<T, float>) {
            // Store would convert the number to the type of the destination, but here the bits of
            // the half themselves are wanted. No condition is tested, so no lane holds.
            if (code == EOpcode::F32To16) {
                for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
                    if (enabled >> lane & 1) {
                        StoreBits(in.destination, lane, ToHalf(a[lane]));
                    }
                }
                return 0;
            }
        }
        ComputeReals(in, a, b, c, selected, result);
    }
    // The accumulator gets the result in the type of the destination. Only the answer of the
    // second Store counts.
    if (in.writesAccumulator) {
        Store(in, GetAccumulator(in), enabled, result);
    }
    return Store(in, in.destination, enabled, result);
}

// Answers a byte offset into the register file. A direct operand has it ready for each lane; an
// indirect one adds its offset to a 16-bit word of the address register.
uint32_t CAlu::GetAddress(const SOperand& operand, uint32_t lane) const {
    if (!operand.isIndirect) {
        return operand.offset[lane];
    }
    const uint32_t word = CRegisterFile::GetOffset(kAddress) + operand.address[lane] * 2;
    const uint32_t address = registers_.Read<uint16_t>(word) + operand.offset[lane];
    const uint32_t size = GetSize(operand.type);
    // The program computes this address, so it is checked here: the element must lie wholly inside
    // the general registers and on a multiple of its size.
    if (address + size > kGeneralCount * kRegisterSize || address % size) {
        Refuse("a0.", uint32_t{operand.address[lane]}, " leads to byte ", address,
            " of the general registers");
    }
    return address;
}

template <class Element, class T>
void CAlu::LoadElements(
    const SInstruction& in, const SOperand& from, uint32_t enabled, TLanes<T>& lanes) {
    const bool isImmediate = from.file == EFile::Immediate;
    // The offsets of an immediate count from the start of its own bytes, so that one loop serves
    // both.
    const auto* bytes = isImmediate ? reinterpret_cast<const uint8_t*>(in.immediate.data())
                                    : registers_.GetBytes(0);
    for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
        if (from.isIndirect && !(enabled >> lane & 1)) {
            continue; // the address of such a lane may be anything
        }
        Element element;
        std::memcpy(&element, bytes + GetAddress(from, lane), sizeof(element));
        // Widened before the modifiers are applied, so the lowest integer can be negated: -128 of
        // type B becomes 128.
        T value = T(element);
        if (from.isAbsolute) {
            // The magnitude comes before the sign, so both together give -|x|.
            value = std::abs(value);
        }
        lanes[lane] = from.isNegated ? -value : value;
    }
}

template <class T>
void CAlu::Load(const SInstruction& in, const SOperand& from, uint32_t enabled, TLanes<T>& lanes) {
    // The lanes keep the zeros their caller has set.
    if (from.isNull) {
        return;
    }
    if constexpr (std::is_same_v<T, int64_t>) {
        switch (from.type) {
        case EType::UD:
            return LoadElements<uint32_t>(in, from, enabled, lanes);
        case EType::D:
            return LoadElements<int32_t>(in, from, enabled, lanes);
        case EType::UW:
            return LoadElements<uint16_t>(in, from, enabled, lanes);
        case EType::W:
            return LoadElements<int16_t>(in, from, enabled, lanes);
        case EType::UB:
            return LoadElements<uint8_t>(in, from, enabled, lanes);
        default:
            return LoadElements<int8_t>(in, from, enabled, lanes);
        }
    } else if constexpr (std::is_same_v<T, double>) {
        LoadElements<double>(in, from, enabled, lanes);
        if (!keepsDenormals_) {
            std::transform(lanes.begin(), lanes.end(), lanes.begin(), Flush<double>);
        }
    } else if (from.type == EType::Half) {
        SOperand plain = from;
        // The modifiers have to wait until the half is a float; on its raw bits, read as an
        // integer, they would give another number.
        plain.isAbsolute = plain.isNegated = false;
        TLanes<int64_t> halves{};
        LoadElements<uint16_t>(in, plain, enabled, halves);
        for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
            const float value = FromHalf(uint16_t(halves[lane]));
            const float magnitude = from.isAbsolute ? std::fabs(value) : value;
            lanes[lane] = from.isNegated ? -magnitude : magnitude;
        }
    } else {
        LoadElements<float>(in, from, enabled, lanes);
    }
}

// A product of two doublewords takes two steps: "mul" reads only the low half of one of them,
// "mach" adds what the high half is worth. The low half is that of source 0 on generation 6, and of
// source 1 later.
uint64_t CAlu::BeginProduct(const SInstruction& in, int64_t a, int64_t b) const {
    // For any other sizes this is already the whole product. With a = 3 and b = 0x10002 a later
    // generation takes 3 * 2 = 6 here.
    if (GetSize(in.sources[0].type) == 4 && GetSize(in.sources[1].type) == 4) {
        (generation_ == kGeneration6 ? a : b) &= 0xFFFF;
    }
    return uint64_t(a) * uint64_t(b);
}

uint64_t CAlu::CompleteProduct(const SInstruction& in, uint32_t lane, int64_t a, int64_t b) {
    const uint32_t offset = in.accumulator[lane];
    const uint64_t begun =
        uint64_t{registers_.GetAccumulatorHigh(offset)} << 32 | registers_.Read<uint32_t>(offset);
    // Adds the whole product less the part that BeginProduct has supplied: 6 + 0x30006 - 6 =
    // 0x30006. Anything else the accumulator held stays in the sum. Unsigned arithmetic lets it
    // wrap without harm to the low bits.
    return begun + uint64_t(a) * uint64_t(b) - BeginProduct(in, a, b);
}

// Results are left in 64 bits, without wrapping or clamping, because Store needs the full value to
// saturate or to see an overflow. All lanes are computed; the enabled ones are picked when
// storing.
void CAlu::ComputeIntegers(const SInstruction& in, const TLanes<int64_t>& a,
    const TLanes<int64_t>& b, const TLanes<int64_t>& c, uint32_t selected,
    TLanes<int64_t>& result) {
    const auto apply = [&](auto operation) {
        for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
            result[lane] = operation(lane);
        }
    };
    const EType type = in.sources[0].type;
    const uint32_t size = GetSize(type);
    switch (in.opcode->code) {
    case EOpcode::Mov:
        result = a;
        break;
    case EOpcode::Sel:
        // With a condition "sel" compares its two sources; without one the bits in "selected"
        // choose.
        if (in.GetCondition() != ECondition::None) {
            apply([&](uint32_t i) { return Select(in.GetCondition(), a[i], b[i], false); });
        } else {
            apply([&](uint32_t i) { return selected >> i & 1 ? a[i] : b[i]; });
        }
        break;
    case EOpcode::Not:
        apply([&](uint32_t i) { return ~a[i]; });
        break;
    case EOpcode::And:
        apply([&](uint32_t i) { return a[i] & b[i]; });
        break;
    case EOpcode::Or:
        apply([&](uint32_t i) { return a[i] | b[i]; });
        break;
    case EOpcode::Xor:
        apply([&](uint32_t i) { return a[i] ^ b[i]; });
        break;
    case EOpcode::Shl:
        apply([&](uint32_t i) { return int64_t(uint64_t(a[i]) << (b[i] & 31)); });
        break;
    case EOpcode::Shr:
        // Cut to 32 bits first, so that zeros and not copies of the sign move in from above.
        apply([&](uint32_t i) { return int64_t{uint32_t(a[i]) >> (b[i] & 31)}; });
        break;
    case EOpcode::Asr:
        // "asr" copies the top bit of the source even when its type has no sign.
        apply([&](uint32_t i) { return SignExtend(a[i], size) >> (b[i] & 31); });
        break;
    case EOpcode::Add:
        apply([&](uint32_t i) { return a[i] + b[i]; });
        break;
    case EOpcode::Avg:
        // Rounds up: 2 and 3 give 3.
        apply([&](uint32_t i) { return (a[i] + b[i] + 1) >> 1; });
        break;
    case EOpcode::Mul:
        apply([&](uint32_t i) { return int64_t(BeginProduct(in, a[i], b[i])); });
        break;
    case EOpcode::Mac: {
        TLanes<int64_t> sum{};
        // The accumulator is read in the type of the destination, like any other operand.
        Load(in, GetAccumulator(in), in.GetLanes(), sum);
        apply([&](uint32_t i) { return sum[i] + int64_t(BeginProduct(in, a[i], b[i])); });
        break;
    }
    case EOpcode::Mach:
        apply([&](uint32_t i) { return int64_t(CompleteProduct(in, i, a[i], b[i])); });
        break;
    case EOpcode::Addc:
        apply([&](uint32_t i) { return a[i] + b[i]; });
        break;
    case EOpcode::Subb:
        apply([&](uint32_t i) { return a[i] - b[i]; });
        break;
    case EOpcode::Lzd:
        apply([&](uint32_t i) { return std::countl_zero(uint32_t(a[i])); });
        break;
    case EOpcode::Fbh:
        apply([&](uint32_t i) { return FindHighest(type, a[i]); });
        break;
    case EOpcode::Fbl:
        apply([&](uint32_t i) {
            return uint32_t(a[i]) ? int64_t{std::countr_zero(uint32_t(a[i]))} : -1;
        });
        break;
    case EOpcode::Cbit:
        // The shift drops the copies of the sign that widening has added: -1 of type B has 8 bits
        // set, not 64.
        apply([&](uint32_t i) { return std::popcount(uint64_t(a[i]) << (64 - 8 * size)); });
        break;
    case EOpcode::Bfrev:
        apply([&](uint32_t i) { return int64_t{Reverse(uint32_t(a[i]))}; });
        break;
    case EOpcode::Bfe:
        apply([&](uint32_t i) { return ExtractBits(type, a[i], b[i], c[i]); });
        break;
    case EOpcode::Bfi1:
        // Makes the mask that "bfi2" takes as its first source: width 4 at offset 8 gives 0xF00.
        apply([&](uint32_t i) { return int64_t{((1u << (a[i] & 31)) - 1) << (b[i] & 31)}; });
        break;
    case EOpcode::Bfi2:
        apply(
            [&](uint32_t i) { return InsertBits(uint32_t(a[i]), uint32_t(b[i]), uint32_t(c[i])); });
        break;
    default:
        Refuse("\"", in.opcode->name, "\" on integers");
    }
}

template <class T>
void CAlu::ComputeReals(const SInstruction& in, const TLanes<T>& a, const TLanes<T>& b,
    const TLanes<T>& c, uint32_t selected, TLanes<T>& result) {
    const auto apply = [&](auto operation) {
        for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
            result[lane] = operation(lane);
        }
    };
    // Answers a lane's dot product over the first `count` components of two vectors of four.
    const auto dot = [&](uint32_t lane, uint32_t count) {
        // Lanes form vectors of four, and all lanes of one get the same sum: lane 6 starts from
        // lane 4.
        const uint32_t first = lane & ~3u;
        T sum = Multiply(a[first], b[first]);
        for (uint32_t i = 1; i < count; ++i) {
            sum = Add(sum, Multiply(a[first + i], b[first + i]));
        }
        return sum;
    };
    switch (in.opcode->code) {
    case EOpcode::Mov:
    case EOpcode::F16To32:
        result = a;
        break;
    case EOpcode::Sel:
        if (in.GetCondition() != ECondition::None) {
            // Generation 6 doesn't tell the two zeros apart when it looks for an extremum.
            const bool ordersZeros = generation_ != kGeneration6;
            apply([&](uint32_t i) { return Select(in.GetCondition(), a[i], b[i], ordersZeros); });
        } else {
            apply([&](uint32_t i) { return selected >> i & 1 ? a[i] : b[i]; });
        }
        break;
    case EOpcode::Add:
        apply([&](uint32_t i) { return Add(a[i], b[i]); });
        break;
    case EOpcode::Mul:
        apply([&](uint32_t i) { return Multiply(a[i], b[i]); });
        break;
    case EOpcode::Mac:
        apply([&](uint32_t i) {
            return Add(Multiply(a[i], b[i]), registers_.Read<T>(in.accumulator[i]));
        });
        break;
    case EOpcode::Mad:
        // Source 0 is the addend, not a factor.
        apply([&](uint32_t i) { return MultiplyAdd(b[i], c[i], a[i]); });
        break;
    case EOpcode::Lrp:
        apply([&](uint32_t i) {
            // Source 0 is the weight of source 1: 0.25 gives a quarter of b and three quarters of
            // c.
            return Add(Multiply(a[i], b[i]), Multiply(Add(T{1}, -a[i]), c[i]));
        });
        break;
    case EOpcode::Frc:
        // Taken from the floor, so it isn't negative for negative numbers either: -1.25 gives
        // 0.75.
        apply([&](uint32_t i) { return Add(a[i], -std::floor(a[i])); });
        break;
    case EOpcode::Rndu:
        apply([&](uint32_t i) { return std::ceil(a[i]); });
        break;
    case EOpcode::Rndd:
        apply([&](uint32_t i) { return std::floor(a[i]); });
        break;
    case EOpcode::Rndz:
        apply([&](uint32_t i) { return std::trunc(a[i]); });
        break;
    case EOpcode::Rnde:
        apply([&](uint32_t i) { return RoundToEven(float(a[i])); });
        break;
    case EOpcode::Dp4:
        apply([&](uint32_t i) { return dot(i, 4); });
        break;
    case EOpcode::Dph:
        // Takes the fourth component of b as it is, as if that of a were 1.
        apply([&](uint32_t i) { return Add(dot(i, 3), b[i | 3]); });
        break;
    case EOpcode::Dp3:
        apply([&](uint32_t i) { return dot(i, 3); });
        break;
    case EOpcode::Dp2:
        apply([&](uint32_t i) { return dot(i, 2); });
        break;
    case EOpcode::Line:
        // The coefficients are in the first four lanes of source 0 and serve all lanes: the slope
        // in 0, the constant in 3. "pln" adds a second slope from lane 1.
        apply([&](uint32_t i) { return Add(Multiply(a[0], b[i]), a[3]); });
        break;
    case EOpcode::Plane:
        apply(
            [&](uint32_t i) { return Add(Add(Multiply(a[0], b[i]), Multiply(a[1], c[i])), a[3]); });
        break;
    default:
        Refuse("\"", in.opcode->name, "\" on floats");
    }
}

template <class T>
void CAlu::ComputeMath(const SInstruction& in, const TLanes<T>& a, const TLanes<T>& b,
    uint32_t enabled, TLanes<T>& result) {
    const EMath function = EMath(in.function);
    // In this mode logarithm, roots and power ignore the sign of their operand, and an infinite
    // result becomes the largest finite number.
    const bool isLegacy =
        registers_.Read<uint32_t>(CRegisterFile::GetOffset(kControl)) & kLegacyFloats;
    TLanes<T> second{};
    for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
        const T x = a[lane], y = b[lane];
        if constexpr (std::is_same_v<T, int64_t>) {
            const SRange range = GetRange(in.sources[0].type);
            // Dividing by zero gives the limit on the side of the dividend, for quotient and
            // remainder alike: as D, 5 / 0 is 2147483647 and -5 / 0 is -2147483648. In 64 bits the
            // lowest integer can also be divided by -1 without overflow.
            const int64_t byZero = x < 0 ? range.lowest : range.highest;
            const int64_t quotient = y ? x / y : byZero;
            const int64_t remainder = y ? x % y : byZero;
            result[lane] = function == EMath::Remainder ? remainder : quotient;
            second[lane] = remainder;
            continue;
        } else {
            const T base = isLegacy ? std::abs(x) : x;
            switch (function) {
            case EMath::Reciprocal:
                result[lane] = Divide(T{1}, x);
                break;
            case EMath::Logarithm:
                result[lane] = Canonical(std::log2(Flush(base)));
                break;
            case EMath::Exponential:
                result[lane] = Canonical(std::exp2(x));
                break;
            case EMath::SquareRoot:
                result[lane] = Canonical(std::sqrt(Flush(base)));
                break;
            case EMath::ReciprocalSquareRoot:
                result[lane] = Divide(T{1}, std::sqrt(Flush(base)));
                break;
            case EMath::Sine:
            case EMath::SineAndCosine:
                result[lane] = Canonical(std::sin(x));
                // The plain sine computes this as well, but it is stored only for the function
                // with two results.
                second[lane] = Canonical(std::cos(x));
                break;
            case EMath::Cosine:
                result[lane] = Canonical(std::cos(x));
                break;
            case EMath::Divide:
                result[lane] = Divide(x, y);
                break;
            default: // Power
                result[lane] = Canonical(std::pow(base, y));
                break;
            }
            if (isLegacy && std::isinf(result[lane])) {
                result[lane] = std::copysign(std::numeric_limits<T>::max(), result[lane]);
            }
        }
    }
    if (function == EMath::SineAndCosine || function == EMath::QuotientAndRemainder) {
        // Of functions with two results, the second one goes into the registers behind those of the
        // first.
        SOperand next = in.destination;
        for (uint16_t& offset : next.offset) {
            // 16 lanes move on by two registers, 8 or fewer by one.
            offset = uint16_t(offset + std::max(in.laneCount / 8, 1u) * kRegisterSize);
        }
        Store(in, next, enabled, second);
    }
}

void CAlu::StoreBits(const SOperand& to, uint32_t lane, uint64_t bits) {
    // A null destination has no address worth computing, so the test comes first.
    if (!to.isNull) {
        std::memcpy(registers_.GetBytes(GetAddress(to, lane)), &bits, GetSize(to.type));
    }
}

// These sums and products have more bits than their destination holds; the accumulator takes the
// rest.
uint32_t CAlu::StoreWideResult(
    const SInstruction& in, uint32_t enabled, const TLanes<int64_t>& result) {
    TLanes<int64_t> upper{};
    for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
        const bool isSum = in.opcode->code != EOpcode::Mach;
        // Bit 32 is the carry of a sum, and for a difference the borrow: 1 - 2 is negative, which
        // sets it. Of a product the whole upper half is wanted.
        upper[lane] = isSum ? result[lane] >> 32 & 1 : result[lane] >> 32;
    }
    if (in.opcode->code != EOpcode::Mach) {
        if (in.writesAccumulator) {
            Store(in, GetAccumulator(in), enabled, upper);
        }
        // Sums put their low bits into the destination and the carry into the accumulator. For
        // "mach" it is the high half that goes to the destination, and the whole product to the
        // accumulator.
        return Store(in, in.destination, enabled, result);
    }
    if (in.writesAccumulator || in.destination.isAccumulator) {
        StoreProduct(in, enabled, result);
    }
    // If the destination is the accumulator, StoreProduct has already written it, and a second
    // Store would put the high half over the low one.
    return in.destination.isAccumulator ? 0 : Store(in, in.destination, enabled, upper);
}

// Writes both halves as they are, without the conversion and saturation of Store.
void CAlu::StoreProduct(const SInstruction& in, uint32_t enabled, const TLanes<int64_t>& product) {
    for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
        if (enabled >> lane & 1) {
            registers_.Write(in.accumulator[lane], uint32_t(product[lane]));
            registers_.GetAccumulatorHigh(in.accumulator[lane]) = uint32_t(product[lane] >> 32);
        }
    }
}

SOperand CAlu::GetAccumulator(const SInstruction& in) {
    return {.type = in.destination.type, .isAccumulator = true, .offset = in.accumulator};
}

// Converts, saturates and writes the enabled lanes. The answer has a bit for each of them where
// the condition holds; the others stay 0.
template <class T>
uint32_t CAlu::Store(
    const SInstruction& in, const SOperand& to, uint32_t enabled, const TLanes<T>& lanes) {
    uint32_t holds = 0;
    const bool asksForOverflow =
        in.opcode->code != EOpcode::Math && in.GetCondition() == ECondition::Overflow;
    if (asksForOverflow && IsReal(to.type)) {
        Refuse("whether a float overflows");
    }
    const auto finish = [&](uint32_t lane, auto value, uint64_t bits) {
        StoreBits(to, lane, bits);
        // Tests what was stored, not what was computed: -0.5 saturates to 0, so "zero" holds and
        // "less" does not.
        holds |= uint32_t{Holds(in.GetCondition(), value, decltype(value){0})} << lane;
    };
    for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
        if (!(enabled >> lane & 1)) {
            continue;
        }
        const T value = lanes[lane];
        if (to.type == EType::F) {
            const float real = in.saturates ? Saturate(float(value)) : float(value);
            finish(lane, real, std::bit_cast<uint32_t>(real));
        } else if (to.type == EType::DF) {
            const double real = in.saturates ? Saturate(double(value)) : double(value);
            const double kept = keepsDenormals_ ? real : Flush(real);
            finish(lane, kept, std::bit_cast<uint64_t>(kept));
        } else {
            const int64_t integer = ToInteger(value, to.type, in.saturates);
            finish(lane, integer, uint64_t(integer));
            if constexpr (std::is_same_v<T, int64_t>) {
                // The value overflowed if it didn't survive the conversion: 300 as UB ends as 255
                // or 44, and neither is 300.
                holds |= uint32_t{asksForOverflow && integer != value} << lane;
                if (to.isAccumulator) {
                    // The register itself has room for the low 32 bits only. Without the upper
                    // ones a following "mach" would complete the wrong product.
                    registers_.GetAccumulatorHigh(to.offset[lane]) = uint32_t(value >> 32);
                }
            }
        }
    }
    return holds;
}

} // namespace eu
