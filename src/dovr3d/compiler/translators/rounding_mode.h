// Conversions whose opcode names a rounding mode. The hardware has one for all instructions.
#pragma once

#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/il/opcode_table.h"

namespace Dovr3D {

// Before the conversion. Fails with 2 for any other opcode.
void SetRoundingMode(const CLirBuilder& b, EShaderOpcode opcode);
// Behind it.
void RestoreRoundingMode(const CLirBuilder& b);

} // namespace Dovr3D
