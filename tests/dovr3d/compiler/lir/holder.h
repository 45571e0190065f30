// Owns a low-level instruction for as long as a test needs it.
#pragma once

#include <memory>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

struct SRelease {
    void operator()(CVorn4LIRInstruction* instruction) const { instruction->Release(); }
};
template <class Instruction>
using CHolder = std::unique_ptr<Instruction, SRelease>;

} // namespace Dovr3D
