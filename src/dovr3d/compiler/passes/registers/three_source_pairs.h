// The pairs of registers that one instruction reads at the same time: they should come from
// different banks of the register file.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4LIRInstruction;
class CVorn4ShaderSymbolTable;

struct SThreeSourcePair {
    uint32_t firstSource = 0;
    uint32_t secondSource = 0;
};
// None for an instruction that reads its sources one after the other.
std::optional<SThreeSourcePair> GetThreeSourcePair(const CVorn4LIRInstruction& instruction);

class CVorn4ThreeSourcePairGraph {
public:
    // The pairs of one function. Those of two registers that the payload fixes are left out.
    uint32_t Build(const CVorn4LIRControlFlowGraph& graph, const CVorn4ShaderSymbolTable& symbols,
        const SPlatformDescriptor& descriptor, uint32_t registerCount);

    // Registers with many partners come first, each part in ascending order.
    std::span<const uint32_t> GetRegisters() const;
    // One for each pair, so a register may stand here several times.
    std::span<const uint32_t> GetPartners(uint32_t index) const;
};

} // namespace Dovr3D
