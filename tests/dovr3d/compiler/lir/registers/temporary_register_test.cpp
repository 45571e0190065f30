/*
 * Exercises how a temporary register turns a row, a component and a half into a register number,
 * and what it appends to the instruction list when its owner works on halves. A translation
 * supplies the scope whose current row and half the register looks up, the pool it allocates from
 * and the list that receives its splits and joins. EnsureForm is called inside a walk over the
 * scope's rows, while JoinAll and Release come after it. The last test also runs the listed
 * instructions in the simulator, so that the copied values are checked and not just the register
 * numbers.
 */
#include "dovr3d/compiler/lir/registers/temporary_register.h"

#include <gmock/gmock.h>

#include <numeric>
#include <vector>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/registers/translation.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kPool = CTranslation::kFirstPoolRegister;

TEST(TemporaryRegister, TakesItsLastRegisterForAnyIndexBeyondIt) {
    CTranslation translation(2, 2);
    CTemporaryRegister one(translation.GetScope(), CTemporaryRegister::SPreassigned{});
    one.SetRegister(0, 0, 0, 5);
    // This lies beyond the single register, so it is dropped. Were it clamped as a lookup is, it
    // would replace 5 by 6.
    one.SetRegister(1, 3, 1, 6);
    EXPECT_EQ(one.GetRegister(0, 0, 0), 5u);
    EXPECT_EQ(one.GetRegister(1, 3, 1), 5u);

    CTemporaryRegister wide(translation.GetScope());
    EXPECT_FALSE(wide.IsAssigned());
    wide.Allocate();
    EXPECT_EQ(wide.GetRegister(0, 0, 0), kPool);
    EXPECT_EQ(wide.GetRegister(0, 0, 1), kPool + 1);
    EXPECT_EQ(wide.GetRegister(0, 1, 0), kPool + 2);
    // The number is row * 8 + component * 2 + half, here 8 + 6 + 1 = 15, since two halves of four
    // components make up a row.
    EXPECT_EQ(wide.GetRegister(1, 3, 1), kPool + 15);
    // Each of the three indices is one too large, and the result is that of row 1, component 3,
    // half 1.
    EXPECT_EQ(wide.GetRegister(2, 4, 2), kPool + 15);
    EXPECT_EQ(wide.GetRegisterAtCurrentRow(1, 1), kPool + 3);
}

TEST(TemporaryRegister, ReplacesRegistersByAConstant) {
    CTranslation translation(1, 1);
    CTemporaryRegister constant(translation.GetScope());
    constant.SetConstant({1, 2, 3, 4});
    EXPECT_TRUE(constant.IsConstant());
    // A constant needs no registers to take the form asked for, so none are assigned here.
    constant.EnsureForm(0);
    EXPECT_FALSE(constant.IsAssigned());
    EXPECT_EQ(constant.GetComponentValue(3), 4u);
    // A component past the fourth reads as zero, unlike a register index, which falls back to the
    // last one.
    EXPECT_EQ(constant.GetComponentValue(4), 0u);
    // Whoever needs it in registers still finds its value.
    constant.Allocate();
    EXPECT_TRUE(constant.IsAssigned());
    EXPECT_TRUE(constant.IsConstant());
}

TEST(TemporaryRegister, IsSplitWhereItsOwnerWorksOnHalves) {
    CTranslation translation(2, 2);
    CChannelSerialRegisterScope& scope = translation.GetScope();
    CTemporaryRegister value(scope), scalar(scope, CTemporaryRegister::SScalarOneHalf{});
    value.Allocate();
    EXPECT_EQ(value.GetEffectiveHalves(0, 0), 2u);
    uint32_t expected = kPool;
    // The walk stops at both halves of a row before it goes on: row 0 half 0, row 0 half 1, row 1
    // half 0, row 1 half 1.
    for (scope.BeginRows(true); scope.IsRowValid(); scope.NextRow()) {
        // It is called at every half but may split a row just once. The list size checked after
        // the loop would otherwise be four.
        value.EnsureForm(0);
        scalar.EnsureForm(0);
        EXPECT_EQ(value.GetRegisterAtCurrent(), expected + scope.GetCurrentHalf());
        EXPECT_EQ(value.GetEffectiveHalvesAtCurrent(), 1u);
        EXPECT_FALSE(scalar.IsSplitAtCurrent());
        // The next row begins 8 registers on, so the four stops see kPool, kPool + 1, kPool + 8
        // and kPool + 9.
        expected += scope.GetCurrentHalf() ? 8 : 0;
    }
    // One split for each row, then one join for each.
    ASSERT_EQ(translation.GetList().GetSize(), 2u);
    value.JoinAll();
    // The second call finds nothing split and must add no instructions.
    value.JoinAll();
    ASSERT_EQ(translation.GetList().GetSize(), 4u);
    for (uint32_t i = 0; i < 4; ++i) {
        const CVorn4LIRInstruction& instruction = *translation.GetList().GetInstruction(i);
        EXPECT_EQ(instruction.IsSplit(), i < 2);
        // A row spans two quarters of 8 channels, so row 0 starts at quarter 0 and row 1 at
        // quarter 2.
        EXPECT_EQ(instruction.GetQuarter(), i % 2 * 2);
        const uint32_t first = kPool + i % 2 * 8;
        // Splits and joins work in place: they read and write the same pair, 30 and 31 for row 0,
        // 38 and 39 for row 1.
        EXPECT_THAT(instruction.ReadRegisters(), testing::ElementsAre(first, first + 1));
        EXPECT_THAT(instruction.WrittenRegisters(), testing::ElementsAre(first, first + 1));
    }
    EXPECT_FALSE(value.IsSplit(0, 0));
}

TEST(TemporaryRegister, KeepsAValueOfOthersAndSplitsACopy) {
    constexpr uint32_t kValue = 20;
    CTranslation translation(1, 2);
    CChannelSerialRegisterScope& scope = translation.GetScope();
    CTemporaryRegister value(scope);
    value.SetRegister(0, 2, 0, kValue);
    value.SetRegister(0, 2, 1, kValue + 1);
    // From here on a split goes to registers of its own, because 20 and 21 belong to somebody else
    // and must keep their contents.
    value.UseAlternateSymbol();
    std::vector<uint32_t> halves;
    for (scope.BeginRows(true); scope.IsRowValid(); scope.NextRow()) {
        value.EnsureForm(2);
        halves.push_back(value.GetRegisterAtCurrentRow(2));
    }
    EXPECT_THAT(halves, testing::ElementsAre(kPool, kPool + 1));
    // Outside the walk the value is still found where its owner put it.
    EXPECT_EQ(value.GetRegister(0, 2, 0), kValue);

    CTestKernel kernel(kGeneration7, 16);
    for (CVorn4LIRInstruction* instruction : translation.GetList())
        ASSERT_EQ(instruction->EmitCode(*kernel), kSuccess);
    std::vector<uint32_t> numbers(16);
    std::iota(numbers.begin(), numbers.end(), 1);
    eu::CMachine machine(kGeneration7, 16);
    machine.Set(eu::R(kValue), numbers);
    ASSERT_TRUE(machine.RunFragment(kernel.GetCode()));
    // The copy keeps the order of the channels: 1 to 8 land in kPool and 9 to 16 in the register
    // after it.
    EXPECT_EQ(machine.Get<uint32_t>(eu::R(kPool), 16), numbers);

    // Its own registers come back, those of others don't.
    value.Release();
    EXPECT_FALSE(value.IsAssigned());
    // The next register taken is the first one that the copy had used, which shows that it went
    // back to the pool.
    EXPECT_EQ(translation.GetRegisters().TakeRegister(), kPool);
}

} // namespace
} // namespace Dovr3D
