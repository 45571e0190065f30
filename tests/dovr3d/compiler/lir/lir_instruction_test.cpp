/*
 * Tests what instructions share whatever their opcode: the arrays of registers they read and
 * write, the sources added for partial writes, constants, dependencies, creation and the pool
 * behind them. A plain instruction with a freely chosen shape stands in for real ones, and the
 * fixture numbers its registers so that an expected array shows which operand each entry belongs
 * to. All sources lie one after another in a single array, fixed ones first, so a change to one
 * operand moves those behind it. The tests check the array as a whole and then operand by operand
 * for that reason.
 */
#include "dovr3d/compiler/lir/lir_instruction.h"

#include <gmock/gmock.h>

#include <vector>

#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

// An instruction with as many registers in each operand as the test says.
class CPlainInstruction : public CVorn4LIRInstruction {
public:
    // A fixed operand has one register, so a count is enough for those. The others list the number
    // of registers of each operand.
    struct SShape {
        uint32_t fixedSources = 0;
        std::vector<uint32_t> sources = {};
        uint32_t fixedDestinations = 0;
        std::vector<uint32_t> destinations = {};
    };

    CPlainInstruction(CMultiPoolAllocator& pool, const SShape& shape, uint32_t simdWidth = 8)
        : CVorn4LIRInstruction(pool, EInstructionKind::ChannelSerialAlu, 0, simdWidth),
          shape_(shape) {}

    bool IsPredicated() const override { return isPredicated; }
    // Lets a register be moved to the first source by exchanging the two.
    bool IsCommutative() const override { return true; }
    // With the default of UINT32_MAX no destination matches, so none counts as a payload until a
    // test names one.
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override {
        return destination == payloadDestination;
    }
    // Exchanges the first register of each source only, which is enough for sources of one
    // register.
    uint32_t SwapSources(uint32_t first, uint32_t second) override {
        std::swap(SourceRegisters(first)[0], SourceRegisters(second)[0]);
        return kSuccess;
    }

    bool isPredicated = false;
    uint32_t payloadDestination = UINT32_MAX;

protected:
    // The order is fixed: the tables must exist before counts can be entered in them, and the
    // counts must be complete before the register arrays are allocated from them.
    uint32_t SetUpOperands() override {
        // One immediate for each source, so that any source can be turned into a constant later.
        const uint32_t result = AllocateOperandTables({.fixedSources = shape_.fixedSources,
            .sources = uint32_t(shape_.sources.size()),
            .fixedDestinations = shape_.fixedDestinations,
            .destinations = uint32_t(shape_.destinations.size()),
            .immediates = uint32_t(shape_.sources.size())});
        // Without the tables there is nowhere to put the counts, so the failure is passed on at
        // once.
        if (!Succeeded(result))
            return result;
        for (uint32_t i = 0; i < shape_.sources.size(); ++i)
            SetSourceRegisterCount(i, shape_.sources[i]);
        for (uint32_t i = 0; i < shape_.destinations.size(); ++i)
            SetDestinationRegisterCount(i, shape_.destinations[i]);
        return AllocateRegisterArrays();
    }

private:
    SShape shape_;
};

class LIRInstructionTest : public MachineTest {
protected:
    // Registers read are numbered from 10, registers written from 50.
    CPlainInstruction& Make(const CPlainInstruction::SShape& shape) {
        CPlainInstruction* instruction;
        EXPECT_EQ(CreateInstruction(instruction, pool_, shape), kSuccess);
        instructions_.push_back(instruction);
        // Numbering starts again for each instruction. Two of them therefore share numbers until a
        // test changes some.
        uint32_t reg = 10;
        for (uint32_t& read : instruction->ReadRegisters())
            read = reg++;
        reg = 50;
        for (uint32_t& written : instruction->WrittenRegisters())
            written = reg++;
        return *instruction;
    }
    // The instructions are released before the pool is destroyed, which happens only after this
    // body.
    ~LIRInstructionTest() override {
        for (CPlainInstruction* instruction : instructions_)
            instruction->Release();
    }

    CLIRPool pool_;
    std::vector<CPlainInstruction*> instructions_;
};

// At first the fixed source has 10, and the three sources have 11 to 12, 13 to 16 and 17 to 18.
TEST_F(LIRInstructionTest, ScalarAndImmediateSourcesLoseTheirRegisters) {
    auto& instruction = Make({.fixedSources = 1, .sources = {2, 4, 2}, .destinations = {1}});

    // Four registers shrink to the single 77, and source 2 moves forward by three places but must
    // still be found.
    instruction.SetScalarSource(1, 77, 3);
    EXPECT_THAT(instruction.ReadRegisters(), ElementsAre(10, 11, 12, 77, 17, 18));
    EXPECT_THAT(instruction.SourceRegisters(2), ElementsAre(17, 18));

    // Set to something other than the identity, so that the reset by SetSourceImmediate can be
    // seen.
    instruction.Source(0).swizzle = 0;
    instruction.SetSourceImmediate(0, 5);
    EXPECT_TRUE(instruction.IsImmediate(0));
    EXPECT_EQ(instruction.GetImmediate(0), 5u);
    EXPECT_EQ(instruction.Source(0).swizzle, kIdentitySwizzle);
    EXPECT_THAT(instruction.ReadRegisters(), ElementsAre(10, 77, 17, 18));
    EXPECT_THAT(instruction.SourceRegisters(1), ElementsAre(77));

    instruction.SetSourceImmediate(0, 6);
    EXPECT_EQ(instruction.GetImmediate(0), 5u) << "the first value stays";

    // Empty slots share a position: the register must go to the slot that was named.
    EXPECT_EQ(instruction.InsertReadRegister(1, 90), kSuccess);
    // Source 0 is empty and starts where source 1 starts. Slot 1 is source 0, because the one
    // fixed source is slot 0, so 90 must not end up beside 77.
    EXPECT_THAT(instruction.SourceRegisters(0), ElementsAre(90));
    EXPECT_THAT(instruction.SourceRegisters(1), ElementsAre(77));
}

// The sources are 10 (fixed), 11 and 12. The destinations are 50 (fixed), 51 to 52, 53 and 54 to
// 55.
TEST_F(LIRInstructionTest, PartialWritesReadTheOldValueOnce) {
    auto& instruction = Make(
        {.fixedSources = 1, .sources = {1, 1}, .fixedDestinations = 1, .destinations = {2, 1, 2}});
    instruction.payloadDestination = 1;
    instruction.AddPartialWriteSources();
    EXPECT_EQ(instruction.GetAddedSourceCount(), 0u) << "nothing is written in part";

    // One partly written destination is enough to add old values for the others too, except the
    // payload 53. The second call must find them present and add nothing.
    instruction.Destination(2).writeMask = 0b0011;
    instruction.AddPartialWriteSources();
    instruction.AddPartialWriteSources();
    EXPECT_EQ(instruction.GetAddedFixedSourceCount(), 1u);
    ASSERT_EQ(instruction.GetAddedSourceCount(), 2u) << "the payload needs no old value";
    // The added fixed source 50 goes directly behind 10, and the added pairs go to the end, so
    // sources 0 and 1 keep their indices.
    EXPECT_THAT(instruction.ReadRegisters(), ElementsAre(10, 50, 11, 12, 51, 52, 54, 55));
    EXPECT_THAT(instruction.SourceRegisters(0), ElementsAre(11));
    EXPECT_THAT(instruction.SourceRegisters(3), ElementsAre(54, 55));
    // Destination 0 is written completely and needs nothing of its old value. Destination 2 writes
    // 0b0011, so the other two components, 0b1100, must come from before.
    EXPECT_EQ(instruction.Source(2).neededMask, 0);
    EXPECT_EQ(instruction.Source(3).neededMask, 0b1100);
    EXPECT_TRUE(instruction.IsAddedFixedSourceUnused(1));
    EXPECT_TRUE(instruction.HasPartialWrite());

    CVorn4SSAMappingTable table(100);
    table.SetActive(true);
    ASSERT_EQ(instruction.AddToSSAMappingTable(table), kSuccess);
    ASSERT_TRUE(table.IsUse(51, &instruction));
    // Takes out the added sources that nothing needs, 50 to 52, and removes their uses from the
    // table. 54 and 55 stay, as does the record that this instruction writes 55.
    EXPECT_EQ(instruction.DropUnneededPartialWriteSources({}, {}, table), kSuccess);
    EXPECT_THAT(instruction.ReadRegisters(), ElementsAre(10, 11, 12, 54, 55));
    EXPECT_FALSE(table.IsUse(51, &instruction));
    EXPECT_TRUE(table.IsUse(54, &instruction));
    EXPECT_EQ(table.GetInstruction(55), &instruction);
}

// Register 10 is first already, so nothing moves; 11 is brought forward by a swap. Once 11 is in
// both sources no exchange can help, and the answer is false.
TEST_F(LIRInstructionTest, MovesARegisterToTheFirstSourceOnlyWhenItIsNotInBoth) {
    auto& instruction = Make({.sources = {1, 1}, .destinations = {1}});
    EXPECT_TRUE(instruction.MoveRegisterToFirstSource(10));
    EXPECT_TRUE(instruction.MoveRegisterToFirstSource(11));
    EXPECT_THAT(instruction.ReadRegisters(), ElementsAre(11, 10));
    instruction.SourceRegisters(1)[0] = 11;
    EXPECT_FALSE(instruction.MoveRegisterToFirstSource(11));
}

// A source of two registers is a constant only when both are known.
TEST_F(LIRInstructionTest, SeesConstantsThroughRegisters) {
    auto& instruction = Make({.sources = {2}, .destinations = {1}});
    CVorn4RegImmedMap known;
    known.Insert(10, 0x80000001);
    EXPECT_EQ(instruction.GetSourceImmediateValue(0, EUType::F, false, false, known), std::nullopt)
        << "nothing is known of the second register";
    known.Insert(11, 0x80000001);
    // As a float, the magnitude 0x00000001 gets its sign back through the negation. As an integer,
    // in the next line, the value is negative and its magnitude is 0x7FFFFFFF.
    EXPECT_EQ(instruction.GetSourceImmediateValue(0, EUType::F, true, true, known), 0x80000001);
    EXPECT_EQ(instruction.GetSourceImmediateValue(0, EUType::D, false, true, known), 0x7FFFFFFFu);
}

TEST_F(LIRInstructionTest, MarksAllThatItNeedsToRunInEveryChannel) {
    auto& first = Make({.destinations = {1}});
    auto& second = Make({.sources = {1}, .destinations = {1}});
    auto& bystander = Make({.destinations = {1}});
    // The second instruction reads 10, so this makes it depend on the first. The bystander gets a
    // register of its own, since 50 is already written by the second.
    first.WrittenRegisters()[0] = 10;
    bystander.WrittenRegisters()[0] = 20;
    CVorn4SSAMappingTable table(0);
    table.SetActive(true);
    for (auto* instruction : {&first, &second, &bystander})
        instruction->AddToSSAMappingTable(table);
    // Follows the registers read back to their writers through the table, so all three must have
    // been entered before.
    EXPECT_EQ(second.MarkDependencyClosure(table), kSuccess);
    EXPECT_TRUE(first.IsNoMask());
    EXPECT_TRUE(second.IsNoMask());
    EXPECT_FALSE(bystander.IsNoMask());
}

// Each run must end in one of two ways: a complete instruction, or a null pointer together with
// kOutOfMemory. The final count pins how many allocations a creation makes, so a change in how
// instructions allocate shows up there.
TEST_F(LIRInstructionTest, CreationReportsEveryFailedAllocation) {
    const uint32_t allocations = WithEachAllocationFailing([] {
        CLIRPool pool;
        CPlainInstruction* instruction;
        const uint32_t result = CreateInstruction(
            instruction, pool, CPlainInstruction::SShape{.sources = {4, 4}, .destinations = {300}});
        if (!instruction) {
            EXPECT_EQ(result, kOutOfMemory);
            return;
        }
        EXPECT_EQ(result, kSuccess);
        instruction->Release();
    });
    EXPECT_EQ(allocations, 3u);
}

TEST_F(LIRInstructionTest, PoolHandsOutTheBlockFreedLastAndKeepsItsAlignment) {
    std::vector<void*> blocks;
    for (uint32_t size : {1u, 16u, 17u, 241u, 304u, 1024u, 1025u, 5000u}) {
        void* first = pool_.AllocateBlock(size);
        void* second = pool_.AllocateBlock(size);
        // Filling both blocks to their full size touches every byte that was asked for.
        std::memset(first, 0xAA, size);
        std::memset(second, 0xBB, size);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(first) % 16, 0u) << size;
        // The second block is freed last and so must be handed out first. Above the largest pool
        // block no such order is expected.
        pool_.FreeBlock(first);
        pool_.FreeBlock(second);
        if (size <= CMultiPoolAllocator::kLargestPoolBlock) {
            EXPECT_EQ(pool_.AllocateBlock(size), second) << size;
            EXPECT_EQ(pool_.AllocateBlock(size), first) << size;
        }
    }
}

// The pool is local, so it is destroyed at the end of the test with blocks 0 and 2 still out.
TEST_F(LIRInstructionTest, PoolTakesBackWhatNobodyReturned) {
    CLIRPool pool;
    void* blocks[4];
    for (void*& block : blocks)
        block = pool.AllocateBlock(2000);
    // From the middle and from the end; the sanitizer looks for the others.
    pool.FreeBlock(blocks[1]);
    pool.FreeBlock(blocks[3]);
}

} // namespace
} // namespace Dovr3D
