// Chooses a bank of the register file for each value, so that registers which one instruction reads
// together come from different banks.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/registers/register_placement.h"

namespace Dovr3D {

class CVorn4KernelFunctionList;
class CVorn4ShaderSymbolTable;

uint32_t AssignRegisterBanks(CVorn4KernelFunctionList& kernel,
    const CVorn4ShaderSymbolTable& symbols, ERegisterFile file,
    CVorn4LIRInterferenceGraph& interference);

} // namespace Dovr3D
