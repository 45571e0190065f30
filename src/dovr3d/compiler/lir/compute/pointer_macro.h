// Describes a pointer macro by plain operands, for those who write one and those who replace it.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/lir/lir_builder.h"

namespace Dovr3D {

class CVorn6ComputeShaderPointerInstruction;

struct SPointerMacro {
    static constexpr uint32_t kComponents = 4;
    // Components lie a doubleword apart in memory, even if the mask leaves some out.
    static constexpr uint32_t kComponentSize = 4;

    EComputeOpcode opcode;
    SLirOperand header;
    SLirOperand surface;
    SLirOperand offset;
    uint32_t componentMask = 1;
    uint32_t elementSize = kComponentSize;
    bool isAligned = false;
    // The arrays of destinations and values are indexed by component. For an atomic operation
    // `values` has the operand first, then what the memory is compared with.
    std::array<SLirOperand, kComponents> values{};
    std::array<SLirOperand, kComponents> results{};

    static SPointerMacro Of(const CVorn6ComputeShaderPointerInstruction& macro);

    bool IsLoad() const { return opcode == EComputeOpcode::LOAD_RAW_POINTER_MACRO; }
    bool IsStore() const { return opcode == EComputeOpcode::STORE_RAW_POINTER_MACRO; }
    bool IsAtomic() const { return !IsLoad() && !IsStore(); }

    void AppendTo(const CLirBuilder& b) const;
};

// The operands of one instruction, without those that are not given.
class CGivenOperands {
public:
    CGivenOperands(CLirOperands first, CLirOperands second = {}) {
        for (const CLirOperands& operands : {first, second}) {
            for (const SLirOperand& operand : operands) {
                if (!operand.IsNone() && count_ < operands_.size())
                    operands_[count_++] = operand;
            }
        }
    }
    CLirOperands Get() const { return {operands_.data(), count_}; }

private:
    // There is room for a flag, header, surface and offset, and for the components.
    std::array<SLirOperand, 4 + SPointerMacro::kComponents> operands_;
    size_t count_ = 0;
};

} // namespace Dovr3D
