/*
 * Runs RemoveRedundantFills over short kernels and compares what it leaves with an expected text.
 * A fill goes away when its target still holds the value, and becomes a copy when the value is
 * still in some other place. The remaining cases show what forbids this, such as a write to the
 * register or to the memory in between. Each case is a pair of texts that Check takes through the
 * pass, for flags kept in registers and for registers kept in scratch memory.
 */
#include "dovr3d/compiler/passes/registers/redundant_fills.h"

#include <gtest/gtest.h>

#include "services/result.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

struct SCase {
    const char* what;
    const char* text;
    const char* expected; // null when nothing changes
};

void Check(std::initializer_list<SCase> cases, uint32_t simdWidth) {
    for (const SCase& test : cases) {
        // Kernel and pass get the same width, as it decides how many registers a fill covers.
        const lir_text::CKernel kernel(
            test.text, {.generation = kGeneration6, .simdWidth = simdWidth});
        EXPECT_EQ(RemoveRedundantFills(kernel.GetGraph(), simdWidth, 4, 128), kSuccess);
        // Normalize brings the expected text into the form Print gives, so the layout of the raw
        // strings doesn't matter. Without an expected text the kernel must come out as it went in.
        EXPECT_EQ(kernel.Print(), kernel.Normalize(test.expected ? test.expected : test.text))
            << test.what;
    }
}

TEST(RedundantFills, OfFlags) {
    // In the second case f1 becomes a copy of f0. Then f0 is overwritten, so f2 has to be copied
    // from f1, which still holds the value. A copy keeps the _nomask of the fill it replaces. In
    // the third case r10 stands for r10-r11 at 16 channels, so the write to r11 spoils what was
    // kept.
    Check({{"the flag still holds it", R"(
                r10 = FLAGTOREG f0
                r12 = IADD r1, 1
                f0 = REGTOFLAG r10)",
               R"(
                r10 = FLAGTOREG f0
                r12 = IADD r1, 1)"},
              {"another flag does", R"(
                r10 = FLAGTOREG f0
                f1 = REGTOFLAG_nomask r10
                f0 = ICMP_gt r1, 0
                f2 = REGTOFLAG r10)",
                  R"(
                r10 = FLAGTOREG f0
                f1 = COPYFLAG_nomask f0
                f0 = ICMP_gt r1, 0
                f2 = COPYFLAG f1)"},
              {"half of the register that keeps it has changed", R"(
                r10 = FLAGTOREG f0
                r11 = IADD_w8 r1, 1
                f0 = REGTOFLAG r10)",
                  nullptr},
              {"a mask is no flag that was kept", R"(
                r10 = FLAGTOREG f0
                f0 = MASKTOFLAG r10)",
                  nullptr}},
        16);
}

TEST(RedundantFills, OfRegisters) {
    // At 16 channels a value takes two registers and two places in memory: the spill of r20 at 4
    // writes r20-r21 to 4 and 5. That is why a later spill at 5 makes the fill from 4 necessary
    // again, and why a copy comes as two instructions of 8 channels, the second marked _q1.
    Check({{"copied from where the value still is, half by half", R"(
                WRITEBLOCKSCRATCHREG_SPILL_I r0, r20, 4
                r40 = READBLOCKSCRATCHREG_FILL_I_nomask r0, 4)",
               R"(
                WRITEBLOCKSCRATCHREG_SPILL_I r0, r20, 4
                r40 = COPYREG_w8_nomask r20
                r41 = COPYREG_w8_nomask_q1 r21)"},
              {"also from another fill", R"(
                r20 = READBLOCKSCRATCHREG_FILL_I r0, 4
                r40 = READBLOCKSCRATCHREG_FILL_I r0, 4)",
                  R"(
                r20 = READBLOCKSCRATCHREG_FILL_I r0, 4
                r40 = COPYREG_w8 r20
                r41 = COPYREG_w8_q1 r21)"},
              {"not when the registers meet", R"(
                WRITEBLOCKSCRATCHREG_SPILL_I r0, r20, 4
                r22 = READBLOCKSCRATCHREG_FILL_I r0, 4)",
                  nullptr},
              {"nor after the register has changed", R"(
                WRITEBLOCKSCRATCHREG_SPILL_I r0, r20, 4
                r21 = IADD_w8 r1, 1
                r40 = READBLOCKSCRATCHREG_FILL_I r0, 4)",
                  nullptr},
              {"nor after the memory has", R"(
                WRITEBLOCKSCRATCHREG_SPILL_I r0, r20, 4
                WRITEBLOCKSCRATCHREG_SPILL_I r0, r30, 5
                r40 = READBLOCKSCRATCHREG_FILL_I r0, 4)",
                  nullptr},
              {"nor in another block", R"(
                WRITEBLOCKSCRATCHREG_SPILL_I r0, r20, 4
                if f0
                    r40 = READBLOCKSCRATCHREG_FILL_I r0, 4
                endif)",
                  nullptr}},
        16);
}

} // namespace
} // namespace Dovr3D
