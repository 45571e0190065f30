// How two GPU contexts take turns.
#pragma once

#include <utility>

#include "d3d9/device/submission/runtime_callbacks.h"

namespace D3d {

// A semaphore of the kernel that is signalled or not, and knows it. A wait for a signal that nobody
// has given would stop the GPU for good, so there is none, whatever the runtime refuses.
class CTurnSemaphore {
public:
    bool Create(const CRuntimeCallbacks& runtime, bool isSignalled) {
        handle_ = runtime.CreateSemaphore(1, isSignalled);
        isSignalled_ = handle_ && isSignalled;
        return handle_ != 0;
    }
    void Destroy(const CRuntimeCallbacks& runtime) {
        if (handle_)
            runtime.DestroySemaphore(std::exchange(handle_, 0));
        isSignalled_ = false;
    }
    bool Exists() const { return handle_ != 0; }

    // When what the GPU context was given is done.
    bool Signal(const CRuntimeCallbacks& runtime, HANDLE gpuContext) {
        if (handle_ && !isSignalled_)
            isSignalled_ = runtime.SignalSemaphore(gpuContext, handle_) >= 0;
        return isSignalled_;
    }
    // Before the GPU context does what it is given next. False when the runtime refuses; the signal
    // is then there for the next one.
    bool Wait(const CRuntimeCallbacks& runtime, HANDLE gpuContext) {
        if (isSignalled_)
            isSignalled_ = runtime.WaitForSemaphore(gpuContext, handle_) < 0;
        return !isSignalled_;
    }

private:
    D3DKMT_HANDLE handle_ = 0;
    bool isSignalled_ = false;
};

} // namespace D3d
