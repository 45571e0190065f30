// What keeps a blt on the main GPU context in step with the encoder and the overlay, and what it
// learns from the decoder. For the sources that it reads see media/os/source_wait_list.h.
#pragma once

#include <cstdint>

namespace Media {

struct MediaOsResource;

// Waits until the overlay has let go of it.
void VpAcquireTarget(const MediaOsResource& target);
// Tells an encoder, where the adapter has one, that the target is written.
void VpSignalTarget(const MediaOsResource& target);

// What the decoder has noted with the surface; 0 for one that it hasn't written.
uint32_t GetDecodeKind(const MediaOsResource& surface);

} // namespace Media
