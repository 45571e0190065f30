#include "dovr3d/compiler/passes/liveness/live_components.h"

namespace Dovr3D {

bool CLiveComponents::Assign(const CRegisterSet& registers) {
    registers_.Clear();
    return AddWhole(registers);
}

bool CLiveComponents::AddWhole(const CRegisterSet& registers) {
    for (const uint32_t reg : registers) {
        if (!Add(reg, kAllChannels))
            return false;
    }
    return true;
}

bool CLiveComponents::Add(uint32_t reg, uint8_t components) {
    if (!components)
        return true;
    if (!components_.SetElement(reg, GetComponents(reg) | components))
        return false;
    registers_.SetBit(reg);
    return registers_.IsSet(reg);
}

} // namespace Dovr3D
