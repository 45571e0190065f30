/*
 * Checks that loads of neighbouring constants become one load and that unrelated loads stay as
 * they are. Merge takes a text through SSA form, dominators and the merging itself, which notes in
 * a table which registers are replaced by which. Readers are then redirected by that table, and
 * dead code elimination removes loads that have lost their readers. The result is compared with
 * the expected text, printed by way of Normalize.
 */
#include "dovr3d/compiler/passes/loads/constant_buffer_merging.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/simplify/dead_code.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

constexpr SConstantMergingOptions kAll = {.mergesDirectLoads = true, .mergesIndexedLoads = true};
constexpr lir_text::SSetup kVectors = {.isChannelParallel = true};

// The order matters: merging needs SSA form, dominators and the reverse order, and the
// replacements have to be applied before dead code is removed, or the old loads would still have
// readers.
std::string Merge(std::string_view text, const SConstantMergingOptions& options = kAll,
    const lir_text::SSetup& setup = kVectors) {
    lir_text::CKernel kernel(text, setup);
    kernel.EnterSSAForm();
    CVorn4LIRControlFlowGraph& graph = kernel.GetGraph();
    EXPECT_EQ(ComputeDominators(graph), kSuccess);
    EXPECT_EQ(ComputeReverseOrder(graph), kSuccess);
    CRegisterReplacements replacements;
    EXPECT_EQ(
        MergeConstantBufferLoads(graph, options, kernel.GetSymbols(), replacements), kSuccess);
    EXPECT_EQ(ApplyRegisterReplacements(graph, replacements), kSuccess);
    EliminateDeadCode(graph);
    return kernel.Print();
}

// Prints the expected text with the same setup as the result, so that spacing and short forms of
// operands make no difference.
std::string Normalize(std::string_view text, const lir_text::SSetup& setup = kVectors) {
    return lir_text::CKernel(text, setup).Print();
}

struct SCase {
    const char* reason;
    std::string_view before;
    std::string_view after;
    lir_text::SSetup setup = kVectors;
};

// A register has eight elements and a constant four, so one register holds two constants. In the
// first case r36 holds 8 and 9 and r37 holds 10 and 11: r21[1] becomes r36[5] and r22[3] becomes
// r37[7]. In the second, loading 4 has already brought 5, found at r20[4]. In the third, the if
// part takes constant 0 from above, but the else part loads 2 for itself, since the if part does
// not dominate it.
TEST(ConstantBufferMerging, FetchesNeighboursTogether) {
    // With an index, additions and copies are looked through: r20 is r10 + 16, so the three loads
    // want 16, 17 and 18 from r10. The message for four starts at 16, and its last part, r35, is
    // not read. Where the first load already has two constants, the load of 5 is answered by r24,
    // the second part of its split. For -1 and -2 the load starts at the lower one, so -1 is found
    // in r27.
    const SCase cases[] = {
        {"two constants fill a register",
            R"(
                r20, r30 = LOADBLOCKCONSTANT_I cb2, r0, 8
                r21, r31 = LOADBLOCKCONSTANT_I cb2, r0, 9
                r22, r32 = LOADBLOCKCONSTANT_I cb2, r0, 11
                r23 = FADD r20[2], r21[1]
                r24 = FADD r22[3], r23
                USEREG r24
            )",
            R"(
                r34-r35, r33 = LOADBLOCKCONSTANT_I_nomask cb2, r0, 8
                r36, r37 = CHANNELSPLITREG_nomask r34-r35
                r23 = FADD r36[2], r36[5]
                r24 = FADD r37[7], r23
                USEREG r24
            )"},
        {"the first load already brings them all",
            R"(
                r20, r30 = LOADBLOCKCONSTANT_I cb2, r0, 4
                r21, r31 = LOADBLOCKCONSTANT_I cb2, r0, 5
                r22 = FADD r20[0], r21[0]
                USEREG r22
            )",
            R"(
                r20, r30 = LOADBLOCKCONSTANT_I cb2, r0, 4
                r22 = FADD r20[0], r20[4]
                USEREG r22
            )"},
        {"a dominated block finds what is there and loads what is new",
            R"(
                r20, r30 = LOADBLOCKCONSTANT_I cb2, r0, 0
                USEREG r20[0]
                if f1
                    r21, r31 = LOADBLOCKCONSTANT_I cb2, r0, 0
                    r22, r32 = LOADBLOCKCONSTANT_I cb2, r0, 2
                    r23, r33 = LOADBLOCKCONSTANT_I cb2, r0, 3
                    USEREG r21[0]
                    USEREG r22[0]
                    USEREG r23[0]
                else
                    r24, r34 = LOADBLOCKCONSTANT_I cb2, r0, 2
                    USEREG r24[0]
                endif
            )",
            R"(
                r20, r30 = LOADBLOCKCONSTANT_I cb2, r0, 0
                USEREG r20[0]
                if f1
                    r22, r32 = LOADBLOCKCONSTANT_I cb2, r0, 2
                    USEREG r20[0]
                    USEREG r22[0]
                    USEREG r22[4]
                else
                    r24, r34 = LOADBLOCKCONSTANT_I cb2, r0, 2
                    USEREG r24[0]
                endif
            )"},
        {"an index and what is added to it; three constants take the message for four",
            R"(
                r20 = IADD r10, 16
                r21 = COPYREG r10
                r22 = LOADDUALCONSTANT cb2, r20, 1
                r23 = LOADDUALCONSTANT cb2, r21, 16
                r24 = LOADDUALCONSTANT cb2, r20, 2
                r25 = FADD r22, r23
                r26 = FADD r24, r25
                USEREG r26
            )",
            R"(
                r28-r31, r27 = LOADDUALCONSTANT cb2, r10, 16
                r32, r33, r34, r35 = CHANNELSPLITREG r28-r31
                r25 = FADD r33, r32
                r26 = FADD r34, r25
                USEREG r26
            )"},
        {"a load of several constants, which a split hands out",
            R"(
                r20-r21, r30 = LOADDUALCONSTANT cb2, r10, 4
                r23, r24 = CHANNELSPLITREG r20-r21
                r26, r36 = LOADDUALCONSTANT cb2, r10, 5
                r27 = FADD r23, r26
                USEREG r27
            )",
            R"(
                r20-r21, r30 = LOADDUALCONSTANT cb2, r10, 4
                r23, r24 = CHANNELSPLITREG r20-r21
                r27 = FADD r23, r24
                USEREG r27
            )"},
        {"an index below its constant",
            R"(
                r20 = LOADDUALCONSTANT cb2, r10, -1
                r21 = LOADDUALCONSTANT cb2, r10, -2
                r22 = FADD r20, r21
                USEREG r22
            )",
            R"(
                r24-r25, r23 = LOADDUALCONSTANT cb2, r10, -2
                r26, r27 = CHANNELSPLITREG r24-r25
                r22 = FADD r27, r26
                USEREG r22
            )"},
    };
    for (const SCase& test : cases)
        EXPECT_EQ(Merge(test.before), Normalize(test.after)) << test.reason;
}

TEST(ConstantBufferMerging, SparesLongShadersTheSampler) {
    constexpr std::string_view kText = R"(
        r20, r30 = LOADDUALCONSTANT_SAMPLER cb2, r10, 0
        r21, r31 = LOADDUALCONSTANT_SAMPLER cb2, r10, 3
        r22 = FADD r20, r21
        USEREG r22
    )";
    SConstantMergingOptions options = kAll;
    // Constants 0 and 3 are the two ends of one block, so all four are fetched and the middle
    // parts stay unread. The sampler message has four registers as its second destination, the
    // other one below has a single one.
    EXPECT_EQ(Merge(kText, options), Normalize(R"(
        r36-r39, r32-r35 = LOADDUALCONSTANT_SAMPLER cb2, r10, 0
        r40, r41, r42, r43 = CHANNELSPLITREG r36-r39
        r22 = FADD r40, r43
        USEREG r22
    )"));
    // A count this large makes the merged load use the plain message. Where exactly the limit lies
    // is not tested here.
    options.shaderInstructionCount = 65536;
    EXPECT_EQ(Merge(kText, options), Normalize(R"(
        r33-r36, r32 = LOADDUALCONSTANT cb2, r10, 0
        r37, r38, r39, r40 = CHANNELSPLITREG r33-r36
        r22 = FADD r37, r40
        USEREG r22
    )"));
}

// Constants 7 and 8 are neighbours but lie on both sides of a block's border, and 7 through an
// index is not the 7 without one. A register that is read whole, without an element in brackets,
// cannot be served from half of another register.
TEST(ConstantBufferMerging, LeavesOthersAlone) {
    // An index is not followed through a swizzle or through a float addition, and r10.y is not
    // r10, so those four loads have four different indices. Three constants from 6 on reach 8,
    // which is outside 4 to 7, so the later load of 7 is not answered from them. A load with two
    // offsets of its own is not shared either.
    const std::pair<const char*, std::string_view> cases[] = {
        {"other buffers and blocks, with an index and without", R"(
            r20, r30 = LOADBLOCKCONSTANT_I cb2, r0, 7
            r21, r31 = LOADBLOCKCONSTANT_I cb2, r0, 8
            r22, r32 = LOADBLOCKCONSTANT_I cb3, r0, 7
            r23, r33 = LOADDUALCONSTANT cb2, r10, 7
            USEREG r20[0]
            USEREG r21[0]
            USEREG r22[0]
            USEREG r23
        )"},
        {"a constant that is read as a whole register", R"(
            r20, r30 = LOADBLOCKCONSTANT_I cb2, r0, 4
            r21, r31 = LOADBLOCKCONSTANT_I cb2, r0, 5
            USEREG r20
            USEREG r21
        )"},
        {"other indices", R"(
            r20 = IADD r10.yxzw, 1
            r21 = FADD r10, 1
            r22, r32 = LOADDUALCONSTANT cb2, r20, 0
            r23, r33 = LOADDUALCONSTANT cb2, r21, 1
            r24, r34 = LOADDUALCONSTANT cb2, r10, 2
            r25, r35 = LOADDUALCONSTANT cb2, r10.y, 3
            USEREG r22
            USEREG r23
            USEREG r24
            USEREG r25
        )"},
        {"a load that runs into the next block", R"(
            r20-r22, r30 = LOADDUALCONSTANT cb2, r10, 6
            r23, r24, r25 = CHANNELSPLITREG r20-r22
            r26, r36 = LOADDUALCONSTANT cb2, r10, 7
            USEREG r23
            USEREG r25
            USEREG r26
        )"},
        {"a load with two constants", R"(
            r20, r30 = LOADDUALCONSTANT_dual cb2, r10, 4, 5
            r21, r31 = LOADDUALCONSTANT cb2, r10, 5
            USEREG r20
            USEREG r21
        )"},
    };
    // The expected text is the input itself. Dead code is removed here too, so a load in these
    // texts needs a reader, or it would vanish for a reason that has nothing to do with merging.
    for (const auto& [reason, text] : cases)
        EXPECT_EQ(Merge(text), Normalize(text)) << reason;

    // Two pairs that would be merged under kAll, one without an index and one with, so that both
    // switches are covered at once.
    constexpr std::string_view kBoth = R"(
        r20, r30 = LOADBLOCKCONSTANT_I cb2, r0, 4
        r21, r31 = LOADBLOCKCONSTANT_I cb2, r0, 5
        r22, r32 = LOADDUALCONSTANT cb2, r10, 4
        r23, r33 = LOADDUALCONSTANT cb2, r10, 5
        USEREG r20[0]
        USEREG r21[0]
        USEREG r22
        USEREG r23
    )";
    // Empty options leave both kinds of merging off.
    EXPECT_EQ(Merge(kBoth, {}), Normalize(kBoth));
}

} // namespace
} // namespace Dovr3D
