// What the register allocator is told about registers before it begins.
#include <gmock/gmock.h>

#include "dovr3d/compiler/passes/liveness/register_pressure.h"
#include "dovr3d/compiler/passes/liveness/spill_costs.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"

namespace Dovr3D {
namespace {

constexpr std::string_view kText = R"(
    r20 = IADD r1, 1
    r21 = IADD r20, 2
    r22 = IADD r21, r20
    r23 = IADD r22, r21
    USEREG r23
    if f30
        r24 = COPYREG r24
        USEREG r22
    endif
    USEREG r20
)";

TEST(RegisterPressure, CountsWhatIsAliveTogether) {
    const lir_text::CKernel kernel(kText);
    ASSERT_EQ(CPassOrder(kernel).Refresh(), kSuccess);
    uint32_t maximum = 2;
    ASSERT_EQ(
        EstimateRegisterPressure(kernel.GetGraph(), kernel.GetRegisterCount(), maximum), kSuccess);
    EXPECT_EQ(maximum, 3u); // r20, r21 and r22
    EXPECT_EQ(kernel.GetBlock(0).registerPressure, 3u);
    EXPECT_EQ(kernel.GetBlock(1).registerPressure, 2u);
}

// Of the registers from r20 on.
std::vector<float> GetCosts(const lir_text::CKernel& kernel, SSpillCosts& costs, size_t count) {
    EXPECT_EQ(CPassOrder(kernel).Refresh(), kSuccess);
    EXPECT_EQ(costs.Initialize(kernel.GetRegisterCount()), kSuccess);
    EXPECT_EQ(ComputeSpillCosts(kernel.GetGraph(), costs), kSuccess);
    return {costs.costs.begin() + 20, costs.costs.begin() + 20 + count};
}

TEST(SpillCosts, GrowWithDefinitionsAndWithRangesBegunMeanwhile) {
    const lir_text::CKernel kernel(kText);
    SSpillCosts costs;
    // r21 and r23 are read right behind their definitions.
    EXPECT_THAT(GetCosts(kernel, costs, 5), testing::ElementsAre(6, 20, 4, 22, 0));
    EXPECT_EQ(costs.mostAlive, 3u);
    EXPECT_FALSE(costs.mustStay.GetElement(20));
}

TEST(SpillCosts, KeepTheRegistersOfSpillCode) {
    const lir_text::CKernel kernel(R"(
        r20 = READSCATTEREDSCRATCHREG_FILL_I r0, 3
        r21 = IADD r20, 1
        WRITEBLOCKSCRATCHREG_SPILL_I r0, r21, 4
        f22 = REGTOFLAG r20
        r23 = FLAGTOREG f22
        r24 = IADD r23, r20
        USEREG r24
    )");
    SSpillCosts costs;
    GetCosts(kernel, costs, 0);
    const std::vector<bool> mustStay(costs.mustStay.begin() + 20, costs.mustStay.begin() + 25);
    EXPECT_THAT(mustStay, testing::ElementsAre(true, true, true, false, false));
}

// Memory is masked by doublewords, so a double would come back in halves.
TEST(SpillCosts, KeepDoubles) {
    const lir_text::CKernel kernel(R"(
        r20-r21 = DADD r2-r3, r4-r5
        r22 = IADD r1, 1
        r23 = IADD r22, 1
        USEREG r20-r21
        USEREG r23
        USEREG r22
    )");
    SSpillCosts costs;
    GetCosts(kernel, costs, 0);
    const std::vector<bool> mustStay(costs.mustStay.begin() + 20, costs.mustStay.begin() + 23);
    EXPECT_THAT(mustStay, testing::ElementsAre(true, true, false));
}

// Copies for the loop's next pass stand in front of the labels of its last block.
TEST(SpillCosts, CountWhatStandsInFrontOfLabels) {
    const lir_text::CKernel kernel(R"(
        r20 = IADD r1, 1
        loop
            r21 = IADD r20, 1
            USEREG r20
        endloop f30
    )");
    ASSERT_EQ(kernel.GetBlock(2).InsertCopyAtEnd(CVorn4LIRBasicBlock::ECopy::Register, 8, 20, 21),
        kSuccess);
    SSpillCosts costs;
    EXPECT_THAT(GetCosts(kernel, costs, 2), testing::ElementsAre(6, 4));
}

} // namespace
} // namespace Dovr3D
