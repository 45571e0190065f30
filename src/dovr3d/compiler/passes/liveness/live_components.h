// The registers of one kind, general ones or flags, that are alive where a backward walk has come
// to, component by component.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/dynamic_array.h"
#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CLiveComponents {
public:
    // False when memory ran out.
    bool Resize(uint32_t registerCount) {
        return registers_.Resize(registerCount) && components_.Resize(registerCount);
    }

    // Those with at least one component alive.
    const CRegisterSet& GetRegisters() const { return registers_; }
    // Bit 0 is x.
    uint8_t GetComponents(uint32_t reg) const {
        return registers_.IsSet(reg) ? components_.GetElement(reg) : 0;
    }

    // Registers that are alive elsewhere, with all their components. False when memory ran out.
    bool Assign(const CRegisterSet& registers);
    bool AddWhole(const CRegisterSet& registers);
    // No components change nothing.
    bool Add(uint32_t reg, uint8_t components);
    void Remove(uint32_t reg) {
        if (registers_.IsSet(reg))
            registers_.ClearBit(reg);
    }
    void Remove(const CRegisterSet& registers) { registers_.Subtract(registers); }

private:
    CRegisterSet registers_;
    // Only members of the set have an entry that means anything.
    Ktl::CDynamicArray<uint8_t, CAllocator> components_;
};

} // namespace Dovr3D
