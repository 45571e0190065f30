// The tasks that a client has enqueued and not yet seen done. The queue submits each task between
// two time stamps, which tell how far the GPU has come with it, and keeps the batches of media
// objects.
#pragma once

#include <array>

#include "media/decode/kernel_device/task.h"
#include "media/hw/common/batch_cache.h"

namespace Media {

class CTaskQueue {
public:
    CTaskQueue(MediaHwInterface& hw, const CKernelResources& resources)
        : hw_(hw), task_(hw, resources) {}

    HRESULT Initialize();

    // After a failure nothing is submitted and no slot is taken.
    HRESULT EnqueueTask(STaskRequest& request);
    HRESULT EnqueueGroupTask(SGroupTaskRequest& request);
    // Once it has answered that a task is done, the task's slot is free.
    HRESULT QueryTaskStatus(STaskStatusRequest& request);

private:
    struct STimeStamps {
        uint64_t start;
        uint64_t end;
    };

    HRESULT Enqueue(uint32_t& taskId);
    // Answers the batch with the task's media objects, and also sets its kernels up. Null on
    // failure.
    CBatchBuffer* GetBatchBuffer();
    HRESULT SubmitTask(uint32_t slot, CBatchBuffer* batch);
    void WriteTimeStamp(CCommandBuffer& commands, uint32_t offset) const;
    void WriteFlush(CCommandBuffer& commands, EFlushMode mode) const;
    STimeStamps& GetTimeStamps(uint32_t slot) const;

    MediaHwInterface& hw_;
    CKernelTask task_;
    CBatchCache<STaskKey, kKernelLimits.tasks + 1> batches_;
    COwnedSurface timeStamps_;
    CResourceLock timeStampLock_;
    std::array<bool, kKernelLimits.tasks> isTaken_{};
};

} // namespace Media
