// One operand of a low-level instruction, as CLirBuilder takes it: registers, a flag or an
// immediate, with all that may be said of it.
//
//     Reg(7)   Regs({7, 12})   Float(0.5f)   Int(-1)   Bits(0x7F800000)
//     -a   Abs(a)   a.Swizzled(s)   a.Component(3)   a.Element(2)   !flag
//     Saturate(d)   d.Masked(0b0011)
//
// A source ignores mask and saturation, a destination swizzle and modifiers, so one operand serves
// to write a value and to read it again.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

constexpr uint8_t MakeSwizzle(uint32_t x, uint32_t y, uint32_t z, uint32_t w) {
    return static_cast<uint8_t>(x | y << 2 | z << 4 | w << 6);
}
constexpr uint8_t ReplicateComponent(uint32_t component) {
    return MakeSwizzle(component, component, component, component);
}
// Answers the one swizzle that does what `inner` and then `outer` do.
constexpr uint8_t ChainSwizzles(uint32_t inner, uint32_t outer) {
    const auto pick = [&](uint32_t c) { return GetSelector(inner, GetSelector(outer, c)); };
    return MakeSwizzle(pick(0), pick(1), pick(2), pick(3));
}

struct SLirOperand {
    enum class EKind : uint8_t {
        // Leaves the operand's place without registers: for a result that nobody wants, or a source
        // not given.
        None,
        Registers,
        Float,
        Integer,
        // An immediate of whatever type its instruction reads.
        Bits,
    };
    static constexpr uint32_t kMostListed = 12;
    static constexpr uint8_t kNoElement = 0xFF;

    EKind kind = EKind::None;
    uint8_t swizzle = kIdentitySwizzle;
    uint8_t mask = kAllChannels;
    // If given, all channels read this one element of the first register.
    uint8_t element = kNoElement;
    // Whether the operand is negated. A negated flag holds where its bits are clear.
    bool isNegated = false;
    bool isAbsolute = false;
    bool isSaturated = false;
    uint8_t listedCount = 0;
    // The registers' numbers. An immediate has its value in the first element.
    std::array<uint32_t, kMostListed> listed{};

    constexpr bool IsNone() const { return kind == EKind::None; }
    constexpr bool IsRegister() const { return kind == EKind::Registers; }
    constexpr bool IsImmediate() const { return kind > EKind::Registers; }
    constexpr bool HasModifiers() const { return isNegated || isAbsolute; }

    // Answers the register at `index`. A place that has more registers than are listed takes those
    // that follow the last.
    constexpr uint32_t GetRegister(uint32_t index = 0) const {
        const uint32_t last = listedCount ? listedCount - 1u : 0;
        return index <= last ? listed[index] : listed[last] + (index - last);
    }
    // Ignores registers beyond kMostListed.
    constexpr void AddRegister(uint32_t reg) {
        kind = EKind::Registers;
        if (listedCount < kMostListed)
            listed[listedCount++] = reg;
    }
    // Answers the immediate, negated or made positive as the operand asks. `readsFloats` says
    // whether the instruction takes one of kind Bits for a float.
    constexpr uint32_t GetImmediate(bool readsFloats) const {
        constexpr uint32_t kSign = 0x80000000;
        uint32_t value = listed[0];
        if (kind == EKind::Float || (kind == EKind::Bits && readsFloats))
            return (isAbsolute ? value & ~kSign : value) ^ (isNegated ? kSign : 0);
        if (isAbsolute && value & kSign)
            value = 0u - value;
        return isNegated ? 0u - value : value;
    }

    // Applies a swizzle on top of the one that the operand has.
    constexpr SLirOperand Swizzled(uint32_t outer) const {
        return With(&SLirOperand::swizzle, ChainSwizzles(swizzle, outer));
    }
    constexpr SLirOperand Component(uint32_t component) const {
        return Swizzled(ReplicateComponent(component));
    }
    constexpr SLirOperand Element(uint32_t index) const {
        return With(&SLirOperand::element, static_cast<uint8_t>(index));
    }
    // Replaces the mask that the operand has.
    constexpr SLirOperand Masked(uint32_t components) const {
        return With(&SLirOperand::mask, static_cast<uint8_t>(components));
    }
    constexpr SLirOperand NegatedIf(bool negates) const {
        return With(&SLirOperand::isNegated, isNegated != negates);
    }
    constexpr SLirOperand AbsoluteIf(bool isWanted) const {
        return isWanted ? With(&SLirOperand::isAbsolute, true).With(&SLirOperand::isNegated, false)
                        : *this;
    }
    // Replaces what the operand says of saturation.
    constexpr SLirOperand Saturated(bool saturates) const {
        return With(&SLirOperand::isSaturated, saturates);
    }
    // Answers the registers or the value alone, without mask, swizzle and modifiers.
    constexpr SLirOperand Plain() const {
        return {.kind = kind, .element = element, .listedCount = listedCount, .listed = listed};
    }

    constexpr SLirOperand operator-() const { return NegatedIf(true); }
    constexpr SLirOperand operator!() const { return NegatedIf(true); }

    template <class Field>
    constexpr SLirOperand With(Field SLirOperand::*field, Field value) const {
        SLirOperand changed = *this;
        changed.*field = value;
        return changed;
    }
};

inline constexpr SLirOperand kNoOperand{};

// Names the first of as many registers in a row as the operand's place has. Flags are registers,
// too.
constexpr SLirOperand Reg(uint32_t first) {
    return {.kind = SLirOperand::EKind::Registers, .listedCount = 1, .listed = {first}};
}
constexpr SLirOperand Regs(std::span<const uint32_t> registers) {
    SLirOperand operand;
    for (const uint32_t reg : registers)
        operand.AddRegister(reg);
    return operand;
}
constexpr SLirOperand Regs(std::initializer_list<uint32_t> registers) {
    return Regs(std::span(registers.begin(), registers.size()));
}

constexpr SLirOperand Bits(uint32_t bits) {
    return {.kind = SLirOperand::EKind::Bits, .listed = {bits}};
}
constexpr SLirOperand FloatBits(uint32_t bits) {
    return {.kind = SLirOperand::EKind::Float, .listed = {bits}};
}
constexpr SLirOperand Float(float value) {
    return FloatBits(std::bit_cast<uint32_t>(value));
}
constexpr SLirOperand Int(int64_t value) {
    return {.kind = SLirOperand::EKind::Integer, .listed = {static_cast<uint32_t>(value)}};
}

constexpr SLirOperand Abs(const SLirOperand& operand) {
    return operand.AbsoluteIf(true);
}
constexpr SLirOperand Saturate(const SLirOperand& operand) {
    return operand.Saturated(true);
}

} // namespace Dovr3D
