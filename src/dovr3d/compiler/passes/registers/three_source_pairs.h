// The pairs of registers that one instruction reads at the same time: they had better lie in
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

// Two of the sources of an instruction.
struct SThreeSourcePair {
    uint32_t first = 0;
    uint32_t second = 0;
};
// Answers none for instructions that read their sources one after the other.
std::optional<SThreeSourcePair> GetThreeSourcePair(const CVorn4LIRInstruction& instruction);

class CVorn4ThreeSourcePairGraph {
public:
    // Takes in the pairs of a function. Two registers below the first virtual one have their places
    // already and make no pair.
    uint32_t Build(const CVorn4LIRControlFlowGraph& graph, const SPlatformDescriptor& descriptor,
        uint32_t firstVirtualRegister, uint32_t registerCount);

    // The registers that are in pairs: those with many partners first, each part in ascending
    // order.
    std::span<const uint32_t> GetRegisters() const {
        return {registers_.begin(), registers_.end()};
    }
    // One partner for each pair, so a register may stand here several times.
    std::span<const uint32_t> GetPartners(uint32_t reg) const;

private:
    using CRegisters = Ktl::CDynamicArray<uint32_t, CAllocator>;

    CRegisters registers_;
    CRegisters partners_;
    // For each register where its partners end. They begin where those of the register before it
    // end.
    CRegisters ends_;
};

} // namespace Dovr3D
