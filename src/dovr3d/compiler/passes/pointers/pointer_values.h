// What can be told of the parts of a pointer before the kernel runs. In SSA form; values are
// followed through calls.
#pragma once

#include <cstdint>
#include <optional>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CVorn4KernelFunctionList;

// The registers whose values may not be multiples of four: the payload's, and all that their
// writers don't vouch for.
uint32_t FindUnalignedValues(CVorn4KernelFunctionList& kernel,
    const CVorn4ShaderSymbolTable& symbols, CRegisterSet& unaligned);

// The immediate that reaches the register on every way through copies and phis; none when they
// bring anything else.
uint32_t FindConstantValue(
    const CVorn4SSAMappingTable& table, uint32_t reg, std::optional<uint32_t>& constant);

} // namespace Dovr3D
