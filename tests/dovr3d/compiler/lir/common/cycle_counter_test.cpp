/*
 * Checks the instruction that reads the cycle counter by running its code on the simulated
 * machine. Each test creates the instruction from a pool, assigns registers by hand, emits into a
 * test kernel and releases the instruction, because the kernel holds the code from then on. The
 * machine then gets known timestamp values, runs the code as a fragment, and the destination
 * registers are compared.
 */
#include "dovr3d/compiler/lir/common/cycle_counter.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {
namespace {

using testing::ElementsAre;

TEST(CycleCounter, FillsTheComponentsItWritesAndKeepsTheOthers) {
    CLIRPool pool;
    CVorn7CommonDebugInstruction* counter;
    ASSERT_EQ(CVorn7CommonDebugInstruction::Create(pool, 8, 1, counter), kSuccess);
    // Two bits for each component, x lowest: x and y take timestamp element 1, z takes 0 and w
    // takes 2. Write mask 0b1011 leaves out z, so each half becomes 200, 200, kept, 300.
    counter->SetSourceSwizzle(0b10'00'01'01);
    counter->Destination(0).writeMask = 0b1011;
    counter->DestinationRegisters(0)[0] = 20;
    // Has to follow the write mask, which makes the write partial. The added source brings the old
    // value, here from register 21, and its elements 3 and 7 show up in the result.
    counter->AddPartialWriteSources();
    ASSERT_EQ(counter->GetAddedSourceCount(), 1u);
    counter->SourceRegisters(0)[0] = 21;

    CTestKernel kernel(kGeneration7);
    EXPECT_EQ(counter->EmitCode(*kernel), kSuccess);
    counter->Release();
    eu::CMachine machine(kGeneration7, 8);
    machine.Set(eu::kTimestamp, {100u, 200u, 300u});
    machine.Set(eu::R(21), {1u, 2u, 3u, 4u, 5u, 6u, 7u, 8u});
    // With no channel active the result must still be written.
    machine.SetChannels(0);
    ASSERT_TRUE(machine.RunFragment(kernel.GetCode()));
    EXPECT_THAT(machine.Get<uint32_t>(eu::R(20)), ElementsAre(200, 200, 3, 300, 200, 200, 7, 300));
}

// At width 16 the value has two registers. The first receives the four timestamp elements twice,
// and the second must stay at zero.
TEST(CycleCounter, WritesOneRegisterOfAWideValue) {
    CLIRPool pool;
    CVorn7CommonDebugInstruction* counter;
    ASSERT_EQ(CVorn7CommonDebugInstruction::Create(pool, 16, 2, counter), kSuccess);
    counter->DestinationRegisters(0)[0] = 20;
    counter->DestinationRegisters(0)[1] = 21;
    CTestKernel kernel(kGeneration7_5, 16);
    EXPECT_EQ(counter->EmitCode(*kernel), kSuccess);
    counter->Release();
    eu::CMachine machine(kGeneration7_5, 16);
    machine.Set(eu::kTimestamp, {100u, 200u, 300u, 400u});
    ASSERT_TRUE(machine.RunFragment(kernel.GetCode()));
    EXPECT_THAT(
        machine.Get<uint32_t>(eu::R(20)), ElementsAre(100, 200, 300, 400, 100, 200, 300, 400));
    EXPECT_THAT(machine.Get<uint32_t>(eu::R(21)), testing::Each(0u));
}

} // namespace
} // namespace Dovr3D
