#include "media/decode/compressed_buffers.h"

#include "d3d9/resources/subresource.h"

namespace Media {

CRecordBuffer::CRecordBuffer(
    CMediaDevice& device, const DXVADDI_DECODEBUFFERDESC& description, uint32_t offset) {
    const auto buffer =
        MediaOsResource::FromHandle(device, description.hBuffer, description.BufferIndex);
    uint8_t* address = buffer.IsLive() ? buffer.GetSubresource()->GetAddress() : nullptr;
    if (address && uint64_t{offset} + description.DataSize <= buffer.GetSize()) {
        bytes_ = {address + offset, description.DataSize};
        macroblockCount_ = description.NumMBsInBuffer;
    }
}

CRecordBuffer CRecordBuffer::ToEnd(
    CMediaDevice& device, const DXVADDI_DECODEBUFFERDESC& description) {
    DXVADDI_DECODEBUFFERDESC whole = description;
    whole.DataSize =
        MediaOsResource::FromHandle(device, description.hBuffer, description.BufferIndex).GetSize();
    return {device, whole};
}

SDataBuffer SDataBuffer::From(
    CMediaDevice& device, const DXVADDI_DECODEBUFFERDESC& description, uint32_t subresource) {
    const auto buffer = MediaOsResource::FromHandle(device, description.hBuffer, subresource);
    if (!buffer.GetAllocationHandle() || description.DataSize > buffer.GetSize())
        return {};
    return {buffer, description.DataSize};
}

} // namespace Media
