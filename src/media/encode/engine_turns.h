// The two semaphores by which an encoder's kernels and its packing wait for each other. An encoder
// that does only one of the two has no semaphores, and every call succeeds.
//
// This class counts the signals that nobody has waited for, so that no context waits for a signal
// that will never come and no semaphore runs over.
#pragma once

#include <cstdint>

#include "platform/d3dddi_types.h"

namespace Media {

class CMediaDevice;

class CEngineTurns {
public:
    explicit CEngineTurns(CMediaDevice& device) : device_(device) {}
    CEngineTurns(const CEngineTurns&) = delete;
    ~CEngineTurns();

    HRESULT Initialize(uint32_t kernelSlot, uint32_t packingSlot);

    HRESULT SignalSearched() { return Signal(searched_); }
    // Lets packing wait for the oldest picture that has been searched, or for all.
    HRESULT WaitForSearched(bool all) { return Wait(searched_, all ? kLimit : 1); }
    HRESULT SignalPacked() { return Signal(packed_); }
    // Lets the kernels' context wait for every picture whose packing has been signalled.
    HRESULT WaitForPacked() { return Wait(packed_, kLimit); }

private:
    static constexpr uint32_t kLimit = 3;

    struct SSemaphore {
        D3DKMT_HANDLE handle = 0;
        uint32_t signallingSlot = 0;
        uint32_t waitingSlot = 0;
        uint32_t count = 0;
    };

    HRESULT Signal(SSemaphore& semaphore);
    HRESULT Wait(SSemaphore& semaphore, uint32_t most);
    HANDLE GetContextHandle(uint32_t slot) const;

    CMediaDevice& device_;
    SSemaphore searched_;
    SSemaphore packed_;
};

} // namespace Media
