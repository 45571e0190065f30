// The nodes and edges of a dependence graph.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/backend/isa_scheduler/instruction_info.h"
#include "dovr3d/compiler/backend/isa_scheduler/register_range.h"

namespace Dovr3D::ISAScheduler {

// Why several instructions form one node.
enum class EBundleKind : uint8_t {
    None,
    // The node reaches from a writer of the accumulator to the last reader of what it wrote.
    Accumulator,
    // Two instructions write one register, and the second does not wait for the first.
    WriteAfterWrite,
    // The descriptor of a message is computed in the address register.
    AddressedSend,
    AtomicSend,
};

struct SEdge {
    uint32_t later; // the node that waits
    // The edge that was made before this one between the same nodes, if any.
    uint32_t sibling;
    uint16_t latency;
    EEdgeKind kind;
    ERegisterClass registerClass;
};

// The registers that cause an edge, one bit each.
using CEdgeRegisters = std::array<uint32_t, 5>;

struct SDagNode {
    // The node's instructions, which follow each other in the block.
    uint32_t first = 0;
    uint32_t count = 0;
    EBundleKind bundle = EBundleKind::None;
    EBarrier barrier = EBarrier::None;
    uint32_t occupancy = 0; // cycles until the next node can issue

    // The edges to later nodes stand side by side.
    uint32_t firstEdge = 0;
    uint32_t edgeCount = 0;
    // The last edge that was made from an earlier node to this one.
    uint32_t newestIncomingEdge = UINT32_MAX;
    // Counts edges from earlier nodes; while scheduling, only from nodes that have no place yet.
    uint32_t predecessorCount = 0;

    // How many cycles the slowest path takes from here to the end of the block.
    uint32_t height = 0;
    // The cycle in which everything that the node waits for is there.
    uint32_t releaseCycle = 0;
    uint32_t emittedCycle = 0;
    uint32_t scheduledCycle = 0;

    uint32_t GetEnd() const { return first + count; }
};

} // namespace Dovr3D::ISAScheduler
