// How the front end calls the hardware layer when the call may write commands.
#pragma once

#include <cstdint>

#include "d3d9/device/context/device_context.h"
#include "dovr3d/base/result.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"

namespace D3d {

// Enough for a full command buffer and each of the heaps that may run over in turn.
inline constexpr uint32_t kHardwareAttempts = 8;

// Takes the command buffer for the 3D pipeline; true when somebody else had it, or it is a new one.
inline bool AcquireCommandBuffer(LH_D3DCONTEXT& context) {
    return context.GetHardwareContext().GetCommandTransport()->AcquireCommandBuffer();
}
// Flushes or frees what the failure asks for. False when another attempt cannot help.
bool RecoverFrom(LH_D3DCONTEXT& context, uint32_t failure);

// Repeats the work, which answers a result word, until it succeeds. Answers its last result.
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

// What the driver draws for itself while this lives counts for no query.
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
