// The registers of one kind, general ones or flags, that are alive where a backward walk has come
// to, component by component.
#pragma once

#include <algorithm>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "containers/scattered_bit_set.h"
#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CLiveComponents {
public:
    using CRegisters = Ktl::CScatteredBitSet<CAllocator>;

    // False when memory ran out.
    bool Resize(uint32_t registerCount) {
        return registers_.Resize(registerCount) && components_.Resize(registerCount);
    }

    // The registers with at least one component alive.
    const CRegisters& GetRegisters() const { return registers_; }
    // The register's live components; bit 0 is x.
    uint8_t GetComponents(uint32_t reg) const {
        return registers_.IsSet(reg) ? components_.GetElement(reg) : 0;
    }

    void Clear() { registers_.Clear(); }
    // Adds registers that are alive elsewhere, with all their components. False when memory ran
    // out.
    template <class Registers>
    bool AddWhole(const Registers& registers) {
        return std::ranges::all_of(registers, [&](uint32_t reg) { return Add(reg, kAllChannels); });
    }
    // An empty mask changes nothing.
    bool Add(uint32_t reg, uint8_t components) {
        if (!components)
            return true;
        const uint8_t others = GetComponents(reg);
        if (!others)
            registers_.SetBit(reg);
        return registers_.IsSet(reg) && components_.SetElement(reg, others | components);
    }
    void Remove(uint32_t reg) { registers_.ClearBit(reg); }
    void Remove(const CRegisterSet& registers) {
        for (const uint32_t reg : registers_) {
            if (registers.IsSet(reg))
                registers_.ClearBit(reg);
        }
    }

private:
    CRegisters registers_;
    // An entry means something only for registers of the set.
    Ktl::CDynamicArray<uint8_t, CAllocator> components_;
};

} // namespace Dovr3D
