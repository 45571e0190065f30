// What keeps a blt on the main GPU context in step with the decoder, the encoder and the overlay.
#pragma once

#include <cstdint>

#include "d3d9/device/submission/semaphore_pool.h"

namespace Media {

class CMediaDevice;
struct MediaOsResource;

// Waits until the overlay has let go of it.
void VpAcquireTarget(const MediaOsResource& target);
// Tells an encoder, where the adapter has one, that the target is written.
void VpSignalTarget(const MediaOsResource& target);

// The sources that another GPU context may still be writing.
class CSourceWaitList {
public:
    // Each once, none that is dead, and no more than fit.
    void Add(const MediaOsResource& source);
    // Where the adapter asks for it.
    void Wait(CMediaDevice& device) const;

private:
    D3d::SResourceUseList list_;
};

// What the decoder has noted with the surface; 0 for one that it hasn't written.
uint32_t GetDecodeKind(const MediaOsResource& surface);

} // namespace Media
