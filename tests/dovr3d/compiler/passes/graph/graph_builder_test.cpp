#include "dovr3d/compiler/passes/graph/graph_builder.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/common/function_instruction.h"
#include "dovr3d/compiler/passes/graph/test_graph.h"
#include "support/allocation_failures.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

constexpr SKernelCompileFlags kWithSiblings = {.flags3 = SKernelCompileFlags::kDominatorSiblings};

TEST(GraphBuilder, LinksTheThenPartToTheElsePart) {
    constexpr std::string_view kText = R"(
        r20 = COPYREG r1
        if f30
            r21 = COPYREG r2
        else
            r22 = COPYREG r3
        endif
        r23 = COPYREG r4)";
    EXPECT_EQ(lir_text::CKernel(kText).PrintBlocks(), R"(0 -> 1 2
    r20 = COPYREG r1
    if f30
1 (if 1) -> 2 3
    r21 = COPYREG r2
    else
2 (if 1) -> 3
    r22 = COPYREG r3
    endif
3
    r23 = COPYREG r4
)");
    lir_text::CKernel kernel(kText, {.flags = kWithSiblings});
    EXPECT_THAT(CTestGraph::Ids(kernel.GetBlock(1).successors), ElementsAre(3));
}

TEST(GraphBuilder, Loop) {
    lir_text::CKernel kernel(R"(
        r20 = COPYREG r1
        loop
            r21 = COPYREG r20
            if f30
                break
            endif
            continue f31
        endloop
        r22 = COPYREG r21)");
    EXPECT_EQ(kernel.PrintBlocks(), "");
}

} // namespace
} // namespace Dovr3D
