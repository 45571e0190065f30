// An operand of a native instruction as a value: a register from some element on, a place that an
// address register points to, or an immediate.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"

namespace Dovr3D {

struct SNativeOperand {
    // How the channels of an instruction find their elements.
    enum class EWalk : uint8_t {
        InTurn,     // each channel takes the next element
        Region,     // channels walk through `region`, in sources alone
        PerAddress, // each row of an indirect source's region has an address of its own
    };

    EURegisterFile file = EURegisterFile::Architecture;
    EUType type = EUType::UD;
    EWalk walk = EWalk::InTurn;
    // The operand lies where sub-register `number` of a0 points; `element` then counts bytes.
    bool isIndirect = false;
    uint32_t number = EURegister::kNull;
    // The first element, counted in units of the type. For an immediate, its value.
    uint32_t element = 0;
    SEURegion region{};
    // The distance between the elements of a destination.
    uint32_t stride = 1;
    // Modifiers of a source that is no immediate: the magnitude is taken first.
    bool isNegated = false;
    bool isAbsolute = false;
    // For vectors: which components a source reads, two bits for each, and which a destination
    // takes.
    uint8_t swizzle = SEUSwizzle().Pack();
    uint8_t writeMask = 0xF;

    constexpr bool IsImmediate() const { return file == EURegisterFile::Immediate; }
    constexpr bool IsNull() const {
        return file == EURegisterFile::Architecture && number == EURegister::kNull;
    }

    // Answers the same place, seen as another type.
    constexpr SNativeOperand As(EUType newType) const {
        SNativeOperand operand = *this;
        if (!IsImmediate() && !isIndirect)
            operand.element = ElementOffset(element, type) / ElementOffset(1, newType);
        operand.type = newType;
        return operand;
    }
    constexpr SNativeOperand Skip(uint32_t elements) const {
        SNativeOperand operand = *this;
        if (!IsImmediate())
            operand.element += elements;
        return operand;
    }
    constexpr SNativeOperand In(const SEURegion& newRegion) const {
        SNativeOperand operand = *this;
        operand.walk = EWalk::Region;
        operand.region = newRegion;
        return operand;
    }
    constexpr SNativeOperand Swizzled(uint32_t components) const {
        SNativeOperand operand = *this;
        operand.swizzle = static_cast<uint8_t>(components);
        return operand;
    }
    constexpr SNativeOperand Masked(uint32_t components) const {
        SNativeOperand operand = *this;
        operand.writeMask = static_cast<uint8_t>(components);
        return operand;
    }
    constexpr SNativeOperand ForAllChannels() const { return In(SEURegion::kScalar); }
    constexpr SNativeOperand WithStride(uint32_t elements) const {
        SNativeOperand operand = *this;
        operand.stride = elements;
        return operand;
    }
};

constexpr SNativeOperand Immediate(uint32_t value, EUType type = EUType::UD) {
    return {.file = EURegisterFile::Immediate, .type = type, .element = value};
}
constexpr SNativeOperand GeneralRegister(uint32_t number, EUType type = EUType::UD) {
    return {.file = EURegisterFile::General, .type = type, .number = number};
}
constexpr SNativeOperand ArchitectureRegister(uint32_t number, EUType type = EUType::UD) {
    return {.type = type, .number = number};
}
constexpr SNativeOperand NullRegister(EUType type = EUType::UD) {
    return ArchitectureRegister(EURegister::kNull, type);
}
// Names what stands in the general registers at the address in a0.`subRegister` plus some bytes.
constexpr SNativeOperand AddressedBy(uint32_t subRegister, uint32_t byteOffset, EUType type) {
    return {.file = EURegisterFile::General,
        .type = type,
        .isIndirect = true,
        .number = subRegister,
        .element = byteOffset};
}
// The next two functions name operands with an address for each channel, or for each vector of
// four, from a0.0 on.
constexpr SNativeOperand AddressedByEachChannel(EUType type) {
    SNativeOperand operand = AddressedBy(0, 0, type).In(SEURegion::kScalar);
    operand.walk = SNativeOperand::EWalk::PerAddress;
    return operand;
}
constexpr SNativeOperand AddressedByEachVector(EUType type) {
    SNativeOperand operand = AddressedBy(0, 0, type).In({0, 4, 1});
    operand.walk = SNativeOperand::EWalk::PerAddress;
    return operand;
}

} // namespace Dovr3D
