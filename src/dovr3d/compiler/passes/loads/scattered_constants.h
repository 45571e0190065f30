// Loads of a single component of a constant for each channel, although all channels read the same
// place. Those that read the same constant, or two of the same buffer, are served by one load,
// whose components are then replicated.
//
// In SSA form, with the mapping table up to date and the uniform values found. The first step finds
// the groups, the second replaces their loads.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "dovr3d/compiler/passes/graph/basic_block.h"

namespace Dovr3D {

class CVorn4ShaderSymbolTable;
class CVorn4LIRControlFlowGraph;
enum class ECommonOpcode : uint32_t;

// How far groups reach from their first load: within its block, or into all that it dominates. A
// pair is a group that reads two constants.
enum class EScatteredConstantMode : uint32_t {
    Off,
    SinglesInBlock,
    PairsInBlock,
    SinglesAnywhere, // and pairs in a block
    PairsGrowAnywhere,
    PairsAnywhere,
};

struct SScatteredConstantLoad {
    CVorn4LIRBasicBlock* block = nullptr;
    CVorn4LIRBasicBlock::CPosition position;
    uint32_t group = 0;
    uint32_t component = 0; // of four, or of the eight that a pair has
};

struct SScatteredConstantGroup {
    uint32_t simdWidth = 0;
    ECommonOpcode opcode{}; // of the group's loads
    uint32_t buffer = 0;
    // Which element of which register has the index, counted in constants. Only for loads with an
    // index.
    uint32_t indexRegister = 0;
    uint32_t indexElement = 0;
    bool isPair = false;
    uint32_t offsets[2] = {};
    uint32_t componentMask = 0;

    bool HasSamePlace(const SScatteredConstantGroup& other) const {
        return simdWidth == other.simdWidth && opcode == other.opcode && buffer == other.buffer &&
               indexRegister == other.indexRegister && indexElement == other.indexElement;
    }
};

struct SScatteredConstants {
    Ktl::CDynamicArray<SScatteredConstantGroup, CAllocator> groups;
    // The first load of each group dominates the others and stands before them.
    Ktl::CDynamicArray<SScatteredConstantLoad, CAllocator> loads;
};

uint32_t GroupScatteredConstantLoads(
    CVorn4LIRControlFlowGraph& graph, EScatteredConstantMode mode, SScatteredConstants& constants);

// `usesSampler`: the adapter may read constants through the sampler
// (EAdapterFlag::SamplerConstantLoad).
uint32_t RewriteScatteredConstantLoads(CVorn4LIRControlFlowGraph& graph,
    CVorn4ShaderSymbolTable& symbols, const SScatteredConstants& constants, bool usesSampler);

} // namespace Dovr3D
