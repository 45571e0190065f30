// The 32-bit word that opens every instruction.
#pragma once

#include <cstdint>

#include "dovr3d/il/opcode_table.h"

namespace Dovr3D {

// The comparisons are numbered as Direct3D 9 numbers them; the compiler's conditional modifiers are
// the same.
enum class EComparison : uint32_t {
    None,
    Greater,
    Equal,
    GreaterEqual,
    Less,
    NotEqual,
    LessEqual,
};

// Which outcome of a tested value lets the condition hold.
enum class ETestSelector : uint32_t {
    None,
    Zero,
    NonZero,
};

struct SOpcodeToken {
    static constexpr uint32_t kOpcodeMask = 0x1FF;
    static constexpr uint32_t kComparisonShift = 9;
    static constexpr uint32_t kComparisonMask = 0x7 << kComparisonShift;
    static constexpr uint32_t kTestShift = 12;
    static constexpr uint32_t kTestMask = 0x3 << kTestShift;
    static constexpr uint32_t kPartialPrecision = 1 << 14;
    static constexpr uint32_t kPredicated = 1 << 15;
    static constexpr uint32_t kSubCodeShift = 17;
    static constexpr uint32_t kSubCodeMask = 0xF << kSubCodeShift;
    static constexpr uint32_t kResourceDimension = 1 << 21;

    uint32_t bits = 0;

    constexpr SOpcodeToken() = default;
    constexpr SOpcodeToken(EShaderOpcode opcode) : bits(static_cast<uint32_t>(opcode)) {}
    constexpr explicit SOpcodeToken(uint32_t word) : bits(word) {}
    constexpr bool operator==(const SOpcodeToken&) const = default;

    constexpr EShaderOpcode GetOpcode() const { return EShaderOpcode{bits & kOpcodeMask}; }
    constexpr void SetOpcode(EShaderOpcode opcode) {
        Set(kOpcodeMask, static_cast<uint32_t>(opcode));
    }
    constexpr EComparison GetComparison() const {
        return EComparison{(bits & kComparisonMask) >> kComparisonShift};
    }
    constexpr void SetComparison(EComparison comparison) {
        Set(kComparisonMask, static_cast<uint32_t>(comparison) << kComparisonShift);
    }
    constexpr ETestSelector GetTestSelector() const {
        return ETestSelector{(bits & kTestMask) >> kTestShift};
    }
    constexpr void SetTestSelector(ETestSelector selector) {
        Set(kTestMask, static_cast<uint32_t>(selector) << kTestShift);
    }
    constexpr bool IsPartialPrecision() const { return (bits & kPartialPrecision) != 0; }
    constexpr void SetPartialPrecision(bool on) { Set(kPartialPrecision, on ? ~0u : 0); }
    // The instruction executes where its predicate operand holds.
    constexpr bool IsPredicated() const { return (bits & kPredicated) != 0; }
    constexpr void SetPredicated(bool on) { Set(kPredicated, on ? ~0u : 0); }
    // What kind of synchronisation EShaderOpcode::Synchronize asks for.
    constexpr uint32_t GetSubCode() const { return (bits & kSubCodeMask) >> kSubCodeShift; }
    constexpr void SetSubCode(uint32_t code) { Set(kSubCodeMask, code << kSubCodeShift); }
    // The instruction itself names the dimension of its resource, because an index picks the
    // resource when the shader runs.
    constexpr bool HasResourceDimension() const { return (bits & kResourceDimension) != 0; }
    constexpr void SetHasResourceDimension(bool on) { Set(kResourceDimension, on ? ~0u : 0); }

private:
    constexpr void Set(uint32_t mask, uint32_t value) { bits = (bits & ~mask) | (value & mask); }
};
static_assert(sizeof(SOpcodeToken) == 4);

} // namespace Dovr3D
