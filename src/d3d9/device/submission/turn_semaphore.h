// How two GPU contexts take turns.
#pragma once

#include <utility>

#include "d3d9/device/submission/runtime_callbacks.h"

namespace D3d {

// A semaphore of Windows', on which GPU contexts wait. This class knows whether it is signalled: a
// wait for a signal that nobody has given would stop the GPU for good, so none is ever made,
// whatever the runtime refuses.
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

    // Signals once the GPU context has done all that it was given. True when the semaphore is
    // signalled.
    bool Signal(const CRuntimeCallbacks& runtime, HANDLE gpuContext) {
        if (handle_ && !isSignalled_)
            isSignalled_ = runtime.SignalSemaphore(gpuContext, handle_) >= 0;
        return isSignalled_;
    }
    // Has the GPU context wait before it does what it is given next. False when the runtime
    // refuses; the signal is then there for the next one.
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
