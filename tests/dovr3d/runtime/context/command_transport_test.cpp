/*
 * Follows command batches from the first reserved byte to the simulated device, which records what
 * it is given. A batch takes a fixed course: acquire the buffer, reserve space, write, release
 * what was not used, flush. The tests check the header and the end that the transport adds, the
 * sequence numbers that tell when work is done, and the answers to calls that come out of order or
 * meet a full buffer, a refusing device or failing allocations. Deferred contexts and buffers held
 * by another client are covered too.
 */
#include "dovr3d/runtime/context/command_transport.h"

#include <gmock/gmock.h>

#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "services/adapter_flag.h"
#include "services/event_trace.h"
#include "support/allocation_failures.h"
#include "support/host_device.h"

namespace {

using namespace Dovr3D;
using testing::ElementsAre;

class Transport : public ContextTest {
protected:
    CPrivateCommandTransport& Get() { return *context->GetCommandTransport(); }

    // Puts a single word into the batch. It reserves 64 bytes and gives back 60, so the batch
    // grows by 4 bytes and no gap is left behind the word.
    void Write(uint32_t word) {
        uint8_t* cursor;
        Get().AcquireCommandBuffer();
        ASSERT_EQ(Get().ReserveSpace(64, cursor), kSuccess);
        std::memcpy(cursor, &word, sizeof word);
        Get().ReleaseSpace(60);
    }
    // Four header words and the first word written after them.
    std::vector<uint32_t> Start(size_t batch) {
        const auto& words = device.batches.at(batch).words;
        return {words.begin(), words.begin() + 5};
    }
};
ON_EACH_CONTEXT_GENERATION(Transport);

// The second flush of each round finds nothing new and must not submit an empty batch, so four
// flushes make two batches. Sequences begin at 2, hence the second batch is number 3.
TEST_P(Transport, ABatchBeginsWithItsHeaderAndEndsByReportingItself) {
    for (const uint32_t word : {11, 12}) {
        Write(word);
        EXPECT_EQ(Get().Flush(), kSuccess);
        EXPECT_EQ(Get().Flush(), kSuccess);
    }
    ASSERT_EQ(device.batches.size(), 2u);
    EXPECT_THAT(Start(0), ElementsAre(0x00020AEB, 8, 0, 0x2001, 11));
    EXPECT_THAT(Start(1), ElementsAre(0x00020AEB, 60, 0, 0x2001, 12));
    // The 20 bytes are 16 of header and the 4 that were written.
    EXPECT_EQ(device.batches[0].words.size() * 4, 20 + Get().GetBatchEndSize());
    EXPECT_EQ(Get().GetLastSubmittedSequence(), 3u);
    EXPECT_TRUE(context->GetResourceManager()->IsSequenceComplete(3));
}

TEST_P(Transport, TheHeaderTellsOfAContextThatCanCompute) {
    // The obstacle is lifted just while the context is made, because that is when it is decided
    // whether it can compute. The state is global, so it is put back at once for the tests that
    // follow.
    eventTraceState.obstacles &= ~SEventTraceState::NoCollection;
    Open();
    eventTraceState.obstacles |= SEventTraceState::NoCollection;
    Write(11);
    EXPECT_EQ(Get().Flush(), kSuccess);
    EXPECT_THAT(
        Start(0), ElementsAre(0x00020AEB, 8, GetParam() == kGeneration6 ? 0 : 4, 0x2001, 11));
}

// The available space must already leave out what ending the batch takes, including the extra
// words this adapter flag asks for. Otherwise a buffer filled to the last byte could not be ended.
TEST_P(Transport, AFullBufferCanStillBeEnded) {
    device.SetFlag(EAdapterFlag::ResetSamplesAtBatchEnd);
    Open();
    uint8_t* cursor;
    // Space can be had only after the buffer was acquired.
    EXPECT_EQ(Get().ReserveSpace(4, cursor), kOutOfBatchSpace);
    Get().AcquireCommandBuffer();
    const uint32_t space = Get().GetAvailableSpace();
    EXPECT_EQ(Get().ReserveSpace(space + 1, cursor), kOutOfBatchSpace);
    ASSERT_EQ(Get().ReserveSpace(space, cursor), kSuccess);

    // While a reservation is open, neither another one nor a flush is possible, as the batch would
    // be submitted with its last part still being written. Asking for 0 bytes is a wrong request
    // rather than a lack of space.
    EXPECT_EQ(Get().ReserveSpace(4, cursor), kOutOfBatchSpace);
    EXPECT_EQ(Get().ReserveSpace(0, cursor), kInvalidRequest);
    EXPECT_EQ(Get().Flush(), kInvalidRequest);
    Get().ReleaseSpace();
    EXPECT_EQ(Get().Flush(), kSuccess);
    const auto& words = device.batches.at(0).words;
    EXPECT_THAT(std::span(words).last(4), ElementsAre(0x790D0001, 0x10, 0, 0));
}

// The three batches get the sequences 2, 3 and 4: one is discarded, one is refused by the device
// and the last one runs. The first two count as complete although they never ran, while 4 must not
// pass for submitted too early.
TEST_P(Transport, WhatIsRefusedOrDiscardedLosesNoLaterBatch) {
    Write(1);
    // State commands in a discarded batch never take effect, so the mark that the full state was
    // sent has to fall with it.
    Get().SetFullStateSent();
    EXPECT_EQ(Get().Flush(FlushFlags::kDiscardBatch), kSuccess);
    EXPECT_FALSE(Get().IsFullStateSent());
    device.refusesBatches = true;
    Write(2);
    EXPECT_EQ(Get().Flush(), kInvalidRequest);
    // Nobody waits for work that will never run.
    EXPECT_TRUE(context->GetResourceManager()->IsSequenceComplete(3));
    EXPECT_FALSE(context->GetResourceManager()->IsSubmitted(4));

    device.refusesBatches = false;
    // A lagging device completes nothing until Finish is called, which makes the time between
    // submission and completion visible.
    device.lags = true;
    Write(3);
    EXPECT_EQ(Get().Flush(), kSuccess);
    ASSERT_EQ(device.batches.size(), 1u);
    EXPECT_EQ(Start(0)[4], 3u);
    EXPECT_FALSE(context->GetResourceManager()->IsSequenceComplete(4));
    device.Finish();
    EXPECT_TRUE(context->GetResourceManager()->IsSequenceComplete(4));
}

TEST_P(Transport, LeavesValuesWhereAQuerySays) {
    Get().AcquireCommandBuffer();
    // No place has been set yet, so there is nowhere to write.
    EXPECT_EQ(Get().WriteQueryData(1), kInvalidRequest);
    CPrivateResource* answers;
    ASSERT_EQ(
        CPrivateResource::Create(device, EPrivateBufferKind::ReadBack, 64, 0, answers), kSuccess);
    // The handle is noted first, since the test gives up its reference below. The transport must
    // keep the resource alive itself until the batch has used it.
    const uint32_t handle = answers->allocationHandle;
    Get().SetQueryPlace(0, answers, 8);
    Get().SetQueryPlace(1, answers, 32);
    SafeRelease(answers);

    // A list of two allocations has no entry left for the answers. The failed write must not use
    // up any space, so the available space is the same afterwards.
    device.allocationListSize = 2;
    const uint32_t space = Get().GetAvailableSpace();
    EXPECT_EQ(Get().WriteQueryData(1), kOutOfBatchSpace);
    device.allocationListSize = 256;
    EXPECT_EQ(Get().GetAvailableSpace(), space);
    EXPECT_EQ(Get().WriteQueryData(0x500000007), kSuccess);
    EXPECT_EQ(Get().WriteQueryCountAndData(0x900000001), kSuccess);
    EXPECT_EQ(Get().Flush(), kSuccess);

    const auto& batch = device.batches.at(0);
    const uint32_t listed = batch.allocations.size() - 1;
    EXPECT_EQ(batch.allocations[listed].hAllocation, handle);
    // Data goes to place 0 at offset 8, with its low half first: 0x500000007 becomes 7, 5. Both
    // writes name the same resource and share the last entry of the allocation list.
    const uint32_t store[] = {0x90000001, listed, 8, 0x10400003, 0, 0, 7, 5};
    const uint32_t count[] = {0xFA000001, listed, 32, 0x7A000003};
    EXPECT_FALSE(std::ranges::search(batch.words, store).empty());
    EXPECT_FALSE(std::ranges::search(batch.words, count).empty());
    uint64_t value;
    // The count goes to place 1 at offset 32 and the data 8 bytes behind it, at 40.
    std::memcpy(&value, &device.allocations.at(handle).bytes[40], sizeof value);
    EXPECT_EQ(value, 0x900000001u);
}

// As long as another client holds the buffer there is no space, and a flush has nothing of its own
// to submit. Acquiring returns true when it takes the buffer over and false when it already had
// it.
TEST_P(Transport, LeavesTheBufferOfAnotherClientAlone) {
    device.SetCommandBufferClient(ECommandBufferClient::Media);
    EXPECT_EQ(Get().GetAvailableSpace(), 0u);
    EXPECT_EQ(Get().Flush(), kSuccess);
    EXPECT_TRUE(device.batches.empty());
    EXPECT_TRUE(Get().AcquireCommandBuffer());
    EXPECT_FALSE(Get().AcquireCommandBuffer());
}

// With plain addresses and a batch end there is no header, so the written word comes first. A
// deferred context has no buffer to acquire at all.
TEST_P(Transport, OtherKindsOfContextFrameTheirBatchesOtherwise) {
    Open({.submissionMode = ESubmissionMode::AddressesWithBatchEnd});
    Write(5);
    EXPECT_EQ(Get().Flush(), kSuccess);
    EXPECT_EQ(device.batches.at(0).words.front(), 5u);
    EXPECT_EQ(device.batches.at(0).words.back(), 0x05000000u);

    Open({.transportKind = ETransportKind::Deferred});
    uint8_t* cursor;
    EXPECT_FALSE(Get().AcquireCommandBuffer());
    EXPECT_EQ(Get().ReserveSpace(4, cursor), kOutOfBatchSpace);
    EXPECT_FALSE(context->GetResourceManager()->IsSequenceComplete(0));
}

TEST_P(Transport, AContextThatCannotBeMadeLeavesNothing) {
    // The context from the setup has to go first, as the check for remaining allocations would
    // find its memory.
    CContext::SafeRelease(context);
    // Tries to make a context and reset it, and releases it again. Both results must agree with
    // the pointer: a failure leaves it null, and resetting a null context fails as well. No
    // allocation may remain on the device, whatever happened.
    const auto create = [&](uint32_t generation, const SContextOptions& options = {}) {
        const uint32_t result =
            CContext::Create(device, {.renderCoreGeneration = generation}, options, context);
        EXPECT_EQ(Succeeded(result), context != nullptr);
        const uint32_t reset = CContext::Reset(context);
        EXPECT_EQ(Succeeded(reset), context != nullptr);
        CContext::SafeRelease(context);
        EXPECT_TRUE(device.allocations.empty());
        return result;
    };
    EXPECT_EQ(create(kGeneration5_75), kInvalidRequest);
    EXPECT_EQ(create(kLastCompilerGeneration), kInvalidRequest);
    EXPECT_EQ(create(GetParam(), {.transportKind = ETransportKind{2}}), kInvalidRequest);
    EXPECT_GT(WithEachAllocationFailing([&] { create(GetParam()); }), 10u);
    device.refusesLocks = true;
    EXPECT_EQ(create(GetParam()), kInvalidRequest);
    // Locks are still refused here, but the allocation comes before the lock, so its error is the
    // one returned.
    device.refusesAllocations = true;
    EXPECT_EQ(create(GetParam()), kOutOfTransientMemory);
}

} // namespace
