/*
 * Checks which loads from memory are joined into one and which stay apart, by comparing printed
 * kernels. A helper parses a kernel, brings it into SSA form, runs the pass and then the removal
 * of dead code, and prints the rest. The expected text is only parsed and printed, so both sides
 * go through the same printer and spacing in the texts does not matter. Where nothing may be
 * joined, the same text serves as input and as expectation.
 */
#include "dovr3d/compiler/passes/loads/load_coalescing.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/simplify/dead_code.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

// The graph's reverse order is computed before the pass runs. Dead code goes last, because a
// joined load leaves behind address sums and splits that have lost their readers. The USEREG lines
// in the texts keep the wanted values alive through that step.
std::string Coalesce(std::string_view text) {
    lir_text::CKernel kernel(text);
    kernel.EnterSSAForm();
    EXPECT_EQ(ComputeReverseOrder(kernel.GetGraph()), kSuccess);
    EXPECT_EQ(CoalesceLoads(kernel.GetGraph(), kernel.GetSymbols()), kSuccess);
    EliminateDeadCode(kernel.GetGraph());
    return kernel.Print();
}

TEST(LoadCoalescing, ReadsSixteenBytesAtOnce) {
    struct SCase {
        const char* reason;
        std::string_view before;
        std::string_view after;
    };
    // In the first case r40, r44 and r45 lie at r10 + 16, + 24 and + 28, within the sixteen bytes
    // from r10 + 16, so they become r67, r69 and r70. In the second the offsets 20 and 16 are
    // constants of the loads, so the joined one can begin at 16, and r40 becomes its second part,
    // r70. In the third the addresses are r10 * 16 + 16 and r10 * 16 + 20, hence neighbours.
    const SCase cases[] = {
        {"doublewords 0, 2 and 3 of a buffer",
            R"(
                r20 = IADD r10, 16
                r21 = COPYREG r10
                r22 = IADD r21, 24
                r30-r33, r60 = LD_RAW_UAV res1, r20
                r34-r37, r61 = LD_RAW_UAV res1, r22
                r40, r41, r42, r43 = CHANNELSPLITREG r30-r33
                r44, r45, r46, r47 = CHANNELSPLITREG r34-r37
                r48 = IADD r40, r44
                r49 = IADD r48, r45
                USEREG r49
            )",
            R"(
                r20 = IADD r10, 16
                r63-r66, r62 = LD_RAW_UAV res1, r20
                r67, r68, r69, r70 = CHANNELSPLITREG r63-r66
                r48 = IADD r67, r69
                r49 = IADD r48, r70
                USEREG r49
            )"},
        {"parts of an element, wherever the first begins",
            R"(
                r30-r33, r60 = LD_STRUCTURED_SRV res1, r10, 20
                r40, r41, r42, r43 = CHANNELSPLITREG r30-r33
                r34-r37, r61 = LD_STRUCTURED_SRV res1, r10, 16
                r44, r45, r46, r47 = CHANNELSPLITREG r34-r37
                r48 = IADD r40, r44
                USEREG r48
            )",
            R"(
                r65-r68, r63-r64 = LD_STRUCTURED_SRV res1, r10, 16
                r69, r70, r71, r72 = CHANNELSPLITREG r65-r68
                r48 = IADD r70, r69
                USEREG r48
            )"},
        {"scaled, and the same constant place",
            R"(
                r20 = IMAD_32 r10, 16, 4
                r21 = IADD r20, 12
                r22 = IADD r20, 16
                r30-r33, r60 = LD_RAW_TGSM r21
                r34-r37, r61 = LD_RAW_TGSM r22
                r40, r41, r42, r43 = CHANNELSPLITREG r30-r33
                r44, r45, r46, r47 = CHANNELSPLITREG r34-r37
                r48 = IADD r40, r44
                USEREG r48
            )",
            R"(
                r20 = IMAD_32 r10, 16, 4
                r21 = IADD r20, 12
                r63-r66, r62 = LD_RAW_TGSM r21
                r67, r68, r69, r70 = CHANNELSPLITREG r63-r66
                r48 = IADD r67, r68
                USEREG r48
            )"},
    };
    for (const SCase& test : cases)
        EXPECT_EQ(Coalesce(test.before), lir_text::CKernel(test.after).Print()) << test.reason;
}

// Each is a load whose neighbour would be the one at r10 + 16, were it not for the reason given.
TEST(LoadCoalescing, LeavesOthersAlone) {
    // Only r44 and r45 are read from the second load. At r10 + 20 they would fill bytes 20 to 27
    // and fit into the first load's 16 to 31, so there the named reason alone keeps them apart. At
    // r10 + 28 the first still fits, but the second lies at 32.
    const std::pair<const char*, std::string_view> cases[] = {
        {"the next sixteen bytes", "r21 = IADD r10, 32\n r34-r37, r61 = LD_RAW_UAV res1, r21"},
        {"no whole doubleword", "r21 = IADD r10, 18\n r34-r37, r61 = LD_RAW_UAV res1, r21"},
        {"another scale", "r21 = IMAD_32 r10, 4, 20\n r34-r37, r61 = LD_RAW_UAV res1, r21"},
        {"far away", "r21 = IADD r10, 2064\n r34-r37, r61 = LD_RAW_UAV res1, r21"},
        {"a sum of registers", "r21 = IADD r10, r11\n r34-r37, r61 = LD_RAW_UAV res1, r21"},
        {"another buffer", "r21 = IADD r10, 20\n r34-r37, r61 = LD_RAW_UAV res2, r21"},
        {"another kind of memory", "r21 = IADD r10, 20\n r34-r37, r61 = LD_RAW_TGSM r21"},
        {"it runs on into the next piece",
            "r21 = IADD r10, 28\n r34-r37, r61 = LD_RAW_UAV res1, r21"},
        {"written in between", R"(
            r21 = IADD r10, 20
            r62 = STORE_RAW_UAV res1, r21, r11
            r34-r37, r61 = LD_RAW_UAV res1, r21
        )"},
        {"other threads write in between", R"(
            r21 = IADD r10, 20
            r62 = SYNC r0
            r34-r37, r61 = LD_RAW_UAV res1, r21
        )"},
    };
    for (const auto& [reason, load] : cases) {
        // Each load has a reader of its own, r40 and r48. Without them the removal of dead code
        // would change the text even if the pass left it alone.
        const std::string text = R"(
            r20 = IADD r10, 16
            r30-r33, r60 = LD_RAW_UAV res1, r20
            r40, r41, r42, r43 = CHANNELSPLITREG r30-r33
            USEREG r40
        )" + std::string(load) +
                                 R"(
            r44, r45, r46, r47 = CHANNELSPLITREG r34-r37
            r48 = IADD r44, r45
            USEREG r48
        )";
        EXPECT_EQ(Coalesce(text), lir_text::CKernel(text).Print()) << reason;
    }
}

// The address of the first load would have to be changed.
TEST(LoadCoalescing, BeginsWhereTheFirstLoadDoes) {
    // Together the two would cover r10 + 16 onwards, but the first load takes its address from
    // r20, which is r10 + 20. A structured load can have its constant offset lowered instead.
    constexpr std::string_view kText = R"(
        r20 = IADD r10, 20
        r21 = IADD r10, 16
        r30-r33, r60 = LD_RAW_SRV res1, r20
        r40, r41, r42, r43 = CHANNELSPLITREG r30-r33
        r34-r37, r61 = LD_RAW_SRV res1, r21
        r44, r45, r46, r47 = CHANNELSPLITREG r34-r37
        r48 = IADD r40, r44
        USEREG r48
    )";
    EXPECT_EQ(Coalesce(kText), lir_text::CKernel(kText).Print());
}

} // namespace
} // namespace Dovr3D
