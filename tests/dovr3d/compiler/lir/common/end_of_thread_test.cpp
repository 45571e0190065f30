/*
 * Emits an end-of-thread instruction for two generations, compares the resulting words with a move
 * and a send, and then lets the simulator run both.
 */
#include "dovr3d/compiler/lir/common/end_of_thread.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {
namespace {

TEST(EndOfThread, SendsTheHeaderFromItsPayloadRegister) {
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        CLIRPool pool;
        CVorn7CommonEOTInstruction* end;
        ASSERT_EQ(CVorn7CommonEOTInstruction::Create(pool, 16, end), kSuccess);
        // Registers are 32 bytes wide, so r1 shows as 0x20 in the move's source, and r112 as 0xE00
        // in its destination and in the send's source.
        end->SourceRegisters(0)[0] = 1;
        end->DestinationRegisters(0)[0] = 112;
        CTestKernel kernel(generation, 16);
        EXPECT_EQ(end->EmitCode(*kernel), kSuccess);
        end->Release();

        constexpr SEUInstruction kMove = {{0x00600201, 0x2E000021, 0x008D0020, 0}};
        constexpr SEUInstruction kSend = {{0x07600031, 0x20000C20, 0x008D0E00, 0x82000010}};
        EXPECT_THAT(kernel.GetCode(), testing::ElementsAre(kMove, kSend));
        EXPECT_TRUE(eu::CMachine(generation, 16).Run(kernel.GetCode()));
    }
}

} // namespace
} // namespace Dovr3D
