#include "dovr3d/compiler/passes/loads/constant_buffer_merging.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/graph/dominators.h"
#include "dovr3d/compiler/passes/simplify/dead_code.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

constexpr SConstantMergingOptions kAll = {.mergesDirectLoads = true, .mergesIndexedLoads = true};

std::string Merge(std::string_view text, const SConstantMergingOptions& options = kAll,
    uint32_t simdWidth = 8) {
    lir_text::CKernel kernel(text, {.simdWidth = simdWidth});
    kernel.EnterSSAForm();
    EXPECT_EQ(ComputeDominators(kernel.GetGraph()), kSuccess);
    EXPECT_EQ(ComputeReverseOrder(kernel.GetGraph()), kSuccess);
    CRegisterReplacements replacements;
    EXPECT_EQ(MergeConstantBufferLoads(
                  kernel.GetGraph(), options, kernel.GetSymbols(), replacements),
        kSuccess);
    EXPECT_EQ(ApplyRegisterReplacements(kernel.GetGraph(), replacements), kSuccess);
    EliminateDeadCode(kernel.GetGraph());
    return kernel.Print();
}

std::string Normalize(std::string_view text, uint32_t simdWidth = 8) {
    return lir_text::CKernel(text, {.simdWidth = simdWidth}).Print();
}

TEST(ConstantBufferMerging, FetchesNeighboursTogether) {
    struct SCase {
        const char* reason;
        std::string_view before;
        std::string_view after;
    };
    const SCase cases[] = {
        {"constants 0, 1 and 3",
            R"(
                r20, r30 = LOADBLOCKCONSTANT_I cb2, r0, 8
                r21, r31 = LOADBLOCKCONSTANT_I cb2, r0, 9
                r22, r32 = LOADBLOCKCONSTANT_I cb2, r0, 11
                r23 = FADD r20[2], r21[1]
                r24 = FADD r22[3], r23
                USEREG r24
            )",
            R"(
            )"},
    };
    for (const SCase& test : cases)
        EXPECT_EQ(Merge(test.before), Normalize(test.after)) << test.reason;
}

} // namespace
} // namespace Dovr3D
