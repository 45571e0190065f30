// Finds out which registers of a whole kernel interfere, and gives those that are only copied from
// one another the same class.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/passes/registers/copy_coalescing.h"

namespace Dovr3D {

class CVorn4KernelFunctionList;
class CVorn4ShaderSymbolTable;

struct SInterferenceOptions {
    // Which copies to do away with. BuildInterferenceGraph finds out hasOneEndOfThread itself.
    SCoalescingOptions coalescing;
    // A dispatch of 32 channels has its flags in pairs, from generation 7 on.
    bool pairsFlags = false;
};

// The graph has as many registers as the classes have values. Needs the liveness. Answers 2 when no
// instruction ends the thread; the kernels of a hull shader's phases are joined later and may lack
// it.
uint32_t BuildInterferenceGraph(CVorn4KernelFunctionList& kernel,
    const CVorn4ShaderSymbolTable& symbols, std::span<CRegisterClass> classes,
    const SInterferenceOptions& options, CVorn4LIRInterferenceGraph& interference);

} // namespace Dovr3D
