// Blocks and functions in pixel shaders, with each pixel on a way of its own.
#include "dovr3d/compiler/translators/serial/pixel_run.h"

namespace Dovr3D {
namespace {

using namespace shader_run;

// Runs pieces of shader text and compares r4 with a C++ function that works out the same sum. In
// each piece r9.x holds the pixel's number, so the pixels of one run part at the branches, and the
// amounts added (1, 10, 100 and so on) tell from the sum which blocks a pixel went through.
// ExpectSum does this for the tests that only need text. The last two tests build their CPixelRun
// themselves, because one has to prepare the shader's tables and the other expects a refusal.
class PixelFlow : public EachGeneration {
protected:
    // r4.x begins at 0 and must end as the function of the pixel's number says, whether or not the
    // shader compiler has been at the text.
    void ExpectSum(const std::string& piece, const std::function<int(int)>& get) {
        for (const SSetup& setup : {GetSetup(), SSetup{.generation = GetParam()}}) {
            CPixelRun run(piece, setup);
            // The zeros count as well: a write that strays into r4.y, r4.z or r4.w fails the test.
            run.Expect([&](uint32_t i) { return Ints(get(int(i)), 0, 0, 0); });
        }
    }
};
INSTANTIATE_TEST_SUITE_P(Generations, PixelFlow, testing::ValuesIn(kGenerations));

TEST_P(PixelFlow, IfsOfEveryKindNest) {
    ExpectSum(R"(
        and r0.x, r9.x, 1
        isetp_lt p0.y, r9.x, 13
        if_nz r0.x
            ifc_gt v0.x, 4.0
                iadd r4.x, r4.x, 1
                if_z p0.y
                    iadd r4.x, r4.x, 10
                endif
            else
                iadd r4.x, r4.x, 100
            endif
        else
            iifc_lt -5, -r9.x
                iadd r4.x, r4.x, 1000
            endif
            iadd r0.x, r9.x, -2
            uifc_ge r0.x, 6
                iadd r4.x, r4.x, 10000
            endif
        endif)",
        [](int n) {
            // Pixel 13 is odd and beyond 4, and p0.y is false for it, so if_z lets it in: 1 + 10 =
            // 11. Pixel 3 takes the else and gets 100.
            if (n % 2)
                return n > 4 ? 1 + 10 * (n >= 13) : 100;
            // The signed -5 < -n means n < 5. The other comparison is unsigned, so for pixel 0 the
            // value n - 2 wraps to a huge number and passes: 1000 + 10000. Pixel 6 has 4 there and
            // gets nothing.
            return 1000 * (n < 5) + 10000 * (n < 2 || n >= 8);
        });
}

// The inner break and continue stand inside an if and must act on the loop around it, while
// breakp_nz after endloop must end the outer loop. The outer counter is raised at the loop's head,
// so a continue cannot skip the step.
TEST_P(PixelFlow, BreaksAndContinuesLeaveTheInnermostLoop) {
    ExpectSum(R"(
        mov r0, 0
        loop
            iadd r0.x, r0.x, 1
            itof r1.x, r0.x
            breakc_gt r1.x, v0.x
            and r1.x, r0.x, 1
            continuec_z r1.x
            mov r0.y, r9.x
            loop
                iadd r0.y, r0.y, -3
                iifc_lt r0.y, r0.x
                    break
                endif
                iifc_eq r0.y, 5
                    continue
                endif
                iadd r4.x, r4.x, 100
            endloop
            iadd r4.x, r4.x, r0.x
            isetp_eq p0.x, r0.x, 9
            breakp_nz p0.x
        endloop)",
        [](int n) {
            int sum = 0;
            // The step of 2 stands for the even rounds that continuec_z cuts short, and the 9 for
            // breakp_nz. Pixel 8 gets 100 once (k = 2 in round 1, as k = 5 is skipped) and 1 + 3 +
            // 5 + 7, so 116.
            for (int i = 1; i <= std::min(n, 9); i += 2) {
                for (int k = n - 3; k >= i; k -= 3)
                    sum += k == 5 ? 0 : 100;
                sum += i;
            }
            return sum;
        });
}

// The continue in the do loop must still reach the test at enddo_z, which is why r0.y is computed
// ahead of it. That loop is left once r0.y is zero, whereas while_nz goes on as long as its value
// is not.
TEST_P(PixelFlow, LoopsTestAtTheirHeadOrTheirEnd) {
    ExpectSum(R"(
        and r0.x, r9.x, 3
        while_nz r0.x
            iadd r0.x, r0.x, -1
            iadd r4.x, r4.x, 1
        endwhile
        shr r0.x, r9.x, 2
        do
            iadd r0.x, r0.x, -1
            isetp_gt r0.y, r0.x, 0
            and r0.z, r0.x, 1
            continuec_nz r0.z
            iadd r4.x, r4.x, 10
        enddo_z r0.y
        rep r1.x, 2, r9.x, 3
            imad r4.x, r1.x, 1000, r4.x
        endrep)",
        [](int n) {
            // Pixel 12 adds nothing in the first loop; then left runs through 2, 1, 0 and adds 20.
            // Below pixel 4, left starts at 0 and the body still runs once, to -1, which is odd
            // and adds nothing.
            int sum = n % 4, left = n / 4;
            do
                sum += --left & 1 ? 0 : 10;
            while (left > 0);
            // The end of a rep is exclusive: pixel 12 sees 2, 5, 8 and 11, which makes 26000.
            for (int i = 2; i < n; i += 3)
                sum += 1000 * i;
            return sum;
        });
}

// Case 1 sets r0.x to 4 on its way, which must not lead to case 4: the value is looked at once, at
// the switch. The default stands before case 3 and falls into it like any other case.
TEST_P(PixelFlow, CasesFallThroughAndTheDefaultMayStandAnywhere) {
    ExpectSum(R"(
        mov r0.x, r9.x
        switch r0.x
        case 1
        case 9
            iadd r4.x, r4.x, 1
            mov r0.x, 4
        case 2
            iadd r4.x, r4.x, 10
            isetp_ge r1.x, r9.x, 2
            breakp_nz r1.x
        default
            iadd r4.x, r4.x, 100
        case 3
            iadd r4.x, r4.x, 1000
            break
        case 4
            iadd r4.x, r4.x, 10000
            break
        endswitch)",
        [](int n) {
            // Pixel 1 fails the test at breakp_nz and falls through to case 3: 1 + 10 + 100 +
            // 1000. Pixel 9 enters at the same place but leaves there, with 11.
            switch (n) {
            case 1:
                return 1111;
            case 2:
                return 10;
            case 3:
                return 1000;
            case 4:
                return 10000;
            case 9:
                return 11;
            default:
                return 1100;
            }
        });
}

TEST_P(PixelFlow, ASwitchAndALoopEachKeepTheirOwnBreaks) {
    ExpectSum(R"(
        rep r0.x, 0, r9.x, 1
            and r0.y, r0.x, 3
            switch r0.y
            case 0
                loop
                    iadd r4.x, r4.x, 1
                    break
                endloop
                iadd r4.x, r4.x, 10
                break
            case 2
                iifc_gt r9.x, 6
                    break
                endif
                iadd r4.x, r4.x, 100
                break
            endswitch
            iadd r4.x, r4.x, 1000
        endrep)",
        [](int n) {
            int sum = 0;
            // Rounds with i % 4 of 1 or 3 match no case and go straight past the switch. Pixel 6
            // gets 6 * 1000 + 2 * 11 + 100 = 6122; pixel 7 breaks out of case 2 early and gets
            // 7022.
            for (int i = 0; i < n; ++i)
                sum += 1000 + (i % 4 == 0 ? 11 : i % 4 == 2 && n <= 6 ? 100 : 0);
            return sum;
        });
}

// l2 is called both from l1 and from the rep, so each return has to find its own caller. The main
// part ends at the first label: where n % 4 is 0 nothing is called and the sum stays 0. Pixel 6
// gets 1000 + 6 + 2 * 6 = 1018.
TEST_P(PixelFlow, CallsReturnToThoseWhoCalled) {
    ExpectSum(R"(
        and r0.x, r9.x, 3
        if_nz r0.x
            call l1
        endif
        rep r1.x, 0, r0.x, 1
            call l2
        endrep
        label l1
            iadd r4.x, r4.x, 1000
            call l2
        ret
        label l2
            iadd r4.x, r4.x, r9.x
        ret)",
        [](int n) { return n % 4 ? 1000 + n + n % 4 * n : 0; });
}

TEST_P(PixelFlow, ACallThroughAnInterfaceRunsTheBodyOfTheTableThatIsBound) {
    SSetup setup = GetSetup();
    setup.prepare = [](CShader& shader) {
        SShaderData& data = shader.GetData();
        // Table n holds only body n, so the choice of a table is the choice of a body.
        for (const uint32_t table : {0u, 1u}) {
            data.functionBodies.Declare(table);
            data.functionTables.Declare(table);
            data.functionTables.SetFunctionTable(table, std::array{table});
        }
        data.interfaces.Declare(0);
        data.interfaces.SetInterface(0, 1, 1, std::array{0u, 1u}, 0);
    };
    CPixelRun run(R"(
        dcl cb1
        mov r4, r9.x
        fcall l0, cb1[0], 0
        iadd r4.y, r4.y, 1
        fbody l0
            iadd r4, r4, 100
        fret
        fbody l1
            iadd r4, r4, r4
        fret)",
        setup);
    if (IsGeneration6()) {
        EXPECT_EQ(run.GetResult(), kInvalidRequest);
        return;
    }
    ASSERT_EQ(run.GetResult(), kSuccess);
    for (const uint32_t number : {0, 1}) {
        // The words that stand for a table are asked of the compiled shader and handed over in
        // cb1[0]. Both rounds use the same compiled run; only this constant changes.
        SShaderFunctionTableDeclType table;
        ASSERT_TRUE(run.GetShader().GetData().functionTables.GetFunctionTable(number, table));
        run.constantBuffers[1] = {Ints(table.bodyWords[0], table.bodyWords[1], 0, 0)};
        run.Expect([&](uint32_t i) {
            // Pixel 5 gets 105 from body 0 and 10 from body 1. The extra 1 in y shows that the
            // call came back and went on behind the fcall.
            const uint32_t sum = i + (number ? i : 100);
            return Ints(sum, sum + 1, sum, sum);
        });
    }
}

// Besides ends and jumps without a block, two pieces have blocks that are open but of the wrong
// kind: an endloop inside an unfinished if, and a while closed by endrep.
TEST_P(PixelFlow, WhatDoesNotFitItsBlockIsRefused) {
    for (const char* piece : {"else", "endif", "endloop", "break", "continue", "case 1",
             "loop\nif_nz r0.x\nendloop\nendif", "while_nz r0.x\nendrep"})
        EXPECT_EQ(CPixelRun(piece, GetSetup()).GetResult(), kInvalidRequest) << piece;
}

} // namespace
} // namespace Dovr3D
