/*
 * Notes a constant under its register number, for the whole register or in the table of one
 * component, and reports a failed addition as kOutOfMemory.
 */
#include "dovr3d/compiler/passes/simplify/register_immediate_map.h"

#include "services/result.h"

namespace Dovr3D {

uint32_t CVorn4RegImmedMap::Insert(uint32_t reg, uint32_t value) {
    return registers_.Add(reg, value) ? kSuccess : kOutOfMemory;
}

uint32_t CVorn4RegImmedMap::InsertComponent(uint32_t reg, uint32_t component, uint32_t value) {
    // The component is an index into components_, so it is checked before use.
    if (component >= kComponents)
        return kInvalidRequest;
    return components_[component].Add(reg, value) ? kSuccess : kOutOfMemory;
}

} // namespace Dovr3D
