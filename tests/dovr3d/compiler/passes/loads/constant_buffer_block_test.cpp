/*
 * Checks the bookkeeping for loads that fall into the same block of a constant buffer.
 * Descriptions are taken from real load instructions and given to a block, which counts them per
 * element and tells whether another load belongs to it.
 */
#include "dovr3d/compiler/passes/loads/constant_buffer_block.h"

#include <gtest/gtest.h>

#include "dovr3d/compiler/lir/common/data_movement.h"
#include "support/lir_text/kernel.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kBlockSize = 4;

// The text must end with the load, since the cast below does not check what it gets.
SConstantBufferBlockDesc DescribeLoad(int32_t offset) {
    const lir_text::CKernel kernel(
        "r20-r21 = LOADBLOCKCONSTANT_I cb3, r0, " + std::to_string(offset));
    const auto& load = static_cast<const CVorn4CommonDataMovementInstruction&>(
        *kernel.GetBlock(0).GetLastInstruction());
    SConstantBufferBlockDesc description;
    EXPECT_EQ(load.FillConstantAccess(kBlockSize, description), kSuccess);
    return description;
}

TEST(ConstantBufferBlock, CountsTheLoadsOfEachElement) {
    // With four elements to a block, 7 is the last one of 4 to 7, and 8 begins the next.
    CVorn4ConstantBufferBlock block(DescribeLoad(7));
    EXPECT_FALSE(block.IsSameBlock(DescribeLoad(8)));
    block.GetDescriptor().isLoaded = true;
    ASSERT_TRUE(block.IsSameBlock(DescribeLoad(7)));
    block.AddLoad(DescribeLoad(7));
    EXPECT_TRUE(block.GetDescriptor().isLoaded);
    ASSERT_TRUE(block.IsSameBlock(DescribeLoad(5)));
    block.AddLoad(DescribeLoad(5));
    // Element 5 was not part of what had been loaded, so the mark falls. The mask then has bits 1
    // and 3, for 5 and 7, and the offset moves down to the lowest element.
    EXPECT_FALSE(block.GetDescriptor().isLoaded);
    EXPECT_EQ(block.GetDescriptor().mask, 0b1010u);
    EXPECT_EQ(block.GetDescriptor().offset, 5);

    // Element 7 was counted twice, by the constructor and by AddLoad, so its bit survives the
    // first removal.
    block.RemoveLoad(DescribeLoad(7));
    EXPECT_EQ(block.GetDescriptor().mask, 0b1010u);
    block.RemoveLoad(DescribeLoad(7));
    block.RemoveLoad(DescribeLoad(5));
    EXPECT_FALSE(block.IsRead());
}

TEST(ConstantBufferBlock, BelongsToOneIndex) {
    SConstantBufferBlockDesc indexed = DescribeLoad(7);
    // Keeps its own description, so the changes to indexed that follow do not reach it.
    const CVorn4ConstantBufferBlock direct(indexed);
    indexed.isIndirect = true;
    indexed.indexRegister = 20;
    const CVorn4ConstantBufferBlock block(indexed);
    EXPECT_TRUE(block.IsSameBlock(indexed));
    EXPECT_FALSE(direct.IsSameBlock(indexed));
    EXPECT_FALSE(block.IsSameBlock(direct.GetDescriptor()));
    // Another swizzle of the same register is another index.
    indexed.indexSwizzle = 0;
    EXPECT_FALSE(block.IsSameBlock(indexed));
}

} // namespace
} // namespace Dovr3D
