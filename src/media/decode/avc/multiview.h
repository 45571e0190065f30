// Which view of a stream of several an AVC picture belongs to, and which others it may refer to.
#pragma once

#include "media/decode/avc/avc_picture.h"
#include "media/decode/compressed_buffers.h"

namespace Media {

#pragma pack(push, 1)
// What the driver's own buffer for streams of several views holds.
struct SAvcMultiview {
    static constexpr uint8_t kIsOff = 1;

    static SAvcMultiview From(const DXVA_PicParams_H264_MVC& parameters);
    bool IsInterViewReference(uint32_t list, uint16_t viewId) const;

    uint16_t currentViewId;
    uint8_t isAnchor;
    uint8_t isInterView;
    uint8_t interViewCounts[2];
    uint8_t flags;
    uint8_t reserved;
    uint16_t viewIds[kAvcFrameStoreCount]; // by position in RefFrameList
    uint16_t interViewIds[2][kAvcFrameStoreCount];
};
#pragma pack(pop)
static_assert(sizeof(SAvcMultiview) == 104);

// Keeps the last record. Once the application has told of views, picture ids stay remapped.
class CAvcViews {
public:
    explicit CAvcViews(bool remapsPictureIds = false) : remapsPictureIds_(remapsPictureIds) {}

    // Reads the application's record of the views. False for a buffer that is too short. Streams
    // with fields have no views.
    bool Parse(const CRecordBuffer& buffer, bool hasFields);
    void Parse(const DXVA_PicParams_H264_MVC& parameters);

    // Null for a stream of one view.
    const SAvcMultiview* Get() const { return isActive_ ? &views_ : nullptr; }
    bool RemapsPictureIds() const { return remapsPictureIds_; }

private:
    SAvcMultiview views_{};
    bool isActive_ = false;
    bool remapsPictureIds_;
};

} // namespace Media
