#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <optional>
#include <set>

#include "simulator/eu/refusal.h"
#include "simulator/gpu/gpu.h"
#include "simulator/media/video_engine.h"
#include "simulator/runtime/kernel_mode.h"

namespace sim {
namespace {

using eu::Refuse;

constexpr uint32_t kFirstListSize = 256;
constexpr uint32_t kVideoNode = 1;

// Fills new command buffers. The binding tables at the end of a batch don't tell their length, and
// entries that an earlier batch has left behind them would pass for theirs.
constexpr int kUnwritten = 0xBE;

// A command buffer or list that the driver fills. It gets new memory with every submission, so that
// the sanitizers find a driver that keeps a pointer into the old memory.
template <class Element>
struct SMovingBuffer {
    std::unique_ptr<Element[]> elements;
    uint32_t size = 0;

    Element* Renew(uint32_t newSize, std::optional<int> filling = {}) {
        size = newSize;
        elements.reset(new Element[size]);
        if (filling)
            std::memset(static_cast<void*>(elements.get()), *filling, size * sizeof(Element));
        return elements.get();
    }

    std::span<const Element> First(uint32_t count) const {
        if (count > size)
            Refuse(count, " entries are submitted from a buffer of ", size);
        return {elements.get(), count};
    }
};

// Makes the write of a batch's last flush, which tells the driver that the batch has run.
void WriteCompletion(const SBatch& batch) {
    constexpr uint32_t kRecordAndFlush = 8;
    for (size_t end = batch.words.size(); end >= kRecordAndFlush; --end) {
        const uint32_t* words = &batch.words[end - kRecordAndFlush];
        const bool isFlush = words[0] == 0xFA000001 && words[3] == 0x7A000003;
        if (!isFlush || (words[4] >> 14 & 3) != 1 || words[2] != 0)
            continue;
        const std::span<uint8_t> record = batch.allocations.at(words[1] & 0xFFFF).bytes;
        if (!record.empty())
            std::atomic_ref(*reinterpret_cast<uint64_t*>(record.data()))
                .store(words[6] | uint64_t{words[7]} << 32, std::memory_order_release);
        return;
    }
}

} // namespace

struct CKernelMode::SContext {
    uint32_t node = 0;
    std::unique_ptr<CGpu> gpu;
    SMovingBuffer<uint32_t> commands;
    std::set<uint32_t> commandSizes; // every size that the command buffer has had, in words
    // The number of the last batch that has run, and those of all after it.
    std::deque<uint64_t> batches;
    SMovingBuffer<D3DDDI_ALLOCATIONLIST> allocations;
    SMovingBuffer<D3DDDI_PATCHLOCATIONLIST> patches;
};

struct CKernelMode::SQueuedBatch {
    std::shared_ptr<SContext> context;
    uint64_t number = 0;
    bool isForRenderCore = false;
    SBatch batch;
    std::vector<D3DDDI_PATCHLOCATIONLIST> patches;
    bool isForMediaEngine = false;
    std::vector<uint32_t> tail;
    uint32_t tailOffset = 0;
    std::vector<std::shared_ptr<CAllocation>> memory;
};

CKernelMode::SContext& CKernelMode::Context(HANDLE handle) const {
    const auto found = contexts_.find(handle);
    if (found == contexts_.end())
        Refuse("an unknown context");
    return *found->second;
}

HRESULT CKernelMode::CreateContext(D3DDDICB_CREATECONTEXT* request) {
    if (request->EngineAffinity || request->Flags.Value)
        Refuse("a context for engine ", request->EngineAffinity, ", flags ", request->Flags.Value);
    if (request->PrivateDriverDataSize != 16)
        Refuse("a context with ", request->PrivateDriverDataSize, " bytes of private data");
    const auto context = std::make_shared<SContext>();
    context->node = request->NodeOrdinal;
    context->gpu = std::make_unique<CGpu>(adapterBlock.Generation(), statistics_, onListing);
    request->hContext = context.get();
    request->pCommandBuffer = context->commands.Renew(firstCommandBufferSize / 4, kUnwritten);
    request->CommandBufferSize = 4 * context->commands.size;
    request->pAllocationList = context->allocations.Renew(kFirstListSize, 0);
    request->AllocationListSize = kFirstListSize;
    request->pPatchLocationList = context->patches.Renew(kFirstListSize);
    request->PatchLocationListSize = kFirstListSize;
    contexts_[request->hContext] = context;
    return S_OK;
}

HRESULT CKernelMode::DestroyContext(const D3DDDICB_DESTROYCONTEXT* request) {
    Context(request->hContext);
    queues.Finish(request->hContext);
    contexts_.erase(request->hContext);
    return S_OK;
}

HRESULT CKernelMode::Render(D3DDDICB_RENDER* request) {
    using F = D3DDDICB_RENDERFLAGS;
    SContext& context = Context(request->hContext);
    if (request->CommandLength % 4 || request->CommandOffset)
        Refuse(request->CommandLength, " bytes of commands at ", request->CommandOffset);
    // A batch without commands may only ask for other buffers, and must say that it is not to run.
    if (!request->CommandLength && !(request->Flags.Value & D3DDDICB_RENDERFLAGS::NullRendering))
        Refuse("an empty batch");
    if (request->BroadcastContextCount)
        Refuse("a batch for further contexts, though all adapters stand alone");
    Queue(context, *request);

    const UINT flags = request->Flags.Value;
    if (!(flags & F::ResizeCommandBuffer))
        request->NewCommandBufferSize = 4 * context.commands.size;
    request->NewCommandBufferSize =
        std::min(request->NewCommandBufferSize, largestCommandBufferSize);
    if (!(flags & F::ResizeAllocationList))
        request->NewAllocationListSize = context.allocations.size;
    if (!(flags & F::ResizePatchLocationList))
        request->NewPatchLocationListSize = context.patches.size;
    const bool isRead = execution != EExecution::Discarding;
    request->pNewCommandBuffer = context.commands.Renew(
        request->NewCommandBufferSize / 4, isRead ? std::optional(kUnwritten) : std::nullopt);
    request->pNewAllocationList = context.allocations.Renew(request->NewAllocationListSize, 0);
    request->pNewPatchLocationList = context.patches.Renew(request->NewPatchLocationListSize);

    GoOn();
    return S_OK;
}

void CKernelMode::GoOn() {
    queues.RunAhead(execution == EExecution::Lagging ? lag : 0);
}

bool CKernelMode::HasRun(const LastBatches& batches) const {
    return std::ranges::all_of(
        batches, [this](const auto& last) { return queues.HasRun(last.second); });
}

// Whether the context has run its first batch with at least this number. That batch holds the
// commands that the driver was writing when the next batch was to get this number.
bool CKernelMode::HasRunNext(const void* context, uint64_t number) const {
    const auto found = contexts_.find(const_cast<HANDLE>(context));
    if (found == contexts_.end())
        return true;
    const std::deque<uint64_t>& batches = found->second->batches;
    const auto next = std::ranges::lower_bound(batches, number);
    return next != batches.end() && queues.HasRun(*next);
}

void CKernelMode::WaitFor(const LastBatches& batches) {
    for (const auto& [context, batch] : batches)
        queues.RunUpTo(batch);
}

void CKernelMode::Queue(SContext& context, const D3DDDICB_RENDER& request) {
    const auto words = context.commands.First(request.CommandLength / 4);
    const auto listed = context.allocations.First(request.NumAllocations);
    const auto patches = context.patches.First(request.NumPatchLocations);
    const auto queued = std::make_shared<SQueuedBatch>();
    queued->context = contexts_.at(&context);
    queued->number = queues.SubmittedCount() + 1;
    queued->batch.words.assign(words.begin(), words.end());
    queued->patches.assign(patches.begin(), patches.end());
    // Batches for the video engine and overlays begin with other headers or have patch lists.
    queued->isForRenderCore = !words.empty() && words[0] == kBatchHeader && patches.empty();
    context.commandSizes.insert(context.commands.size);
    context.batches.push_back(queued->number);
    while (context.batches.size() > 1 && queues.HasRun(context.batches[1]))
        context.batches.pop_front();
    if (const int32_t tailSize = GetMediaTailSize(words, context.node); tailSize >= 0) {
        // When one part of the driver has the command buffer grow, another may still use the size
        // that it knows. The tail of its batch ends at that size, which is found by the batch's
        // last patch entry.
        uint32_t end = context.commands.size;
        if (!patches.empty()) {
            const uint32_t last =
                std::ranges::max(patches, {}, &D3DDDI_PATCHLOCATIONLIST::PatchOffset).PatchOffset /
                4;
            if (const auto size = context.commandSizes.upper_bound(last);
                last >= words.size() && size != context.commandSizes.end())
                end = std::min(end, *size);
        }
        const auto buffer = context.commands.First(end);
        const auto tail = buffer.last(std::min<size_t>(tailSize / 4, buffer.size()));
        queued->isForMediaEngine = true;
        queued->tail.assign(tail.begin(), tail.end());
        queued->tailOffset = buffer.size_bytes() - tail.size_bytes();
    }

    for (const D3DDDI_PATCHLOCATIONLIST& patch : patches) {
        if (patch.AllocationIndex >= listed.size() || !listed[patch.AllocationIndex].hAllocation)
            Refuse("a patch location for entry ", patch.AllocationIndex, " of ", listed.size());
        if (patch.PatchOffset % 4 || patch.PatchOffset / 4 >= context.commands.size)
            Refuse("a patch location at ", patch.PatchOffset);
        if (patch.SlotId >> 24)
            Refuse("a patch location for slot ", patch.SlotId);
        // The offset may be the buffer's size: the end of a buffer is an address, too.
        if (patch.AllocationOffset >
            Allocation(listed[patch.AllocationIndex].hAllocation).Bytes().size())
            Refuse("a patch location for offset ", patch.AllocationOffset, " of an allocation");
    }

    std::vector<uint64_t> earlier;
    for (const D3DDDI_ALLOCATIONLIST& entry : listed) {
        SListedMemory& memory = queued->batch.allocations.emplace_back();
        if (entry.Value & ~UINT{D3DDDI_ALLOCATIONLIST::WriteOperation})
            Refuse("an allocation is listed with flags ", entry.Value);
        if (!entry.hAllocation)
            continue;
        CAllocation& allocation = Allocation(entry.hAllocation);
        memory = {allocation.Address(), allocation.Bytes(),
            (entry.Value & D3DDDI_ALLOCATIONLIST::WriteOperation) != 0};
        if (adapterBlock.OrdersContextsByAllocation()) {
            for (const auto& [other, batch] :
                memory.isWritten ? allocation.lastUses : allocation.lastWrites) {
                if (other != &context)
                    earlier.push_back(batch);
            }
        }
        allocation.lastUses[&context] = queued->number;
        if (memory.isWritten)
            allocation.lastWrites[&context] = queued->number;
        queued->memory.push_back(allocations_.at(entry.hAllocation));
    }
    if (request.Flags.Value & D3DDDICB_RENDERFLAGS::NullRendering)
        queued->isForRenderCore = queued->isForMediaEngine = false;
    if (keepsSubmissions) {
        submissions_.push_back({context.node, queued->batch.words, {listed.begin(), listed.end()},
            {patches.begin(), patches.end()}});
    }
    queues.Submit(
        &context, [this, queued] { RunBatch(*queued); }, std::move(earlier));
    ++statistics_.batches;
    statistics_.commandBytes += request.CommandLength;
}

void CKernelMode::Finish() {
    const std::lock_guard lock(mutex_);
    queues.Finish();
}

void CKernelMode::RunBatch(const SQueuedBatch& queued) {
    if (queued.isForRenderCore)
        Run(queued);
    else if (queued.isForMediaEngine && execution != EExecution::Discarding)
        RunOnMediaEngine(queued);
    else if (queued.context->node == kVideoNode && execution != EExecution::Discarding)
        RunOnVideoEngine(queued);
}

void CKernelMode::RunOnMediaEngine(const SQueuedBatch& queued) {
    for (const auto& allocation : queued.memory)
        allocation->TakeFromAperture();
    try {
        SMediaBatch batch = RunMediaBatch(
            {queued.batch, queued.patches, queued.tail, queued.tailOffset, queued.context->node,
                mediaGeneration ? mediaGeneration : adapterBlock.Generation(),
                adapterBlock.IsSet(38, 30), adapterBlock.IsSet(43, 21)},
            mediaRegisters);
        if (onMediaBatch)
            onMediaBatch(batch);
        if (keepsSubmissions)
            mediaBatches.push_back(std::move(batch));
    } catch (const eu::CRefusal& refusal) {
        Report("media batch " + std::to_string(queued.number) + ", " + refusal.what());
    }
    for (const auto& allocation : queued.memory)
        allocation->ShowInAperture();
}

void CKernelMode::RunOnVideoEngine(const SQueuedBatch& queued) {
    for (const auto& allocation : queued.memory)
        allocation->TakeFromAperture();
    try {
        CVideoEngine engine(queued.batch, adapterBlock.Generation(), videoErrors, mediaRegisters,
            leftData_, keepsSubmissions ? &videoCommands : nullptr);
        engine.Run(ReadVideoBatch(queued.batch, queued.patches));
    } catch (const eu::CRefusal& refusal) {
        Report("video batch " + std::to_string(queued.number) + ", " + refusal.what());
    }
    for (const auto& allocation : queued.memory)
        allocation->ShowInAperture();
}

void CKernelMode::Run(const SQueuedBatch& queued) {
    constexpr size_t kMostReported = 3;
    if (execution == EExecution::Discarding)
        return WriteCompletion(queued.batch);
    for (const auto& allocation : queued.memory)
        allocation->TakeFromAperture();
    // Since this context's last batch, other contexts may have drawn, so the GPU's state is
    // unknown.
    queued.context->gpu->ForgetState();
    std::vector<std::string> refusals;
    try {
        refusals = queued.context->gpu->Run(queued.batch);
    } catch (const eu::CRefusal& refusal) {
        refusals.push_back(refusal.what());
        WriteCompletion(queued.batch); // without this write the driver would wait for ever
    }
    for (const auto& allocation : queued.memory)
        allocation->ShowInAperture();
    refusals.resize(std::min(refusals.size(), kMostReported));
    for (const std::string& refusal : refusals)
        Report("batch " + std::to_string(queued.number) + ", " + refusal);
}

} // namespace sim
