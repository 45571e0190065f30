/*
 * Checks block orders, dominators, post-dominators, dominance frontiers and dominator siblings on
 * small graphs given as edge lists. The passes leave their results in the graph and its blocks,
 * and each test runs all of them in one fixed sequence before it looks at any. The graphs cover a
 * branch that joins again, a loop, blocks cut off from the entry or from the exit, and a shortage
 * of memory.
 */
#include "dovr3d/compiler/passes/graph/dominators.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/passes/graph/test_graph.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The sequence matters: frontiers and siblings are found from the immediate dominators, so these
// must exist first. The first failure ends it and is returned.
uint32_t ComputeAll(CVorn4LIRControlFlowGraph& graph) {
    uint32_t result = kSuccess;
    for (auto compute : {ComputeForwardOrder, ComputeReverseOrder, ComputeDominators,
             ComputePostDominators, ComputeDominanceFrontiers, CollectDominatorSiblings}) {
        result = compute(graph);
        if (!Succeeded(result))
            break;
    }
    return result;
}

std::vector<uint32_t> List(const CVorn4LIRControlFlowGraph::COrder& order) {
    return {order.begin(), order.end()};
}

std::vector<uint32_t> Frontier(const CVorn4LIRBasicBlock& block) {
    std::vector<uint32_t> ids;
    for (uint32_t id : block.dominanceFrontier)
        ids.push_back(id);
    return ids;
}

TEST(Dominators, Diamond) {
    CTestGraph graph(4, {{0, 1}, {0, 2}, {1, 3}, {2, 3}});
    ASSERT_EQ(ComputeAll(*graph), kSuccess);
    EXPECT_THAT(List(graph->forwardPostorder), ElementsAre(3, 2, 1, 0));
    // The forward order is the postorder read backwards and numbered from 1, so the entry has 1
    // and the join 4.
    for (uint32_t i = 0; i < 4; ++i)
        EXPECT_EQ(graph[i].forwardOrder, i + 1);
    // Either side can be avoided on the way to block 3, which leaves block 0 as its dominator.
    EXPECT_EQ(graph[3].immediateDominator, &graph[0]);
    EXPECT_EQ(graph[0].immediatePostDominator, &graph[3]);
    // Block 1 dominates itself but not its successor 3, where the path through block 2 arrives
    // too.
    EXPECT_THAT(Frontier(graph[1]), ElementsAre(3));
    EXPECT_THAT(Frontier(graph[2]), ElementsAre(3));
    EXPECT_THAT(CTestGraph::Ids(graph[0].dominatorSiblings), IsEmpty());
    // Siblings share an immediate dominator. Blocks 1, 2 and 3 all hang below block 0, and a block
    // is not its own sibling.
    EXPECT_THAT(CTestGraph::Ids(graph[1].dominatorSiblings), ElementsAre(2, 3));
    EXPECT_THAT(CTestGraph::Ids(graph[3].dominatorSiblings), ElementsAre(1, 2));
}

TEST(Dominators, Loop) {
    CTestGraph graph(4, {{0, 1}, {1, 2}, {2, 1}, {2, 3}});
    ASSERT_EQ(ComputeAll(*graph), kSuccess);
    EXPECT_EQ(graph[2].immediateDominator, &graph[1]);
    EXPECT_EQ(graph[3].immediateDominator, &graph[2]);
    // The edge from 2 back to 1 puts the loop's head into its own frontier, since a block does not
    // strictly dominate itself.
    EXPECT_THAT(Frontier(graph[1]), ElementsAre(1));
    EXPECT_THAT(Frontier(graph[2]), ElementsAre(1));
}

TEST(Dominators, BlocksThatNothingReachesAndThatReachNothing) {
    // Block 2 has no predecessor; blocks 3 and 4 turn for ever.
    CTestGraph graph(6, {{0, 1}, {2, 1}, {1, 3}, {3, 4}, {4, 3}, {1, 5}});
    ASSERT_EQ(ComputeAll(*graph), kSuccess);
    // A block without predecessors is placed below the entry, so it has a dominator like the
    // others.
    EXPECT_EQ(graph[2].immediateDominator, &graph[0]);
    // Block 1 is reached from 0 and from 2, and their nearest common dominator is block 0.
    EXPECT_EQ(graph[1].immediateDominator, &graph[0]);
    // Blocks 3 and 4 have no path to the exit. They are still listed, behind the exit, so that a
    // pass over this order visits every block.
    EXPECT_THAT(List(graph->reversePostorder), ElementsAre(2, 0, 1, 5, 3, 4));
    // Being listed does not give them a number, which is how they can be told from blocks that
    // reach the exit.
    EXPECT_EQ(graph[3].reverseOrder, CVorn4LIRBasicBlock::kNotNumbered);
}

TEST(Dominators, ReportsALackOfMemory) {
    WithEachAllocationFailing([] {
        auto* graph = CVorn4LIRControlFlowGraph::Create({}, nullptr);
        if (!graph)
            return;
        CVorn4LIRBasicBlock* first;
        CVorn4LIRBasicBlock* second;
        // Any of these steps may be the one that fails. The graph is then left incomplete, the
        // passes are skipped, and it is released all the same.
        if (Succeeded(graph->CreateBlock(nullptr, {}, first)) &&
            Succeeded(graph->CreateBlock(first, {}, second)) &&
            Succeeded(second->AddEdgeTo(*second))) {
            graph->entry = first;
            graph->exit = second;
            const uint32_t result = ComputeAll(*graph);
            EXPECT_TRUE(result == kSuccess || result == kOutOfMemory);
            // A pass must not hide a failure. If success is reported, the second block, which has
            // an edge to itself, has to be in its own frontier.
            EXPECT_TRUE(!Succeeded(result) || second->dominanceFrontier.IsSet(second->id));
        }
        SafeRelease(graph);
    });
}

} // namespace
} // namespace Dovr3D
