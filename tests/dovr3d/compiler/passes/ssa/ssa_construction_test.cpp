// Into SSA form: where phis stand, and which names registers get.
#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "dovr3d/compiler/passes/ssa/phi_placement.h"

namespace Dovr3D {
namespace {

// Of the three values written here, each gets phis just where it is still read. Both arms of the
// if write r20 and IADD reads it behind them, so it needs one phi at the end of the else part. It
// needs none at the loop head, because each turn writes it before reading it, and that also makes
// its MOV_I 1 before the loop needless. r21 is read behind the loop, where either the first value
// or that of an earlier turn may arrive, so its phi stands at the loop head.
TEST(PhiPlacement, BringsTogetherWhatIsStillNeeded) {
    const lir_text::CKernel kernel(R"(
        r20 = MOV_I 1
        r21 = MOV_I 1
        f30 = UCMP_lt r1, r2
        loop
            if f30
                r20 = MOV_I 2
                f30 = UCMP_lt r2, r3
            else
                r20 = MOV_I 3
            endif
            r22 = IADD r20, 1
            USEREG r22
            break f30
            r21 = MOV_I 2
        endloop
        USEREG r21
    )");
    // PlacePhis works on the graph that Prepare has made ready. It is called by itself, not
    // through EnterSSA, so that the phis can be seen before renaming fills in their sources.
    ASSERT_EQ(CPassOrder(kernel).Prepare(), kSuccess);
    ASSERT_EQ(PlacePhis(kernel.GetGraph(), kernel.GetRegisterCount()), kSuccess);
    // Register 0 stands for the sources, which renaming finds. The channels that wait for the else
    // part keep the old flag, so it meets the new one there.
    EXPECT_EQ(kernel.Print(), kernel.Normalize(R"(
        r21 = MOV_I 1
        f30 = UCMP_lt r1, r2
        loop
            r21 = phi r0, r0
            f30 = phi f0, f0
            if f30
                r20 = MOV_I 2
                f30 = UCMP_lt r2, r3
            else
                f30 = phi f0, f0
                r20 = MOV_I 3
                r20 = phi r0, r0
                f30 = phi f0, f0
            endif
            r22 = IADD r20, 1
            USEREG r22
            break f30
            r21 = MOV_I 2
        endloop
        USEREG r21
    )"));
}

// Runs both steps and returns the text of the main program and its functions. The checks are
// EXPECT and not ASSERT because gtest allows ASSERT only in functions that return void.
std::string EnterSSA(std::string_view text, const lir_text::SSetup& setup = {}) {
    const lir_text::CKernel kernel(text, setup);
    const CPassOrder passes(kernel);
    EXPECT_EQ(passes.Prepare(), kSuccess);
    EXPECT_EQ(passes.EnterSSA(), kSuccess);
    return passes.PrintFunctions();
}

// The three copies swap r20 and r21. None of them survives: behind them r20 simply means r35 and
// r21 means r34, and the swap happens in the sources of the phis at the loop head. Channels that
// continue bring r35 for r20 while the others bring r38, so r39 joins the two before endloop. r21
// is r34 on both ways and needs no such phi. The break comes before the swap, so the code behind
// the loop reads r34 and r35. New names begin at 32, one above f31, the highest register in the
// text.
TEST(SSARenaming, CarriesValuesRoundALoop) {
    EXPECT_EQ(EnterSSA(R"(
        r20 = IADD r1, 1
        r21 = IADD r2, 1
        loop
            f30 = UCMP_ge r20, 9
            break f30
            r22 = COPYREG r20
            r20 = COPYREG r21
            r21 = COPYREG r22
            f31 = UCMP_lt r20, r21
            continue f31
            r20 = IADD r20, 3
        endloop
        USEREG r20
        USEREG r21
    )"),
        R"(r32 = IADD r1, 1
r33 = IADD r2, 1
loop
  (r20) r34 = phi r32, r39
  (r21) r35 = phi r33, r34
  f36 = UCMP_ge r34, 9
  break f36
  f37 = UCMP_lt r35, r34
  continue f37
  r38 = IADD r35, 3
  (r20) r39 = phi r38, r35
endloop
USEREG r34
USEREG r35
)");
}

// What follows the bar is the old value that a partial write keeps, and it must name the version
// from just before the write: r33 keeps r31.zw, r34 keeps r33 where f32 is not set, and r35 keeps
// r34.yzw. The whole copy to r21 vanishes, so its reader takes r34, but the copy to r20.x changes
// one component only and has to stay.
TEST(SSARenaming, KeepsOldValuesOfPartialWrites) {
    EXPECT_EQ(EnterSSA(R"(
        r20 = IADD r1, r2
        f30 = UCMP_lt r1, r2
        r20.xy = IADD r20.zwzw, r3 | r20.zw
        (f30) r20 = IADD r20, r4 | r20
        r21 = COPYREG r20
        r20.x = COPYREG r1 | r20.yzw
        USEREG r20
        USEREG r21
    )",
                  {.isChannelParallel = true}),
        R"(r31 = IADD r1, r2
f32 = UCMP_lt r1, r2
r33.xy = IADD r31.zwzw, r3 | r31.zw
(f32) r34 = IADD r33, r4 | r33
r35.x = COPYREG r1 | r34.yzw
USEREG r35
USEREG r34
)");
}

// Each call writes r20 under the same name, so the caller takes it over at once: r21 must outlive
// the second call.
TEST(SSARenaming, HandsRegistersToSubroutines) {
    // A function begins with a phi that has one source for each call of it: r34 and r36 for the
    // two calls of function 1, r42 for the single call of function 2. The caller fills these by a
    // fixed copy right before the call. On return function 1 puts r41 into r31, from which the
    // first call is saved in r35 and the second in r37.
    EXPECT_EQ(EnterSSA(R"(
        r20 = IADD r1, 1
        call 1
        r21 = COPYREG r20
        call 1
        USEREG r21
        USEREG r20
        end
    function 1:
        f30 = UCMP_lt r20, r1
        if f30
            r20 = IADD r20, r2
        endif
        call 2
        ret
    function 2:
        USEREG r20
        ret
    )"),
        R"(r32 = init
r33 = IADD r1, 1
r34 = COPYREG_fixed r33
call 1
r35 = COPYREG_fixed r31
r36 = COPYREG_fixed r35
call 1
r37 = COPYREG_fixed r31
USEREG r35
USEREG r37
end
; function 1
(r20) r38 = phi r34, r36
f39 = UCMP_lt r38, r1
if f39
  r40 = IADD r38, r2
  (r20) r41 = phi r40, r38
endif
r42 = COPYREG_fixed r41
call 2
r31 = COPYREG r41
ret
; function 2
(r20) r43 = phi r42
USEREG r43
ret
)");
}

// The phi at the start of function 1 needs a source for the call even though the caller has no
// value for r20, so a zero is written to r22 first. The result still comes back through r21 and is
// copied to r23.
TEST(SSARenaming, HandsInZeroForWhatTheCallerNeverWrote) {
    EXPECT_EQ(EnterSSA(R"(
        call 1
        USEREG r20
        end
    function 1:
        r20 = IADD r1, 1
        ret
    )"),
        R"(r22 = MOV_I 0
call 1
r23 = COPYREG_fixed r21
USEREG r23
end
; function 1
(r20) r24 = phi r22
r25 = IADD r1, 1
r21 = COPYREG r25
ret
)");
}

// A copy that others find by its registers stays, and so do they.
TEST(SSARenaming, LeavesFixedRegistersAlone) {
    // r21 keeps its number while r20 and r22 become r23 and r24. A plain COPYREG would have been
    // dropped and its reader given r1 instead.
    EXPECT_EQ(EnterSSA(R"(
        r20 = IADD r1, 1
        r21 = COPYREG_fixed r1
        r22 = IADD r21, r20
        USEREG r22
    )"),
        R"(r23 = IADD r1, 1
r21 = COPYREG_fixed r1
r24 = IADD r21, r23
USEREG r24
)");
}

// No function 7 is defined in the text, so preparing the graph already fails and renaming is not
// reached.
TEST(SSARenaming, RefusesACallOfNothing) {
    EXPECT_EQ(CPassOrder(lir_text::CKernel("call 7")).Prepare(), kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
