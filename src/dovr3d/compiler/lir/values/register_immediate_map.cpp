/*
 * Records constants by reading a register's entry, changing one part and writing it back, so that
 * what is known of the other parts stays.
 */
#include "dovr3d/compiler/lir/values/register_immediate_map.h"

#include "services/result.h"

namespace Dovr3D {

uint32_t CVorn4RegImmedMap::Insert(uint32_t reg, uint32_t value) {
    return Set(reg, kWhole, value);
}

uint32_t CVorn4RegImmedMap::InsertComponent(uint32_t reg, uint32_t component, uint32_t value) {
    // Component 4 would land on kWhole.
    return component < kComponents ? Set(reg, component, value) : kInvalidRequest;
}

uint32_t CVorn4RegImmedMap::Set(uint32_t reg, uint32_t part, uint32_t value) {
    SRegister known = registers_.GetElement(reg);
    known.knownParts |= 1u << part;
    known.values[part] = value;
    return registers_.SetElement(reg, known) ? kSuccess : kOutOfMemory;
}

} // namespace Dovr3D
