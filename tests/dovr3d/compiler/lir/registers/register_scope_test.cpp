/*
 * Checks how a scope leads an instruction's translation over rows, halves and columns, and how
 * registers and symbol slots are handed out and come back. A CTranslation, made for a number of
 * rows and halves, supplies the scope and the registers behind it. Walks are loops of a begin, a
 * validity check and a step, and their state lives in the scope, so a walk begun inside another
 * depends on where the outer one stands. A failure stays in the scope and ends its walks.
 */
#include "dovr3d/compiler/lir/registers/register_scope.h"

#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <vector>

#include "dovr3d/compiler/lir/registers/translation.h"

namespace Dovr3D {
namespace {

// Where the walk that was just begun stops: row and half of each place.
std::string WalkRows(CChannelSerialRegisterScope& scope) {
    std::string places;
    for (; scope.IsRowValid(); scope.NextRow())
        places +=
            std::to_string(scope.GetCurrentRow()) + std::to_string(scope.GetCurrentHalf()) + " ";
    return places;
}

// Unlike WalkRows, this begins its walk itself, as the mask is needed for that. Bit 0 stands for x
// and bit 3 for w.
std::string WalkColumns(CChannelSerialRegisterScope& scope, uint32_t mask) {
    std::string columns;
    for (scope.BeginColumns(mask); scope.IsColumnValid(); scope.NextColumn())
        columns += "xyzw"[scope.GetCurrentColumn()];
    return columns;
}

TEST(RegisterScope, WalksOverTheRowsAndHalvesOfADispatch) {
    struct SCase {
        uint32_t rows;
        uint32_t halves;
        bool isSplit;
        const char* places;
    };
    // A split asked for with only one half changes nothing: two rows still give "00 10 ".
    const SCase cases[] = {{1, 1, false, "00 "}, {2, 1, false, "00 10 "}, {2, 2, false, "00 10 "},
        {2, 2, true, "00 01 10 11 "}, {1, 2, true, "00 01 "}, {2, 1, true, "00 10 "}};
    for (const SCase& test : cases) {
        CTranslation translation(test.rows, test.halves);
        CChannelSerialRegisterScope& scope = translation.GetScope();
        // The second run shows that a finished walk leaves nothing behind that would disturb the
        // next.
        for (uint32_t run = 0; run < 2; ++run) {
            scope.BeginRows(test.isSplit);
            EXPECT_EQ(scope.IsSplit(), test.isSplit && test.halves == 2);
            EXPECT_EQ(WalkRows(scope), test.places);
            EXPECT_FALSE(scope.IsSplit());
        }
        scope.BeginAtRow(test.rows - 1, false);
        EXPECT_EQ(WalkRows(scope), test.rows == 2 ? "10 " : "00 ");
    }

    CTranslation translation(2, 2);
    // A preassigned temporary covers a single row, so its walk stays in row 0 although the
    // dispatch has two; the plain one below visits both.
    const CTemporaryRegister oneRow(translation.GetScope(), CTemporaryRegister::SPreassigned{});
    translation.GetScope().BeginRowsFor(oneRow, true);
    EXPECT_EQ(WalkRows(translation.GetScope()), "00 01 ");
    const CTemporaryRegister wide(translation.GetScope());
    translation.GetScope().BeginRowsFor(wide, false);
    EXPECT_EQ(WalkRows(translation.GetScope()), "00 10 ");
}

TEST(RegisterScope, MakesOnePassInAWalkWithinAWalk) {
    CTranslation translation(2, 2);
    CChannelSerialRegisterScope& scope = translation.GetScope();
    std::string split, wide, atRow;
    for (scope.BeginRows(true); scope.IsRowValid(); scope.NextRow()) {
        // The outer walk already stands at one half, so the inner one makes a single pass there.
        // It must also leave the outer place alone, or the outer loop would skip places.
        scope.BeginRows(false);
        split += WalkRows(scope) + "| ";
    }
    EXPECT_EQ(split, "00 | 01 | 10 | 11 | ");
    // One that splits by itself visits both halves.
    for (scope.BeginRows(false); scope.IsRowValid(); scope.NextRow()) {
        scope.BeginRows(true);
        wide += WalkRows(scope) + "| ";
        // The inner split ends with its walk, and the outer walk's own setting holds again.
        EXPECT_FALSE(scope.IsSplit());
        // Within a walk this makes no pass while the outer one stands in row 0, and one pass, at
        // row 1, when it stands there.
        scope.BeginAtRow(0, false);
        atRow += WalkRows(scope) + "| ";
    }
    EXPECT_EQ(wide, "00 01 | 10 11 | ");
    EXPECT_EQ(atRow, "| 10 | ");
}

TEST(RegisterScope, WalksOverTheColumnsOfAMask) {
    CTranslation translation(1, 1);
    CChannelSerialRegisterScope& scope = translation.GetScope();
    EXPECT_EQ(WalkColumns(scope, 0b1010), "yw");
    EXPECT_EQ(WalkColumns(scope, 0b1111), "xyzw");
    EXPECT_EQ(WalkColumns(scope, 0), "");
    std::string nested;
    // The inner walk visits only the outer column, and only if its own mask has it: x and z are in
    // 0b1101, y is not and leaves an empty part.
    for (scope.BeginColumns(0b0111); scope.IsColumnValid(); scope.NextColumn())
        nested += WalkColumns(scope, 0b1101) + "|";
    EXPECT_EQ(nested, "x||z|");
}

TEST(RegisterScope, EndsAllWalksAfterAFailure) {
    CTranslation translation(2, 1);
    CChannelSerialRegisterScope& scope = translation.GetScope();
    uint32_t passes = 0;
    for (scope.BeginRows(false); scope.IsRowValid(); scope.NextRow()) {
        for (scope.BeginColumns(15); scope.IsColumnValid(); scope.NextColumn()) {
            ++passes;
            EXPECT_FALSE(scope.Report(kOutOfMemory));
            // The first failure stays: a later success neither replaces it nor makes Report return
            // true.
            EXPECT_FALSE(scope.Report(kSuccess));
        }
    }
    // Two rows of four columns would make eight passes; the failure in the first ends both loops.
    EXPECT_EQ(passes, 1u);
    EXPECT_EQ(scope.GetResult(), kOutOfMemory);
    EXPECT_EQ(scope.TakeRegister(), CTranslatorRegisters::kNone);
}

TEST(RegisterScope, ReportsThatRegistersRanOut) {
    CTranslation translation(2, 2);
    std::vector<std::unique_ptr<CTemporaryRegister>> temporaries;
    // The temporaries stay in the vector, so they keep their registers until it is cleared.
    const auto allocate = [&] {
        temporaries.push_back(std::make_unique<CTemporaryRegister>(translation.GetScope()));
        temporaries.back()->Allocate();
        return translation.GetScope().HasSucceeded();
    };
    // Sixteen registers each; the last fourteen stay for flags.
    constexpr uint32_t kFitting = 242 / 16;
    // Fifteen temporaries take 240 registers. Two of the 242 are left, too few for another.
    for (uint32_t i = 0; i < kFitting; ++i)
        ASSERT_TRUE(allocate());
    // Taken from the top end, so it succeeds although the lower part is nearly used up. It has to
    // come before the allocation that fails, since a failed scope gives out no registers.
    CTemporaryRegister flag(translation.GetScope(), CTemporaryRegister::SScalarOneHalf{});
    flag.AllocateHigh();
    EXPECT_EQ(flag.GetRegister(0, 0, 0), CTranslation::kFirstPoolRegister + 255);
    EXPECT_FALSE(allocate());
    EXPECT_EQ(translation.GetScope().GetResult(), kInvalidRequest);

    // All come back: the next instruction has them again.
    temporaries.clear();
    flag.Release();
    // Asked directly and not through the scope, which has failed for good. Getting the 242 in
    // order shows that the failed temporary kept none either.
    CTranslatorRegisters& registers = translation.GetRegisters();
    for (uint32_t i = 0; i < 242; ++i)
        ASSERT_EQ(registers.TakeRegister(), CTranslation::kFirstPoolRegister + i);
    EXPECT_EQ(registers.TakeRegister(), CTranslatorRegisters::kNone);
}

TEST(RegisterScope, ReportsThatSlotsRanOut) {
    CTranslation translation(1, 1);
    std::vector<std::unique_ptr<CTemporaryRegister>> temporaries;
    // A temporary takes its slot when it is made, without Allocate. The first 32 succeed and the
    // last finds none left.
    for (uint32_t i = 0; i < 33; ++i) {
        EXPECT_TRUE(translation.GetScope().HasSucceeded());
        temporaries.push_back(std::make_unique<CTemporaryRegister>(translation.GetScope()));
    }
    EXPECT_FALSE(translation.GetScope().HasSucceeded());
    // A temporary without a slot ignores what is set and answers kNoRegister.
    temporaries.back()->SetRegister(0, 0, 0, 7);
    EXPECT_EQ(temporaries.back()->GetRegister(0, 0, 0), CTemporaryRegister::kNoRegister);
    temporaries.clear();
    for (uint32_t slot = 0; slot < 32; ++slot)
        EXPECT_EQ(translation.GetRegisters().TakeSymbolSlot(), slot);
    EXPECT_EQ(translation.GetRegisters().TakeSymbolSlot(), CTranslatorRegisters::kNone);
}

TEST(RegisterScope, IsActiveUntilItEnds) {
    CTranslation translation(1, 1);
    CTranslatorRegisters& registers = translation.GetRegisters();
    EXPECT_EQ(registers.GetActiveScope(), &translation.GetScope());
    const CShaderInstruction instruction;
    {
        CChannelSerialRegisterScope inner(registers, translation.GetList(), instruction);
        // A scope made while another is active does not take its place, and its end must not clear
        // the outer one either.
        EXPECT_EQ(registers.GetActiveScope(), &translation.GetScope());
    }
    EXPECT_EQ(registers.GetActiveScope(), &translation.GetScope());
    registers.ClearActiveScope(translation.GetScope());
    EXPECT_EQ(registers.GetActiveScope(), nullptr);
}

} // namespace
} // namespace Dovr3D
