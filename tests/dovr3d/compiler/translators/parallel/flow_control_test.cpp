// Two vertices go their own ways through branches, loops, switches and calls.
#include "dovr3d/compiler/translators/parallel/vertex_test.h"

namespace Dovr3D {
namespace {

// A class of its own gives these tests their own suite name, under which they run for every
// generation.
class VertexFlow : public VertexTranslation {};
INSTANTIATE_TEST_SUITE_P(Generations, VertexFlow, kAllGenerations);

// r0 begins as 0 and is the result; n stands in v0.
struct SCase {
    // The program text goes between the first and last lines that the test adds, so it neither
    // clears r0 nor writes an output itself.
    const char* text;
    // Works out the expected r0 in plain C++. The lambdas below capture nothing, so they convert
    // to this pointer and the table can be constexpr.
    int (*expect)(int n);
};

constexpr SCase kCases[] = {
    {R"(if_nz v0.x
            iifc_lt v0.y, 3
                mov r0, 1
            else
                uifc_eq 4, v0.z
                    mov r0, 2
                endif
                iadd r0, r0, 10
            endif
        else
            mov r0, 3
        endif)",
        [](int n) {
            // For n = 4 both else parts are taken and the inner test holds, giving 2 + 10 = 12.
            // For n = 5 the inner test fails and just the 10 is added.
            return n == 0 ? 3 : n < 3 ? 1 : n == 4 ? 12 : 10;
        }},
    {R"(itof r1, v0
        ifc_gt -r1.x, -2.5
            mov r0, 1
        endif
        if_z v0.x
            iadd r0, r0, 2
        endif)",
        [](int n) { return (n < 3) + 2 * (n == 0); }},
    {R"(isetp_ge p0.xy, v0, (1, 3, 0, 0)
        isetp_eq p0.z, v0, 4
        if_nz p0.x
            iadd r0, r0, 1
        endif
        if_z p0.y
            iadd r0, r0, 2
        endif
        if_nz -p0.z
            iadd r0, r0, 4
        endif)",
        [](int n) { return (n >= 1) + 2 * (n < 3) + 4 * (n != 4); }},
    // One vertex continues while the other breaks.
    {R"(mov r1, 0
        loop
            iadd r1, r1, 1
            isetp_lt r2, r1, v0
            continuec_nz r2.x
            iadd r0, r1, 100
            break
        endloop)",
        [](int n) { return 100 + std::max(n, 1); }},
    {R"(mov r1, 0
        loop
            iadd r1, r1, 1
            isetp_gt p0, r1, v0
            breakp_nz p0.w
            and r2, r1, 1
            if_z r2.x
                continue
            endif
            iadd r0, r0, r1
        endloop)",
        [](int n) { return (n + 1) / 2 * ((n + 1) / 2); }},
    {R"(mov r1, v0
        while_nz r1.x
            iadd r0, r0, r1
            iadd r1, r1, -1
        endwhile
        isetp_ge p0, r1, v0
        while_z p0.y
            iadd r1, r1, 2
            isetp_ge p0, r1, v0
        endwhile
        imad r0, r1, 100, r0)",
        [](int n) { return n * (n + 1) / 2 + 100 * ((n + 1) / 2 * 2); }},
    {R"(do
            iadd r0, r0, 1
            isetp_gt r1, r0, v0
        enddo_nz r1.x
        do
            iadd r0, r0, 1
            and r1, r0, 3
        enddo_z r1.x)",
        [](int n) { return (n + 1) / 4 * 4 + 4; }},
    {R"(rep r1.y, 1, v0.x, 1
            rep r2.x, -v0.x, 0, 2
                iadd r0, r0, r1.y
                itof r3, r0
                breakc_gt r3.x, 9.5
            endrep
        endrep)",
        [](int n) {
            // Follows the two rep loops: the outer counter runs from 1 up to below n, the inner
            // one from -n up to below 0 in steps of 2. For n = 3 the sums are 1, 2, 4, 6.
            int sum = 0;
            for (int i = 1; i < n; ++i) {
                // The addition stands in the condition because the program adds before it tests
                // for the break, and a sum of 10 or more ends the inner loop only. Testing k first
                // keeps a finished loop from adding once more.
                for (int k = -n; k < 0 && (sum += i) < 10; k += 2) {
                }
            }
            return sum;
        }},
    // The default stands in the middle, and everything falls through.
    {R"(switch v0.x
        case 1
            iadd r0, r0, 1
        default
            iadd r0, r0, 10
        case 2
            iadd r0, r0, 100
            isetp_eq r1, v0, 1
            breakp_nz r1.x
        case 4
            iadd r0, r0, 1000
            break
        case 5
            mov r0, 5
        endswitch)",
        [](int n) {
            // For n = 1 the program adds 1, 10 and 100 and then breaks at 111. For n = 2 it enters
            // at 100 and falls through to 1000. The values 0 and 3 match no case, so they enter at
            // the default and collect 10 + 100 + 1000 = 1110.
            return n == 1 ? 111 : n == 2 ? 1100 : n == 4 ? 1000 : n == 5 ? 5 : 1110;
        }},
    {R"(rep r1.x, 0, v0.x, 1
            switch r1.x
            case 0
                break
            case 2
                continue
            default
                iadd r0, r0, 10
            endswitch
            iadd r0, r0, 1
        endrep)",
        [](int n) { return n == 0 ? 0 : 1 + 11 * (n - 1 - (n > 2)); }},
};

// The inputs 0 to 5 include values that match each case label of the switch and some that match
// none. In the last program a break leaves only the switch, so the 1 behind it is still added,
// while continue skips it: n = 3 gives 1 + 11 + 0 = 12.
TEST_P(VertexFlow, EachVertexTakesItsOwnWay) {
    for (const SCase& test : kCases) {
        SCOPED_TRACE(test.text);
        // r0 is cleared in front, since many of the programs add to it without writing it first,
        // and copied to o1 at the end, where the result is read.
        ExpectForEachPair(*Compile(std::string("mov r0, 0 \n") + test.text + "\n mov o1, r0"),
            {0, 1, 2, 3, 4, 5}, [&](int n) { return Ints(test.expect(n)); });
    }
}

// For n = 3 the call of l1 adds 100, its nested call of l2 adds 3, and the loop calls l2 three
// times for 9 more, 112 in all. A vertex with n = 0 makes no call, so paired with another it has
// to sit out the calls and keep its 0.
TEST_P(VertexFlow, CallsReturnToThoseWhoCalled) {
    const auto kernel = Compile(R"(
        mov r0, 0
        if_nz v0.x
            call l1
        endif
        rep r1.x, 0, v0.x, 1
            call l2
        endrep
        mov o1, r0
        ret
        label l1
            iadd r0, r0, 100
            call l2
        ret
        label l2
            iadd r0, r0, v0
        ret)");
    ExpectForEachPair(*kernel, {0, 1, 3}, [](int n) { return Ints(n ? 100 + n + n * n : 0); });
}

// A merged load must not bring the vertex that has left the constants of the other one's turn.
TEST_P(VertexFlow, ConstantsLoadedInALoopStayWithTheVertexThatLeaves) {
    // The two loads read neighbouring elements. A vertex with n = 2 leaves in its second turn with
    // elements 1 and 2, so 10 + 100 = 110, and the turns that a partner with n = 4 still makes
    // must not change that.
    const auto kernel = Compile(R"(
        dcl cb0
        mov r0, 0
        loop
            mov r1, cb0[r0.x]
            mov r2, cb0[r0.x + 1]
            iadd r0, r0, 1
            isetp_ge r3, r0, v0
            breakp_nz r3.x
        endloop
        iadd o1, r1, r2)");
    // Each element is another power of ten, so a wrong sum shows which elements were read.
    kernel->constantBuffers[0] = {Ints(1), Ints(10), Ints(100), Ints(1000), Ints(10000)};
    ExpectForEachPair(*kernel, {1, 2, 4}, [](int n) {
        return Ints(n == 1 ? 11 : n == 2 ? 110 : 11000);
    });
}

// The list holds ends and jumps without an open block, ends of the wrong kind, and a while that
// lacks its _z or _nz test. The kernel object is still returned and carries the failure as its
// result.
TEST_P(VertexFlow, BlocksThatDoNotMatchAreRefused) {
    for (const char* text :
        {"else", "endif", "endloop", "break", "continue", "endrep", "case 1", "loop \n endwhile",
            "if_nz v0.x \n endloop", "loop \n endif", "while v0.x \n endwhile"})
        EXPECT_EQ(Compile(text)->GetResult(), kInvalidRequest) << text;
}

} // namespace
} // namespace Dovr3D
