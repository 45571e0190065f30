// The GPU's own instruction: 128 bits, of which this file names every field and every code. The
// encoder, the decoder, compaction and the scheduler all take the layout from here.
#pragma once

#include <bit>
#include <cassert>
#include <cstdint>
#include <type_traits>

#include "services/platform_descriptor.h"

namespace Dovr3D {

// Whether a generation has the instructions described here. Encoders, decoders and compaction serve
// no other.
constexpr bool HasEUInstructions(uint32_t generation) {
    return generation >= kGeneration6 && generation <= kGeneration7_5;
}

enum class EUOpcode : uint32_t {
    Illegal = 0,
    Mov = 1,
    Sel = 2,
    Not = 4,
    And = 5,
    Or = 6,
    Xor = 7,
    Shr = 8,
    Shl = 9,
    Dim = 10,
    Asr = 12,
    Cmp = 16,
    Cmpn = 17,
    Min = 18,
    Max = 19,     // generation 6
    F32To16 = 19, // from generation 7 on, as all below up to Bfi2
    F16To32 = 20,
    Bfrev = 23,
    Bfe = 24,
    Bfi1 = 25,
    Bfi2 = 26,
    Jmpi = 32,
    Brd = 33, // from generation 7 on
    If = 34,
    Brc = 35, // from generation 7 on
    Else = 36,
    Endif = 37,
    Case = 38,
    While = 39,
    Break = 40,
    Cont = 41,
    Halt = 42,
    Call = 44,
    Ret = 45,
    Fork = 46,
    Wait = 48,
    Send = 49,
    Sendc = 50,
    Math = 56,
    Add = 64,
    Mul = 65,
    Avg = 66,
    Frc = 67,
    Rndu = 68,
    Rndd = 69,
    Rnde = 70,
    Rndz = 71,
    Mac = 72,
    Mach = 73,
    Lzd = 74,
    Fbh = 75, // from generation 7 on, as all below up to Subb
    Fbl = 76,
    Cbit = 77,
    Addc = 78,
    Subb = 79,
    Sad2 = 80,
    Sada2 = 81,
    Dp4 = 84,
    Dph = 85,
    Dp3 = 86,
    Dp2 = 87,
    Dpa2 = 88,
    Line = 89,
    Plane = 90,
    Mad = 91,
    Lrp = 92,
    Nenop = 125,
    Nop = 126,
};

constexpr bool IsSend(EUOpcode opcode) {
    return opcode == EUOpcode::Send || opcode == EUOpcode::Sendc;
}

// Instructions with three sources have a layout of their own, always with Align16 operands.
constexpr bool IsThreeSource(EUOpcode opcode) {
    return opcode == EUOpcode::Mad || opcode == EUOpcode::Lrp || opcode == EUOpcode::Bfe ||
           opcode == EUOpcode::Bfi2;
}

enum class EURegisterFile : uint32_t {
    Architecture = 0,
    General = 1,
    Message = 2, // generation 6 alone
    Immediate = 3,
};

enum class EUType : uint32_t {
    UD = 0,
    D = 1,
    UW = 2,
    W = 3,
    UB = 4,
    B = 5,
    DF = 6,
    F = 7,
    // In an immediate source two of the codes mean packed vectors, of four floats and of eight
    // integers.
    VF = 5,
    V = 6,
};

// The types of a three-source instruction.
enum class EUThreeSourceType : uint32_t { F = 0, D = 1, UD = 2, DF = 3 };

constexpr EUThreeSourceType ToThreeSourceType(EUType type) {
    switch (type) {
    case EUType::UD:
        return EUThreeSourceType::UD;
    case EUType::D:
        return EUThreeSourceType::D;
    case EUType::DF:
        return EUThreeSourceType::DF;
    default:
        return EUThreeSourceType::F;
    }
}

// Answers where element n of an operand begins, in bytes. A double counts as two elements of four
// bytes.
constexpr uint32_t ElementOffset(uint32_t element, EUType type) {
    constexpr uint8_t kSizes[8] = {4, 4, 2, 2, 1, 1, 4, 4};
    return element * kSizes[static_cast<uint32_t>(type) & 7];
}

enum class EUAccessMode : uint32_t { Align1 = 0, Align16 = 1 };

enum class EUThreadControl : uint32_t { Normal = 0, Atomic = 1, Switch = 2 };

enum class EUDependencyControl : uint32_t { Normal = 0, NoDDClr = 1, NoDDChk = 2, Both = 3 };

enum class EUPredicate : uint32_t {
    None = 0,
    Normal = 1,
    // Predicates of Align1 instructions.
    AnyV = 2,
    AllV = 3,
    Any2H = 4,
    All2H = 5,
    Any4H = 6,
    All4H = 7,
    Any8H = 8,
    All8H = 9,
    Any16H = 10,
    All16H = 11,
    // Predicates of Align16 instructions, which also have Any4H and All4H.
    X = 2,
    Y = 3,
    Z = 4,
    W = 5,
};

enum class EUCondition : uint32_t {
    None = 0,
    Zero = 1,
    NotZero = 2,
    Greater = 3,
    GreaterEqual = 4,
    Less = 5,
    LessEqual = 6,
    RoundIncrement = 7,
    Overflow = 8,
    Unordered = 9,
    // Stands for the comparison that is chosen when the finished kernel is bound.
    Deferred = 10,
};

enum class EUMathFunction : uint32_t {
    Reciprocal = 1,
    Log2 = 2,
    Exp2 = 3,
    SquareRoot = 4,
    ReciprocalSquareRoot = 5,
    Sine = 6,
    Cosine = 7,
    SineAndCosine = 8,
    Divide = 9,
    Power = 10,
    Quotient = 12,
    Remainder = 13,
};

// The units that receive the message of a send.
enum class EUSharedFunction : uint32_t {
    Null = 0,
    Sampler = 2,
    Gateway = 3,
    SamplerCache = 4,
    RenderCache = 5,
    Urb = 6,
    ThreadSpawner = 7,
    ConstantCache = 9,
    DataCache = 10,
    PixelInterpolator = 11,
    DataCache1 = 12, // generation 7.5 alone
};

// Register numbers of the architecture file. Where a kind has several registers, their index is
// added: acc1 is EURegister::kAccumulator + 1.
namespace EURegister {

inline constexpr uint32_t kNull = 0;
inline constexpr uint32_t kAddress = 16;
inline constexpr uint32_t kAccumulator = 32;
inline constexpr uint32_t kFlag = 48;
inline constexpr uint32_t kChannelEnable = 64;
inline constexpr uint32_t kStackPointer = 96;
inline constexpr uint32_t kState = 112;
inline constexpr uint32_t kControl = 128;
inline constexpr uint32_t kNotification = 144;
inline constexpr uint32_t kInstructionPointer = 160;
inline constexpr uint32_t kThreadDependency = 176;
inline constexpr uint32_t kTimestamp = 192;
inline constexpr uint32_t kFlowControl = 208;
inline constexpr uint32_t kDebug = 240;

// The bits of a register's number that tell its kind.
inline constexpr uint32_t kKindMask = 0xF0;

} // namespace EURegister

// Answers the number of register `index` of a kind, or 0, the null register, when there is no such
// kind. No caller reaches this, nor the next function.
constexpr uint32_t MakeARFRegisterNumber(uint32_t kind, uint32_t index) {
    const bool isKind = (kind & ~EURegister::kKindMask) == 0 && kind <= EURegister::kTimestamp;
    return isKind ? kind | index : 0;
}

// Like MakeARFRegisterNumber, but drops the index for kinds that have none.
constexpr uint32_t MakeIndexedARFRegisterNumber(uint32_t kind, uint32_t index) {
    switch (kind) {
    case EURegister::kAccumulator:
    case EURegister::kFlag:
    case EURegister::kState:
    case EURegister::kNotification:
        return kind | index;
    case EURegister::kAddress:
    case EURegister::kChannelEnable:
    case EURegister::kStackPointer:
    case EURegister::kControl:
    case EURegister::kInstructionPointer:
    case EURegister::kThreadDependency:
    case EURegister::kTimestamp:
    case EURegister::kDebug:
        return kind;
    default:
        return EURegister::kNull;
    }
}

// Strides of 0, 1, 2, 4 ... elements have the codes 0, 1, 2, 3 ..., widths and channel counts of 1,
// 2, 4 ... the codes 0, 1, 2 .... A count without a code gets one that no field holds.
inline constexpr uint32_t kNoCode = ~0u;
inline constexpr uint32_t kLargestStride = 256;
inline constexpr uint32_t kLargestWidth = 16;
inline constexpr uint32_t kMostChannels = 32;

constexpr uint32_t EncodeStride(uint32_t elements) {
    const bool hasCode = (elements & (elements - 1)) == 0 && elements <= kLargestStride;
    return hasCode ? std::bit_width(elements) : kNoCode;
}
constexpr uint32_t DecodeStride(uint32_t code) {
    return code ? 1u << (code - 1) : 0;
}
constexpr uint32_t EncodeWidth(uint32_t count, uint32_t largest) {
    const bool hasCode = count && (count & (count - 1)) == 0 && count <= largest;
    return hasCode ? std::countr_zero(count) : kNoCode;
}

// How an Align1 source walks through the registers, counted in elements.
struct SEURegion {
    uint32_t verticalStride;
    uint32_t width;
    uint32_t horizontalStride;

    // The region in which every channel reads the same element.
    static const SEURegion kScalar;
};
inline constexpr SEURegion SEURegion::kScalar = {0, 1, 0};

// Which component (0 x, 1 y, 2 z, 3 w) feeds each of the four channels of an Align16 source.
struct SEUSwizzle {
    uint32_t x = 0;
    uint32_t y = 1;
    uint32_t z = 2;
    uint32_t w = 3;

    // A packed swizzle has two bits for each component, x in the lowest.
    static constexpr SEUSwizzle Unpack(uint32_t bits) {
        return {bits & 3, bits >> 2 & 3, bits >> 4 & 3, bits >> 6 & 3};
    }
    constexpr uint32_t Pack() const {
        assert(x < 4 && y < 4 && z < 4 && w < 4);
        return x | y << 2 | z << 4 | w << 6;
    }
};

// The place of a field: bits first to last of one of the four words. One field, the sub-register of
// source 1 in the three-source form, runs on into the next word: its last bit is above 31.
struct SEUField {
    uint8_t word;
    uint8_t first;
    uint8_t last;

    constexpr uint32_t Mask() const { return ~0u >> (31 - (last - first)); }
};

struct SEUInstruction {
    uint32_t dw[4];

    constexpr uint32_t Get(SEUField field) const {
        uint32_t value = dw[field.word] >> field.first;
        if (field.last > 31)
            value |= dw[field.word + 1] << (32 - field.first);
        return value & field.Mask();
    }
    template <class Value>
    constexpr Value Get(SEUField field) const {
        return static_cast<Value>(Get(field));
    }

    template <class Value>
    constexpr void Set(SEUField field, Value newValue) {
        const auto value = static_cast<uint32_t>(newValue);
        assert(value <= field.Mask() && "the value doesn't fit its field");
        SetBits(dw[field.word], field.Mask() << field.first, value << field.first);
        if (field.last > 31) {
            const uint32_t below = 32 - field.first;
            SetBits(dw[field.word + 1], field.Mask() >> below, value >> below);
        }
    }

    constexpr bool operator==(const SEUInstruction&) const = default;

private:
    static constexpr void SetBits(uint32_t& word, uint32_t mask, uint32_t bits) {
        word = (word & ~mask) | (bits & mask);
    }
};
static_assert(sizeof(SEUInstruction) == 16 && std::is_trivially_copyable_v<SEUInstruction>);

// In the compact form, which takes half the room, the first word keeps the opcode and the
// compaction bit where they are here.
inline constexpr uint32_t kNativeInstructionSize = 16;
inline constexpr uint32_t kCompactInstructionSize = 8;

// One native instruction in the units of jumps and recorded positions, which are those of the
// compact size.
inline constexpr int32_t kNativeInstructionUnits = kNativeInstructionSize / kCompactInstructionSize;

namespace EUField {

inline constexpr SEUField kOpcode = {0, 0, 6};
inline constexpr SEUField kAccessMode = {0, 8, 8};
inline constexpr SEUField kNoMask = {0, 9, 9};
inline constexpr SEUField kDependencyControl = {0, 10, 11};
inline constexpr SEUField kCompressionControl = {0, 12, 13}; // the quarter or half of the channels
inline constexpr SEUField kThreadControl = {0, 14, 15};
inline constexpr SEUField kPredicate = {0, 16, 19};
inline constexpr SEUField kPredicateInverse = {0, 20, 20};
inline constexpr SEUField kExecutionSize = {0, 21, 23}; // log2 of the channel count
inline constexpr SEUField kCondition = {0, 24, 27};
inline constexpr SEUField kMathFunction = {0, 24, 27};
inline constexpr SEUField kSharedFunction = {0, 24, 27};
inline constexpr SEUField kAccumulatorWrite = {0, 28, 28};
inline constexpr SEUField kCompacted = {0, 29, 29};
inline constexpr SEUField kBreakpoint = {0, 30, 30};
inline constexpr SEUField kSaturate = {0, 31, 31};

inline constexpr SEUField kDestinationRegisterFile = {1, 0, 1};
inline constexpr SEUField kDestinationType = {1, 2, 4};
inline constexpr SEUField kNibbleControl = {1, 15, 15};          // from generation 7 on
inline constexpr SEUField kDestinationSubRegister = {1, 16, 20}; // in bytes
inline constexpr SEUField kDestinationWriteMask = {1, 16, 19};   // Align16
inline constexpr SEUField kDestinationHalf = {1, 20, 20};        // Align16: the upper 16 bytes
inline constexpr SEUField kDestinationRegister = {1, 21, 28};
inline constexpr SEUField kDestinationHorizontalStride = {1, 29, 30};
inline constexpr SEUField kDestinationIndirect = {1, 31, 31};
inline constexpr SEUField kDestinationAddressImmediate = {1, 16, 25};
inline constexpr SEUField kDestinationAddressSubRegister = {1, 26, 28};
inline constexpr SEUField kJumpCount = {1, 16, 31}; // flow control of generation 6

// The fields of sources 0 and 1 in the two-source form.
inline constexpr SEUField kSourceRegisterFile[] = {{1, 5, 6}, {1, 10, 11}};
inline constexpr SEUField kSourceType[] = {{1, 7, 9}, {1, 12, 14}};
inline constexpr SEUField kSourceSubRegister[] = {{2, 0, 4}, {3, 0, 4}}; // in bytes
inline constexpr SEUField kSourceSwizzleXY[] = {{2, 0, 3}, {3, 0, 3}};   // Align16
inline constexpr SEUField kSourceHalf[] = {{2, 4, 4}, {3, 4, 4}};        // Align16
inline constexpr SEUField kSourceRegister[] = {{2, 5, 12}, {3, 5, 12}};
inline constexpr SEUField kSourceAddressImmediate[] = {{2, 0, 9}, {3, 0, 9}};
inline constexpr SEUField kSourceAddressSubRegister[] = {{2, 10, 12}, {3, 10, 12}};
inline constexpr SEUField kSourceAbsolute[] = {{2, 13, 13}, {3, 13, 13}};
inline constexpr SEUField kSourceNegate[] = {{2, 14, 14}, {3, 14, 14}};
inline constexpr SEUField kSourceIndirect[] = {{2, 15, 15}, {3, 15, 15}};
inline constexpr SEUField kSourceRegion[] = {{2, 16, 24}, {3, 16, 24}}; // the three fields below
inline constexpr SEUField kSourceHorizontalStride[] = {{2, 16, 17}, {3, 16, 17}};
inline constexpr SEUField kSourceWidth[] = {{2, 18, 20}, {3, 18, 20}};
inline constexpr SEUField kSourceVerticalStride[] = {{2, 21, 24}, {3, 21, 24}};
inline constexpr SEUField kSourceSwizzleZW[] = {{2, 16, 19}, {3, 16, 19}}; // Align16

inline constexpr SEUField kFlagSubRegister = {2, 25, 25};
inline constexpr SEUField kFlagRegister = {2, 25, 26}; // register * 2 + sub-register

// The fields that the last word has in place of source 1.
inline constexpr SEUField kImmediate = {3, 0, 31}; // of either source; a send's descriptor
// The next fields are those of a message's descriptor, if it is an immediate. The message type is
// that of the data port.
inline constexpr SEUField kMessageType = {3, 14, 17};
inline constexpr SEUField kResponseLength = {3, 20, 24};
inline constexpr SEUField kMessageLength = {3, 25, 28};
inline constexpr SEUField kEndOfThread = {3, 31, 31};
inline constexpr SEUField kJumpTarget = {3, 0, 15};
inline constexpr SEUField kUpdateTarget = {3, 16, 31};

// The fields of the three-source form.
inline constexpr SEUField kThreeSourceMessageDestination = {1, 0, 0}; // generation 6
inline constexpr SEUField kThreeSourceFlagSubRegister = {1, 1, 1};
inline constexpr SEUField kThreeSourceFlagRegister = {1, 1, 2}; // from generation 7 on
inline constexpr SEUField kThreeSourceAbsolute[] = {{1, 4, 4}, {1, 6, 6}, {1, 8, 8}};
inline constexpr SEUField kThreeSourceNegate[] = {{1, 5, 5}, {1, 7, 7}, {1, 9, 9}};
inline constexpr SEUField kThreeSourceSourceType = {1, 10, 11};      // from generation 7 on
inline constexpr SEUField kThreeSourceDestinationType = {1, 12, 13}; // from generation 7 on
inline constexpr SEUField kThreeSourceWriteMask = {1, 17, 20};
inline constexpr SEUField kThreeSourceDestinationSubRegister = {1, 21, 23}; // in doublewords
inline constexpr SEUField kThreeSourceDestinationRegister = {1, 24, 31};
inline constexpr SEUField kThreeSourceReplicate[] = {{2, 0, 0}, {2, 21, 21}, {3, 10, 10}};
inline constexpr SEUField kThreeSourceSwizzle[] = {{2, 1, 8}, {2, 22, 29}, {3, 11, 18}};
inline constexpr SEUField kThreeSourceSubRegister[] = {{2, 9, 11}, {2, 30, 32}, {3, 19, 21}};
inline constexpr SEUField kThreeSourceRegister[] = {{2, 12, 19}, {3, 1, 8}, {3, 22, 29}};

} // namespace EUField

// Whether no other thread gets its turn between this send and the next instruction.
constexpr bool IsAtomicSend(const SEUInstruction& instruction) {
    return IsSend(instruction.Get<EUOpcode>(EUField::kOpcode)) &&
           instruction.Get<EUThreadControl>(EUField::kThreadControl) == EUThreadControl::Atomic;
}

} // namespace Dovr3D
