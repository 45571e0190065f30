// The nodes and edges of a dependence graph.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/backend/isa_scheduler/instruction_info.h"
#include "dovr3d/compiler/backend/isa_scheduler/register_range.h"

namespace Dovr3D::ISAScheduler {

// Why instructions form one node.
enum class EBundleKind : uint8_t {
    None,
    // From a writer of the accumulator to the last reader of what it wrote.
    Accumulator,
    // A register that two instructions write without the second waiting for the first.
    WriteAfterWrite,
    // A message whose descriptor is computed in the address register.
    AddressedSend,
    AtomicSend,
};

struct SEdge {
    uint32_t later; // node
    // The edge made before it between the same nodes, if any.
    uint32_t sibling;
    uint16_t latency;
    EEdgeKind kind;
    ERegisterClass registerClass;
};

// The registers behind an edge, one bit each.
using CEdgeRegisters = std::array<uint32_t, 5>;

struct SDagNode {
    // Instructions of the block, in their order.
    uint32_t first = 0;
    uint32_t count = 0;
    EBundleKind bundle = EBundleKind::None;
    EBarrier barrier = EBarrier::None;
    uint32_t occupancy = 0; // cycles until the next node can issue

    // Edges to later nodes stand side by side.
    uint32_t firstEdge = 0;
    uint32_t edgeCount = 0;
    // The last edge made from an earlier node.
    uint32_t newestIncomingEdge = UINT32_MAX;
    // In edges; while scheduling, only of nodes that have no place yet.
    uint32_t predecessorCount = 0;

    // Cycles from here to the end of the block along the slowest path.
    uint32_t height = 0;
    // When everything that the node waits for is there.
    uint32_t releaseCycle = 0;
    uint32_t emittedCycle = 0;
    uint32_t scheduledCycle = 0;

    uint32_t GetEnd() const { return first + count; }
};

} // namespace Dovr3D::ISAScheduler
