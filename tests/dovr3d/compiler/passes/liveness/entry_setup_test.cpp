/*
 * Checks the instructions that are put in so that a kernel begins with defined registers. One test
 * refreshes liveness and then has init inserted for registers read too early; the other has the
 * scratch pointer computed at the top.
 */
#include "dovr3d/compiler/passes/liveness/entry_setup.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/ssa/pass_order.h"

namespace Dovr3D {
namespace {

TEST(EntrySetup, DefinesWhatIsReadBeforeItIsWritten) {
    // Nothing leads behind the endless loop, so there the payload needs a beginning, too.
    const lir_text::CKernel kernel(R"(
        (f31) r21 = IADD r20, r3 | r21
        USEREG r21
        f30 = UCMP_lt r21, r22
        if f30
            USEREG r23
        endif
        loop
            USEREG r21
        endloop
        USEREG r2
    )");
    ASSERT_EQ(CPassOrder(kernel).Refresh(), kSuccess);
    // r1 and r3 lie below the first virtual register and arrive with the thread, so they get no
    // init at the top. r21 gets one despite its write, which keeps the old value where f31 is off.
    ASSERT_EQ(InitializeUndefinedRegisters(kernel.GetGraph(), lir_text::kFirstVirtualRegister, 0),
        kSuccess);
    EXPECT_EQ(kernel.Print(), kernel.Normalize(R"(
        f31 = init
        r20 = init
        r21 = init
        r22 = init
        r23 = init
        (f31) r21 = IADD r20, r3 | r21
        USEREG r21
        f30 = UCMP_lt r21, r22
        if f30
            USEREG r23
        endif
        loop
            USEREG r21
        endloop
        r2 = init
        USEREG r2
    )"));
}

TEST(EntrySetup, FindsTheScratchMemory) {
    const lir_text::CKernel kernel("USEREG r1");
    CVorn4ShaderSymbolTable& symbols = kernel.GetSymbols();
    // The header's register becomes the source r3, and the register taken next becomes the
    // destination r17.
    symbols.threadHeader.Set(3);
    symbols.scratchPointer = symbols.TakeVirtualRegisters();
    ASSERT_EQ(InsertScratchPointerRecalculation(kernel.GetGraph(), symbols), kSuccess);
    EXPECT_EQ(kernel.Print(), "r17 = RECALC_SCRATCH_PTR_nomask r3\nUSEREG r1\n");
}

} // namespace
} // namespace Dovr3D
