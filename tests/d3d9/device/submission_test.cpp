// The device's services to those who write command buffers.
#include "d3d9/device/adapter/adapter.h"
#include "d3d9/device/context/own_resources.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_lifetime.h"
#include "support/driver/driver_test.h"

namespace D3d {
namespace {

using testing::ElementsAre;
using Client = ECommandBufferClient;

// What the kernel-mode driver was asked, where the simulator keeps no record.
std::vector<UINT> lockFlags;
// The callbacks below are plain function pointers without captures, so what they see has to be
// kept outside the fixture.
std::vector<D3DDDICB_RENDER> renders;
// While set, the render callback reports zero for the three new sizes, although the real call has
// succeeded.
bool hidesSizes = false;
// The first 16 bytes of private data passed with the latest context creation, recorded even if
// that creation fails.
std::array<uint8_t, 16> contextData;

// Opens a device whose lock, render and context callbacks record their arguments and then pass the
// call on. Each test gets a second GPU context in slot 1, apart from the main one, and writes its
// command buffers there.
class Submission : public AdapterTest {
protected:
    Submission() {
        // Static, because a lambda without captures can still use it.
        static const D3DDDI_DEVICECALLBACKS& real = kernel.DeviceCallbacks();
        D3DDDI_DEVICECALLBACKS callbacks = real;
        callbacks.pfnLockCb = [](HANDLE device, D3DDDICB_LOCK* lock) {
            // Recorded before the call, so that refused locks are listed too.
            lockFlags.push_back(lock->Flags.Value);
            return real.pfnLockCb(device, lock);
        };
        callbacks.pfnRenderCb = [](HANDLE device, D3DDDICB_RENDER* render) {
            // Copied before the real call, which writes its answer into the same structure. The
            // tests thus see the sizes that were asked for.
            renders.push_back(*render);
            const HRESULT result = real.pfnRenderCb(device, render);
            if (hidesSizes)
                render->NewCommandBufferSize = render->NewAllocationListSize =
                    render->NewPatchLocationListSize = 0;
            return result;
        };
        callbacks.pfnCreateContextCb = [](HANDLE device, D3DDDICB_CREATECONTEXT* call) {
            std::memcpy(contextData.data(), call->pPrivateDriverData, sizeof contextData);
            return real.pfnCreateContextCb(device, call);
        };

        adapter = LH_D3DADAPTER::Open(
            {kernel.AdapterHandle(), 9, 16, &kernel.AdapterCallbacks(), nullptr, 0});
        D3DDDIARG_CREATEDEVICE arguments = {};
        arguments.hDevice = kernel.DeviceHandle();
        arguments.pCallbacks = &callbacks;
        EXPECT_EQ(LH_D3DDEVICE::Create(*adapter, arguments, device), S_OK);
        EXPECT_EQ(device->CreateGpuContext(1, second), S_OK);
        device->SetGpuContextIndex(1, second);
        // Sends whatever the setup left behind. The records are emptied after it, so the tests
        // count only their own calls.
        EXPECT_TRUE(device->Flush());
        lockFlags.clear();
        renders.clear();
    }
    ~Submission() override {
        // The device goes first, since it was created on the adapter.
        EXPECT_EQ(LH_D3DDEVICE::Destroy(*device), S_OK);
        delete adapter;
    }

    // A submission ends the client's hold on the context, so tests call this again before each new
    // batch.
    SGpuContext& TakeSecond() {
        device->SetCommandBufferClient(second, Client::Media);
        return *device->GetGpuContext(second);
    }

    LH_D3DADAPTER* adapter = nullptr;
    LH_D3DDEVICE* device = nullptr;
    uint32_t second = 0;
};
INSTANTIATE_TEST_SUITE_P(, Submission, testing::Values(sim::kGeneration6), NameOfGeneration);

TEST_P(Submission, ReservesUpToTheSpareBytesBeforeTheTail) {
    SGpuContext& context = *device->GetGpuContext(second);
    // Without a client the context gives out neither space nor list entries.
    EXPECT_EQ(context.ReserveSpace(4), nullptr);
    EXPECT_FALSE(context.SetAllocationListEntry(0, 0, false));
    EXPECT_FALSE(device->SetCommandBufferClient(second, Client::VideoProcessing));
    EXPECT_TRUE(device->SetCommandBufferClient(second, Client::Media));
    EXPECT_FALSE(device->SetCommandBufferClient(second, Client::Media));

    ASSERT_TRUE(context.SetReservedSize(0x1000));
    EXPECT_EQ(context.GetReservedArea(), context.GetBase() + 0xF000);
    // The tail of 0x1000 bytes leaves 0xF000, of which 128 are kept spare. One byte more than
    // 0xF000 - 128 is therefore refused, and exactly that many fit.
    EXPECT_EQ(context.ReserveSpace(0xF000 - 127), nullptr);
    EXPECT_EQ(context.ReserveSpace(0xF000 - 128), context.GetBase());
    // More than the 0xF000 - 128 bytes taken, so nothing is returned and the free space stays 0.
    context.ReturnSpace(0xF000);
    EXPECT_EQ(context.GetFreeSpace(), 0);
    context.ReturnSpace(8);
    EXPECT_EQ(context.GetFreeSpace(), 8);

    // The larger tail leaves 0xE000 bytes, and more than that is already in use, so not even four
    // bytes are to be had.
    context.SetReservedSize(0x2000);
    EXPECT_EQ(context.ReserveSpace(4), nullptr);
    EXPECT_FALSE(context.SetReservedSize(0x10000));
    // The entries count from 0, so this index is one past the last.
    EXPECT_FALSE(context.SetAllocationListEntry(context.GetSizes().allocationList, 1, false));
}

TEST_P(Submission, AsksForLargerBuffersForOneClient) {
    // An empty buffer is nothing that the video engine could run.
    kernel.execution = sim::EExecution::Discarding;
    // There is no client yet: the call succeeds, but it neither submits nor changes a size.
    EXPECT_TRUE(device->SubmitCommandBuffer(second, false, {.commandBuffer = 0x20000}));
    SGpuContext& context = TakeSecond();
    // The same holds for an empty buffer as long as the second argument is false; with true it is
    // sent, as below.
    EXPECT_TRUE(device->SubmitCommandBuffer(second, false));
    EXPECT_TRUE(renders.empty());

    EXPECT_TRUE(device->SubmitCommandBuffer(second, true, {.commandBuffer = 0x20000}));
    ASSERT_EQ(renders.size(), 1u);
    // 0xD asks for a new size of the command buffer (1) and of the patch list (4) and marks the
    // rendering as null (8). The allocation list's bit, 2, is absent.
    EXPECT_EQ(renders[0].Flags.Value, 0xDu);
    // Equal to 0x20000 / 12, rounded down.
    EXPECT_EQ(renders[0].NewPatchLocationListSize, 10922u);
    EXPECT_EQ(context.GetSizes(Client::Media).commandBuffer, 0x20000u);
    // The new size belongs to the client that asked; another client of the same context keeps its
    // own.
    EXPECT_EQ(context.GetSizes(Client::Overlay).commandBuffer, 0x10000u);
    EXPECT_FALSE(context.HasClient());
    EXPECT_EQ(device->GetSubmissionCount(second), 1u);
}

TEST_P(Submission, KeepsItsBuffersAndTheirSizesAfterARefusal) {
    SGpuContext& context = TakeSecond();
    uint8_t* const buffer = context.ReserveSpace(16);
    // The next render call fails, and with it the request for a larger buffer.
    kernel.FailCallback(1, sim::ECallback::Render);
    EXPECT_FALSE(device->SubmitCommandBuffer(second, false, {.commandBuffer = 0x40000}));
    EXPECT_EQ(device->GetSubmissionCount(second), 0u);
    EXPECT_EQ(TakeSecond().GetSizes().commandBuffer, 0x10000u);
    // The same address as before: the refused batch is dropped, and writing starts at the front of
    // the old buffer.
    EXPECT_EQ(context.ReserveSpace(16), buffer);
}

// The old ones are the runtime's again, whatever it says of the new.
TEST_P(Submission, TakesNewBuffersWithoutTheirSizes) {
    kernel.execution = sim::EExecution::Discarding;
    hidesSizes = true;
    // The second round works in the buffers that the first submission brought back, with the sizes
    // known from before.
    for (int batch = 0; batch < 2; ++batch) {
        SGpuContext& context = TakeSecond();
        const SBufferSizes sizes = context.GetSizes();
        EXPECT_EQ(sizes.commandBuffer, 0x10000u);
        std::memset(context.ReserveSpace(16), 0, 16);
        // Writing the last allocation entry, and below it the whole patch list, shows that the
        // kept sizes fit the new buffers.
        EXPECT_TRUE(context.SetAllocationListEntry(sizes.allocationList - 1, 0, false));
        const std::vector<D3DDDI_PATCHLOCATIONLIST> patches(sizes.patchList);
        EXPECT_TRUE(context.SetPatchLocationList(patches.data(), patches.size()));
        // The blank patches were only there to be written; the count goes back to 0 so that they
        // are not submitted.
        context.patchLocationsUsed = 0;
        EXPECT_TRUE(device->SubmitCommandBuffer(second, true));
    }
    // Lives outside the fixture and would otherwise carry over into the next test.
    hidesSizes = false;
}

TEST_P(Submission, DestroysOnlyTheGpuContextOfTheSlot) {
    device->DestroyGpuContext(kOverlaySlot);
    device->DestroyGpuContext(1);
    // Destroying the slot's context again must do no harm, and the main context has to survive all
    // three calls.
    device->DestroyGpuContext(1);
    EXPECT_NE(device->GetGpuContextHandle(kMainGpuContext), nullptr);
    EXPECT_EQ(device->GetGpuContextHandle(second), nullptr);

    // Makes the process look like the desktop window manager. Byte 13 of the private data is 0
    // from the setup and becomes 1 for a context created after this.
    sim::SetExecutable(R"(C:\Windows\DWM.exe)");
    for (const char* module : {"dwmredir.dll", "dwmcore.dll", "dwm.exe"})
        sim::AddModule(module, {}, true);
    EXPECT_EQ(contextData[13], 0);
    uint32_t index = 0;
    kernel.FailCallback(1);
    EXPECT_EQ(device->CreateGpuContext(4, index), E_OUTOFMEMORY);
    EXPECT_EQ(device->CreateGpuContext(4, index), S_OK);
    // The index freed above is given out again, and the failed attempt has not used it up.
    EXPECT_EQ(index, second);
    EXPECT_EQ(contextData[13], 1);
}

TEST_P(Submission, TriesALockOnceMore) {
    D3DRESOURCE* buffer = CreateOwnResource(*device,
        {.format = D3DDDIFMT_VERTEXDATA, .width = 64, .flags = D3DDDI_RESOURCEFLAGS::VertexBuffer});
    D3DKMT_HANDLE handle = buffer->GetFirstSubresource().GetAllocationHandle();
    // Creating the buffer may have locked it as well; only the locks from here on are compared.
    lockFlags.clear();
    const auto lockAfter = [&](HRESULT failure, uint32_t flags) {
        // Only the next lock fails, so a second try can succeed.
        kernel.FailCallback(1, sim::ECallback::Lock, failure);
        return device->LockAllocation(handle, flags) && device->UnlockAllocation(handle);
    };
    EXPECT_FALSE(lockAfter(D3DERR_WASSTILLDRAWING, kLockReadOnly));
    EXPECT_FALSE(lockAfter(E_FAIL, kLockDoNotWait));
    // Tried again because the failure says the allocation is still in use and the caller did not
    // want to wait. The two calls before lack one of these conditions each and are not repeated.
    EXPECT_TRUE(lockAfter(D3DERR_WASSTILLDRAWING, kLockWriteOnly | kLockDoNotWait));
    // Fails both tries; there is no third, and the caller gets null.
    kernel.FailCallback(1, sim::ECallback::Lock, D3DERR_WASSTILLDRAWING, 2);
    EXPECT_EQ(device->LockAllocationDiscard(handle), nullptr);
    // One try each for the first two calls, then two pairs. The second try of a plain lock drops
    // 0xC, from 0x1E to 0x12; that of a discarding lock adds 0x100, from 0x92 to 0x192.
    EXPECT_THAT(lockFlags, ElementsAre(0x11, 0x1C, 0x1E, 0x12, 0x92, 0x192));
    DestroyResourceNow(buffer);
}

TEST_P(Submission, SignalsTheOverlaysSemaphoreOnce) {
    COverlaySync& overlay = device->GetOverlaySync();
    // The first attempt fails and must leave nothing behind that would keep the next from creating
    // the object.
    kernel.FailCallback(1);
    EXPECT_FALSE(overlay.CreateOverlaySyncObject());
    EXPECT_TRUE(overlay.CreateOverlaySyncObject());
    // The object exists by now, so this call reports success without signalling a second time.
    EXPECT_TRUE(overlay.CreateOverlaySyncObject());
    EXPECT_EQ(kernel.Calls(sim::ECallback::SignalSemaphores), 1u);
}

} // namespace
} // namespace D3d
