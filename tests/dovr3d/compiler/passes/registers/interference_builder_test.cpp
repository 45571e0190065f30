/*
 * Checks which registers the builder finds alive at the same time and therefore unable to share.
 * Kernels are written as text, FindPairs builds their interference, and PrintPairs turns the graph
 * into a short string to compare. The tests start with straight code and calls, then look at
 * channels that wait in conditionals and loops, at the payload, at kernels that must be refused,
 * and at failing allocations.
 */
#include "dovr3d/compiler/passes/registers/interference_builder.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/passes/registers/register_passes.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

// The virtual registers that interfere, as "20-21 20-25".
std::string PrintPairs(const CVorn4LIRInterferenceGraph& interference) {
    std::string pairs;
    // Starts at the first virtual register, so interference with the payload is left out of the
    // string.
    for (uint32_t a = lir_text::kFirstVirtualRegister; a < interference.GetRegisterCount(); ++a) {
        interference.ForEachNeighbour(a, [&](uint32_t b) {
            // An interference is known to both of its registers, so only the one with the lower
            // number prints it.
            if (a < b)
                pairs += (pairs.empty() ? "" : " ") + std::to_string(a) + '-' + std::to_string(b);
        });
    }
    return pairs;
}

// Uses EXPECT and not ASSERT, since a fatal assertion cannot be used in a function that returns a
// value. After a failed build the string is still returned and compared.
std::string FindPairs(std::string_view text, uint32_t simdWidth = 8) {
    const lir_text::CKernel kernel(text,
        {.simdWidth = simdWidth, .flags = {.analyses = SKernelCompileFlags::kDominatorSiblings}});
    CRegisterPasses passes(kernel, true);
    EXPECT_EQ(passes.BuildInterference(), kSuccess);
    return PrintPairs(passes.GetInterference());
}

// A pair appears when writing one register would destroy a value that is still needed in the
// other. In the case with old contents, r21 is put into r22 before r20 is read, so r20 and r22
// must differ while r21 and r22 may be one. In the call, r20 is read afterwards and conflicts with
// r22 and r23, which the two functions write. The last read of r21 is where r22 is written, so
// those two may share.
TEST(InterferenceBuilder, FindsWhatIsAliveTogether) {
    struct SCase {
        const char* what;
        const char* text;
        const char* pairs;
    };
    constexpr SCase kCases[] = {
        {"a result may take the register of a source that ends there", R"(
            r20 = IADD r1, 1
            r21 = IADD r20, 1
            USEREG r21)",
            ""},
        {"a result that nobody reads destroys its register all the same", R"(
            r20 = IADD r1, 1
            r21 = IADD r1, 2
            USEREG r20)",
            "20-21"},
        {"a copy and its source hold the same", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            USEREG r20
            USEREG r21)",
            ""},
        {"until one of them changes", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            r20 = IADD r20, 1
            USEREG r20
            USEREG r21)",
            "20-21"},
        {"a joined value may stand where its parts are, and a part where the value is", R"(
            r20 = IADD r1, 1
            r21 = IADD r1, 2
            r22-r23 = JOINREG r20, r21
            r24, r25 = CHANNELSPLITREG r22-r23
            USEREG r24
            USEREG r25)",
            "20-21 22-23 24-25"},
        {"a source is still read when the result is written", R"(
            r20 = IADD r1, 1
            r21 = BYTEUNPACK0 r20
            USEREG r21)",
            "20-21"},
        {"old contents come into the destination before the sources are read", R"(
            f30 = ICMP_gt r1, 0
            r20 = IADD r1, 1
            r21 = IADD r1, 2
            (f30) r22 = IADD r20, 1 | r21
            USEREG r22)",
            "20-21 20-22"},
        {"flags and registers are different things", R"(
            f30 = ICMP_gt r1, 0
            f31 = ICMP_gt r1, 1
            r20 = IADD r1, 1
            (f30) r20 = IADD r20, 1 | r20
            (f31) r20 = IADD r20, 1 | r20
            USEREG r20)",
            "30-31"},
        {"what is undefined comes with the payload", "USEREG r20\n USEREG r21", "20-21"},
        {"a call writes what its function writes, and what that one calls", R"(
            r20 = IADD r1, 1
            r21 = IADD r1, 2
            call 1
            USEREG r20
            end
            function 1:
                r22 = IADD r21, 1
                USEREG r22
                call 2
                ret
            function 2:
                r23 = IADD r1, 1
                USEREG r23
                ret)",
            "20-21 20-22 20-23"},
    };
    for (const SCase& test : kCases)
        EXPECT_EQ(FindPairs(test.text + std::string("\nend")), test.pairs) << test.what;
}

// Only one part of a conditional runs at a time in each channel, but all share the registers.
TEST(InterferenceBuilder, SparesTheChannelsThatWait) {
    // The value in r20 is read only in the else part, while r22 is written and read in the other
    // one, so the two meet only through channels that wait.
    const auto findPairs = [](const std::string& write, uint32_t simdWidth) {
        return FindPairs("r20 = IADD r1, 1\n f30 = ICMP_gt r1, 0\n if f30\n" + write +
                             "\nUSEREG r22\n else\n USEREG r20\n endif\n end",
            simdWidth);
    };
    // The masked write touches only channels that take the first part, and these never read r20
    // again.
    EXPECT_EQ(findPairs("r22 = MOV_I 1", 8), "");
    // Without the mask the write also hits the waiting channels, which still need r20.
    EXPECT_EQ(findPairs("r22 = MOV_I_nomask 1", 8), "20-22");
    // Each register of a pair has eight channels of its own.
    EXPECT_EQ(findPairs("r22 = MOV_I 1", 16), "20-21 20-23 21-22 22-23");
    // Both narrow writes belong to the same eight channels as r20, so only r21, with the other
    // eight, conflicts with them. The pair 22-23 is missing because one is a copy of the other.
    EXPECT_EQ(findPairs("r22 = MOV_I_w8 1\n r23 = COPYREG_w8 r22", 16), "20-21 21-22 21-23");

    // Channels that have left a loop wait, too, also while the others run through it again.
    const auto findInLoop = [](const std::string& begin, const std::string& end) {
        // The value in r20 is read behind the loop. A channel that has left through the break
        // keeps it, while those that remain write it anew in their next round.
        return FindPairs("loop\n" + begin + "\n r20 = IADD r1, 1\n f30 = ICMP_gt r1, 0\n" +
                         "break f30\n" + end + "\n endloop\n USEREG r20\n end");
    };
    EXPECT_EQ(findInLoop("", "r21 = MOV_I 1\n USEREG r21"), "");
    EXPECT_EQ(findInLoop("", "r21 = MOV_I_nomask 1\n USEREG r21"), "20-21");
    // Here r21 is written ahead of r20, so the two can meet only in a later round, when some
    // channels have already left. The mask spares those; without it, in the next line, they would
    // lose r20.
    EXPECT_EQ(findInLoop("r21 = MOV_I 1\n USEREG r21", ""), "");
    EXPECT_EQ(findInLoop("r21 = MOV_I_nomask 1\n USEREG r21", ""), "20-21");
}

// Inputs sit in fixed registers from the start, so two of them always conflict. A copy of a single
// register may share with its input even though r2 is read again. A copy of two registers
// conflicts while its input is still needed, as with r4, and no longer when the input ends there,
// as with r6.
TEST(InterferenceBuilder, LeavesThePayloadWhereItIs) {
    const lir_text::CKernel kernel(R"(
        r20 = COPYREG r2
        r22-r23 = COPYREG r4-r5
        r24-r25 = COPYREG r6-r7
        USEREG r2
        USEREG r4
        USEREG r20
        USEREG r22-r23
        USEREG r24-r25
        end
    )");
    CRegisterPasses passes(kernel);
    ASSERT_EQ(passes.BuildInterference(), kSuccess);
    EXPECT_FALSE(passes.GetInterference().IsInterfering(2, 20));
    EXPECT_TRUE(passes.GetInterference().IsInterfering(4, 22)) << "several registers, still needed";
    EXPECT_FALSE(passes.GetInterference().IsInterfering(6, 24)) << "needed no more";
    EXPECT_TRUE(passes.GetInterference().IsInterfering(2, 7)) << "both are inputs";
}

// Both texts can be parsed, and it is BuildInterference that refuses them. The first uses r20 and
// r22 as one value though they are not adjacent, the second uses number 20 both as a flag and as a
// register.
TEST(InterferenceBuilder, RefusesWhatNoRegistersCanHold) {
    for (const char* text : {"r24-r25 = COPYREG {r20 r22}\n end", // not in a row
             "f20 = ICMP_gt r1, 0\n USEREG r20\n end"}) {         // a flag and a register
        const lir_text::CKernel kernel(text);
        EXPECT_EQ(CRegisterPasses(kernel).BuildInterference(), kInvalidRequest) << text;
    }
}

TEST(InterferenceBuilder, ReportsALackOfMemory) {
    const lir_text::CKernel kernel(R"(
        f30 = ICMP_gt r1, 0
        r20 = IADD r1, 1
        if f30
            r21 = MOV_I 1
            USEREG r21
        else
            USEREG r20
        endif
        end
    )",
        {.flags = {.analyses = SKernelCompileFlags::kDominatorSiblings}});
    CRegisterPasses passes(kernel, true);
    // The result with enough memory is the measure for the runs below, which build again in the
    // same object.
    ASSERT_EQ(passes.BuildInterference(), kSuccess);
    const std::string pairs = PrintPairs(passes.GetInterference());
    // Whichever allocation fails, the build has to report it or still give the full set of pairs.
    // A success with pairs missing would let two live values share a register.
    WithEachAllocationFailing([&] {
        const uint32_t result = passes.BuildInterference();
        if (Succeeded(result))
            EXPECT_EQ(PrintPairs(passes.GetInterference()), pairs);
        else
            EXPECT_EQ(result, kOutOfMemory);
    });
}

} // namespace
} // namespace Dovr3D
