// Checked views of the buffers of one call. What they hold comes from a media file, that is, from
// anybody: a view only promises that its bytes lie within the buffer.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "media/os/os_resource.h"
#include "platform/d3dddi_video.h"

namespace Media {

// The driver's own kinds of buffer.
inline constexpr D3DDDIFORMAT kVc1ExtensionBuffer{170};
inline constexpr D3DDDIFORMAT kVc1BitplaneBuffer{171};
inline constexpr D3DDDIFORMAT kAvcMultiviewBuffer{172};

// One that the processor reads. The records stay the application's, who sees what is changed.
class CRecordBuffer {
public:
    CRecordBuffer() = default;
    // Its data begins at `offset`. Not valid when the processor can't reach the buffer, or the data
    // ends behind it.
    CRecordBuffer(
        CMediaDevice& device, const DXVADDI_DECODEBUFFERDESC& description, uint32_t offset = 0);
    // Up to its end, whatever the application states: of a single record it may count only what it
    // has filled in. The buffer has the size that the driver has asked for.
    static CRecordBuffer ToEnd(CMediaDevice& device, const DXVADDI_DECODEBUFFERDESC& description);

    bool IsValid() const { return bytes_.data(); }
    // Null when the data is shorter.
    template <class Record>
    Record* GetRecord() const {
        return GetRecords<Record>().empty() ? nullptr : GetRecords<Record>().data();
    }
    // All that its data has room for.
    template <class Record>
    std::span<Record> GetRecords() const {
        static_assert(alignof(Record) == 1);
        return {reinterpret_cast<Record*>(bytes_.data()), bytes_.size() / sizeof(Record)};
    }
    // What the application says. It may be more than there are records.
    uint32_t GetStatedMacroblockCount() const { return macroblockCount_; }

private:
    std::span<uint8_t> bytes_;
    uint32_t macroblockCount_ = 0;
};

// One that the GPU reads.
struct SDataBuffer {
    // Not live when it is not in video memory, or its data ends behind it.
    static SDataBuffer From(
        CMediaDevice& device, const DXVADDI_DECODEBUFFERDESC& description, uint32_t subresource);

    bool IsLive() const { return resource.IsLive(); }
    bool Contains(uint64_t offset, uint64_t bytes) const { return offset + bytes <= size; }

    MediaOsResource resource;
    uint32_t size = 0;
};

struct SCompressedBuffers {
    // Empty unless this call has brought them.
    CRecordBuffer macroblocks;
    CRecordBuffer slices;
    CRecordBuffer vectors;
    // The bitstream, or the residual differences.
    SDataBuffer data;

    // The last that any call has brought.
    SDataBuffer deblocking;
    SDataBuffer bitplanes;
};

} // namespace Media
