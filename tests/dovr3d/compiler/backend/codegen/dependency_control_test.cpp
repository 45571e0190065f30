/*
 * Tests SetDependencyControl on small kernels, in its two effects. Neighbouring writes of one
 * register are marked so that they don't wait for each other, unless the second may depend on the
 * first. Atomic sends are moved down to stand directly before the ordinary send that follows, as
 * far as labels and readers of their answers allow. Both are checked on the code read back from
 * the kernel.
 */
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"

namespace Dovr3D {
namespace {

using testing::Each;
using testing::ElementsAre;

// add (8) r10:f r12:f r14:f
constexpr SEUInstruction kAdd = {{0x00600040, 0x214077BD, 0x008D0180, 0x008D01C0}};

SEUInstruction With(
    SEUInstruction instruction, std::initializer_list<SEUField> fields, uint32_t value) {
    for (const SEUField field : fields)
        instruction.Set(field, value);
    return instruction;
}

std::vector<EUDependencyControl> GetDependencyControls(const CTestKernel& kernel) {
    std::vector<EUDependencyControl> controls;
    for (const SEUInstruction& instruction : kernel.GetCode())
        controls.push_back(instruction.Get<EUDependencyControl>(EUField::kDependencyControl));
    return controls;
}

TEST(DependencyControl, FreesWritesOfOneRegisterFromEachOther) {
    using enum EUDependencyControl;
    CTestKernel kernel(kGeneration7);
    for (uint32_t i = 0; i < 3; ++i)
        kernel.Add(kAdd);
    // The second run finds the marks of the first.
    for (uint32_t run = 0; run < 2; ++run) {
        ASSERT_EQ(kernel->SetDependencyControl(), kSuccess);
        // The first write doesn't release the register, the last doesn't check it, and the one
        // between does neither, so the register stays reserved over the whole run.
        EXPECT_THAT(GetDependencyControls(kernel), ElementsAre(NoDDClr, Both, NoDDChk));
    }
}

TEST(DependencyControl, KeepsWritesThatDependOnEachOther) {
    // Execution size is a power of two: 4 means 16 channels, whose floats fill r10 and r11.
    const SEUInstruction add16 = With(kAdd, {EUField::kExecutionSize}, 4);
    struct SCase {
        const char* text;
        SEUInstruction first;
        SEUInstruction second;
    };
    // Overlap is counted in bytes: 32 bytes read from byte 16 of r9 reach byte 15 of r10. An
    // indirect source could be any register, so it counts as a reader.
    const SCase cases[] = {
        {"another register", kAdd, With(kAdd, {EUField::kDestinationRegister}, 11)},
        {"predicated", With(kAdd, {EUField::kPredicate}, 1), With(kAdd, {EUField::kPredicate}, 1)},
        {"another mask", kAdd, With(kAdd, {EUField::kNoMask}, 1)},
        {"another quarter", kAdd, With(kAdd, {EUField::kCompressionControl}, 1)},
        {"another width", kAdd, With(kAdd, {EUField::kExecutionSize}, 2)},
        {"mathematics", With(kAdd, {EUField::kOpcode}, 56), With(kAdd, {EUField::kOpcode}, 56)},
        {"reads the result", kAdd, With(kAdd, {EUField::kSourceRegister[1]}, 10)},
        {"reads past the register before it", kAdd,
            With(With(kAdd, {EUField::kSourceRegister[0]}, 9), {EUField::kSourceSubRegister[0]},
                16)},
        {"reads the second half of the result", add16,
            With(add16, {EUField::kSourceRegister[0]}, 11)},
        {"reads who knows what", kAdd, With(kAdd, {EUField::kSourceIndirect[0]}, 1)},
    };
    for (const SCase& test : cases) {
        SCOPED_TRACE(test.text);
        CTestKernel kernel(kGeneration7);
        kernel.Add(test.first);
        kernel.Add(test.second);
        ASSERT_EQ(kernel->SetDependencyControl(), kSuccess);
        EXPECT_THAT(GetDependencyControls(kernel), Each(EUDependencyControl::Normal));
    }

    SCOPED_TRACE("a loop begins between them");
    CTestKernel kernel(kGeneration7);
    kernel.Add(kAdd);
    // A jump to the label would reach the second write without the first, so a chain mustn't span
    // it.
    EXPECT_EQ(kernel->AddLabel(1), kSuccess);
    kernel.Add(kAdd);
    ASSERT_EQ(kernel->SetDependencyControl(), kSuccess);
    EXPECT_THAT(GetDependencyControls(kernel), Each(EUDependencyControl::Normal));
}

TEST(DependencyControl, GathersAtomicSends) {
    // Capitals are sends, with an answer of one register to r20, r21 and so on: A to F atomic ones,
    // Z an ordinary one. Of the others, "-" touches none of these registers, "a" reads the answer
    // to A, and "|" is a label.
    const auto run = [](const std::string& text) {
        CTestKernel kernel(kGeneration7);
        for (const char c : text) {
            // This has thread control 1, atomic; clearing it makes Z ordinary. Registers 20 to 25
            // and 60 serve as names from which the order is read back.
            SEUInstruction send = {{0x02604031, 0x20000C21, 0x008D0060, 0x02100000}};
            if (c == 'Z')
                kernel.Add(With(
                    With(send, {EUField::kThreadControl}, 0), {EUField::kDestinationRegister}, 60));
            else if (c >= 'A' && c <= 'F')
                kernel.Add(With(send, {EUField::kDestinationRegister}, 20 + c - 'A'));
            else if (c == '|')
                EXPECT_EQ(kernel->AddLabel(1), kSuccess);
            else
                kernel.Add(With(kAdd, {EUField::kSourceRegister[0]}, c == 'a' ? 20 : 12));
        }
        EXPECT_EQ(kernel->SetDependencyControl(), kSuccess);
        std::string order;
        // A label emits no instruction, so it is missing from the text returned.
        for (const SEUInstruction& instruction : kernel.GetCode()) {
            const uint32_t destination = instruction.Get(EUField::kDestinationRegister);
            const bool isSend = IsSend(instruction.Get<EUOpcode>(EUField::kOpcode));
            order += !isSend ? (instruction.Get(EUField::kSourceRegister[0]) == 20 ? 'a' : '-')
                             : (destination == 60 ? 'Z' : char('A' + destination - 20));
        }
        return order;
    };
    EXPECT_EQ(run("-A-B--C-Z-"), "-----ABCZ-");
    EXPECT_EQ(run("A-B-C-D-E-F-Z"), "------ABCDEFZ");
    // The first Z already closes its group, so the later A gathers before the second Z.
    EXPECT_EQ(run("ABZ-A-Z"), "ABZ--AZ");
    EXPECT_EQ(run("A-aB-Z"), "A-a-BZ"); // its answer is needed earlier
    // B stays too, although "a" reads the answer to A alone: a reader holds back the sends
    // gathered before it.
    EXPECT_EQ(run("B-A-a-Z"), "B-A-a-Z");
    EXPECT_EQ(run("A-|-Z"), "A--Z");
    EXPECT_EQ(run("A-|-B-Z"), "A---BZ");
    // With no ordinary send behind it, A has nowhere to go.
    EXPECT_EQ(run("-A-"), "-A-");
}

} // namespace
} // namespace Dovr3D
