/*
 * Records which constants lie in a slot's four components, with the length of the consecutive run
 * that starts at each.
 */
#include "dovr3d/il/constant_buffer_map.h"

namespace Dovr3D {

uint32_t CShaderConstantBufferMap::AddEntries(
    const SConstantComponent& first, uint32_t slot, uint32_t component, uint32_t count) {
    // Testing the component first keeps 4 - component from wrapping below zero.
    if (slot >= kSlotCount || component > 4 || count > 4 - component)
        return kInvalidRequest;
    slots_[slot].isUsed = true;
    std::array<SEntry, 4>& entries = slots_[slot].entries;
    SConstantComponent value = first;
    for (uint32_t rest = count; rest > 0; --rest) {
        entries[component++] = {value, rest};
        ++value.component;
    }
    // The new values may continue a run that begins in the entries before them.
    for (uint32_t i = 3; i > 0; --i) {
        // Going backwards carries a new length along: an x of length 1 before new y and z (2, 1)
        // gets 3.
        SConstantComponent next = entries[i - 1].value;
        ++next.component;
        if (entries[i - 1].runLength && entries[i].runLength && entries[i].value == next)
            entries[i - 1].runLength = entries[i].runLength + 1;
    }
    return kSuccess;
}

} // namespace Dovr3D
