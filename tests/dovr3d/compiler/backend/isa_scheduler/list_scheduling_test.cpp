// The order that list scheduling finds, compared with the plain form of its rules.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <list>

#include "dovr3d/compiler/backend/eu/instruction_decoder.h"
#include "dovr3d/compiler/backend/isa_scheduler/block_writer.h"
#include "dovr3d/compiler/backend/isa_scheduler/dependence_dag.h"

namespace Dovr3D::ISAScheduler {
namespace {

using testing::ElementsAre;

struct SPlacedNode {
    uint32_t node;
    uint32_t cycle;
    bool operator==(const SPlacedNode&) const = default;
};
using CSchedule = std::vector<SPlacedNode>;

// GoogleTest finds this by argument-dependent lookup and prints a mismatch as, say, "4 at 2" in
// place of raw bytes.
void PrintTo(const SPlacedNode& placed, std::ostream* out) {
    *out << placed.node << " at " << placed.cycle;
}

// The rules as one would explain them, by looking at every node each time.
class CPlainScheduler {
public:
    // Edges, latencies and occupancies come from the graph under test, so the comparison covers
    // the choice and placing of nodes, not the graph itself. The graph is held by reference and
    // must outlive the scheduler. Two edges between the same nodes count twice here and are taken
    // off twice in Schedule.
    explicit CPlainScheduler(const CDependenceDAG& dag) : dag_(dag), nodes_(dag.GetNodes().size()) {
        for (uint32_t node = 0; node < nodes_.size(); ++node) {
            for (const SEdge& edge : dag.GetEdges(dag.GetNodes()[node]))
                ++nodes_[edge.later].waitsFor;
        }
        // Backwards, because a height needs the finished heights of the nodes that wait for it;
        // this relies on edges leading to higher numbers. A height is the longest way from the
        // start of a node to the end of what depends on it: with latency 14 and occupancy 2, the
        // first of two chained moves has 14 + 2 = 16, the second 2.
        for (uint32_t node = static_cast<uint32_t>(nodes_.size()); node-- > 0;) {
            nodes_[node].height = GetOccupancy(node);
            for (const SEdge& edge : dag.GetEdges(dag.GetNodes()[node]))
                nodes_[node].height = std::max(
                    nodes_[node].height, GetDistance(node, edge) + nodes_[edge.later].height);
        }
    }

    CSchedule Schedule() {
        while (schedule_.size() < nodes_.size()) {
            const uint32_t node = Choose();
            const uint32_t cycle = Place(node);
            nodes_[node].isPlaced = true;
            for (const SEdge& edge : dag_.GetEdges(dag_.GetNodes()[node])) {
                SNode& later = nodes_[edge.later];
                --later.waitsFor;
                // The latest of the results a node waits for sets its release, which is final once
                // waitsFor is zero.
                later.release = std::max(later.release, cycle + GetDistance(node, edge));
            }
        }
        return schedule_;
    }

private:
    struct SNode {
        uint32_t waitsFor = 0;
        uint32_t height = 0;
        uint32_t release = 0;
        bool isPlaced = false;
    };

    uint32_t GetOccupancy(uint32_t node) const { return dag_.GetNodes()[node].occupancy; }
    // Even an edge of small latency holds the later node back until the earlier one has been
    // issued completely.
    uint32_t GetDistance(uint32_t node, const SEdge& edge) const {
        return std::max<uint32_t>(GetOccupancy(node), edge.latency);
    }

    // The greatest height, then the earliest release, then the order of the program.
    uint32_t Choose() const {
        uint32_t best = 0;
        // No bound is needed: Schedule calls this only while a node is left, and the
        // lowest-numbered of those waits for nothing, as edges into it come from lower numbers.
        while (nodes_[best].isPlaced || nodes_[best].waitsFor)
            ++best;
        for (uint32_t node = best + 1; node < nodes_.size(); ++node) {
            const SNode& other = nodes_[node];
            if (other.isPlaced || other.waitsFor)
                continue;
            // Strict comparisons leave full ties with the lower number.
            if (other.height > nodes_[best].height ||
                (other.height == nodes_[best].height && other.release < nodes_[best].release))
                best = node;
        }
        return best;
    }

    uint32_t Place(uint32_t node) {
        const uint32_t release = nodes_[node].release;
        const uint32_t end =
            schedule_.empty() ? 0 : schedule_.back().cycle + GetOccupancy(schedule_.back().node);
        // Placing at the release may leave a gap before the node, which nodes chosen later can
        // fill.
        if (end <= release) {
            schedule_.push_back({node, release});
            return release;
        }
        for (size_t i = 1; i < schedule_.size(); ++i) {
            const SPlacedNode& before = schedule_[i - 1];
            // Signed, so that a difference below zero counts as too small and does not wrap round
            // to a huge gap.
            const int64_t free =
                int64_t{schedule_[i].cycle} - before.cycle - GetOccupancy(before.node);
            if (schedule_[i].cycle <= release || free < int64_t{GetOccupancy(node)})
                continue;
            const uint32_t cycle =
                before.cycle < release ? release : before.cycle + GetOccupancy(before.node);
            schedule_.insert(schedule_.begin() + static_cast<ptrdiff_t>(i), {node, cycle});
            return cycle;
        }
        schedule_.push_back({node, end});
        return end;
    }

    const CDependenceDAG& dag_;
    std::vector<SNode> nodes_;
    CSchedule schedule_;
};

class CListSchedulingTest : public testing::Test {
protected:
    // The first instructions of the nodes in their new order.
    CSchedule Schedule(const CBlock& block, uint32_t generation = kGeneration7) {
        const CCreated<CVorn6EUInstructionDecoder> decoder(generation);
        CDependenceDAG dag(*decoder, generation);
        EXPECT_EQ(dag.Build(block), kSuccess);
        plain_ = CPlainScheduler(dag).Schedule();
        EXPECT_EQ(dag.ListSchedule(), kSuccess);
        emittedLength_ = dag.GetEmittedLength();
        scheduledLength_ = dag.GetScheduledLength();

        CSchedule placed;
        const CIssueTimeline& schedule = dag.GetSchedule();
        for (uint32_t node = schedule.GetFirst(); node != CIssueTimeline::kNone;
             node = schedule.GetNext(node))
            placed.push_back({node, dag.GetNodes()[node].scheduledCycle});
        return placed;
    }

    CSchedule plain_;
    uint32_t emittedLength_ = 0;
    uint32_t scheduledLength_ = 0;
};

TEST_F(CListSchedulingTest, InterleavesIndependentChains) {
    CBlockWriter block(kGeneration6);
    block.Move(10, 1);
    block.Move(11, 10);
    block.Move(20, 1);
    block.Move(21, 20);
    // Nodes 0 and 2 both have height 16 and go first; their readers tie at 2, and node 1 is
    // released at 14, node 3 at 16. Both lengths are start cycles of the last instruction: 30 in
    // program order (0, 14, 16, 30) against 16 here.
    EXPECT_THAT(Schedule(block.Get(), kGeneration6),
        ElementsAre(SPlacedNode{0, 0}, SPlacedNode{2, 2}, SPlacedNode{1, 14}, SPlacedNode{3, 16}));
    EXPECT_EQ(emittedLength_, 30);
    EXPECT_EQ(scheduledLength_, 16);
}

TEST_F(CListSchedulingTest, KeepsTheOrderOfAChainAndOfEquals) {
    CBlockWriter chain(kGeneration7);
    for (uint32_t i = 0; i < 4; ++i)
        chain.Move(11 + i, 10 + i);
    EXPECT_THAT(Schedule(chain.Get()),
        ElementsAre(SPlacedNode{0, 0}, SPlacedNode{1, 16}, SPlacedNode{2, 32}, SPlacedNode{3, 48}));
    // Has to stand before the next Schedule, which overwrites both lengths.
    EXPECT_EQ(emittedLength_, scheduledLength_);

    CBlockWriter equals(kGeneration7);
    for (uint32_t i = 0; i < 4; ++i)
        equals.Move(10 + i, 1);
    EXPECT_THAT(Schedule(equals.Get()),
        ElementsAre(SPlacedNode{0, 0}, SPlacedNode{1, 2}, SPlacedNode{2, 4}, SPlacedNode{3, 6}));
}

TEST_F(CListSchedulingTest, FillsGapsWithWhatComesLate) {
    CBlockWriter block(kGeneration7);
    block.Move(10, 1);
    block.Move(11, 10);
    block.Move(12, 11);
    block.Move(20, 1);
    // Node 4 has height 4 from its occupancy and so precedes node 3 with height 2. By then node 1
    // sits at 16, which leaves 14 free cycles after node 0: node 4 takes 2 to 5, node 3 follows at
    // 6. Node 3 also beats node 2 of equal height, being released at 0 and not at 32.
    block.Move(21, 1).Set(EUField::kExecutionSize, 4);
    // The two that nobody waits for fit between the first and its reader.
    EXPECT_THAT(
        Schedule(block.Get()), ElementsAre(SPlacedNode{0, 0}, SPlacedNode{4, 2}, SPlacedNode{3, 6},
                                   SPlacedNode{1, 16}, SPlacedNode{2, 32}));
}

TEST_F(CListSchedulingTest, FollowsThePlainRulesOnAnyBlock) {
    for (const uint32_t generation : kEUGenerations) {
        for (uint32_t seed = 0; seed < 150; ++seed) {
            const CBlock block = CRandomBlock(generation, seed).Make(1 + seed * 2);
            // The macro takes plain_ by reference, so it is read only after Schedule has filled
            // it.
            ASSERT_EQ(Schedule(block, generation), plain_)
                << "generation " << generation << ", seed " << seed;
        }
    }
}

} // namespace
} // namespace Dovr3D::ISAScheduler
