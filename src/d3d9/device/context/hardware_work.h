// How the front end calls the hardware layer when the call may write commands.
#pragma once

#include <cstdint>

#include "d3d9/device/context/device_context.h"
#include "d3d9/device/device.h"
#include "dovr3d/base/result.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "platform/results.h"

namespace D3d {

// Attempts enough for a full command buffer and each of the heaps that may run over in turn.
inline constexpr uint32_t kHardwareAttempts = 8;

// Takes the command buffer for the 3D pipeline. True when somebody else had it, or it is a new one.
inline bool AcquireCommandBuffer(LH_D3DCONTEXT& context) {
    return context.GetHardwareContext().GetCommandTransport()->AcquireCommandBuffer();
}
// Flushes or frees what the failure asks for. False when another attempt cannot help.
bool RecoverFrom(LH_D3DCONTEXT& context, uint32_t failure);

// Repeats the work, which answers a result word, until it succeeds. Answers its last result; what
// was written before may be lost all the same, see CBatchWatch.
template <class Work>
uint32_t RunHardwareWork(
    LH_D3DCONTEXT& context, Work&& work, uint32_t attempts = kHardwareAttempts) {
    uint32_t result = 0;
    do {
        AcquireCommandBuffer(context);
        result = work();
    } while (!Dovr3D::Succeeded(result) && RecoverFrom(context, result) && --attempts);
    return result;
}

// Tells whether a batch was lost while this object lived.
//
// What a call answers with success must be there. The GPU may do its part in several batches, and
// one that is refused takes the call's first steps along, whatever the last ones say. So a call
// that has lost a batch on its way has not succeeded. Only draws have nobody to tell.
class CBatchWatch {
public:
    explicit CBatchWatch(const LH_D3DDEVICE& device)
        : gpu_(*device.GetGpuContext(kMainGpuContext)), lostBefore_(gpu_.lostBatchCount) {}
    bool HasLostBatch() const { return gpu_.lostBatchCount != lostBefore_; }

private:
    const SGpuContext& gpu_;
    const uint32_t lostBefore_;
};

// Does the work of an entry that answers for what the GPU does.
template <class Work>
[[nodiscard]] HRESULT FailIfBatchIsLost(const LH_D3DDEVICE& device, Work&& work) {
    const CBatchWatch batches(device);
    const HRESULT result = work();
    return result >= 0 && batches.HasLostBatch() ? E_OUTOFMEMORY : result;
}

// Submits the work, and repeats it if that fails. For copies of what the processor has written:
// nobody would copy that again.
template <class Work>
[[nodiscard]] HRESULT SubmitForGood(LH_D3DDEVICE& device, Work&& work) {
    constexpr uint32_t kAttempts = 2;
    HRESULT result = E_FAIL;
    for (uint32_t attempt = 0; result < 0 && attempt < kAttempts; ++attempt) {
        result = FailIfBatchIsLost(device, [&] {
            const HRESULT drawn = work();
            return device.Flush() ? drawn : E_OUTOFMEMORY;
        });
    }
    return result;
}

// While a CStatisticsPause lives, no query counts what the driver draws for itself.
class CStatisticsPause {
public:
    explicit CStatisticsPause(LH_D3DCONTEXT& context)
        : context_(context), wereEnabled_(context.GetStatisticsEnable()) {
        context.SetStatisticsEnable(false);
    }
    ~CStatisticsPause() { context_.SetStatisticsEnable(wereEnabled_); }
    CStatisticsPause(const CStatisticsPause&) = delete;
    CStatisticsPause& operator=(const CStatisticsPause&) = delete;

private:
    LH_D3DCONTEXT& context_;
    const bool wereEnabled_;
};

} // namespace D3d
