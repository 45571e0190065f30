// What all value-numbering keys begin with. A key describes one instruction so that two with equal
// keys compute the same value. Keys are hashed and compared as plain bytes over their whole length.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/instruction_kind.h"

namespace Dovr3D {

struct SValueNumberingKeyHeader {
    EInstructionKind kind;
    uint32_t simdWidth;
    uint32_t readSlotCount;
    uint32_t readRegisterCount;
    uint32_t writtenRegisterCount;
    uint32_t addedSourceCount;
    uint32_t addedFixedSourceCount;
    uint32_t flags;
    uint32_t quarter;
};
static_assert(sizeof(SValueNumberingKeyHeader) == 36);

} // namespace Dovr3D
