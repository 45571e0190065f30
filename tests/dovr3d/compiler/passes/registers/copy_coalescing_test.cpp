#include "dovr3d/compiler/passes/registers/copy_coalescing.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/registers/register_passes.h"

namespace Dovr3D {
namespace {

TEST(CopyCoalescing, GivesCopiesTheRegisterOfTheirSource) {
    struct SCase {
        const char* what;
        const char* text;
        const char* coalesced;
        SCoalescingOptions options{};
    };
    const SCase kCases[] = {
        {"a chain of copies vanishes", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            r22 = COPYREG r21
            USEREG r22)",
            R"(
            r20 = IADD r1, 1
            USEREG r20)"},
        {"a copy stays while its source changes and it is still needed", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            r20 = IADD r20, 1
            USEREG r20
            USEREG r21)",
            R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            r20 = IADD r20, 1
            USEREG r20
            USEREG r21)"},
        {"the payload keeps its registers", R"(
            r20 = COPYREG r2
            r21 = IADD r20, 1
            r3 = COPYREG r21
            USEREG r3)",
            R"(
            r3 = IADD r2, 1
            USEREG r3)"},
        {"parts become the registers of the whole", R"(
            r20 = IADD r1, 1
            r21 = IADD r1, 2
            r22-r23 = JOINREG r20, r21
            r24, r25 = CHANNELSPLITREG r22-r23
            r26 = IADD r24, r25
            USEREG r26)",
            R"(
            r22 = IADD r1, 1
            r23 = IADD r1, 2
            r22-r23 = JOINREG r22, r23
            r22, r23 = CHANNELSPLITREG r22-r23
            r26 = IADD r22, r23
            USEREG r26)"},
        {"a part that is changed while the whole is needed is one of its own", R"(
            r20-r21 = JOINREG r1, r2
            r22, r23 = CHANNELSPLITREG r20-r21
            r22 = IADD r22, 1
            USEREG r20-r21
            USEREG r22
            USEREG r23)",
            R"(
            r20-r21 = JOINREG r1, r2
            r22, r21 = CHANNELSPLITREG r20-r21
            r22 = IADD r22, 1
            USEREG r20-r21
            USEREG r22
            USEREG r21)"},
        {"a register can be only one part", R"(
            r20 = IADD r1, 1
            r22-r23 = JOINREG r20, r20
            USEREG r22-r23)",
            R"(
            r22 = IADD r1, 1
            r22-r23 = JOINREG r22, r22
            USEREG r22-r23)"},
        {"a partial write goes where the old contents are", R"(
            f30 = ICMP_gt r1, 0
            r20 = IADD r1, 1
            (f30) r21 = IADD r1, 2 | r20
            USEREG r21)",
            R"(
            f30 = ICMP_gt r1, 0
            r20 = IADD r1, 1
            (f30) r20 = IADD r1, 2 | r20
            USEREG r20)"},
        {"flags too", R"(
            f30 = ICMP_gt r1, 0
            f31 = COPYFLAG f30
            r20 = IADD r1, 1
            (f31) r20 = IADD r1, 2 | r20
            USEREG r20)",
            R"(
            f30 = ICMP_gt r1, 0
            r20 = IADD r1, 1
            (f30) r20 = IADD r1, 2 | r20
            USEREG r20)"},
        {"one element for all channels is no copy", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20[3]
            USEREG r21)",
            R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20[3]
            USEREG r21)"},
        {"only what is wanted", R"(
            r20 = IADD r1, 1
            r21 = COPYREG r20
            r22-r23 = JOINREG r21, r1
            USEREG r22-r23)",
            R"(
            r20 = IADD r1, 1
            r22 = COPYREG r20
            r22-r23 = JOINREG r22, r1
            USEREG r22-r23)",
            {.coalescesCopies = false}},
    };
    for (const SCase& test : kCases) {
        SCOPED_TRACE(test.what);
        const lir_text::CKernel kernel(test.text + std::string("\nend"));
        CRegisterPasses passes(kernel);
        ASSERT_EQ(passes.BuildInterference(test.options), kSuccess);
        passes.ApplyClasses();
        EXPECT_EQ(kernel.Print(), kernel.Normalize(test.coalesced + std::string("\nend")));
    }
}

} // namespace
} // namespace Dovr3D
