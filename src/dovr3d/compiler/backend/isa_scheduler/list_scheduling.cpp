// Top-down list scheduling: of the nodes that wait for nothing more, the one with the longest way
// to the end of the block goes first. Other rules, and other ways to break a tie, would make other
// kernels than before.

#include <algorithm>

#include "dovr3d/compiler/backend/isa_scheduler/dependence_dag.h"
#include "services/result.h"

namespace Dovr3D::ISAScheduler {

namespace {

// Answers how many cycles must pass between the issue of the two nodes. Even without latency the
// later one waits for the issue cycles of the first: an occupancy of 2 gives 2 for latency 0, and
// 14 for latency 14.
uint32_t GetDistance(const SDagNode& node, const SEdge& edge) {
    return std::max<uint32_t>(node.occupancy, edge.latency);
}

} // namespace

uint32_t CDependenceDAG::ListSchedule() {
    ComputeEmittedOrderTiming();
    // The heights must be known before the first node becomes ready, because its heap entry copies
    // them.
    const uint32_t cycleLimit = ComputeHeights();
    ready_.Clear();
    if (!schedule_.Begin(nodes_.GetSize(), cycleLimit))
        return kOutOfMemory;
    for (uint32_t number = 0; number < nodes_.GetSize(); ++number) {
        if (nodes_[number].predecessorCount == 0 && !AddReadyNode(number))
            return kOutOfMemory;
    }
    while (ready_.GetSize()) {
        std::pop_heap(ready_.begin(), ready_.end());
        const SDagNode& node = PlaceNode(ready_.RemoveLast().node);
        for (const SEdge& edge : GetEdges(node)) {
            SDagNode& later = nodes_[edge.later];
            later.releaseCycle =
                std::max(later.releaseCycle, node.scheduledCycle + GetDistance(node, edge));
            // Once the last predecessor has its place, `releaseCycle` is final and can go into the
            // heap entry. The counts are used up by this.
            if (--later.predecessorCount == 0 && !AddReadyNode(edge.later))
                return kOutOfMemory;
        }
    }
    isScheduled_ = true;
    return kSuccess;
}

void CDependenceDAG::ComputeEmittedOrderTiming() {
    uint32_t cycle = 0;
    for (SDagNode& node : nodes_) {
        node.emittedCycle = std::max(node.emittedCycle, cycle);
        for (const SEdge& edge : GetEdges(node)) {
            uint32_t& later = nodes_[edge.later].emittedCycle;
            later = std::max(later, node.emittedCycle + edge.latency);
        }
        // This is the cycle in which the last node issues, without its occupancy, just as in
        // `scheduledLength_`.
        emittedLength_ = node.emittedCycle;
        cycle = node.emittedCycle + node.occupancy;
    }
}

// Answers a number of cycles that no order of the nodes exceeds.
uint32_t CDependenceDAG::ComputeHeights() {
    uint32_t limit = 0;
    // Goes backwards, since a height builds on the heights of the later nodes.
    for (uint32_t number = nodes_.GetSize(); number-- > 0;) {
        SDagNode& node = nodes_[number];
        uint32_t longestDistance = node.occupancy;
        node.height = node.occupancy;
        for (const SEdge& edge : GetEdges(node)) {
            const uint32_t distance = GetDistance(node, edge);
            longestDistance = std::max(longestDistance, distance);
            node.height = std::max(node.height, distance + nodes_[edge.later].height);
        }
        // In the worst case the nodes follow each other at their longest distances: 2, 14 and 2
        // give a limit of 18. The timeline takes its number of pages from this, so a smaller sum
        // could put a node behind the last page.
        limit += longestDistance;
    }
    return limit;
}

bool CDependenceDAG::AddReadyNode(uint32_t number) {
    const SDagNode& node = nodes_[number];
    if (!ready_.Append({node.height, node.releaseCycle, number}))
        return false;
    std::push_heap(ready_.begin(), ready_.end());
    return true;
}

const SDagNode& CDependenceDAG::PlaceNode(uint32_t number) {
    SDagNode& node = nodes_[number];
    const uint32_t end = schedule_.GetEnd();
    CIssueTimeline::SSlot slot;
    // A node released at or after the end can't use a gap. It is appended, and the idle cycles
    // before it become a gap for others: with an end of 10 and a release in 14, four cycles stay
    // free.
    if (end > node.releaseCycle && schedule_.FindSlot(node.releaseCycle, node.occupancy, slot)) {
        node.scheduledCycle = slot.cycle;
        schedule_.Insert(number, slot, node.occupancy);
    } else {
        node.scheduledCycle = std::max(end, node.releaseCycle);
        schedule_.Append(number, node.scheduledCycle, node.occupancy);
    }
    // A node that fills a gap issues before the last one, so the length must not follow the latest
    // placement.
    scheduledLength_ = std::max(scheduledLength_, node.scheduledCycle);
    return node;
}

} // namespace Dovr3D::ISAScheduler
