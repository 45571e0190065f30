// A few operands in a row, without an allocation.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>

#include "dovr3d/compiler/lir/lir_operand.h"

namespace Dovr3D {

// The components of a value, each for one row of channels.
using CLirVector = std::array<SLirOperand, 4>;

class COperandList {
public:
    // More than the longest message has sources.
    static constexpr uint32_t kCapacity = 16;

    COperandList() = default;
    COperandList(std::initializer_list<SLirOperand> operands) {
        for (const SLirOperand& operand : operands)
            Add(operand);
    }

    // Leaves kNoOperand out.
    void Add(const SLirOperand& operand) {
        if (!operand.IsNone() && size_ < kCapacity)
            operands_[size_++] = operand;
    }

    // Answers kNoOperand past the end: after a failure a list may be too short.
    const SLirOperand& operator[](uint32_t index) const {
        return index < size_ ? operands_[index] : kNoOperand;
    }
    CLirVector ToVector() const { return {operands_[0], operands_[1], operands_[2], operands_[3]}; }

    uint32_t size() const { return size_; }
    const SLirOperand* begin() const { return operands_.data(); }
    const SLirOperand* end() const { return begin() + size_; }

private:
    std::array<SLirOperand, kCapacity> operands_;
    uint32_t size_ = 0;
};

} // namespace Dovr3D
