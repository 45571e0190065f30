// The compressed buffers that an application must make for a decoder.
#pragma once

#include "media/decode/caps/decode_modes.h"
#include "platform/d3dddi_video.h"

namespace Media {

struct SBufferList {
    void Add(
        uint32_t type, uint32_t width, uint32_t height, D3DDDI_POOL pool = D3DDDIPOOL_SYSTEMMEM) {
        entries[count++] = {D3DDDIFORMAT{type}, width, height, pool};
    }

    std::array<DXVADDI_DECODEBUFFERINFO, 12> entries{};
    uint32_t count = 0;
};

// Lists the buffers whose bits of DecodeBuffers are set in `buffers`. Without any bit the list has
// three entries, all empty. A `size` with a 0 in it stands for `largest`.
SBufferList CodecHal_GetCompressedBufferInfo(
    SPictureSize size, SPictureSize largest, uint32_t buffers);
SBufferList GetJpegBufferInfo(SPictureSize size);

} // namespace Media
