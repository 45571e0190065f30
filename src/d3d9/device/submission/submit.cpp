// The device's GPU contexts: making them, passing them between clients, and submitting their work.
#include <algorithm>

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/resource_cache.h"
#include "platform/process.h"
#include "platform/record_layout.h"
#include "platform/results.h"
#include "services/process_identity.h"

namespace D3d {
namespace {

using Flags = D3DDDICB_RENDERFLAGS;
using CSize = uint32_t SBufferSizes::*;

// A larger command buffer gets one patch location for so many bytes.
constexpr uint32_t kBytesPerPatchLocation = 12;

// What the kernel-mode driver is told with each GPU context.
struct SContextPrivateData {
    uint64_t reserved0;
    uint32_t processId;
    uint8_t processFlags;
    uint8_t isDesktopCompositor;
    uint16_t reserved14;
};
TESK_LAYOUT(SContextPrivateData, 16, (processId, 8), (processFlags, 12), (isDesktopCompositor, 13));

// The size that the most demanding client wants: the buffers are as large as that.
uint32_t GetLargest(const SGpuContext& context, CSize size) {
    return std::ranges::max(context.sizes, {}, size).*size;
}

// The size to ask the runtime for, or 0 when the buffer can stay as it is.
uint32_t RequestSize(SGpuContext& context, CSize size, const SBufferSizes& request) {
    if (!context.HasClient() || request.*size == 0)
        return 0;
    const uint32_t before = GetLargest(context, size);
    context.sizes[uint32_t(context.client)].*size = request.*size;
    const uint32_t after = GetLargest(context, size);
    return after != before ? after : 0;
}

void RequestSizes(SGpuContext& context, const SBufferSizes& request, D3DDDICB_RENDER& render) {
    if (const uint32_t size = RequestSize(context, &SBufferSizes::commandBuffer, request)) {
        render.Flags.Value |= Flags::ResizeCommandBuffer | Flags::ResizePatchLocationList;
        render.NewCommandBufferSize = size;
        render.NewPatchLocationListSize = size / kBytesPerPatchLocation;
    }
    if (const uint32_t size = RequestSize(context, &SBufferSizes::allocationList, request)) {
        render.Flags.Value |= Flags::ResizeAllocationList;
        render.NewAllocationListSize = size;
    }
    if (const uint32_t size = RequestSize(context, &SBufferSizes::patchList, request)) {
        render.Flags.Value |= Flags::ResizePatchLocationList;
        render.NewPatchLocationListSize = size;
    }
}

void TakeNextBuffers(SGpuContext& context, const D3DDDICB_RENDER& render, UINT resized,
    const SBufferSizes& sizesBefore, bool wasAccepted) {
    const auto take = [&]<class T>(T*& buffer, T* next, uint32_t nextSize, CSize size, UINT flag) {
        // A list that stays as long as it was may come back without its size. After a refusal the
        // size may still be the one that we asked for.
        const uint32_t sizeBefore = sizesBefore.*size;
        if (!next || !nextSize)
            nextSize = sizeBefore;
        else if (!wasAccepted)
            nextSize = std::min(nextSize, sizeBefore);
        if (next)
            buffer = next;
        if (resized & flag)
            context.sizes[uint32_t(context.client)].*size = nextSize;
        for (SBufferSizes& sizes : context.sizes)
            sizes.*size = std::min(sizes.*size, nextSize);
    };
    take(context.commandBuffer, static_cast<uint8_t*>(render.pNewCommandBuffer),
        render.NewCommandBufferSize, &SBufferSizes::commandBuffer, Flags::ResizeCommandBuffer);
    take(context.allocationList, render.pNewAllocationList, render.NewAllocationListSize,
        &SBufferSizes::allocationList, Flags::ResizeAllocationList);
    take(context.patchList, render.pNewPatchLocationList, render.NewPatchLocationListSize,
        &SBufferSizes::patchList, Flags::ResizePatchLocationList);
    context.Reset();
}

} // namespace

HRESULT LH_D3DDEVICE::CreateGpuContext(uint32_t node, uint32_t& index) {
    index = gpuContexts_.GetSize();
    // Indices that were given back are used again.
    for (uint32_t free = index; free-- > kMainGpuContext;) {
        if (!GetGpuContext(free))
            index = free;
    }
    auto* context = index < kMostGpuContexts ? new SGpuContext : nullptr;
    if (!context || !gpuContexts_.SetElement(index, context)) {
        delete context;
        return E_OUTOFMEMORY;
    }

    SContextPrivateData data{};
    data.processId = GetCurrentProcessId();
    data.isDesktopCompositor = IsDesktopCompositor();
    D3DDDICB_CREATECONTEXT call{};
    call.NodeOrdinal = node;
    call.pPrivateDriverData = &data;
    call.PrivateDriverDataSize = sizeof data;
    if (const HRESULT result = CreateContextCb(call); result < 0) {
        delete std::exchange(gpuContexts_.GetElement(index), nullptr);
        return result;
    }

    context->handle = call.hContext;
    context->commandBuffer = context->writePointer = static_cast<uint8_t*>(call.pCommandBuffer);
    context->allocationList = call.pAllocationList;
    context->patchList = call.pPatchLocationList;
    context->sizes.fill(
        {call.CommandBufferSize, call.AllocationListSize, call.PatchLocationListSize});
    return S_OK;
}

HRESULT LH_D3DDEVICE::DestroyGpuContextAt(uint32_t index) {
    if (!GetGpuContext(index))
        return S_OK;
    surfaceTurns_.ForgetGpuContext(index);
    SGpuContext* context = std::exchange(gpuContexts_.GetElement(index), nullptr);
    const HRESULT result = DestroyContextCb({context->handle});
    delete context;
    return result;
}

void LH_D3DDEVICE::DestroyGpuContext(uint32_t slot) {
    const uint32_t index = GetGpuContextIndex(slot);
    if (index == kMainGpuContext)
        return;
    DestroyGpuContextAt(index);
    std::ranges::replace(slots_, index, kMainGpuContext);
}

void LH_D3DDEVICE::SetGpuContextIndex(uint32_t slot, uint32_t index) {
    if (slot < kClientSlotCount)
        slots_[slot] = index;
}

bool LH_D3DDEVICE::SetCommandBufferClient(uint32_t index, ECommandBufferClient client) {
    SGpuContext* context = GetGpuContext(index);
    if (!context || context->client == client)
        return false;
    if (index == kMainGpuContext) {
        // This submits what the last client has written. If the runtime refuses that, the last
        // client has noted its loss (DropBatch), and the new one can begin.
        (void)FlushCommandBufferClient(client);
        return true;
    }
    if (client != ECommandBufferClient::Media && client != ECommandBufferClient::Overlay)
        return false;
    context->client = client;
    return true;
}

bool LH_D3DDEVICE::FlushCommandBufferClient(ECommandBufferClient client) {
    SGpuContext* context = GetGpuContext(kMainGpuContext);
    if (!context)
        return false;
    if (context->client == client)
        return true;
    // The media side submits what it writes here before its call returns.
    const bool isFinished = context->client == ECommandBufferClient::Graphics
                                ? context_ && context_->EndBatch()
                                : context->GetUsedSize() == 0;
    // Commands that a client could not submit must not go out with the next client's lists.
    context->Reset();
    context->client = client;
    return isFinished;
}

bool LH_D3DDEVICE::SubmitCommandBuffer(
    uint32_t index, bool isNullRendering, const SBufferSizes& request) {
    SGpuContext* context = GetGpuContext(index);
    if (!context)
        return false;
    const bool wantsSizes = context->HasClient() &&
                            (request.commandBuffer || request.allocationList || request.patchList);
    if (context->GetUsedSize() == 0 && !wantsSizes) {
        TrimResourceCache();
        return true;
    }

    D3DDDICB_RENDER render{};
    render.NumAllocations = context->allocationsUsed;
    render.hContext = context->handle;
    if (isNullRendering)
        render.Flags.Value = Flags::NullRendering;
    const SBufferSizes sizesBefore = {GetLargest(*context, &SBufferSizes::commandBuffer),
        GetLargest(*context, &SBufferSizes::allocationList),
        GetLargest(*context, &SBufferSizes::patchList)};
    RequestSizes(*context, request, render);
    const UINT resized = render.Flags.Value;

    ++context->renderCalls;
    const HRESULT answer = SendCommands({context->commandBuffer, context->GetUsedSize()},
        {context->patchList, context->patchLocationsUsed}, render);
    const bool isAccepted = answer == S_OK;
    TakeNextBuffers(*context, render, resized, sizesBefore, isAccepted);
    if (isAccepted)
        ++context->submissionCount;
    TrimResourceCache();
    return isAccepted;
}

// Every batch of every GPU context goes through here. A debugger stops at this function to save
// them (docs/first_machine.md), so it is neither inlined nor given other arguments.
[[gnu::noinline, gnu::used]] HRESULT LH_D3DDEVICE::SendCommands(std::span<const uint8_t> commands,
    std::span<const D3DDDI_PATCHLOCATIONLIST> patches, D3DDDICB_RENDER& render) const {
    // The runtime has lent the buffers itself. It is only told how much of them counts.
    render.CommandLength = commands.size();
    render.NumPatchLocations = patches.size();
    return RenderCb(render);
}

// A resource that cannot be given back is no failure of the batch.
void LH_D3DDEVICE::TrimResourceCache() {
    if (resourceCache_)
        resourceCache_->Trim();
}

} // namespace D3d
