// What a video processor learns from the decoder.
#pragma once

#include <cstdint>

namespace Media {

struct MediaOsResource;

// What the decoder has noted with the surface; 0 for one that it hasn't written.
uint32_t GetDecodeKind(const MediaOsResource& surface);

} // namespace Media
