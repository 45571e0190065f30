/*
 * Checks the graph that records which registers must differ, apart from any kernel. Interferences
 * are added by hand and read back from both sides, also while allocations fail. The later tests
 * record uses, which LinkValues joins into values of several registers with one head, and then
 * compute the weights and degrees that tell how much a value is hemmed in by its neighbours.
 * SGraph owns a graph for the length of a test, except where a failing Create is itself the
 * subject.
 */
#include "dovr3d/compiler/passes/registers/interference_graph.h"

#include <gmock/gmock.h>

#include "containers/release.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;
using enum ERegisterKind;

struct SGraph {
    explicit SGraph(uint32_t registerCount, uint32_t generation = kGeneration7) {
        EXPECT_EQ(CVorn4LIRInterferenceGraph::Create(
                      {.renderCoreGeneration = generation}, registerCount, graph),
            kSuccess);
    }
    ~SGraph() { SafeRelease(graph); }
    // The destructor releases the graph, so a copy would release it a second time.
    SGraph(const SGraph&) = delete;
    CVorn4LIRInterferenceGraph* operator->() const { return graph; }

    // Collects the neighbours in the order the graph visits them, which the tests expect to be
    // ascending.
    std::vector<uint32_t> GetNeighbours(uint32_t reg) const {
        std::vector<uint32_t> neighbours;
        graph->ForEachNeighbour(reg, [&](uint32_t neighbour) { neighbours.push_back(neighbour); });
        return neighbours;
    }

    CVorn4LIRInterferenceGraph* graph = nullptr;
};

TEST(InterferenceGraph, KnowsBothSidesOfAnInterference) {
    SGraph graph(100);
    graph->AddInterference(3, 70);
    // Leaves no trace in the list of neighbours below, although IsInterfering says yes for a
    // register and itself.
    graph->AddInterference(3, 3);
    CVorn4LIRInterferenceGraph::CRegisters others;
    ASSERT_TRUE(others.Resize(100));
    for (const uint32_t reg : {3, 4, 99})
        others.SetBit(reg);
    // The set contains 4 as well, which is skipped, so that 4 gets 3 and 99 as neighbours.
    graph->AddInterference(4, others);
    EXPECT_THAT(graph.GetNeighbours(3), ElementsAre(4, 70));
    EXPECT_THAT(graph.GetNeighbours(4), ElementsAre(3, 99));
    EXPECT_TRUE(graph->IsInterfering(99, 4));
    EXPECT_TRUE(graph->IsInterfering(5, 5)) << "with itself";
    EXPECT_FALSE(graph->IsInterfering(5, 100)) << "there is no such register";

    // Register 70 takes over the neighbours of 4: it had 3, and 4 had 3 and 99, which makes 3 and
    // 99.
    graph->Coalesce(70, 4);
    EXPECT_THAT(graph.GetNeighbours(70), ElementsAre(3, 99));
    EXPECT_TRUE(graph->IsInterfering(99, 70));
    graph->ResetEdges();
    EXPECT_THAT(graph.GetNeighbours(3), ElementsAre());
}

TEST(InterferenceGraph, TellsWhenItHadNoMemoryForAnInterference) {
    // Enough registers that adding interferences needs memory of its own after Create has
    // succeeded.
    constexpr uint32_t kCount = 3000;
    WithEachAllocationFailing([&] {
        CVorn4LIRInterferenceGraph* graph;
        if (CVorn4LIRInterferenceGraph::Create({}, kCount, graph) != kSuccess)
            return;
        uint32_t missing = 0;
        for (uint32_t reg = 0; reg < kCount / 2; ++reg) {
            // Pairs 0 with 2999, 1 with 2998 and so on to 1499 with 1500, so no register occurs
            // twice.
            const uint32_t other = kCount - 1 - reg;
            graph->AddInterference(reg, other);
            missing += !graph->IsInterfering(reg, other) || !graph->IsInterfering(other, reg);
        }
        // AddInterference returns nothing, so IsComplete is the only sign of a lost interference.
        // It has to be false exactly when one is missing on either side.
        EXPECT_EQ(graph->IsComplete(), missing == 0);
        SafeRelease(graph);
    });
}

// The uses 1-4, 3 and 4-6 overlap and become one value of six registers with its head at 1. Number
// 3 is then already a general register, so its use as a flag is refused, and a use of three from
// 10 would reach 12, one past the end.
TEST(InterferenceGraph, MakesValuesOfWhatIsUsedTogether) {
    SGraph graph(12);
    EXPECT_EQ(graph->RecordUse(General, 1, 4), kSuccess);
    EXPECT_EQ(graph->RecordUse(General, 3, 1), kSuccess);
    EXPECT_EQ(graph->RecordUse(General, 4, 3), kSuccess) << "begins in the first and ends behind";
    EXPECT_EQ(graph->RecordUse(Flag, 8, 1), kSuccess);
    EXPECT_EQ(graph->RecordUse(Flag, 3, 1), kInvalidRequest);
    EXPECT_EQ(graph->RecordUse(General, 10, 3), kInvalidRequest) << "there are twelve registers";
    graph->LinkValues();
    EXPECT_FALSE(graph->IsHead(0));
    EXPECT_EQ(graph->GetNode(1).width, 6u);
    for (uint32_t reg = 1; reg < 7; ++reg)
        EXPECT_EQ(graph->GetNode(reg).head, 1u);
    EXPECT_TRUE(graph->IsHead(8));
    EXPECT_FALSE(graph->IsHead(12));

    EXPECT_EQ(graph->GetAlignment(1), EAlignment::Even);
    // Register 4 is three behind its head, so its alignment is the opposite of the head's. Only
    // the head stores one, and changing it turns the answer for 4 around.
    EXPECT_EQ(graph->GetAlignment(4), EAlignment::Odd);
    graph->GetNode(1).alignment = EAlignment::Odd;
    EXPECT_EQ(graph->GetAlignment(4), EAlignment::Even);
    EXPECT_EQ(graph->GetAlignment(8), EAlignment::Any);
}

TEST(InterferenceGraph, WeighsWhatANeighbourTakes) {
    // A value that begins even loses a pair of registers to a single one.
    constexpr uint32_t kWeights[][3] = {
        {1, 1, 1}, {1, 4, 4}, {2, 1, 2}, {2, 3, 4}, {3, 4, 6}, {4, 3, 6}, {4, 4, 6}, {4, 1, 4}};
    for (const auto& [width, neighbourWidth, weight] : kWeights)
        EXPECT_EQ(GetBlockingWeight(width, neighbourWidth), weight)
            << width << " and " << neighbourWidth;
}

TEST(InterferenceGraph, CountsDegreesByTheRegistersThatInterfere) {
    SGraph graph(10, kGeneration6);
    // Three values: 0-1, 2-5 and 6; of the second only two registers meet the first.
    EXPECT_EQ(graph->RecordUse(General, 0, 2), kSuccess);
    EXPECT_EQ(graph->RecordUse(General, 2, 4), kSuccess);
    EXPECT_EQ(graph->RecordUse(General, 6, 1), kSuccess);
    graph->LinkValues();
    // The pair 0 and 1 lies within one value and adds to no degree.
    for (const auto& [a, b] : {std::pair(0, 3), {1, 3}, {1, 4}, {0, 6}, {0, 1}, {5, 6}})
        graph->AddInterference(a, b);
    graph->ComputeWeightedDegrees();
    // The first value has width 2 and meets registers 3 and 4 of the second, for a weight of 2,
    // and register 6 for another 2.
    EXPECT_EQ(graph->GetNode(0).degree, 2u + 2u);
    // With width 4 it loses 4 to the pair 0-1 and 4 to the single register 6.
    EXPECT_EQ(graph->GetNode(2).degree, 4u + 4u);
    EXPECT_EQ(graph->GetNode(6).degree, 1u + 1u);

    EXPECT_EQ(graph->GetEffectiveDegree(6), 3u);
    graph->GetNode(6).bank = 1;
    EXPECT_EQ(graph->GetEffectiveDegree(6), 4u) << "a bank leaves less choice";
    graph->GetNode(6).alignment = EAlignment::Odd;
    // The bank has already raised the degree from 3 to 4, and a fixed alignment on top adds
    // nothing.
    EXPECT_EQ(graph->GetEffectiveDegree(6), 4u);

    std::vector<uint32_t> neighbours;
    // Taking the first value away lowers the second from 8 to 4, and taking away 6 then brings it
    // to 0. The callback gets the head of each neighbouring value once.
    graph->DecrementNeighbourDegrees(0, [&](uint32_t head) { neighbours.push_back(head); });
    EXPECT_THAT(neighbours, ElementsAre(2, 6));
    EXPECT_EQ(graph->GetNode(2).degree, 4u);
    graph->DecrementNeighbourDegrees(6, [](uint32_t) {});
    EXPECT_EQ(graph->GetNode(2).degree, 0u) << "nobody is left";
}

TEST(InterferenceGraph, HasALimit) {
    for (const uint32_t count : {0, 1})
        EXPECT_EQ(SGraph(count)->GetRegisterCount(), count);
    CVorn4LIRInterferenceGraph* graph;
    EXPECT_EQ(CVorn4LIRInterferenceGraph::Create(
                  {}, CVorn4LIRInterferenceGraph::kMostRegisters + 1, graph),
        kInvalidRequest);
    // A refused Create sets the pointer to null, so the caller is not left with a stale one.
    EXPECT_EQ(graph, nullptr);
    WithEachAllocationFailing([&] {
        const uint32_t result = CVorn4LIRInterferenceGraph::Create({}, 50, graph);
        // The pointer alone tells the two outcomes apart: null goes with kOutOfMemory, a graph
        // with kSuccess.
        EXPECT_EQ(result, graph ? kSuccess : kOutOfMemory);
        SafeRelease(graph);
    });
}

} // namespace
} // namespace Dovr3D
