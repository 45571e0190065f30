// The conditions of the branches of pixel and compute shaders.
#pragma once

#include "dovr3d/compiler/translators/serial/serial_emitter.h"

namespace Dovr3D {

// Joins the flags of all rows of channels into the one that a branch of the whole dispatch reads.
SLirOperand JoinFlags(CSerialEmitter& e, const COperandList& rows);

} // namespace Dovr3D
