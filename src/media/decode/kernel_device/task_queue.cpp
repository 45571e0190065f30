#include "media/decode/kernel_device/task_queue.h"

#include <atomic>

namespace Media {

namespace {

using V6HDL::EPostSync;

constexpr uint64_t kNotWritten = ~uint64_t{0};
constexpr uint32_t kKernelClient = 7;

// Two flushes behind the media objects: the first waits for them, the second writes the time.
constexpr SBatchFlush kWaitForThreads = {.renderTargetCache = true, .stalls = true};
constexpr SBatchFlush kWriteEndTime = {.stateCache = true,
    .constantCache = true,
    .vertexCache = true,
    .instructionCache = true,
    .stalls = true,
    .postSync = EPostSync::Timestamp};
constexpr uint32_t kFlushBytes = sizeof(V6HDL::FlushAndWrite);

} // namespace

HRESULT CTaskQueue::Initialize() {
    if (const HRESULT result =
            timeStamps_.CreateBuffer(hw_.GetDevice(), isTaken_.size() * sizeof(STimeStamps));
        result < 0)
        return result;
    timeStampLock_ = CResourceLock(timeStamps_, D3d::kLockDoNotWait);
    return timeStampLock_ ? S_OK : E_FAIL;
}

CTaskQueue::STimeStamps& CTaskQueue::GetTimeStamps(uint32_t slot) const {
    return reinterpret_cast<STimeStamps*>(timeStampLock_.GetBytes().data())[slot];
}

HRESULT CTaskQueue::EnqueueTask(STaskRequest& request) {
    return task_.SetupTask(request) ? Enqueue(request.kernels.taskId) : E_FAIL;
}

HRESULT CTaskQueue::EnqueueGroupTask(SGroupTaskRequest& request) {
    return task_.SetupGroupTask(request) ? Enqueue(request.kernels.taskId) : E_FAIL;
}

HRESULT CTaskQueue::Enqueue(uint32_t& taskId) {
    const uint32_t slot = std::ranges::find(isTaken_, false) - isTaken_.begin();
    if (slot == isTaken_.size() || !hw_.AssignMediaState())
        return E_FAIL;
    CBatchBuffer* batch = nullptr;
    const bool isSetUp = task_.HasGroups() || task_.GetWalk() ? task_.SetupKernels(nullptr)
                                                              : bool(batch = GetBatchBuffer());
    if (const HRESULT result = isSetUp ? SubmitTask(slot, batch) : E_FAIL; result < 0) {
        task_.DropKernels();
        return result;
    }
    isTaken_[taskId = slot] = true;
    return S_OK;
}

CBatchBuffer* CTaskQueue::GetBatchBuffer() {
    constexpr uint32_t kMostObjectBytes = 0x1000000 - 256;
    const STaskKey& key = task_.GetKey();
    if (key.objectBytes > kMostObjectBytes)
        return nullptr;
    bool isNew = false;
    batches_.BeginFrame();
    CBatchBuffer* batch = batches_.Get(hw_.GetDevice(), hw_.GetStateHeap(), key,
        key.objectBytes + 2 * kFlushBytes, [&](CBatchBuffer& written) {
            isNew = true;
            if (!task_.SetupKernels(&written))
                written.Fail();
            hw_.WritePipeControl(written, kWaitForThreads);
            hw_.WritePipeControl(written, kWriteEndTime);
        });
    return batch && (isNew || task_.SetupKernels(nullptr)) ? batch : nullptr;
}

void CTaskQueue::WriteFlush(CCommandBuffer& commands, EFlushMode mode) const {
    hw_.AddPipeControl(commands, timeStamps_, 0, EPostSync::None, mode);
}

void CTaskQueue::WriteTimeStamp(CCommandBuffer& commands, uint32_t offset) const {
    WriteFlush(commands, EFlushMode::WriteCaches);
    hw_.AddPipeControl(commands, timeStamps_, offset, EPostSync::Timestamp, EFlushMode::ReadCaches);
}

HRESULT CTaskQueue::SubmitTask(uint32_t slot, CBatchBuffer* batch) {
    const uint32_t start = slot * sizeof(STimeStamps);
    const uint32_t end = start + offsetof(STimeStamps, end);
    GetTimeStamps(slot) = {kNotWritten, kNotWritten};
    hw_.GetDevice().workloadTag.submissionCount = 0;
    hw_.GetOsInterface().SetStatusWord(kKernelClient, 0);

    CCommandBuffer commands = hw_.GetOsInterface().GetCommandBuffer();
    hw_.AddStateHeapHeader(commands);
    WriteTimeStamp(commands, start);
    hw_.AddSyncTagWrite(commands);
    hw_.EnableCacheConfig(true);
    hw_.ProgramCacheConfig(commands, hw_.kDefaultCacheConfig);
    WriteFlush(commands, EFlushMode::WriteCaches);
    WriteFlush(commands, EFlushMode::ReadCaches);
    hw_.AddPipelineSelect(commands);
    hw_.AddStateBaseAddress(commands);
    hw_.AddSurfaceStates(commands);
    hw_.EmitVfeState(commands);
    hw_.EmitCurbeLoad(commands);
    hw_.EmitInterfaceDescriptorLoad(commands);

    // The GPU doesn't return from a batch, so the batch writes the end time itself.
    if (batch) {
        hw_.AddPrivateStateCommand(
            commands, *batch, task_.GetKey().objectBytes + kFlushBytes, timeStamps_, end, true);
        hw_.AddBatchBufferStart(commands, *batch);
    } else {
        if (task_.HasGroups())
            hw_.EmitGpgpuWalker(commands, task_.GetLastDescriptor());
        else
            hw_.EmitMediaObjectWalker(commands, task_.GetLastDescriptor(), *task_.GetWalk());
        WriteTimeStamp(commands, end);
    }
    return hw_.Submit(commands, batch);
}

HRESULT CTaskQueue::QueryTaskStatus(STaskStatusRequest& request) {
    using enum STaskStatusRequest::EStatus;
    if (request.taskId >= isTaken_.size() || !isTaken_[request.taskId])
        return E_FAIL;
    STimeStamps& stamps = GetTimeStamps(request.taskId);
    const uint64_t start = std::atomic_ref(stamps.start).load();
    const uint64_t end = std::atomic_ref(stamps.end).load();
    request.status = start == kNotWritten ? Queued : end == kNotWritten ? Running : Done;
    request.nanoseconds = request.status == Done ? hw_.ConvertTicksToTime(end - start) : -1;
    isTaken_[request.taskId] = request.status != Done;
    return S_OK;
}

} // namespace Media
