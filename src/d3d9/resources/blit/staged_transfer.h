// Copies between system and video memory that don't wait for the GPU with the whole surface: the
// processor copies rows to or from linear memory, a chunk at a time, and the GPU does the rest.
#pragma once

#include "d3d9/resources/blit/blit_request.h"

namespace D3d {

// Source and destination store their texels in the same way, and have one sample. The rectangles
// lie inside their subresources and have the same size.
[[nodiscard]] HRESULT UploadSurface(const SCopiedPart& source, const SCopiedPart& destination);
[[nodiscard]] HRESULT DownloadSurface(const SCopiedPart& source, const SCopiedPart& destination);

// The range of bytes lies inside the buffer, which is in video memory.
[[nodiscard]] HRESULT UploadBytes(
    const uint8_t* bytes, D3DSUBRESOURCE& buffer, uint32_t offset, uint32_t size);

} // namespace D3d
