// Gives each value of a kernel hardware registers, or says for which ones there is no room.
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
    uint32_t budget = 0;    // general registers
    uint32_t flagCount = 0; // flag registers
    // At the top of the budget, for values that find no other place.
    uint32_t reservedCount = 0;
    ERegisterFile file = ERegisterFile::Single;
    EShaderStage stage{};
    // Uses the banks that AssignRegisterBanks prefers.
    bool usesBanks = false;
    // Each search begins behind the last value placed, so that a register rests before it is
    // written again.
    bool rotatesStart = false;
    // Values that could do with other registers are renamed before anything is spilled.
    bool allowsRename = false;
};

// What an attempt finds out.
struct SRegisterAllocation {
    // By register number: the hardware's.
    CRegisterList assignment;
    // Heads of the values without a place that can be spilled.
    Ktl::CSparseSet<CAllocator> spilled;
    // Registers that may get other numbers.
    Ktl::CSparseSet<CAllocator> renamed;

    bool lacksRegisters = false;
    bool lacksFlags = false;
    bool wantsRename = false;
    // Some value has no place and would not take less room in memory: spilling changes nothing.
    bool isStuck = false;
    uint32_t registersUsed = 0;

    bool IsComplete() const { return !lacksRegisters && !lacksFlags && !wantsRename; }
};

// `endOfThreadRegisters` are those that messages send at the end of the thread: from generation 7
// on they must be the last ones. The graph's degrees are used up.
uint32_t AllocateRegisters(CVorn4LIRInterferenceGraph& interference,
    const CVorn4ShaderSymbolTable& symbols, const SSpillCosts& costs,
    const CRegisterList& endOfThreadRegisters, const SAllocationOptions& options,
    SRegisterAllocation& allocation);

} // namespace Dovr3D
