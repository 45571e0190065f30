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

// A buffer that the processor reads. The records stay the application's, which sees what is changed
// in them.
class CRecordBuffer {
public:
    CRecordBuffer() = default;
    // The buffer's data begins at `offset`. The view is not valid when the processor can't reach
    // the buffer, or the data ends behind it.
    CRecordBuffer(
        CMediaDevice& device, const DXVADDI_DECODEBUFFERDESC& description, uint32_t offset = 0);
    // A view up to the buffer's end, whatever the application states: of a single record it may
    // count only what it has filled in. The buffer has the size that the driver has asked for.
    static CRecordBuffer ToEnd(CMediaDevice& device, const DXVADDI_DECODEBUFFERDESC& description);

    bool IsValid() const { return bytes_.data(); }
    // The buffer's data as a single record. Null when the data is shorter than the record.
    template <class Record>
    Record* GetRecord() const {
        return GetRecords<Record>().empty() ? nullptr : GetRecords<Record>().data();
    }
    // All records that the data has room for.
    template <class Record>
    std::span<Record> GetRecords() const {
        static_assert(alignof(Record) == 1);
        return {reinterpret_cast<Record*>(bytes_.data()), bytes_.size() / sizeof(Record)};
    }
    // The count that the application states. It may be more than there are records.
    uint32_t GetStatedMacroblockCount() const { return macroblockCount_; }

private:
    std::span<uint8_t> bytes_;
    uint32_t macroblockCount_ = 0;
};

// A buffer that the GPU reads.
struct SDataBuffer {
    // Answers a buffer that is not live when it is not in video memory, or its data ends behind it.
    static SDataBuffer From(
        CMediaDevice& device, const DXVADDI_DECODEBUFFERDESC& description, uint32_t subresource);

    bool IsLive() const { return resource.IsLive(); }
    bool Contains(uint64_t offset, uint64_t bytes) const { return offset + bytes <= size; }

    MediaOsResource resource;
    uint32_t size = 0;
};

struct SCompressedBuffers {
    // These three buffers are empty unless the present call has brought them.
    CRecordBuffer macroblocks;
    CRecordBuffer slices;
    CRecordBuffer vectors;
    // The bitstream, or the residual differences.
    SDataBuffer data;

    // For each of these two kinds, the last buffer that any call has brought.
    SDataBuffer deblocking;
    SDataBuffer bitplanes;
};

} // namespace Media
