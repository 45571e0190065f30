// What the analyses that follow calls do with the register sets of functions, which only grow.
#pragma once

#include "containers/allocator.h"
#include "containers/bit_set.h"

namespace Dovr3D {

// Sets `changed` when one of the registers is new to the set, and never clears it. False when
// memory ran out.
template <class Registers>
bool AddRegisters(Ktl::CBitSet<CAllocator>& set, const Registers& added, bool& changed) {
    for (const uint32_t reg : added) {
        if (set.IsSet(reg))
            continue;
        set.SetBit(reg);
        if (!set.IsSet(reg))
            return false;
        changed = true;
    }
    return true;
}

} // namespace Dovr3D
