// The surfaces that a batch on the main GPU context reads and another context may still be writing,
// as the decoder does.
#pragma once

#include "d3d9/device/submission/semaphore_pool.h"

namespace Media {

class CMediaDevice;
struct MediaOsResource;

class CSourceWaitList {
public:
    explicit CSourceWaitList(CMediaDevice& device) : device_(device) {}

    // Each once, and none that is dead. A list that is full waits for what it has.
    void Add(const MediaOsResource& source);
    // Before the batch is submitted, where the adapter asks for it. The list is empty afterwards.
    void Wait();
    void Clear() { list_.count = 0; }

private:
    CMediaDevice& device_;
    D3d::SResourceUseList list_;
};

} // namespace Media
