// Out of SSA form, and the renumbering of registers that follows.
#include "dovr3d/compiler/passes/ssa/leaving_ssa.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "dovr3d/compiler/passes/ssa/register_renumbering.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

// r20, r30 and r34 become r16, and r21, r31 and r35 become r17, so both phis vanish. The exchange
// still works because r18 and r19 hold the old values before r16 and r17 are overwritten. New
// numbers start at 16, and flags count along with registers.
TEST(LeavingSSA, GivesAPhiAndItsSourcesOneRegister) {
    // Two phis that exchange their values share none.
    const lir_text::CKernel kernel(R"(
        r20 = IADD r1, 1
        r21 = IADD r2, 1
        loop
            r30 = phi r20, r34
            r31 = phi r21, r35
            r32 = COPYREG r30
            r33 = COPYREG r31
            f36 = UCMP_lt r32, r33
            r34 = COPYREG r33
            r35 = COPYREG r32
        endloop f36
        USEREG r32
    )");
    ASSERT_EQ(CPassOrder(kernel).LeaveSSA(), kSuccess);
    EXPECT_EQ(kernel.Print(), R"(r16 = IADD r1, 1
r17 = IADD r2, 1
loop
  r18 = COPYREG r16
  r19 = COPYREG r17
  f20 = UCMP_lt r18, r19
  r16 = COPYREG r19
  r17 = COPYREG r18
endloop f20
USEREG r18
)");
}

// The two phis tie r20, r21, r22 and r23 to r3. The payload arrives in r3, so the whole group
// takes that number instead of a new one.
TEST(LeavingSSA, KeepsRegistersOfThePayload) {
    const lir_text::CKernel kernel(R"(
        r20 = IADD r1, 1
        if f30
            r21 = IADD r2, 1
            r22 = phi r21, r3
            r23 = phi r22, r20
        endif
        USEREG r23
    )");
    ASSERT_EQ(CPassOrder(kernel).LeaveSSA(), kSuccess);
    EXPECT_EQ(kernel.Print(), R"(r3 = IADD r1, 1
if f16
  r3 = IADD r2, 1
endif
USEREG r3
)");
    // Neither can become the other.
    EXPECT_EQ(CPassOrder(lir_text::CKernel("r20 = phi r1, r2")).LeaveSSA(), kInvalidRequest);
}

TEST(RegisterRenumbering, ListsWhatEndsTheThread) {
    const lir_text::CKernel kernel(R"(
        r20 = IADD r1, 1
        r21 = EOT r20
        r22 = EOT r20
    )");
    std::vector<CRegisterClass> classes(kernel.GetRegisterCount());
    // Each register starts in a class of its own with its number plus 10, so r1 shows up as r11
    // and r22 as r32. After the union r21 shares the value of r20, which is 30, and its own 31 is
    // gone.
    for (uint32_t reg = 0; reg < classes.size(); ++reg)
        classes[reg].SetValue(reg + 10);
    classes[21].Union(classes[20]);
    CRegisterList registers;
    ASSERT_EQ(ApplyRegisterClasses(kernel.GetGraph(), classes, registers), kSuccess);
    EXPECT_EQ(kernel.Print(), kernel.Normalize(R"(
        r30 = IADD r11, 1
        r30 = EOT r30
        r32 = EOT r30
    )"));
    // The list has the new numbers of what the EOTs write, the last EOT first.
    EXPECT_THAT(std::vector(registers.begin(), registers.end()), ElementsAre(32, 30));
}

TEST(RegisterRenumbering, RenamesWhatInstructionsWriteForThemselves) {
    const lir_text::CKernel kernel(R"(
        r20 = IADD r1, 1
        r21 = EOT r20
        r22 = EOT r20
    )");
    // Being in the set isn't enough: r20 is the proper result of an addition and keeps its number.
    // r22 is written by an EOT for itself and takes the next number of the counter, 50. r21 isn't
    // in the set and stays.
    Ktl::CSparseSet<CAllocator> renamed(kernel.GetRegisterCount());
    renamed.Add(20);
    renamed.Add(22);
    kernel.GetSymbols().SetRenumberingCounter(50);
    RenameAuxiliaryResults(kernel.GetGraph(), kernel.GetSymbols(), renamed);
    EXPECT_EQ(kernel.Print(), kernel.Normalize(R"(
        r20 = IADD r1, 1
        r21 = EOT r20
        r50 = EOT r20
    )"));
}

TEST(RegisterRenumbering, MapsWhatTheAllocatorDoesNotKnowToRegister0) {
    const lir_text::CKernel kernel("r20 = IADD r1, r21");
    // The map ends at 20, so r21 lies beyond it and becomes r0.
    CRegisterList map(21);
    map.GetElement(1) = 7;
    map.GetElement(20) = 5;
    // This set speaks of r1 by its old number, which means nothing after the renumbering, so it
    // has to come out empty.
    Ktl::CScatteredBitSet<CAllocator> alive;
    alive.SetBit(1);
    ASSERT_TRUE(kernel.GetBlock(0).live.in.Assign(alive));
    RenumberRegisters(kernel.GetGraph(), map);
    EXPECT_EQ(kernel.Print(), kernel.Normalize("r5 = IADD r7, r0"));
    EXPECT_TRUE(kernel.GetBlock(0).live.in.IsEmpty());
}

} // namespace
} // namespace Dovr3D
