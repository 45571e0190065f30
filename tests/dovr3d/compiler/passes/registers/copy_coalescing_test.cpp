#include "dovr3d/compiler/passes/registers/copy_coalescing.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/passes/registers/register_passes.h"

namespace Dovr3D {
namespace {

TEST(CopyCoalescing, X) {
    lir_text::CKernel kernel(R"(
        r20 = IADD r1, 1
        r21 = COPYREG r20
        r22 = IADD r21, r2
        USEREG r22
        end
    )");
    CRegisterPasses passes(kernel);
    SCoalescingOptions o;
    EXPECT_EQ(passes.BuildInterference(&o), kSuccess);
    EXPECT_EQ(kernel.Print(), "");
    EXPECT_TRUE(passes.Allocate({.budget = 20, .flagCount = 4}));
    EXPECT_EQ(kernel.Print(), "");
}

} // namespace
} // namespace Dovr3D
