// The callbacks, with the test in the driver's place.
#include "simulator/runtime/kernel_mode.h"

#include <gmock/gmock.h>

#include <cstring>
#include <thread>
#include <utility>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Lock = D3DDDICB_LOCKFLAGS;

class KernelMode : public testing::Test {
protected:
    KernelMode() {
        kernel.onFault = [this](const std::string& fault) { faults.push_back(fault); };
        // Creation fills in the command buffer and the allocation list that Submit writes to, so
        // both contexts need it before a test can use or swap them.
        for (D3DDDICB_CREATECONTEXT* each : {&context, &other}) {
            uint32_t data[4] = {};
            each->pPrivateDriverData = data;
            each->PrivateDriverDataSize = sizeof data;
            EXPECT_EQ(calls.pfnCreateContextCb(device, each), S_OK);
        }
    }
    ~KernelMode() override { EXPECT_THAT(faults, ElementsAre()); }

    // Of 64 x 64 pixels; answers 0 when the call fails.
    D3DKMT_HANDLE Allocate(uint32_t placement = sim::SAllocationRecord::kLinear) {
        sim::SAllocationRecord record = {};
        record.buildNumber = 2795;
        record.placement = placement;
        record.width = record.height = 64;
        record.bitsPerPixel = 32;
        record.pitch[0] = record.pitch[1] = 256;
        record.size[0] = record.size[1] = record.size[2] = 64 * 256;
        D3DDDI_ALLOCATIONINFO info = {0, nullptr, &record, sizeof record, 0, {}};
        D3DDDICB_ALLOCATE request = {nullptr, 0, nullptr, 0, 1, &info};
        calls.pfnAllocateCb(device, &request);
        return info.hAllocation;
    }

    // A batch that ends by writing `value` to the start of the allocation.
    HRESULT Submit(D3DKMT_HANDLE handle, uint32_t value) {
        const uint32_t words[] = {
            sim::kBatchHeader, 0, 0, 0, 0xFA000001, 1, 0, 0x7A000003, 1 << 14, 0, value, 0};
        std::memcpy(context.pCommandBuffer, words, sizeof words);
        // The allocation goes into slot 1 and slot 0 stays as it is, hence the count of two below.
        context.pAllocationList[1] = {handle, D3DDDI_ALLOCATIONLIST::WriteOperation};
        D3DDDICB_RENDER request = {};
        request.hContext = context.hContext;
        request.CommandLength = sizeof words;
        request.NumAllocations = 2;
        const HRESULT result = calls.pfnRenderCb(device, &request);
        // After a success the next batch has to be written to the new buffer and list, since a
        // lagging batch may still need the old ones. After a failure the context keeps what it
        // had, and the test can submit again.
        if (result == S_OK) {
            EXPECT_NE(std::exchange(context.pCommandBuffer, request.pNewCommandBuffer),
                request.pNewCommandBuffer);
            context.pAllocationList = request.pNewAllocationList;
        }
        return result;
    }

    // Answers null when the call fails.
    uint32_t* Map(D3DKMT_HANDLE& handle, UINT flags) {
        D3DDDICB_LOCK request = {
            handle, 0, 0, nullptr, nullptr, {flags | D3DDDICB_LOCKFLAGS::LockEntire}, 0};
        calls.pfnLockCb(device, &request);
        handle = request.hAllocation;
        return static_cast<uint32_t*>(request.pData);
    }

    HRESULT Unmap(D3DKMT_HANDLE handle) {
        const D3DDDICB_UNLOCK request = {1, &handle};
        return calls.pfnUnlockCb(device, &request);
    }

    // As the GPU sees it.
    uint32_t FirstWordOf(D3DKMT_HANDLE handle, size_t offset = 0) const {
        uint32_t word = 0;
        std::memcpy(&word, &kernel.FindAllocation(handle)->Bytes()[offset], sizeof word);
        return word;
    }

    // Has to be declared before the two members below, which are initialised from it.
    sim::CKernelMode kernel{sim::kGeneration7};
    const D3DDDI_DEVICECALLBACKS& calls = kernel.DeviceCallbacks();
    const HANDLE device = kernel.DeviceHandle();
    D3DDDICB_CREATECONTEXT context = {}; // that submits
    D3DDDICB_CREATECONTEXT other = {};
    std::vector<std::string> faults;
};

TEST_F(KernelMode, ALaggingBatchRunsOnlyWhenItIsAwaited) {
    kernel.execution = sim::EExecution::Lagging;
    kernel.lag = 2;
    D3DKMT_HANDLE first = Allocate(), second = Allocate();
    Submit(first, 1);
    Submit(second, 2);
    // Two batches may lag, so neither has run yet. A lock that must not wait fails, one that
    // ignores the batches sees the old content, and a plain lock makes the batch run first.
    EXPECT_EQ(Map(first, Lock::DonotWait), nullptr);
    EXPECT_NE(*Map(first, Lock::IgnoreSync), 1u);
    EXPECT_EQ(*Map(first, 0), 1u);

    const uint32_t* value = Map(second, Lock::IgnoreSync);
    // Now the batches that write 2 and 3 are pending, which the lag of two still allows. The next
    // submission would make three, so the oldest runs and 2 appears without another lock.
    Submit(first, 3);
    EXPECT_NE(*value, 2u);
    Submit(first, 4);
    EXPECT_EQ(*value, 2u);
}

TEST_F(KernelMode, ADiscardingLockLeavesTheOldMemoryToItsBatch) {
    kernel.execution = sim::EExecution::Lagging;
    D3DKMT_HANDLE old = Allocate(), fresh = old;
    Submit(old, 1);
    // The batch that writes 1 is still pending, so the lock hands out other memory and changes the
    // handle in `fresh`. The late write then lands in the old memory and the 7 survives.
    uint32_t* value = Map(fresh, Lock::Discard);
    *value = 7;
    kernel.Finish();
    EXPECT_EQ(*value, 7u);
    EXPECT_EQ(FirstWordOf(old), 1u);
    // Both memories belong to one allocation and are counted once.
    EXPECT_EQ(kernel.CountAllocations(), 1u);
}

TEST_F(KernelMode, DiscardedMemoryIsFreeWhenItsUserHasSubmitted) {
    D3DKMT_HANDLE buffer = Allocate();
    const D3DKMT_HANDLE first = buffer, unrelated = Allocate();
    Submit(buffer, 1);
    Map(buffer, Lock::Discard);
    // What the user is writing still names the first.
    std::swap(context, other);
    // A submission from the other context says nothing about the commands that the first context
    // is still writing, so the first memory must not come back at the next discard.
    Submit(unrelated, 2);
    Map(buffer, Lock::Discard);
    EXPECT_NE(buffer, first);
    std::swap(context, other);
    // Now the context that used the first memory has submitted. The discard below can take up old
    // memory again, which shows in a handle smaller than the newest.
    Submit(buffer, 3);
    const D3DKMT_HANDLE newest = buffer;
    Map(buffer, Lock::Discard);
    EXPECT_LT(buffer, newest);
}

TEST_F(KernelMode, ASurfaceIsPresentedAsWhoeverDrewItLeftIt) {
    kernel.execution = sim::EExecution::Lagging;
    const D3DKMT_HANDLE surface = Allocate();
    Submit(surface, 5);
    D3DDDICB_PRESENT present = {};
    present.hSrcAllocation = surface;
    // The batch came from one context and the present comes from the other. The pending batch must
    // run all the same, or the screen would show the surface without the 5.
    present.hContext = other.hContext;
    EXPECT_EQ(calls.pfnPresentCb(device, &present), S_OK);
    EXPECT_EQ(kernel.Screen().At(0, 0), 5u);
}

TEST_F(KernelMode, DiscardedBatchesStillComplete) {
    kernel.execution = sim::EExecution::Discarding;
    D3DKMT_HANDLE record = Allocate();
    Submit(record, 5);
    // The closing write arrives even though batches are discarded, so a driver that waits for such
    // a value does not wait forever.
    EXPECT_EQ(*Map(record, 0), 5u);
}

TEST_F(KernelMode, TheApertureShowsTilesRowByRow) {
    D3DKMT_HANDLE tiled = Allocate(sim::SAllocationRecord::kTiledY);
    // Word 64 + 4 is byte 16 of row 1, as a row has 64 words. In memory a Y tile is made of
    // columns 16 bytes wide and 32 rows high, so the same word lies one column (512 bytes) and one
    // row (16 bytes) further on.
    Map(tiled, Lock::AcquireAperture)[64 + 4] = 0xABCD;
    EXPECT_EQ(Unmap(tiled), S_OK);
    EXPECT_EQ(FirstWordOf(tiled, 512 + 16), 0xABCDu);
}

TEST_F(KernelMode, TheChosenCallbackFails) {
    // Counts allocations alone: the submission between them succeeds and does not use up the
    // second place. The third allocation works again, so the failure comes once.
    kernel.FailCallback(2, sim::ECallback::Allocate);
    const D3DKMT_HANDLE first = Allocate();
    EXPECT_EQ(Submit(first, 1), S_OK);
    EXPECT_EQ(Allocate(), 0u);
    EXPECT_NE(Allocate(), 0u);
    EXPECT_TRUE(kernel.StopFailingCallbacks());
}

TEST_F(KernelMode, ReportsWhatAMachineWouldNotForgive) {
    const D3DKMT_HANDLE handle = Allocate();
    EXPECT_EQ(Unmap(handle), E_INVALIDARG);
    const D3DDDICB_DEALLOCATE request = {nullptr, 1, &handle};
    // Freeing an unlocked allocation is no fault. The two faults below come from the unlock before
    // it and the submission after it, in that order.
    EXPECT_EQ(calls.pfnDeallocateCb(device, &request), S_OK);
    EXPECT_EQ(Submit(handle, 1), E_INVALIDARG);
    EXPECT_THAT(std::exchange(faults, {}),
        ElementsAre(HasSubstr("was not locked"), HasSubstr("no longer")));
}

TEST_F(KernelMode, RefusesTheLocksThatThePlatformForbids) {
    constexpr UINT kAperture = Lock::AcquireAperture | Lock::UseAlternateVA;
    constexpr uint32_t kShared = 0x100;
    // Each row breaks a single rule, because the check below wants exactly one fault. The shared
    // bit is carried in the same word as the placement.
    const std::tuple<uint32_t, UINT, const char*> cases[] = {
        {sim::SAllocationRecord::kLinear, Lock::ReadOnly | Lock::WriteOnly, "only to read"},
        {sim::SAllocationRecord::kTiledY, kAperture | Lock::IgnoreSync, "does not synchronise"},
        {sim::SAllocationRecord::kLinear, Lock::UseAlternateVA, "without an aperture"},
        {sim::SAllocationRecord::kTiledY, 0, "moves it"},
        {sim::SAllocationRecord::kLinear, Lock::NoExistingReference, "without a discard"},
        {sim::SAllocationRecord::kLinear | kShared, Lock::Discard, "other processes share"},
    };
    for (const auto& [placement, flags, fault] : cases) {
        D3DKMT_HANDLE handle = Allocate(placement);
        EXPECT_EQ(Map(handle, flags), nullptr);
        EXPECT_THAT(std::exchange(faults, {}), ElementsAre(HasSubstr(fault)));
    }
    D3DKMT_HANDLE tiled = Allocate(sim::SAllocationRecord::kTiledY);
    EXPECT_NE(Map(tiled, kAperture), nullptr);
    // Plain locks of one allocation may overlap, as the test of lagging batches does, but a second
    // one through the aperture is refused while the first is held.
    EXPECT_EQ(Map(tiled, kAperture), nullptr);
    EXPECT_THAT(std::exchange(faults, {}), ElementsAre(HasSubstr("a second lock")));
}

TEST_F(KernelMode, NamesTheRuleThatACallBreaks) {
    D3DKMT_HANDLE handle = Allocate();
    // The call is made while the arguments are evaluated, so its fault is already recorded when
    // the body runs. Taking the faults out lets the next refusal start from an empty list.
    const auto expectRefusal = [&](const char* rule, HRESULT answer) {
        EXPECT_EQ(answer, E_INVALIDARG) << rule;
        EXPECT_THAT(std::exchange(faults, {}), ElementsAre(HasSubstr(rule)));
    };
    D3DDDICB_SETDISPLAYMODE mode = {handle, 0};
    expectRefusal("not its primary", calls.pfnSetDisplayModeCb(device, &mode));
    D3DDDICB_PRESENT present = {handle, handle, context.hContext, 0, {}};
    expectRefusal("onto itself", calls.pfnPresentCb(device, &present));
    // The question for the rotation needs the hardware.
    uint32_t question[10] = {sizeof question - 16, 0, 4, 0};
    const D3DDDICB_ESCAPE escape = {nullptr, {0}, question, sizeof question, nullptr};
    expectRefusal("with code 4", calls.pfnEscapeCb(kernel.AdapterHandle(), &escape));

    EXPECT_NE(Map(handle, 0), nullptr);
    const D3DDDICB_DEALLOCATE request = {nullptr, 1, &handle};
    expectRefusal("still locked", calls.pfnDeallocateCb(device, &request));
    // A refused call changes nothing: the allocation is still locked and can be unlocked here
    // afterwards, and then the same deallocation succeeds. The thread is joined at once because it
    // writes to `faults`, which has no lock.
    std::thread([&] { expectRefusal("thread of the driver's own", Unmap(handle)); }).join();
    EXPECT_EQ(Unmap(handle), S_OK);
    EXPECT_EQ(calls.pfnDeallocateCb(device, &request), S_OK);
}

} // namespace
