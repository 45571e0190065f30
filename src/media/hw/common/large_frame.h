// Frames beyond standard definition, of which less is affordable and more is expected.
#pragma once

#include <cstdint>

namespace Media {

constexpr bool IsLargeFrame(uint32_t width, uint32_t height) {
    return width > 768 || height > 576;
}

// A decoder notes with its target what kind of stream it decodes. Large frames of this kind are
// cleaner than others, so the denoisers take them for noisy sooner.
constexpr bool IsLargeDecodedFrame(uint32_t decodeKind, uint32_t width, uint32_t height) {
    constexpr uint32_t kCleanDecodeKind = 2;
    return decodeKind == kCleanDecodeKind && IsLargeFrame(width, height);
}

} // namespace Media
