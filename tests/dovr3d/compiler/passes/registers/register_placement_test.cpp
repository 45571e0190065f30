/*
 * Checks how CRegisterPlacement finds places for values that interfere, and how it moves
 * neighbours when no place is free. CPlacement builds an interference graph from a list of widths,
 * and the tests name values by their index in that list. Place and MakeRoom write the chosen start
 * into the assignment, where the tests read it back, while FindRegister only looks. The last test
 * compares a placement with a long past to a fresh one on random graphs.
 */
#include "dovr3d/compiler/passes/registers/register_placement.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "containers/release.h"

namespace Dovr3D {
namespace {

using testing::Eq;
using testing::Optional;

// Values of the widths given, one behind the other.
class CPlacement {
public:
    // Widths {2, 1, 2} give heads 0, 2 and 3 and a graph of 5 registers.
    explicit CPlacement(const std::vector<uint32_t>& widths, uint32_t generation = kGeneration7) {
        uint32_t count = 0;
        for (uint32_t width : widths)
            count += width;
        EXPECT_EQ(
            CVorn4LIRInterferenceGraph::Create({.renderCoreGeneration = generation}, count, graph_),
            kSuccess);
        uint32_t head = 0;
        for (uint32_t width : widths) {
            heads.push_back(head);
            EXPECT_EQ(graph_->RecordUse(ERegisterKind::General, head, width), kSuccess);
            head += width;
        }
        // Comes after the loop, when the uses of all values have been recorded.
        graph_->LinkValues();
        EXPECT_TRUE(assignment.Resize(count));
        // Has to be done before any search, as the entries tell which neighbours stand in the way.
        std::ranges::fill(assignment, kNotPlaced);
        placement.emplace(*graph_, ERegisterFile::Single, assignment);
        EXPECT_EQ(placement->Initialize(128), kSuccess);
    }
    ~CPlacement() { SafeRelease(graph_); }
    CPlacement(const CPlacement&) = delete;

    CVorn4LIRInterferenceGraph* operator->() const { return graph_; }
    CVorn4LIRInterferenceGraph& operator*() const { return *graph_; }
    // Every register of one value against every register of the other. A test that wants less
    // calls AddInterference itself.
    void Interfere(uint32_t value, uint32_t other) {
        for (uint32_t i = 0; i < graph_->GetNode(heads[value]).width; ++i) {
            for (uint32_t k = 0; k < graph_->GetNode(heads[other]).width; ++k)
                graph_->AddInterference(heads[value] + i, heads[other] + k);
        }
    }
    void Place(uint32_t value, uint32_t start) { placement->Place(heads[value], start); }
    // The entry of the first register is enough, as the others of the value follow it.
    uint32_t GetPlace(uint32_t value) const { return assignment.GetElement(heads[value]); }
    auto Find(uint32_t value, const CRegisterPlacement::SSearch& search) {
        return placement->FindRegister(heads[value], search);
    }

    std::vector<uint32_t> heads;
    CRegisterList assignment;
    std::optional<CRegisterPlacement> placement;

private:
    CVorn4LIRInterferenceGraph* graph_ = nullptr;
};

// Value 1 stands at 0 and value 2 at 3-4. The pairs 1-2 and 5-6 are free but begin odd, so the
// first place for value 0 is 6-7, which needs a limit of 8. The limit is the end of the range and
// not the last register in it.
TEST(RegisterPlacement, FindsAPlaceBesideTheNeighbours) {
    CPlacement values({2, 1, 2});
    values.Interfere(0, 1);
    values.Interfere(0, 2);
    values.Place(1, 0);
    values.Place(2, 3);
    EXPECT_THAT(values.Find(0, {.limit = 8}), Optional(6u));
    EXPECT_EQ(values.Find(0, {.limit = 7}), std::nullopt);
    EXPECT_EQ(values.GetPlace(0), kNotPlaced) << "finding isn't placing";
    EXPECT_THAT(values.Find(1, {.limit = 8, .firstStart = 5}), Optional(5u));
    // Nothing can begin at 5 below a limit of 5, so the search goes on from 0.
    EXPECT_THAT(values.Find(1, {.limit = 5, .firstStart = 5}), Optional(0u)) << "goes round";
    EXPECT_EQ(values.Find(2, {.limit = 1}), std::nullopt);
}

// Value 0 covers 0-3, but only its register at 2 interferes with value 1. So value 1 may share 0,
// and when the search begins at 2 it passes over that one and takes 3.
TEST(RegisterPlacement, KeepsApartOnlyTheRegistersThatInterfere) {
    CPlacement values({4, 1});
    values->AddInterference(values.heads[0] + 2, values.heads[1]);
    values.Place(0, 0);
    EXPECT_THAT(values.Find(1, {.limit = 8}), Optional(0u));
    EXPECT_THAT(values.Find(1, {.limit = 8, .firstStart = 2}), Optional(3u));
}

TEST(RegisterPlacement, LooksInTheBankThatIsWanted) {
    // Bit 0 is the bank, and from generation 7 on bit 6 belongs to it.
    CPlacement values({1, 2});
    EXPECT_THAT(values.Find(0, {.limit = 128, .bank = 1}), Optional(1u));
    // Bank 3 wants both bits set: 65 is 64 + 1.
    EXPECT_THAT(values.Find(0, {.limit = 128, .bank = 3}), Optional(65u));
    // A pair can't have bit 0 set at its start, so bit 6 alone decides and 64 is accepted.
    EXPECT_THAT(values.Find(1, {.limit = 128, .bank = 3}), Optional(64u)) << "must begin even";
    CPlacement old({1, 2}, kGeneration6);
    EXPECT_THAT(old.Find(0, {.limit = 128, .bank = 1}), Optional(1u));
    // In generation 6 bit 0 is the whole bank. A pair always begins even, so the wish is dropped
    // and the first free place is taken.
    EXPECT_THAT(old.Find(1, {.limit = 128, .bank = 1}), Optional(0u)) << "has no choice";
    // 130 is twice 65, which is in bank 3 above: in the double file the bits of the bank stand one
    // higher.
    EXPECT_EQ(GetRegisterBank(130, values->GetPlatformDescriptor(), ERegisterFile::Double), 3);
}

// The single registers stand at 1, 3 and 5, so each of the pairs 0-1, 2-3 and 4-5 is blocked below
// the limit of 6. Values 1 and 3 don't interfere, hence the two that could share.
TEST(RegisterPlacement, MovesNeighboursOutOfTheWay) {
    // Single registers stand in every pair; two of them could share a place.
    CPlacement values({2, 1, 1, 1});
    for (uint32_t i = 1; i < 4; ++i)
        values.Interfere(0, i);
    values.Interfere(1, 2);
    values.Interfere(2, 3);
    for (uint32_t i = 1; i < 4; ++i)
        values.Place(i, 2 * i - 1);
    EXPECT_EQ(values.Find(0, {.limit = 6}), std::nullopt);

    // Sized for the 5 registers of the graph, as the set holds heads and not indices of values.
    CRegisterPlacement::CRegisters pinned(5);
    for (uint32_t i = 1; i < 4; ++i)
        pinned.Add(values.heads[i]);
    // With all neighbours pinned nothing may move, so there is no room.
    EXPECT_EQ(values.placement->MakeRoom(values.heads[0], 6, pinned, false), std::nullopt);
    pinned.Clear();
    pinned.Add(values.heads[1]);
    // Now only value 1 has to stay at 1. Value 2 moves from 3 to 4, which frees 2-3. MakeRoom also
    // places value 0 there, without a call of Place.
    EXPECT_THAT(values.placement->MakeRoom(values.heads[0], 6, pinned, false), Optional(2u));
    EXPECT_EQ(values.GetPlace(0), 2u);
    EXPECT_EQ(values.GetPlace(1), 1u);
    EXPECT_EQ(values.GetPlace(2), 4u);
    EXPECT_EQ(values.GetPlace(3), 5u);
}

// All four values interfere with one another and need 2 + 1 + 1 + 1 = 5 registers, one more than
// the limit. The attempt must fail without leaving a neighbour moved or value 0 placed.
TEST(RegisterPlacement, LeavesAllWhereItIsWhenThereIsNoRoom) {
    CPlacement values({2, 1, 1, 1});
    for (uint32_t i = 0; i < 4; ++i) {
        for (uint32_t k = 0; k < i; ++k)
            values.Interfere(i, k);
    }
    for (uint32_t i = 1; i < 4; ++i)
        values.Place(i, i);
    EXPECT_EQ(
        values.placement->MakeRoom(values.heads[0], 4, CRegisterPlacement::CRegisters(), false),
        std::nullopt);
    for (uint32_t i = 1; i < 4; ++i)
        EXPECT_EQ(values.GetPlace(i), i);
    EXPECT_EQ(values.GetPlace(0), kNotPlaced);
}

// What earlier moves and failed attempts have left in the tables must not hide any room, nor show
// some that isn't there: a placement that has seen nothing of them makes the same moves.
TEST(RegisterPlacement, MakesRoomAsIfNothingHadMovedBefore) {
    constexpr uint32_t kLimit = 40;
    // The fixed seed gives the same graphs in every run.
    std::mt19937 random(44);
    uint32_t successes = 0, failures = 0;
    for (uint32_t number = 0; number < 200; ++number) {
        SCOPED_TRACE(number);
        std::vector<uint32_t> widths(60);
        // Sixty values of 1 to 4 registers come to about 150, far more than the 40 places, so free
        // places soon run out.
        for (uint32_t& width : widths)
            width = 1 + random() % 4;
        CPlacement values(widths);
        const uint32_t count = values->GetRegisterCount();
        const uint32_t density = 15 + random() % 35;
        for (uint32_t a = 0; a < count; ++a) {
            for (uint32_t b = 0; b < a; ++b) {
                if (random() % 100 < density)
                    values->AddInterference(a, b);
            }
        }

        CRegisterPlacement::CRegisters pinned;
        CRegisterList otherAssignment;
        ASSERT_TRUE(pinned.Resize(count) && otherAssignment.Resize(count));
        for (const uint32_t head : values.heads) {
            // MakeRoom is tried only for a value that finds no free place. One that fails stays
            // unplaced, and the loop goes on with the next.
            if (const auto start = values.placement->FindRegister(head, {.limit = kLimit})) {
                values.placement->Place(head, *start);
                continue;
            }
            CRegisterPlacement other(*values, ERegisterFile::Single, otherAssignment);
            ASSERT_EQ(other.Initialize(kLimit), kSuccess);
            // Copied right before the two calls: both start from the same places, but `other`
            // knows of no earlier move or failure.
            std::ranges::copy(values.assignment, otherAssignment.begin());
            const auto start = values.placement->MakeRoom(head, kLimit, pinned, false);
            EXPECT_EQ(start, other.MakeRoom(head, kLimit, pinned, false));
            EXPECT_TRUE(std::ranges::equal(values.assignment, otherAssignment));
            ++(start ? successes : failures);
        }
        // Ends at the first graph that goes wrong, after all its values have been tried.
        ASSERT_FALSE(testing::Test::HasFailure());
    }
    // Makes sure that both outcomes came up often enough for the comparison to mean something.
    EXPECT_GT(successes, 100u);
    EXPECT_GT(failures, 100u);
}

} // namespace
} // namespace Dovr3D
