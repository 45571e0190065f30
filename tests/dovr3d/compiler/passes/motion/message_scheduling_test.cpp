/*
 * Checks the order in which ScheduleBlockInstructions leaves the instructions of a block: messages
 * move up towards their sources, and colours for the render target move down towards the write.
 * Check compares whole kernel texts, while the tests for grouped samples and colours compare only
 * the first results in block order, which GetResults collects. In each case Analyse has to run
 * before the pass, on a kernel in SSA form. A case with a single text expects no change.
 */
#include "dovr3d/compiler/passes/motion/message_scheduling.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/passes/motion/analysed_kernel.h"
#include "dovr3d/compiler/passes/simplify/rewrites.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

void Check(const std::vector<SRewrite>& rewrites, uint32_t budget = 100) {
    const CRewriteChecker checker({}, [&](const lir_text::CKernel& kernel) {
        uint32_t result = Analyse(kernel);
        // Taken after the analysis, so the comparison below covers the scheduling alone.
        const std::string before = kernel.Print();
        bool changed = false;
        if (Succeeded(result)) {
            result = ScheduleBlockInstructions(kernel.GetGraph(),
                {.registerCount = kernel.GetRegisterCount(), .registerBudget = budget}, changed);
        }
        // The flag has to agree with the text in both directions.
        EXPECT_EQ(changed, kernel.Print() != before);
        return result;
    });
    checker.Check(rewrites);
}

// The first register that each instruction writes.
std::vector<uint32_t> GetResults(const lir_text::CKernel& kernel) {
    std::vector<uint32_t> results;
    for (const CVorn4LIRInstruction* instruction : kernel.GetBlock(0).GetInstructions()) {
        // Markers such as USEREG write nothing and have no first register to read, so they don't
        // appear in the answer.
        if (!instruction->WrittenRegisters().empty())
            results.push_back(instruction->WrittenRegisters()[0]);
    }
    return results;
}

// A message lands right behind the last of its sources, and what it passes keeps its order. The
// sample that reads r20 and r21 therefore moves ahead of r22 and r23. Markers and phis are not
// passed, even where the sources are there earlier. In the last case the load goes to the top
// first, then the split goes above it, and the join lands between them because it reads what the
// split writes.
TEST(MessageScheduling, SendsAsSoonAsTheSourcesAreThere) {
    Check({
        {"behind the last of them", R"(
            r20 = FADD r1, r2
            r21 = FADD r1, r3
            r22 = FADD r1, r4
            r23 = FADD r1, r5
            r24, r30 = SAMPLE r20, r21, r0
            USEREG r24-r27
            USEREG r22
            USEREG r23)",
            R"(
            r20 = FADD r1, r2
            r21 = FADD r1, r3
            r24, r30 = SAMPLE r20, r21, r0
            r22 = FADD r1, r4
            r23 = FADD r1, r5
            USEREG r24-r27
            USEREG r22
            USEREG r23)"},
        {"not beyond a marker", R"(
            r20 = FADD r1, r2
            USEREG r20
            r21 = FADD r1, r3
            r24, r30 = SAMPLE r1, r2, r0
            USEREG r24-r27
            USEREG r21)",
            R"(
            r20 = FADD r1, r2
            USEREG r20
            r24, r30 = SAMPLE r1, r2, r0
            r21 = FADD r1, r3
            USEREG r24-r27
            USEREG r21)"},
        {"not beyond a phi", R"(
            loop
                r20 = phi r1, r22
                r21 = FADD r1, r2
                r24, r30 = SAMPLE r20, r2, r0
                r22 = FADD r24, r21
                USEREG r24-r27
            endloop f4)",
            R"(
            loop
                r20 = phi r1, r22
                r24, r30 = SAMPLE r20, r2, r0
                r21 = FADD r1, r2
                r22 = FADD r24, r21
                USEREG r24-r27
            endloop f4)"},
        {"constants, joins and splits", R"(
            r20 = FADD r1, r2
            r21, r30 = LOADBLOCKCONSTANT_I cb1, r0, 4
            r22, r23 = CHANNELSPLITREG r2-r3
            r24-r25 = JOINREG r22, r23
            USEREG r20
            USEREG r21
            USEREG r24-r25)",
            R"(
            r22, r23 = CHANNELSPLITREG r2-r3
            r24-r25 = JOINREG r22, r23
            r21, r30 = LOADBLOCKCONSTANT_I cb1, r0, 4
            r20 = FADD r1, r2
            USEREG r20
            USEREG r21
            USEREG r24-r25)"},
    });
}

// The sources of both samples are there from the start, so only the budget can hold them back.
// With 4 the first sample goes up and the second keeps its place; with 0 neither moves.
TEST(MessageScheduling, StopsWhenHalfOfTheRegistersAreSources) {
    constexpr std::string_view kCode = R"(
        r20 = FADD r1, r2
        r21, r30 = SAMPLE r1, r2, r0
        r25 = FADD r1, r3
        r26, r34 = SAMPLE r3, r2, r0
        USEREG r20
        USEREG r21-r24
        USEREG r25
        USEREG r26-r29)";
    Check({{"one fits", kCode, R"(
        r21, r30 = SAMPLE r1, r2, r0
        r20 = FADD r1, r2
        r25 = FADD r1, r3
        r26, r34 = SAMPLE r3, r2, r0
        USEREG r20
        USEREG r21-r24
        USEREG r25
        USEREG r26-r29)"}},
        4);
    Check({{"none", kCode}}, 0);
}

TEST(MessageScheduling, KeepsTheSamplesOfOneInstructionTogether) {
    const auto schedule = [](bool groupsSamples) {
        lir_text::CKernel kernel(R"(
            r20 = FADD r1, r2
            r21 = FADD r1, r3
            r22, r40 = SAMPLE r1, r2, r0
            r26, r44 = SAMPLE r20, r2, r0
            USEREG r21
            USEREG r22-r25
            USEREG r26-r29)");
        kernel.EnterSSAForm();
        EXPECT_EQ(Analyse(kernel), kSuccess);
        // Both samples get the same group in either run, so the option alone makes the difference.
        // It has to be done after SSA form is entered, because the mapping table finds them by
        // their results.
        for (const uint32_t sampled : {22u, 26u})
            kernel.GetSSAMappingTable().GetInstruction(sampled)->SetMessageGroup(5);
        bool changed = false;
        EXPECT_EQ(ScheduleBlockInstructions(kernel.GetGraph(),
                      {.registerCount = kernel.GetRegisterCount(),
                          .registerBudget = 100,
                          .groupsSamples = groupsSamples},
                      changed),
            kSuccess);
        return GetResults(kernel);
    };
    // The second sample has to wait for r20, so the first waits with it and they stand side by
    // side.
    EXPECT_THAT(schedule(true), ElementsAre(20, 22, 26, 21));
    // Each sample goes up by itself: the first to the top, the second right behind r20, which now
    // separates them.
    EXPECT_THAT(schedule(false), ElementsAre(22, 20, 26, 21));
}

TEST(MessageScheduling, ComputesColoursLast) {
    // `colours` are the four operands of the write at the end, and `order` lists the first results
    // that are expected ahead of that write.
    struct SCase {
        const char* what;
        const char* code;
        const char* colours;
        std::vector<uint32_t> order;
    };
    // Colours go to the end in reverse: with r20 and r21 as colours, r22 comes first, then r21,
    // then r20. One that another instruction reads stays ahead of its reader. Values written in
    // some channels only, chosen by a flag, copied, sampled or loaded keep their place, and so
    // does the whole block when the colour isn't computed in it.
    const SCase kCases[] = {
        {"two colours", "r20 = FADD r1, r2 \n r21 = FADD r1, r3 \n r22 = FADD r1, r4",
            "r20, r21, 0, 0", {22, 21, 20}},
        {"a constant", "r20 = MOV_I 1.0 \n r21 = FADD r1, r3", "r20, 0, 0, 0", {21, 20}},
        {"needed before", "r20 = FADD r1, r2 \n r21 = FADD r20, r3", "r20, r21, 0, 0", {20, 21}},
        {"needed by what went up",
            "r20 = FADD r1, r2 \n r21 = FADD r1, r3 \n r24, r30 = SAMPLE r20, r2, r0",
            "r20, r24, 0, 0", {20, 24, 21}},
        {"in some channels", "(f4) r20 = FADD r1, r2 | r3 \n r21 = FADD r1, r3", "r20, 0, 0, 0",
            {20, 21}},
        {"chosen by a flag", "r20 = FSEL f4, r1, r2 \n r21 = FADD r1, r3", "r20, 0, 0, 0",
            {20, 21}},
        {"a copy", "r20 = COPYREG r2 \n r21 = FADD r1, r3", "r20, 0, 0, 0", {20, 21}},
        {"a sample", "r20, r30 = SAMPLE r1, r2, r0 \n r24 = FADD r1, r3", "r20, r21, r22, r23",
            {20, 24}},
        {"from the memory", "r20, r30 = LD_RAW_UAV r1 \n r24 = FADD r1, r3", "r20, 0, 0, 0",
            {20, 24}},
        {"from elsewhere", "r20 = FADD r1, r2 \n r21 = FADD r1, r3", "r5, 0, 0, 0", {20, 21}},
    };
    // Copied on purpose, since the cases are constant and the order gets one more entry below.
    for (SCase test : kCases) {
        SCOPED_TRACE(test.what);
        lir_text::CKernel kernel(
            std::string(test.code) + "\n r40 = WRITERT_SIMD8_LO " + test.colours);
        kernel.EnterSSAForm();
        ASSERT_EQ(Analyse(kernel), kSuccess);
        bool changed = false;
        EXPECT_EQ(ScheduleBlockInstructions(kernel.GetGraph(),
                      {.registerCount = kernel.GetRegisterCount(), .registerBudget = 100}, changed),
            kSuccess);
        // The write has r40 as its result and must remain the last instruction, whatever moves
        // ahead of it.
        test.order.push_back(40);
        EXPECT_EQ(GetResults(kernel), test.order);
    }
}

} // namespace
} // namespace Dovr3D
