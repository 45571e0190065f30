/*
 * Tests the allocator's two ways of handing out registers: one goes round between two bounds, the
 * other runs upwards with alignment.
 */
#include "dovr3d/compiler/backend/codegen/eu_register_allocator.h"

#include <gtest/gtest.h>

namespace Dovr3D {
namespace {

TEST(EURegisterAllocator, GoesRoundItsRange) {
    CVorn4EURegisterAllocator allocator(32);
    EXPECT_EQ(allocator.AllocateWrapping(), 1u);
    allocator.SetLowerBound(2);
    allocator.SetWrappingCursor(28);
    // 28 + 4 reaches the upper bound of 32, which is exclusive, so the block fits; the cursor goes
    // back at the next request.
    EXPECT_EQ(allocator.AllocateWrapping(4), 28u);
    EXPECT_EQ(allocator.GetWrappingCursor(), 32u);
    EXPECT_EQ(allocator.AllocateWrapping(), 2u);
    EXPECT_EQ(allocator.GetWrappingCursor(), 3u);
    // From 3, 30 registers would end at 33, so the block starts at the lower bound and ends at 32.
    EXPECT_EQ(allocator.AllocateWrapping(30), 2u);

    for (const uint32_t outside : {0u, 1u, 32u}) {
        allocator.SetWrappingCursor(outside);
        EXPECT_EQ(allocator.GetWrappingCursor(), 2u);
    }
    allocator.SetUpperBound(33);
    allocator.SetWrappingCursor(32);
    EXPECT_EQ(allocator.GetWrappingCursor(), 32u);
}

TEST(EURegisterAllocator, AlignsWhatItHandsOutInARow) {
    CVorn4EURegisterAllocator allocator(32);
    EXPECT_EQ(allocator.AllocateLinear(5), 0u);
    // 5 is rounded up to the next multiple of 4.
    EXPECT_EQ(allocator.AllocateLinear(2, 4), 8u);
    EXPECT_EQ(allocator.GetLinearCursor(), 10u);
    EXPECT_EQ(allocator.AllocateLinear(), 10u);
}

} // namespace
} // namespace Dovr3D
