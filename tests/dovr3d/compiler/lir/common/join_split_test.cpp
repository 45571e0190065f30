/*
 * Tests the instructions that gather registers into neighbouring places and those that take them
 * apart again. Make builds an instruction with given register numbers, CEmission turns it into
 * code, and a simulated machine runs it so that registers can be compared before and after. Other
 * tests cover flags joined from two halves, split parts that are dropped because nobody reads
 * them, and creation that is refused or runs out of memory. Instructions come from a CLIRPool and
 * are released while that pool still exists.
 */
#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/common/join_instruction.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/emission.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;
using testing::ElementsAre;

// Both lists must be as long as the group demands: the size checks do not stop the test, and the
// copies go by the length of the lists.
template <class Instruction>
Instruction& Make(CMultiPoolAllocator& pool, uint32_t generation, ECommonOpcode opcode,
    uint32_t simdWidth, const SRegisterGroup& group, std::vector<uint32_t> read,
    std::vector<uint32_t> written) {
    Instruction* instruction;
    EXPECT_EQ(
        Instruction::Create(pool, PlatformOf(generation), opcode, simdWidth, group, instruction),
        kSuccess);
    EXPECT_EQ(instruction->ReadRegisters().size(), read.size());
    EXPECT_EQ(instruction->WrittenRegisters().size(), written.size());
    std::copy(read.begin(), read.end(), instruction->ReadRegisters().begin());
    std::copy(written.begin(), written.end(), instruction->WrittenRegisters().begin());
    return *instruction;
}

TEST(JoinAndSplit, BringValuesTogetherAndApart) {
    struct SCase {
        ECommonOpcode opcode;
        uint32_t simdWidth;
        // Registers of one part, then registers in total: {2, 4} is two parts of two, {1, 3} three
        // parts of one.
        SRegisterGroup group;
        std::vector<uint32_t> read;
        std::vector<uint32_t> written;
        // Registers that are already in place cost nothing, and in SIMD16 a pair of neighbours can
        // move at once.
        uint32_t instructions;
    };
    // In the last case source and destination overlap: 22 has to move to 23 first, then 21 to 22,
    // then 20 to 21. Starting from the front would overwrite 21 before it was read.
    const SCase cases[] = {
        {JOINREG, 16, {1, 2}, {20, 30}, {40, 41}, 2},
        {JOINREG, 16, {1, 2}, {40, 41}, {40, 41}, 0},
        {JOINREG, 16, {1, 2}, {40, 30}, {40, 41}, 1},
        {JOINREG, 16, {1, 2}, {41, 40}, {40, 41}, 3}, // through a third place
        {JOINREG, 16, {2, 4}, {20, 21, 30, 31}, {40, 41, 42, 43}, 2},
        {MULTIJOINREG, 8, {1, 4}, {20, 22, 24, 26}, {40, 41, 42, 43}, 4},
        {SIMDSPLITREG, 16, {1, 2}, {20, 21}, {40, 50}, 2},
        {SIMDSPLITREG, 16, {2, 4}, {20, 21, 22, 23}, {40, 41, 50, 51}, 2},
        {CHANNELSPLITREG, 8, {1, 3}, {20, 21, 22}, {21, 22, 23}, 3},
    };
    for (const uint32_t generation : kEUGenerations) {
        for (const SCase& test : cases) {
            SCOPED_TRACE(testing::Message()
                         << GetOpcodeName(test.opcode) << " " << testing::PrintToString(test.read)
                         << " on " << generation);
            CEmission emission(generation, test.simdWidth);
            // Each channel's own, also where only one half runs.
            for (const uint32_t channels : {0xFFFFu, 0x0F0Fu, 0xF000u}) {
                CLIRPool pool;
                CVorn4LIRInstruction* instruction;
                // Relies on the join opcodes being neighbours in the enumeration; any other opcode
                // in the table is made as a split.
                if (IsBetween(test.opcode, JOINREG, MULTIJOINREG)) {
                    instruction = &Make<CVorn4CommonJoinInstruction>(pool, generation, test.opcode,
                        test.simdWidth, test.group, test.read, test.written);
                } else {
                    instruction = &Make<CVorn4CommonSplitInstruction>(pool, generation, test.opcode,
                        test.simdWidth, test.group, test.read, test.written);
                }
                std::vector<SEUInstruction> code;
                const std::vector<CVorn4LIRInstruction*> instructions = {instruction};
                // This code is just counted. Run gets the instruction itself further down.
                EXPECT_EQ(emission.Emit(instructions, code), kSuccess);
                EXPECT_EQ(code.size(), test.instructions);

                std::vector<std::vector<uint32_t>> expected;
                for (size_t i = 0; i < test.read.size(); ++i) {
                    // Taken before the run, since the swap of 40 and 41 destroys its own sources.
                    const auto from = emission.machine.Get<uint32_t>(eu::R(test.read[i]));
                    expected.push_back(emission.machine.Get<uint32_t>(eu::R(test.written[i])));
                    for (uint32_t e = 0; e < 8; ++e) {
                        // The shift is by the channel that owns the element. In SIMD16, element 2
                        // of register 1 belongs to channel 10, and register 2 starts again at
                        // channel 0. Elements of channels that are off keep what the destination
                        // held.
                        if (channels >> (8 * i + e) % test.simdWidth & 1)
                            expected.back()[e] = from[e];
                    }
                }
                // In SIMD8 the mask 0xF000 leaves no channel on, so nothing may change.
                emission.machine.SetChannels(channels & ((1u << test.simdWidth) - 1));
                EXPECT_TRUE(emission.Run(instructions));
                for (size_t i = 0; i < test.read.size(); ++i) {
                    EXPECT_EQ(emission.machine.Get<uint32_t>(eu::R(test.written[i])), expected[i]);
                }
                instruction->Release();
            }
        }
    }
}

TEST(JoinAndSplit, JoinTheFlagsOfTwoHalves) {
    constexpr uint32_t kTemporary = 60;
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        CEmission emission(generation, 32);
        CLIRPool pool;
        // The flags of the halves, and where they go.
        const std::pair<std::vector<uint32_t>, eu::SRegister> cases[] = {
            {{2, 3}, eu::kFlag1}, {{0, 1}, eu::kFlag0}};
        // Flags are numbered by 16-bit halves: 2 and 3 make up kFlag1, 0 and 1 kFlag0. The join
        // also writes two general registers as temporaries.
        for (const auto& [parts, from] : cases) {
            auto& join = Make<CVorn4CommonJoinInstruction>(
                pool, generation, JOINFLAG, 16, {1, 2}, parts, {0, 1, kTemporary, kTemporary + 1});
            EXPECT_TRUE(join.IsFixedRegisterWrittenSlot(0));
            // The halves differ, 0x1234 below and 0xC0DE above, so exchanged halves would show. In
            // the second case they are in place already and must survive.
            emission.machine.SetElement<uint32_t>(from, 0, 0xC0DE1234);
            EXPECT_TRUE(emission.Run(std::vector<CVorn4LIRInstruction*>{&join}));
            EXPECT_EQ(emission.machine.GetElement<uint32_t>(eu::kFlag0, 0), 0xC0DE1234);
            join.Release();
        }
    }
}

TEST(JoinAndSplit, LetGoOfPartsThatNobodyReads) {
    CLIRPool pool;
    auto& split = Make<CVorn4CommonSplitInstruction>(pool, kGeneration7, CHANNELSPLITREG, 16,
        {2, 6}, {20, 21, 22, 23, 24, 25}, {30, 31, 32, 33, 34, 35});
    CVorn4SSAMappingTable table(100);
    table.SetActive(true);
    ASSERT_EQ(split.AddToSSAMappingTable(table), kSuccess);
    CRegisterSet live(100);
    // Of the three parts of two registers, 31 keeps the first alive and 34 the last. Nobody reads
    // 32 or 33, so the middle part can go.
    live.SetBit(31);
    live.SetBit(34);

    split.RecordLiveWrittenRegisters(live);
    EXPECT_EQ(split.DropUnneededPartialWriteSources(live, live, table), kSuccess);
    EXPECT_EQ(split.ReadRegisters().size(), 6u) << "only when it was asked for";

    split.SetDropsUnusedParts(true);
    split.RecordLiveWrittenRegisters(live);
    // The second argument counts registers, not parts: 2 is register 32, 1 is register 31.
    EXPECT_TRUE(split.IsAddedDestinationSourceUnused(0, 2));
    EXPECT_FALSE(split.IsAddedDestinationSourceUnused(0, 1));
    EXPECT_EQ(split.DropUnneededPartialWriteSources(live, live, table), kSuccess);
    // A part stays or goes as a whole: 30 and 35 are not live but remain beside 31 and 34.
    EXPECT_THAT(split.ReadRegisters(), ElementsAre(20, 21, 24, 25));
    EXPECT_THAT(split.WrittenRegisters(), ElementsAre(30, 31, 34, 35));
    // Destinations keep their numbers, so the last part is still number 2 after the one before it
    // has gone.
    EXPECT_THAT(split.DestinationRegisters(2), ElementsAre(34, 35));
    // The table has to follow, or it would still show the split as reader of 22 and writer of 32.
    EXPECT_FALSE(table.IsUse(22, &split));
    EXPECT_EQ(table.GetInstruction(32), nullptr);
    EXPECT_TRUE(table.IsUse(24, &split));
    split.Release();
}

TEST(JoinAndSplit, AreMadeWholeOrNotAtAll) {
    // The pointer passed in gives the type and is otherwise just a null start value, as the lambda
    // works on its own copy.
    const auto create = [](auto* instruction, uint32_t generation, ECommonOpcode opcode,
                            const SRegisterGroup& group) {
        CLIRPool pool;
        const uint32_t result = std::remove_pointer_t<decltype(instruction)>::Create(
            pool, PlatformOf(generation), opcode, 16, group, instruction);
        EXPECT_EQ(instruction != nullptr, Succeeded(result));
        SafeReleaseToPool(instruction);
        return result;
    };
    CVorn4CommonJoinInstruction* join = nullptr;
    CVorn4CommonSplitInstruction* split = nullptr;
    EXPECT_EQ(create(join, kGeneration7, CHANNELSPLITREG, {1, 2}), kInvalidRequest);
    EXPECT_EQ(create(split, kGeneration7, JOINREG, {1, 2}), kInvalidRequest);
    // A part needs at least one register, and the total must be a multiple of the part, which 3 is
    // not of 2.
    EXPECT_EQ(create(join, kGeneration7, JOINREG, {0, 2}), kInvalidRequest);
    EXPECT_EQ(create(split, kGeneration7, SIMDSPLITREG, {2, 3}), kInvalidRequest);
    // An unknown generation is reported as kOutOfMemory, unlike the other bad requests.
    EXPECT_EQ(create(join, kLastCompilerGeneration + 1, JOINREG, {1, 2}), kOutOfMemory);

    const uint32_t allocations = WithEachAllocationFailing([&] {
        for (const uint32_t result : {create(join, kGeneration7, JOINREG, {1, 2}),
                 create(split, kGeneration7, SIMDSPLITREG, {1, 2})})
            EXPECT_TRUE(result == kSuccess || result == kOutOfMemory);
    });
    // The count covers both creations, so it changes when either class allocates more or less.
    EXPECT_EQ(allocations, 6u);
}

} // namespace
} // namespace Dovr3D
