// What the AVC encoder remembers of the frames that it has coded, by the caller's index of their
// surfaces. From that it gives out the engine's frame stores and the slots of direct vectors, which
// stay with a frame as long as a decoder holds it. It also gives out the slots of macroblock data:
// a slot is free when the picture's list of references no longer names its frame.
#pragma once

#include <array>

#include "media/encode/avc/encoded_picture.h"
#include "media/encode/encode_context.h"

namespace Media {

class CAvcReferenceStore {
public:
    // One slot for each frame that a decoder holds, and one for the picture's own.
    static constexpr uint32_t kVectorSlotCount = CAvcHeldFrames::kMostFrames + 1;

    explicit CAvcReferenceStore(const CEncodeContext& context) : context_(context) {}

    // Fills in the references, the data slot, and whether the frame is a new one; for SearchAndPack
    // also the macroblock data. A reference whose surfaces are unusable doesn't exist, and for
    // packing neither does one that a decoder no longer holds. Nothing of the picture is remembered
    // until Commit.
    void Place(SEncodePicture& common, SAvcEncodedPicture& picture);
    void Commit(const SAvcEncodedPicture& picture);

private:
    static constexpr uint8_t kDataSlotCount = CEncodeContext::kMacroblockBufferCount;

    struct SFrame {
        uint8_t GetCodedFields(const SEncodePicture& picture) const {
            return picture.IsPacked() ? packedFields : searchedFields;
        }

        uint32_t serial = 0; // 0 for none
        SEncodeGeometry size;
        uint32_t dataSubresource = 0;
        uint8_t sourceIndex = 0;
        uint8_t reconstructedIndex = 0;
        uint8_t dataSlot = 0;
        uint8_t searchedFields = 0;
        uint8_t packedFields = 0;
    };

    // What a picture changes here beside the record of its own frame.
    struct SUse {
        CAvcHeldFrames held;
        CAvcHeldFrames heldBefore;        // before the latest reference frame
        CAvcHeldFrames heldBeforePicture; // before that frame, or its second field
        // Which frames have the engine's frame stores and the slots of direct vectors: their
        // serials, by place.
        std::array<uint32_t, SAvcPictureParameters::kReferenceCount> frameStores{};
        std::array<uint32_t, kVectorSlotCount> vectorSlots{};
        // The slots of the latest frames, which may not have been packed yet.
        std::array<uint8_t, 3> recentSlots{kDataSlotCount, kDataSlotCount, kDataSlotCount};
        uint32_t lastSerial = 0;
    };

    SFrame Find(const SAvcEncodedPicture& picture, uint8_t index) const;
    SAvcReference LookUp(
        const SAvcEncodedPicture& picture, uint32_t position, const SFrame& frame) const;
    uint8_t TakePlace(std::span<uint32_t> places, uint32_t serial) const;
    uint8_t TakeDataSlot(const SAvcEncodedPicture& picture);
    bool IsContinuedBy(const SFrame& frame, const SEncodePicture& picture) const;
    bool DropRepeated(const SAvcEncodedPicture& picture);
    void PlaceOwnFrame(
        SEncodePicture& common, const SAvcEncodedPicture& picture, bool repeatsSecondField);

    const CEncodeContext& context_;
    // The frames by the index of either surface. Each picture says which of the two indices its
    // lists mean.
    std::array<SFrame, 128> bySource_;
    std::array<SFrame, 128> byReconstructed_;
    SUse use_;

    SFrame placedFrame_;
    SUse placedUse_;
};

} // namespace Media
