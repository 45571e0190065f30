/*
 * Checks the scheduler on small blocks written by hand: what it may reorder, which cycles it
 * reports, what it writes to its dumps and when it must leave the code alone. It works in place on
 * the code that the kernel refers to, so the tests that look for changes keep the emitted code and
 * compare it with a scheduled copy. The expected cycles follow from two numbers: a reader waits 16
 * cycles for the value of a move, and an instruction takes 2 to issue.
 */
#include "dovr3d/compiler/backend/isa_scheduler/scheduler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "dovr3d/compiler/backend/isa_scheduler/block_writer.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace Dovr3D::ISAScheduler {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

// Pairs of a value and its reader, which scheduling takes apart.
CBlock WritePairs(uint32_t count) {
    // Even instructions load a register from register 1, and the odd one behind each reads it: 12
    // from 1, then 13 from 12. A reader has to wait for its value, so there is something to gain
    // by putting the writers of other pairs in between.
    CBlockWriter block(kGeneration7);
    for (uint32_t i = 0; i < count; ++i)
        block.Move(10 + i, i % 2 ? 9 + i : 1);
    return block.Get();
}

// The kernel only refers to the block and the ends, so both have to outlive the scheduler's work.
SSchedulerKernel MakeKernel(CBlock& block, std::span<const uint32_t> ends) {
    return {.instructions = block, .blockEnds = ends, .platform = PlatformOf(kGeneration7)};
}

TEST(CSchedulerTest, MovesInstructionsWithinTheirBlockOnly) {
    struct SSplitCase {
        const char* what;
        std::vector<uint32_t> ends;
        // First instruction and length of each block, and whether it may be reordered.
        std::vector<std::tuple<uint32_t, uint32_t, bool>> blocks;
    };
    // Ends are indices of last instructions: 4 and 9 make blocks of 0 to 4 and 5 to 9 and leave 10
    // and 11 over. A repeated end adds no block. In the last case 3 lies before the end already
    // reached, and 99 lies beyond the code, so the second block stops at instruction 11.
    const SSplitCase kCases[] = {
        {"two blocks and the rest", {4, 9}, {{0, 5, true}, {5, 5, true}, {10, 2, false}}},
        {"a block too short to gain anything", {1, 11}, {{0, 2, false}, {2, 10, true}}},
        {"an empty block", {5, 5, 11}, {{0, 6, true}, {6, 6, true}}},
        {"no blocks", {}, {{0, 12, false}}},
        {"ends that are none", {7, 3, 99}, {{0, 8, true}, {8, 4, true}}},
    };
    for (const SSplitCase& test : kCases) {
        const CBlock emitted = WritePairs(12);
        CBlock code = emitted;
        CScheduler scheduler(MakeKernel(code, test.ends));
        ASSERT_EQ(scheduler.Schedule(), kSuccess) << test.what;
        ASSERT_EQ(scheduler.GetBlocks().size(), test.blocks.size()) << test.what;
        for (size_t i = 0; i < test.blocks.size(); ++i) {
            const auto [first, count, isReordered] = test.blocks[i];
            EXPECT_EQ(scheduler.GetBlocks()[i].first, first) << test.what;
            EXPECT_EQ(scheduler.GetBlocks()[i].count, count) << test.what;
            const auto before = std::span(emitted).subspan(first, count);
            const auto after = std::span(code).subspan(first, count);
            // Each block must hold exactly its own instructions in some order; one that crossed
            // into a neighbour would be missing here and too many there.
            EXPECT_THAT(after, testing::UnorderedElementsAreArray(before)) << test.what;
            EXPECT_EQ(!std::equal(after.begin(), after.end(), before.begin()), isReordered)
                << test.what;
        }
    }
}

// The source of one instruction is made indirect, so its register isn't known beforehand. The
// whole block keeps its order, the seven plain moves included, and no ratio is reported.
TEST(CSchedulerTest, LeavesAloneWhatItCannotAnalyze) {
    const CBlock emitted = [] {
        CBlock block = WritePairs(8);
        block[6].Set(EUField::kSourceIndirect[0], true);
        return block;
    }();
    CBlock code = emitted;
    const uint32_t end = 7;
    CScheduler scheduler(MakeKernel(code, {&end, 1}));
    EXPECT_EQ(scheduler.Schedule(), kSuccess);
    EXPECT_EQ(code, emitted);
    EXPECT_EQ(scheduler.GetCycleRatio(), 0);
}

// Each move reads the one before it, so no order but this one is possible. The last starts after
// three waits of 16 cycles; 48 cycles over 4 instructions of 2 cycles each make 6.
TEST(CSchedulerTest, TellsCyclesForEachUnitOfWork) {
    CBlockWriter chain(kGeneration7);
    for (uint32_t i = 0; i < 4; ++i)
        chain.Move(11 + i, 10 + i);
    const uint32_t end = 3;
    CScheduler scheduler(MakeKernel(chain.Get(), {&end, 1}));
    EXPECT_EQ(scheduler.Schedule(), kSuccess);
    EXPECT_EQ(scheduler.GetCycleRatio(), 3 * 16 / (4 * 2));
}

// The lambda reads emitted by reference, so the change to it further down reaches the last call.
TEST(CSchedulerTest, ChangesNothingWhenItFails) {
    const uint32_t ends[] = {5, 11};
    CBlock emitted = WritePairs(12);
    const auto schedule = [&](uint32_t generation = kGeneration7) {
        CBlock code = emitted;
        SSchedulerKernel kernel = MakeKernel(code, ends);
        kernel.platform = PlatformOf(generation);
        const uint32_t result = CScheduler(kernel).Schedule();
        // Checks both directions: a failure leaves the code as it was, and a success must have
        // changed it.
        EXPECT_EQ(code == emitted, !Succeeded(result));
        return result;
    };
    uint32_t failures = 0;
    const uint32_t allocations =
        WithEachAllocationFailing([&] { failures += schedule() == kOutOfMemory; });
    // Each allocation that fails has to be reported as such, wherever in the work it happens.
    EXPECT_EQ(failures, allocations);
    EXPECT_GT(allocations, 5);

    EXPECT_EQ(schedule(kGeneration5), kUnsupportedGeneration);
    // Spoils only the last instruction, in the second block. The first block could be scheduled,
    // yet it must not be changed either.
    emitted[11].Set(EUField::kExecutionSize, 6);
    EXPECT_EQ(schedule(), kInvalidRequest);
}

class CSchedulerDumpsTest : public MachineTest {
protected:
    // Answers the number of the scheduler.
    static uint32_t Dump(CBlock code, std::span<const uint32_t> ends) {
        // Works on its own copy, so a caller can dump the same block twice.
        SSchedulerKernel kernel = MakeKernel(code, ends);
        kernel.writesDumps = true;
        kernel.kind = EKernelKind::Pixel8;
        kernel.ilInstructionCount = 7;
        kernel.shaderId = 0xABC;
        CScheduler scheduler(kernel);
        EXPECT_EQ(scheduler.Schedule(), kSuccess);
        return scheduler.GetNumber();
    }
};

TEST_F(CSchedulerDumpsTest, TellEdgesOrderAndGain) {
    sim::SetEnvironment("SystemDrive", "C:");
    sim::SetExecutable("D:\\games\\game.exe");
    CBlockWriter block(kGeneration7);
    // As emitted the moves start at cycles 0, 16, 18 and 34. With both writers first they start at
    // 0, 2, 16 and 18. That gives the 34 and 18 in the dumps, and 16 / 34 is 47.06%.
    block.Move(10, 1);
    block.Move(11, 10);
    block.Move(20, 1);
    block.Move(21, 20);
    const uint32_t end = 3;
    const uint32_t number = Dump(block.Get(), {&end, 1});
    // The second kernel has no blocks. It still takes the next number and gets its own line with
    // zero cycles in the timing table.
    EXPECT_EQ(Dump(block.Get(), {}), number + 1);

    const std::string folder = "C:\\Tavrik\\Dovr3D\\game.exe\\";
    char name[64];
    // The number comes from the scheduler, since kernels scheduled earlier in the process have
    // used up some.
    std::snprintf(name, sizeof(name), "LIS_DAG_0007_%04u_0000_PS8_00000abc.txt", number);
    const std::string dag = sim::FileContent(folder + name).value_or("");
    EXPECT_THAT(dag, HasSubstr("ID_0    LAT:   2|DEL:   18|ET:    0|CYC:    0    0| \t"));
    EXPECT_THAT(dag, HasSubstr("Original: 34, Scheduled: 18; 47.06% improvement\r\n"));
    EXPECT_THAT(dag, HasSubstr("ID_0 -> ID_1\t(RAW, L:16, GRF[10])\r\n"));
    EXPECT_THAT(dag, HasSubstr("ID_2    T:2     :\t"));

    const std::string id = std::to_string(number), next = std::to_string(number + 1);
    EXPECT_EQ(sim::FileContent(folder + "LIS_Timing.csv"),
        id + ",0,PS8,7,34,18\r\n" + next + ",0,PS8,7,0,0\r\n");
    EXPECT_THAT(sim::FileContent(folder + "LIS_Summary.txt").value_or(""),
        HasSubstr(" PS8   [IL:   7 ISA:   4]\r\n"
                  "     0:     34     18  47.06%  |  ISA:    4\r\n"));
}

// Without a drive the path begins at the root, and a fixed name replaces that of the executable.
TEST_F(CSchedulerDumpsTest, FindAPlaceWithoutNames) {
    sim::SetExecutable("");
    Dump(WritePairs(4), {});
    EXPECT_TRUE(sim::FileContent("\\Tavrik\\Dovr3D\\unknownProcess\\LIS_Timing.csv"));
}

} // namespace
} // namespace Dovr3D::ISAScheduler
