/*
 * Tests the code that records when and where a thread ran. One trace instruction notes the
 * instruction pointer, the prologue fetches a number for the thread from a counter, and the
 * epilogue writes eight words to the place which that number selects. The simulated machine
 * answers the counter message, collects the written words in a map and changes its clock in
 * between, so start and end times can be told apart. The registers written by one step are the
 * operands of the next.
 */
#include "dovr3d/compiler/lir/common/kernel_trace.h"

#include <gmock/gmock.h>

#include <map>

#include "dovr3d/compiler/backend/codegen/pixel_context.h"
#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;

enum class ETrace { InOperands, InLastRegisters, OfHullShader };

struct STraceCase {
    // Both values other than InOperands create the instructions with the same flag set; they
    // differ in how the epilogue is emitted.
    ETrace trace;
    uint32_t generation = kGeneration7;
    // To which the messages go.
    uint32_t sharedFunction = 10;
};

class CKernelTraceTest : public testing::TestWithParam<STraceCase> {
protected:
    CVorn4CodeGeneratorContext* MakeContext() {
        CVorn4PixelShaderCodeGeneratorContext* context;
        const SStageSetup setup = {.adapter = adapter_.GetFlags(),
            .descriptor = PlatformOf(GetParam().generation),
            .caps = MakeTestCaps(),
            .bindings = {.traceBuffers = 1},
            .firstBinding = 9};
        EXPECT_EQ(CVorn4PixelShaderCodeGeneratorContext::Create(setup, inputs_, context), kSuccess);
        return context;
    }

    // Reads the operands from `from` on and writes those from `to` on.
    void Emit(ECommonOpcode opcode, uint32_t from, uint32_t to) {
        CVorn7CommonKernelTraceInstruction* trace;
        ASSERT_EQ(CVorn7CommonKernelTraceInstruction::Create(
                      pool_, opcode, 8, 1, GetParam().trace != ETrace::InOperands, trace),
            kSuccess);
        trace->SetImmediate(0, kIdentity);
        for (uint32_t& reg : trace->ReadRegisters())
            reg = from++;
        for (uint32_t& reg : trace->WrittenRegisters())
            reg = to++;
        EXPECT_EQ(trace->EmitCode(*kernel_), kSuccess);
        trace->Release();
    }

    static constexpr uint32_t kIdentity = 0x4321;

    CLIRPool pool_;
    // Must stay above kernel_, whose initializer calls MakeContext, which already uses adapter_
    // and inputs_.
    CTestAdapter adapter_;
    CShaderInputDecl inputs_{1};
    CTestKernel kernel_{MakeContext(), EKernelKind::Pixel8, 8};
};

TEST_P(CKernelTraceTest, WritesARecordOfTheThread) {
    constexpr uint32_t kNumber = 50, kRecord = 52, kMessage = 60, kThreadNumber = 3;
    kernel_->GetAlign1Encoder().Reset(); // so that the instruction pointer is not 0
    kernel_.Add();
    Emit(IPTRACE, 0, kRecord);
    Emit(PROLOGTRACE, kRecord, kNumber);
    if (GetParam().trace != ETrace::OfHullShader) {
        Emit(EPILOGTRACE, kNumber, kMessage);
    } else {
        CVorn4CodeGeneratorContext::CKernelStream& stream = *kernel_->GetStream();
        const uint32_t count = stream.GetSize();
        // The hull shader's epilogue is added to the stream after the kernel has ended. It is
        // given no register numbers, unlike the one made by Emit.
        kernel_->EndKernel();
        EXPECT_EQ(EmitKernelTraceEpilogue(*kernel_, stream), kSuccess);
        EXPECT_GT(stream.GetSize(), count);
        kernel_->BeginKernel(stream, EKernelKind::Hull, 8);
    }

    std::map<uint32_t, uint32_t> memory;
    eu::CMachine machine(GetParam().generation, 8);
    // With all channels off, the eight words must still be written, so the trace may not depend on
    // the channel mask.
    machine.SetChannels(0);
    machine.Set(eu::kTimestamp, {100u, 200u, 0xEEu});
    machine.Set(eu::kState, {0x500u, 0x501u, 0x502u});
    machine.SetSendHandler([&](const eu::SMessage& message) {
        EXPECT_EQ(message.function, GetParam().sharedFunction);
        if ((message.descriptor & 0xFF) == kernel_->GetTraceCounterBindingTableIndex(0)) {
            EXPECT_EQ(message.Get<uint32_t>(0, 0), 0u);
            message.Respond(0, 0, kThreadNumber);
            // The clock moves on as the counter answers. A start time read after this message
            // would come out as 300 instead of 100.
            machine.Set(eu::kTimestamp, {300u, 400u, 0xDDu});
            return;
        }
        EXPECT_EQ(message.descriptor & 0xFF, kernel_->GetTraceBufferBindingTableIndex(0));
        for (uint32_t channel = 0; channel < 8; ++channel) {
            EXPECT_EQ(message.Get<uint32_t>(1, channel), 0u);
            memory[message.Get<uint32_t>(0, channel)] = message.Get<uint32_t>(2, channel);
        }
    });
    ASSERT_TRUE(machine.RunFragment(kernel_.GetCode()));
    // The third word joins three things: 0xDD from the second timestamp, 0xEE from the first and
    // the identity, which gives 0xDDEE4321. The 16 is the size of the one instruction ahead of the
    // trace.
    const uint32_t words[] = {100, 200, 0xDDEE0000 | kIdentity, 16, 300, 400, 0x502, 0x500};
    std::map<uint32_t, uint32_t> expected;
    for (uint32_t i = 0; i < 8; ++i)
        expected[8 * kThreadNumber + i] = words[i];
    EXPECT_EQ(memory, expected);
}

INSTANTIATE_TEST_SUITE_P(Registers, CKernelTraceTest,
    testing::Values(STraceCase{ETrace::InOperands}, STraceCase{ETrace::InLastRegisters},
        STraceCase{ETrace::OfHullShader}, STraceCase{ETrace::InOperands, kGeneration7_5, 12}));

} // namespace
} // namespace Dovr3D
