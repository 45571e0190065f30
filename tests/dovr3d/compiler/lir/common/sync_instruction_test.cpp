/*
 * Tests the instructions that make a thread wait for others at a barrier and that fence its memory
 * accesses. CSyncRun emits one instruction and runs it on a simulated machine that records the
 * messages, fills in answers and raises the notification count when the gateway is called. The
 * tests then compare message descriptors, the payload of the last message and the registers that
 * received answers. A new CSyncRun is made for each instruction, because messages and code pile up
 * in it.
 */
#include "dovr3d/compiler/lir/common/sync_instruction.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;
using testing::Each;
using testing::ElementsAreArray;

constexpr uint32_t kGateway = 3, kRenderCache = 5, kDataCache = 10;

struct SSentMessage {
    uint32_t function;
    uint32_t descriptor;
    bool operator==(const SSentMessage&) const = default;
};

// Runs one instruction, whose source is the thread's header in r1, on a machine that answers every
// message and where the other threads have come to the barrier already.
class CSyncRun {
public:
    // The handler keeps a pointer to this object, so a CSyncRun must stay where it was made.
    explicit CSyncRun(uint32_t generation) : machine(generation, 8), kernel_(generation) {
        machine.Set(eu::R(1), {0x11111111u, 0x22222222u, 0x1A345678u, 4u, 5u, 6u, 7u, 8u});
        machine.SetSendHandler([this](const eu::SMessage& message) {
            sent.push_back({message.function, message.descriptor});
            // No channel is switched on below, so a full mask here proves that the message is sent
            // regardless of the channel mask.
            EXPECT_EQ(message.channels, 0xFFu);
            payload.clear();
            for (uint32_t i = 0; i < message.payload.size() / 4; ++i)
                payload.push_back(message.Get<uint32_t>(0, i));
            // Answers count up from 0xA0, which lets a test tell from one element whether and
            // where an answer arrived.
            for (uint32_t i = 0; i < message.response.size() / 4; ++i)
                message.Respond(0, i, 0xA0u + i);
            // Stands for the last thread reaching the barrier. The wait that follows has to use up
            // this one notification.
            if (message.function == kGateway)
                machine.SetElement(eu::kNotification, 0, 1u);
        });
        machine.SetChannels(0); // which channels run does not matter
        kernel_->GetAlign1Encoder().Reset();
        kernel_.Add(); // the instruction itself may emit nothing
    }

    template <class Sync>
    void Run(Sync* sync) {
        // Fixed places that the expectations build on: the header in r1, results from r30 on and
        // the message in m5.
        sync->SourceRegisters(0)[0] = 1;
        uint32_t reg = 30;
        for (uint32_t& written : sync->WrittenRegisters())
            written = reg++;
        sync->passState.payloadRegisters[0] = 5;
        EXPECT_EQ(sync->EmitCode(*kernel_), kSuccess);
        // The code has been emitted by now, so the machine no longer needs the instruction.
        sync->Release();
        ASSERT_TRUE(machine.RunFragment(kernel_.GetCode()));
        // The count would still be 1 if a barrier message went out and no wait followed.
        EXPECT_EQ(machine.GetElement<uint32_t>(eu::kNotification, 0), 0u) << "waits once";
        EXPECT_EQ(machine.GetElement<uint32_t>(eu::R(1), 0), 0x11111111u) << "keeps the header";
    }

    eu::CMachine machine;
    std::vector<SSentMessage> sent;
    std::vector<uint32_t> payload; // of the last message

private:
    CTestKernel kernel_;
};

TEST(SyncInstruction, WaitsAndFencesOnGeneration6) {
    CLIRPool pool;
    CVorn6CommonSyncInstruction* sync;
    {
        CSyncRun run(kGeneration6);
        ASSERT_EQ(CVorn6CommonSyncInstruction::Create(pool, SYNC_VORN6, 16, sync), kSuccess);
        EXPECT_EQ(sync->passState.payloadLength, 1u);
        run.Run(sync);
        EXPECT_THAT(run.sent, ElementsAreArray<SSentMessage>({{kGateway, 0x02104004}}));
        // Bits 16 to 23 of the header word change from 0x34 to 0x1E, which is 30; the rest is
        // passed on.
        EXPECT_EQ(run.payload[2], 0x1A1E5678u) << "the header names its register, r30";
        EXPECT_EQ(run.payload[3], 4u);
        // The barrier's answer goes to the second written register, while the fence below gets its
        // answer in the first.
        EXPECT_EQ(run.machine.GetElement<uint32_t>(eu::R(31), 0), 0xA0u);
    }
    {
        CSyncRun run(kGeneration6);
        ASSERT_EQ(CVorn6CommonSyncInstruction::Create(pool, MEMORY_FENCE, 8, sync), kSuccess);
        EXPECT_EQ(sync->passState.payloadLength, 3u);
        run.Run(sync);
        EXPECT_THAT(run.sent, ElementsAreArray<SSentMessage>({{kRenderCache, 0x061B62FF}}));
        EXPECT_EQ(run.payload[2], 0x1A345678u);
        // Words 8 to 15 are the second of the three payload registers.
        EXPECT_THAT(std::span(run.payload).subspan(8, 8), Each(0xFFFFFFFFu));
        EXPECT_EQ(run.machine.GetElement<uint32_t>(eu::R(30), 0), 0xA0u);
    }
    // SYNC belongs to the class for later generations.
    EXPECT_EQ(CVorn6CommonSyncInstruction::Create(pool, SYNC, 8, sync), kInvalidRequest);
}

TEST(SyncInstruction, DoesWhatItIsAskedForOnLaterGenerations) {
    constexpr SSentMessage kBarrier = {kGateway, 0x02008004};
    constexpr SSentMessage kData = {kDataCache, 0x0209C000}, kRender = {kRenderCache, 0x0209C000};
    constexpr SSentMessage kDataAnswered = {kDataCache, 0x0219E000};
    constexpr SSentMessage kRenderAnswered = {kRenderCache, 0x0219E000};
    // The first case asks for a commit without a fence, which sends nothing. With a commit the
    // fence descriptors differ by 0x00102000, while the barrier's stays the same.
    const struct {
        bool barrier, data, render, commit;
        std::vector<SSentMessage> sent;
    } cases[] = {{false, false, false, true, {}}, {true, false, false, false, {kBarrier}},
        {false, true, true, false, {kData, kRender}}, {false, false, true, false, {kRender}},
        {true, true, true, true, {kBarrier, kDataAnswered, kRenderAnswered}}};
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        for (const auto& test : cases) {
            CLIRPool pool;
            CVorn7CommonSyncInstruction* sync;
            ASSERT_EQ(CVorn7CommonSyncInstruction::Create(pool, SYNC, 8, true, sync), kSuccess);
            EXPECT_EQ(sync->GetDestinationCount(), 2u);
            sync->SetBarrier(test.barrier);
            sync->SetDataCacheFence(test.data);
            sync->SetRenderCacheFence(test.render);
            sync->SetFenceCommit(test.commit);
            CSyncRun run(generation);
            run.Run(sync);
            EXPECT_EQ(run.sent, test.sent);
            // The payload is that of the last message, so it can be checked just where no fence
            // follows the barrier. 0x0A000000 is header word 0x1A345678 masked with 0x0F000000.
            if (test.sent == std::vector{kBarrier}) {
                EXPECT_THAT(run.payload, Each(0x0A000000u));
            }
            const bool isAnswered = test.commit && test.data;
            EXPECT_EQ(run.machine.GetElement<uint32_t>(eu::R(30), 1) == 0xA1, isAnswered);
            // Element 1 would be 0xA1 if an answer had landed here, even when both fences are
            // answered.
            EXPECT_EQ(run.machine.GetElement<uint32_t>(eu::R(31), 1), 0u);
        }
    }
}

TEST(SyncInstruction, CountsTheThreadsOfAHullShader) {
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        CLIRPool pool;
        CVorn7CommonSyncInstruction* sync;
        ASSERT_EQ(
            CVorn7CommonSyncInstruction::Create(pool, SYNC_BARRIER, 8, false, sync), kSuccess);
        sync->SetImmediate(0, 5);
        CSyncRun run(generation);
        run.Run(sync);
        EXPECT_THAT(run.sent, ElementsAreArray<SSentMessage>({{kGateway, 0x02008004}}));
        // The shift depends on the generation: by 12 the masked result is 0x05000000, by 11 it is
        // 0x02000000. The whole word is thus 0x051E8A00 or 0x021E8A00, where 0x0A00 equals the
        // immediate 5 shifted left by 9.
        const uint32_t barrier = 0x1A345678u << (generation == kGeneration7 ? 12 : 11) & 0x0F000000;
        EXPECT_EQ(run.payload[2], barrier | 0x001E8A00);
    }
}

} // namespace
} // namespace Dovr3D
