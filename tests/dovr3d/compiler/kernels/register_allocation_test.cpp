/*
 * Builds interference graphs by hand, gives them to AllocateRegisters and checks places, spills
 * and the reported shortages. A test records its values, links them, adds interferences before or
 * after linking, and then allocates, often several times on the same graph with other options or
 * costs. CGraph holds the graph, symbols and spill costs that these calls share, and CClique fills
 * such a graph with values that all interfere. One test checks random graphs against general
 * rules; the others expect exact results for small ones.
 */
#include "dovr3d/compiler/kernels/register_allocation.h"

#include <gmock/gmock.h>

#include <random>

#include "containers/release.h"
#include "dovr3d/compiler/backend/symbols/pixel_symbol_table.h"
#include "dovr3d/shaders/shader.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

constexpr uint32_t kPayload = 8;

// An interference graph made by hand, with a payload of eight registers.
class CGraph {
public:
    // The count includes the payload, so a test with four values asks for kPayload + 4. Only the
    // payload is recorded here; each test records its own registers from number 8 on.
    explicit CGraph(uint32_t registerCount, uint32_t generation = kGeneration7) {
        EXPECT_EQ(CVorn4LIRInterferenceGraph::Create(
                      {.renderCoreGeneration = generation}, registerCount, graph_),
            kSuccess);
        EXPECT_EQ(CVorn4PixelShaderSymbolTable::Create(1, 1, {}, symbols_), kSuccess);
        // The symbol table and the graph must agree on the payload, hence the same count here and
        // in the loop below.
        symbols_->TakePayloadRegisters(kPayload);
        EXPECT_EQ(costs_.Initialize(registerCount), kSuccess);
        for (uint32_t reg = 0; reg < kPayload; ++reg)
            EXPECT_EQ(graph_->RecordUse(ERegisterKind::General, reg, 1), kSuccess);
    }
    ~CGraph() {
        SafeRelease(graph_);
        SafeRelease(symbols_);
    }
    // A copy would hold the same two pointers, and both destructors would release them.
    CGraph(const CGraph&) = delete;

    // The arrow leads to the graph itself and the dot to this wrapper: graph->RecordUse, but
    // graph.Allocate.
    CVorn4LIRInterferenceGraph* operator->() { return graph_; }
    CVorn4LIRInterferenceGraph& operator*() { return *graph_; }
    // Returned by reference. What a test changes here stays in force for all later calls of
    // Allocate.
    SSpillCosts& GetCosts() { return costs_; }

    // Can be called again after the graph or costs were changed. The last argument names the first
    // register of each message that ends the thread.
    uint32_t Allocate(const SAllocationOptions& options, SRegisterAllocation& allocation,
        std::initializer_list<uint32_t> endOfThreadRegisters = {}) {
        // Append has to succeed, so the calls made under failing allocations pass no such
        // registers.
        CRegisterList last;
        for (uint32_t reg : endOfThreadRegisters)
            EXPECT_TRUE(last.Append(reg));
        return AllocateRegisters(*graph_, *symbols_, costs_, last, options, allocation);
    }

private:
    CVorn4LIRInterferenceGraph* graph_ = nullptr;
    CVorn4PixelShaderSymbolTable* symbols_ = nullptr;
    SSpillCosts costs_;
};

// Whatever the graph looks like: no two values that interfere meet, each lies as it must, and those
// without a place could not have one.
TEST(RegisterAllocation, PlacesRandomGraphs) {
    constexpr uint32_t kSeed = 16113;
    constexpr uint32_t kGraphs = 2000;
    constexpr uint32_t kBudget = 40;
    constexpr uint32_t kFlags = 4;
    std::mt19937 random(kSeed);
    // Gives 0 to bound - 1. The generator and a plain remainder yield the same numbers with every
    // standard library, so the seed and graph number are enough to find a graph again.
    const auto below = [&](uint32_t bound) -> uint32_t { return random() % bound; };
    uint32_t completeCount = 0;
    for (uint32_t number = 0; number < kGraphs; ++number) {
        SCOPED_TRACE(testing::Message() << "seed " << kSeed << ", graph " << number);
        constexpr uint32_t kRegisters = 150;
        CGraph graph(kRegisters, below(2) ? kGeneration7 : kGeneration6);
        std::vector<uint32_t> heads;
        // A head is at most 141 and a width at most 8, so the last register used is at most 148,
        // inside the 150 of the graph.
        for (uint32_t head = kPayload; head < kRegisters - 8;) {
            const bool isFlag = below(6) == 0;
            const uint32_t width = isFlag ? 1 + below(2) : 1 + below(8);
            ASSERT_EQ(graph->RecordUse(
                          isFlag ? ERegisterKind::Flag : ERegisterKind::General, head, width),
                kSuccess);
            // About a third of the values get an alignment picked from the four lowest
            // enumerators; the others keep what the graph gave them.
            if (below(3) == 0)
                graph->GetNode(head).alignment = static_cast<EAlignment>(below(4));
            heads.push_back(head);
            head += width;
        }
        graph->LinkValues();
        // The chance of an interference in per cent, drawn once for each graph, so that both
        // sparse and crowded graphs occur.
        const uint32_t density = 1 + below(30);
        for (uint32_t a = 0; a < kRegisters; ++a) {
            for (uint32_t b = 0; b < a; ++b) {
                // Flags and general registers are numbered separately, so only pairs of the same
                // kind may interfere. The check for collisions below relies on this, as it
                // compares bare numbers.
                if (below(100) < density && graph->GetNode(a).kind == graph->GetNode(b).kind)
                    graph->AddInterference(a, b);
            }
        }

        SRegisterAllocation allocation;
        ASSERT_EQ(graph.Allocate({.budget = kBudget, .flagCount = kFlags}, allocation), kSuccess);
        completeCount += allocation.IsComplete();
        // A value that finds no place for lack of memory alone would be spilled for good.
        if (number % 50 == 0) {
            // Done for every fiftieth graph only, 40 in all. A run that reports success must give
            // the same assignment as the undisturbed one above.
            WithEachAllocationFailing([&] {
                SRegisterAllocation again;
                const uint32_t result =
                    graph.Allocate({.budget = kBudget, .flagCount = kFlags}, again);
                if (Succeeded(result))
                    EXPECT_TRUE(std::ranges::equal(again.assignment, allocation.assignment));
                else
                    EXPECT_EQ(result, kOutOfMemory);
            });
        }
        const auto getPlace = [&](uint32_t reg) { return allocation.assignment.GetElement(reg); };
        // Tells whether the value would meet an interfering one if it began at start. Register
        // head + i would lie at start + i, and only that pair counts: wide values may overlap
        // where their parts don't interfere. Registers of the same value are left out.
        const auto collides = [&](uint32_t head, uint32_t start) {
            for (uint32_t i = 0; i < graph->GetNode(head).width; ++i) {
                for (uint32_t other = 0; other < kRegisters; ++other) {
                    if (getPlace(other) == start + i && other != head + i &&
                        graph->GetNode(other).head != head && graph->IsInterfering(head + i, other))
                        return true;
                }
            }
            return false;
        };
        // The payload keeps its own numbers, whatever else is placed.
        for (uint32_t reg = 0; reg < kPayload; ++reg)
            EXPECT_EQ(getPlace(reg), reg);
        // Indexed by isFlag: general registers first, flags second.
        bool lacks[] = {false, false};
        for (uint32_t head : heads) {
            const auto& node = graph->GetNode(head);
            const bool isFlag = node.kind == ERegisterKind::Flag;
            const uint32_t limit = isFlag ? kFlags : kBudget;
            const uint32_t start = getPlace(head);
            EXPECT_EQ(allocation.spilled.IsMember(head), start == kNotPlaced);
            if (start != kNotPlaced) {
                EXPECT_TRUE(node.IsAligned(start) && start + node.width <= limit);
                EXPECT_FALSE(collides(head, start)) << "register " << head;
                // The registers of a value must follow each other in the same order as in the
                // graph.
                for (uint32_t i = 1; i < node.width; ++i)
                    EXPECT_EQ(getPlace(head + i), start + i);
                continue;
            }
            lacks[isFlag] = true;
            // Tries all starts in the finished assignment. A value of width 8 has 0 to 32 within
            // the budget of 40, and each must be misaligned or taken.
            for (uint32_t free = 0; free + node.width <= limit; ++free)
                EXPECT_TRUE(!node.IsAligned(free) || collides(head, free))
                    << "register " << head << " has room at " << free;
        }
        EXPECT_EQ(allocation.lacksRegisters, lacks[0]);
        EXPECT_EQ(allocation.lacksFlags, lacks[1]);
        // Stops after the first bad graph, whose number is in the trace.
        ASSERT_FALSE(testing::Test::HasFailure());
    }
    // Keeps the random graphs useful: more than 500 and fewer than 1500 of the 2000 must be placed
    // completely, so that both outcomes are really tested.
    EXPECT_GT(completeCount, kGraphs / 4);
    EXPECT_LT(completeCount, kGraphs * 3 / 4);
}

// Values of one register each that are all alive together.
class CClique : public CGraph {
public:
    // The values start behind the payload and interfere with it too, as b begins at 0. So n values
    // need exactly 8 + n registers.
    explicit CClique(uint32_t valueCount, uint32_t generation = kGeneration7)
        : CGraph(kPayload + valueCount, generation) {
        CVorn4LIRInterferenceGraph& graph = **this;
        for (uint32_t a = kPayload; a < graph.GetRegisterCount(); ++a) {
            EXPECT_EQ(graph.RecordUse(ERegisterKind::General, a, 1), kSuccess);
            for (uint32_t b = 0; b < a; ++b)
                graph.AddInterference(a, b);
        }
        graph.LinkValues();
    }
};

// Leaves out the payload and sorts, so that a test says which places are taken and not which value
// has which.
std::vector<uint32_t> GetPlaces(const SRegisterAllocation& allocation) {
    std::vector<uint32_t> places(
        allocation.assignment.begin() + kPayload, allocation.assignment.end());
    std::ranges::sort(places);
    return places;
}

std::vector<uint32_t> GetSpilled(const SRegisterAllocation& allocation) {
    return {allocation.spilled.begin(), allocation.spilled.end()};
}

TEST(RegisterAllocation, SpillsWhatHelps) {
    CClique clique(4);
    SRegisterAllocation allocation;
    // Eight payload registers and four values just fill the budget of 12. With 11, further down,
    // one value is left over.
    ASSERT_EQ(clique.Allocate({.budget = 12}, allocation), kSuccess);
    EXPECT_TRUE(allocation.IsComplete());
    EXPECT_EQ(allocation.registersUsed, 12u);

    // One of them has no place. Those that live for a moment stay.
    for (const uint32_t reg : {8, 9, 11})
        clique.GetCosts().mustStay.GetElement(reg) = true;
    // Register 10 is the only one not marked, so it has to be the one spilled.
    ASSERT_EQ(clique.Allocate({.budget = 11}, allocation), kSuccess);
    EXPECT_THAT(GetSpilled(allocation), ElementsAre(10));
    EXPECT_TRUE(allocation.lacksRegisters);
    EXPECT_FALSE(allocation.IsStuck());

    // Now all four must stay, and the shortage remains without anything to spill.
    clique.GetCosts().mustStay.GetElement(10) = true;
    ASSERT_EQ(clique.Allocate({.budget = 11}, allocation), kSuccess);
    EXPECT_TRUE(allocation.spilled.IsEmpty());
    EXPECT_TRUE(allocation.IsStuck()) << "more spilling changes nothing";

    // A negative cost asks for a spill even with 128 registers, and although the mark from above
    // is still set for register 9.
    clique.GetCosts().costs.GetElement(9) = -1;
    ASSERT_EQ(clique.Allocate({.budget = 128}, allocation), kSuccess);
    EXPECT_THAT(GetSpilled(allocation), ElementsAre(9)) << "whatever room there is";
}

TEST(RegisterAllocation, RenamesBeforeItSpills) {
    CClique clique(4);
    SRegisterAllocation allocation;
    ASSERT_EQ(clique.Allocate({.budget = 11, .allowsRename = true}, allocation), kSuccess);
    EXPECT_FALSE(allocation.wantsRename) << "nothing can be renamed";
    EXPECT_EQ(allocation.spilled.GetCount(), 1u);

    // The same graph, marks and budget leave the allocator stuck in the test above. With
    // allowsRename it names registers to rename instead, and again spills nothing.
    for (uint32_t reg = 8; reg < 12; ++reg)
        clique.GetCosts().mustStay.GetElement(reg) = true;
    ASSERT_EQ(clique.Allocate({.budget = 11, .allowsRename = true}, allocation), kSuccess);
    EXPECT_TRUE(allocation.wantsRename);
    EXPECT_FALSE(allocation.renamed.IsEmpty());
    EXPECT_TRUE(allocation.spilled.IsEmpty());
}

TEST(RegisterAllocation, TakesReservedRegistersLast) {
    CClique clique(4);
    SRegisterAllocation allocation;
    // Without the 9 reserved ones 11 registers remain, 8 of them payload. Three values fit there,
    // and the fourth has to take register 11 from the reserved part.
    ASSERT_EQ(clique.Allocate({.budget = 20, .reservedCount = 9}, allocation), kSuccess);
    EXPECT_TRUE(allocation.IsComplete());
    EXPECT_THAT(GetPlaces(allocation), ElementsAre(8, 9, 10, 11));
}

TEST(RegisterAllocation, LetsRegistersRest) {
    // They follow each other and could all have the same register.
    CGraph graph(kPayload + 4);
    for (uint32_t reg = kPayload; reg < kPayload + 4; ++reg)
        ASSERT_EQ(graph->RecordUse(ERegisterKind::General, reg, 1), kSuccess);
    // No interference is added, not even with the payload, so the values may use its registers and
    // a budget of 3 is enough.
    graph->LinkValues();
    SRegisterAllocation allocation;
    ASSERT_EQ(graph.Allocate({.budget = 3}, allocation), kSuccess);
    EXPECT_THAT(GetPlaces(allocation), ElementsAre(0, 0, 0, 0));
    // With the rotating start four values spread over three registers, so just one register occurs
    // twice.
    ASSERT_EQ(graph.Allocate({.budget = 3, .rotatesStart = true}, allocation), kSuccess);
    EXPECT_THAT(GetPlaces(allocation), ElementsAre(0, 0, 1, 2));
}

TEST(RegisterAllocation, SendsTheLastMessageFromTheLastRegisters) {
    SRegisterAllocation allocation;
    for (const uint32_t generation : {kGeneration6, kGeneration7}) {
        CGraph graph(kPayload + 6, generation);
        for (const uint32_t head : {8, 11}) // two messages, in two arms of a conditional
            ASSERT_EQ(graph->RecordUse(ERegisterKind::General, head, 3), kSuccess);
        graph->LinkValues();
        ASSERT_EQ(graph.Allocate({.budget = 128}, allocation, {8, 11}), kSuccess);
        // A message of three registers that ends at 127 begins at 128 - 3 = 125. Generation 6 has
        // no such rule here and begins at 0. Both messages get the same place, since they don't
        // interfere.
        const uint32_t last = generation == kGeneration6 ? 0 : 125;
        EXPECT_THAT(
            GetPlaces(allocation), ElementsAre(last, last, last + 1, last + 1, last + 2, last + 2));
        if (generation == kGeneration6)
            continue;
        // Only the first registers of the two messages interfere. It is enough to shift one
        // message by one: 124 to 126 and 125 to 127 overlap, but their first registers differ.
        graph->AddInterference(8, 11);
        ASSERT_EQ(graph.Allocate({.budget = 128}, allocation, {8, 11}), kSuccess);
        EXPECT_THAT(GetPlaces(allocation), ElementsAre(124, 125, 125, 126, 126, 127));
    }
}

TEST(RegisterAllocation, ReportsALackOfMemory) {
    CClique clique(4);
    // The graph is built before, so the failures hit the allocation alone. If it still succeeds,
    // all four values must have their places; a spill in place of an error would show here.
    WithEachAllocationFailing([&] {
        SRegisterAllocation allocation;
        const uint32_t result = clique.Allocate({.budget = 12}, allocation);
        if (Succeeded(result))
            EXPECT_THAT(GetPlaces(allocation), ElementsAre(8, 9, 10, 11));
        else
            EXPECT_EQ(result, kOutOfMemory);
    });
}

} // namespace
} // namespace Dovr3D
