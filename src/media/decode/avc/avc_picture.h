// The parameters of an AVC picture, and what is remembered of the pictures before it.
#pragma once

#include <array>
#include <bitset>

#include "media/decode/avc/id_pool.h"
#include "media/decode/decoder_setup.h"
#include "media/decode/picture.h"
#include "platform/dxva_decode.h"

namespace Media {

inline constexpr uint32_t kAvcFrameStoreCount = 16;
// Slots of direct-mode vectors. One more slot lies behind these, for pictures that nobody refers
// to.
inline constexpr uint32_t kAvcVectorSlotCount = 36;
inline constexpr uint32_t kAvcScratchSlot = kAvcVectorSlotCount;

// The frame that a picture index stands for. Pairs are for the top and the bottom field.
struct SAvcFrame {
    MediaOsSurface surface;
    uint8_t frameStore = 0; // below 16
    bool holdsFrameStore = false;
    bool isLongTerm = false;
    bool isFieldCoded = false;
    std::array<uint8_t, 2> vectorSlots{kAvcScratchSlot, kAvcScratchSlot};
    std::array<int32_t, 2> orderCounts{}; // as the application last told them
};

struct SAvcPicture : SPicture {
    static constexpr uint8_t kNoReference = 0x7F;

    bool IsMbaff() const { return parameters.MbaffFrameFlag() && !IsField(); }
    uint32_t GetCodedMacroblocks() const { return widthInMbs * pictureHeightInMbs; }
    DXVA_Status_H264 MakeStatus() const;

    DXVA_PicParams_H264_Common parameters{};
    // Picture indices by their position in RefFrameList. A picture that is listed twice only has
    // its first position here.
    std::array<uint8_t, kAvcFrameStoreCount> references{};
    uint32_t vectorSlot = kAvcScratchSlot;
    // Whether an earlier call has decoded some of the picture's slices.
    bool isContinued = false;
};

// The lists are in raster order, and flat until the application sends some.
struct SAvcScalingLists {
    SAvcScalingLists();
    // False when the application has sent no lists.
    bool Load(const DXVA_Qmatrix_H264* lists);

    uint8_t lists4x4[6][16];
    uint8_t lists8x8[2][64];
};

// Gives each reference picture a frame store and slots for its vectors.
class CAvcParser {
public:
    explicit CAvcParser(const SDecoderSetup& setup) : setup_(setup) {}

    void BeginFrame() { isPictureOpen_ = picture_.isContinued = false; }
    // Reads the parameters of a call. When they name the same frame or field again before the next
    // BeginFrame, they belong to the same picture, which keeps what it has been given.
    // False without a target, and for a picture that the decoder or its surfaces can't hold. The
    // target stands in for references that were never decoded: after a jump an application lists
    // frames that it has skipped.
    bool Parse(const DXVA_PicParams_H264_Common& parameters, const MediaOsSurface& target);
    void NoteSubmitted() { picture_.isContinued = true; }
    void Forget(const D3d::D3DRESOURCE& resource);

    // False when the application has destroyed the target or a reference since.
    bool HasSurfaces() const;
    const SAvcPicture& GetPicture() const { return picture_; }
    const SAvcFrame& GetFrame(uint32_t pictureIndex) const { return frames_[pictureIndex]; }
    // The frame that an entry of a slice's list names, by a position in RefFrameList or by a
    // picture index. An impossible entry gives the frame of position or picture 0.
    const SAvcFrame& GetReference(DXVA_PicEntry_H264 entry) const;
    const std::array<int32_t, 2>& GetOrderCounts() const {
        return frames_[picture_.parameters.CurrPic.GetIndex()].orderCounts;
    }
    bool HasSeenFields() const { return hasSeenFields_; }

private:
    static constexpr uint32_t kIndexCount = 128;

    bool KeepsVectors() const { return setup_.type == ECodecType::AvcVld || setup_.usesCodecLayer; }
    bool Fits(const SAvcPicture& picture, const MediaOsSurface& surface) const;
    bool IsSentAgain(const SAvcPicture& picture) const;
    bool ReadShape(SAvcPicture& picture) const;
    void ReleaseUnneeded(SAvcFrame& current, bool listsTellAll);
    void TakeVectorSlot(SAvcFrame& current, bool listsTellAll);
    bool BuildReferenceList(bool listsTellAll);
    void StandIn(SAvcFrame& frame, bool listsTellAll);
    void AssignFrameStores(const std::bitset<kIndexCount>& before);

    const SDecoderSetup& setup_;
    SAvcPicture picture_;
    bool isPictureOpen_ = false;
    bool hasSeenFields_ = false;
    bool secondFieldNeedsSlot_ = false;
    std::array<SAvcFrame, kIndexCount> frames_;
    std::bitset<kIndexCount> referenced_; // which indices the last picture refers to
    CIdPool<kAvcFrameStoreCount> frameStores_;
    CIdPool<kAvcVectorSlotCount> vectorSlots_;
};

} // namespace Media
