// Sets the rounding mode for conversions whose opcode names one. The hardware has a single mode for
// all instructions.
#pragma once

#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/il/opcode_table.h"

namespace Dovr3D {

// To be called before the conversion. Fails with 2 for an opcode that names no rounding.
void SetRoundingMode(const CLirBuilder& b, EShaderOpcode opcode);
// To be called behind the conversion.
void RestoreRoundingMode(const CLirBuilder& b);

} // namespace Dovr3D
