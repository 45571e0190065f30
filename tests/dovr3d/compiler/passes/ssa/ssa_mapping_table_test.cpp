/*
 * Checks the table that keeps, for each register, the instruction noted for it and a list of its
 * readers. Phis taken from a pool play the readers, and each test releases its phis at the end.
 * One test asks for exact places in a short list, one compares a long list with a plain vector
 * after many random changes, and one lets allocations fail.
 */
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "dovr3d/compiler/passes/ssa/phi_instruction.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

TEST(SSAMappingTable, ListsEachReaderOnceAndTheNewestFirst) {
    CLIRPool pool;
    CVorn4PhiInstruction* phis[3];
    for (auto*& phi : phis)
        ASSERT_EQ(CVorn4PhiInstruction::Create(pool, {.renderCoreGeneration = kGeneration7},
                      EPhiOpcode::Register, 2, 0, phi),
            kSuccess);

    // The 10 given here is no upper bound: the test goes on to use registers 1000 and 5000.
    CVorn4SSAMappingTable table(10);
    // The last entry repeats phis[0]. That succeeds but changes nothing: the count stays 3,
    // phis[0] keeps its place as the oldest at index 2, and index 3 lies past the end and gives
    // null.
    for (auto* phi : {phis[0], phis[1], phis[2], phis[0]})
        EXPECT_EQ(table.AddUse(1000, phi), kSuccess);
    EXPECT_EQ(table.GetUseCount(1000), 3u);
    EXPECT_EQ(table.GetUse(1000, 0), phis[2]);
    EXPECT_EQ(table.GetUse(1000, 2), phis[0]);
    EXPECT_EQ(table.GetUse(1000, 3), nullptr);
    EXPECT_EQ(table.RemoveUse(1001, phis[0]), kInvalidRequest);
    EXPECT_EQ(table.RemoveUse(1000, phis[1]), kSuccess);
    EXPECT_FALSE(table.IsUse(1000, phis[1]));

    EXPECT_EQ(table.GetInstruction(5000), nullptr);
    EXPECT_EQ(table.SetInstruction(5000, phis[1]), kSuccess);
    // Clear must drop both kinds of entry, the noted instructions and the readers.
    table.Clear();
    EXPECT_EQ(table.GetInstruction(5000), nullptr);
    EXPECT_EQ(table.GetUseCount(1000), 0u);
    for (auto* phi : phis)
        phi->Release();
}

// Long lists are kept in another way than short ones.
TEST(SSAMappingTable, KeepsTheOrderOfManyReaders) {
    constexpr uint32_t kReaders = 3000;
    constexpr uint32_t kRegister = 7;
    CLIRPool pool;
    std::vector<CVorn4LIRInstruction*> phis(kReaders);
    for (auto& reader : phis) {
        CVorn4PhiInstruction* phi;
        ASSERT_EQ(CVorn4PhiInstruction::Create(pool, {.renderCoreGeneration = kGeneration7},
                      EPhiOpcode::Register, 2, 0, phi),
            kSuccess);
        reader = phi;
    }
    CVorn4SSAMappingTable table(10);
    std::vector<CVorn4LIRInstruction*> expected; // the oldest first
    // The fixed seed gives the same steps on each run, so a failure can be repeated.
    std::mt19937 random(1);
    const auto compare = [&] {
        std::vector<CVorn4LIRInstruction*> found;
        // The walk goes from the newest reader to the oldest. Inserting at the front turns that
        // round to match expected, and returning true keeps the walk going to the end.
        table.AllUses(kRegister, [&](CVorn4LIRInstruction* reader) {
            found.insert(found.begin(), reader);
            return true;
        });
        EXPECT_EQ(found, expected);
        // Asks about all phis, also those not in the list, so a removed reader that is still found
        // counts as an error.
        for (auto* phi : phis)
            ASSERT_EQ(table.IsUse(kRegister, phi), std::ranges::count(expected, phi) == 1);
    };
    for (uint32_t round = 0; round < 2; ++round) {
        // With 6000 steps on 3000 phis many are added twice, or removed and added again. The first
        // must leave a phi where it is, the second must make it the newest.
        for (uint32_t step = 0; step < 2 * kReaders; ++step) {
            CVorn4LIRInstruction* const phi = phis[random() % kReaders];
            if (random() % 4 == 0) {
                // The result is not checked, because the phi drawn may not be in the list. The
                // erase on the vector then does nothing either.
                table.RemoveUse(kRegister, phi);
                std::erase(expected, phi);
            } else {
                ASSERT_EQ(table.AddUse(kRegister, phi), kSuccess);
                if (!std::ranges::count(expected, phi))
                    expected.push_back(phi);
            }
        }
        compare();
        // The second round fills the same table again, so it also shows that a cleared long list
        // can be reused.
        table.Clear();
        expected.clear();
        compare();
    }
    for (auto* phi : phis)
        phi->Release();
}

TEST(SSAMappingTable, ReportsEveryReaderThatItCannotRecord) {
    CLIRPool pool;
    CVorn4PhiInstruction* phis[40]; // enough for a long list
    for (auto*& phi : phis) {
        ASSERT_EQ(CVorn4PhiInstruction::Create(
                      pool, {.renderCoreGeneration = kGeneration6}, EPhiOpcode::Flag, 2, 0, phi),
            kSuccess);
    }
    // The phis exist before this point and the table is built inside, so each run starts with an
    // empty table and the failures fall on the table's work.
    WithEachAllocationFailing([&] {
        CVorn4SSAMappingTable table(0);
        for (auto* phi : phis) {
            const uint32_t result = table.AddUse(3, phi);
            // A result must agree with the list in both directions: no reader may be lost behind a
            // success, and none may be recorded behind a failure.
            EXPECT_EQ(Succeeded(result), table.IsUse(3, phi));
        }
    });
    for (auto* phi : phis)
        phi->Release();
}

} // namespace
} // namespace Dovr3D
