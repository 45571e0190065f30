// Gives each value of a kernel registers of the hardware, or says for which ones there is no room.
//
// One call is one attempt with one budget. What fails may fit into a larger budget, after a rename
// or after spilling; the compile driver decides.
#pragma once

#include <cstdint>

#include "containers/sparse_set.h"
#include "dovr3d/compiler/passes/liveness/spill_costs.h"
#include "dovr3d/compiler/passes/registers/register_placement.h"

namespace Dovr3D {

class CVorn4ShaderSymbolTable;
enum class EShaderStage : uint32_t;

struct SAllocationOptions {
    uint32_t budget = 0; // general registers
    uint32_t flagCount = 0;
    // Registers at the top of the budget that are kept for values that find no other place.
    uint32_t reservedCount = 0;
    // Registers at the top of the budget that only the end of the thread gets.
    uint32_t sparedCount = 0;
    ERegisterFile file = ERegisterFile::Single;
    EShaderStage stage{};
    // Places values in the banks that AssignRegisterBanks chose.
    bool usesBanks = false;
    // Gives the chosen banks up if they keep a value from finding a place.
    bool mayDropBanks = false;
    // Each search begins behind the last value placed, so that registers rest before they are
    // written again.
    bool rotatesStart = false;
    // When a value finds no place, reports registers that may be renamed, if there are any, before
    // anything is spilled.
    bool allowsRename = false;
};

// What comes of an attempt.
struct SRegisterAllocation {
    // The place of each register.
    CRegisterList assignment;
    // Heads of the values that find no place and can be spilled.
    Ktl::CSparseSet<CAllocator> spilled;
    // Registers that the caller may rename to make room.
    Ktl::CSparseSet<CAllocator> renamed;
    uint32_t registersUsed = 0;

    bool lacksRegisters = false;
    bool lacksFlags = false;
    bool wantsRename = false;

    bool IsComplete() const { return !lacksRegisters && !lacksFlags && !wantsRename; }
    // Whether all values without a place were made by spilling, or are as short-lived: more
    // spilling changes nothing.
    bool IsStuck() const { return (lacksRegisters || lacksFlags) && spilled.IsEmpty(); }
};

// `endOfThreadRegisters` are those that messages send at the end of the thread; from generation 7
// on they must be the last ones. The degrees in the graph are used up.
uint32_t AllocateRegisters(CVorn4LIRInterferenceGraph& interference,
    const CVorn4ShaderSymbolTable& symbols, const SSpillCosts& costs,
    const CRegisterList& endOfThreadRegisters, const SAllocationOptions& options,
    SRegisterAllocation& allocation);

} // namespace Dovr3D
