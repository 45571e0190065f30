// What the AVC encoder remembers of the frames that it has coded, by the caller's index of their
// surfaces. From that and a picture's list of references it gives out the engine's frame stores and
// the slots of macroblock data: whatever the list no longer names is free.
#pragma once

#include <array>

#include "media/encode/avc/encoded_picture.h"
#include "media/encode/encode_context.h"

namespace Media {

class CAvcReferenceStore {
public:
    explicit CAvcReferenceStore(const CEncodeContext& context) : context_(context) {}

    // Fills in the references, the data slot, and whether the frame is a new one; for SearchAndPack
    // also the macroblock data. A reference whose surfaces are unusable doesn't exist. Nothing is
    // remembered of it until Commit.
    void Place(SEncodePicture& common, SAvcEncodedPicture& picture);
    void Commit();

private:
    struct SFrame {
        uint8_t GetCodedFields(const SEncodePicture& picture) const {
            return picture.IsPacked() ? packedFields : searchedFields;
        }

        uint32_t serial = 0; // 0 for none
        SEncodeGeometry size;
        uint32_t dataSubresource = 0;
        uint16_t frameNum = 0;
        uint8_t sourceIndex = 0;
        uint8_t reconstructedIndex = 0;
        uint8_t dataSlot = kSharedDataSlot;
        uint8_t searchedFields = 0;
        uint8_t packedFields = 0;
        EEncodeStructure lastStructure = EEncodeStructure::Frame;
    };

    // What a picture changes beside its frame.
    struct SUse {
        std::array<uint32_t, SAvcPictureParameters::kReferenceCount> frameStores{}; // serials
        // The slots of the latest frames, which may not have been packed yet.
        std::array<uint8_t, 3> recentSlots{kSharedDataSlot, kSharedDataSlot, kSharedDataSlot};
        uint8_t nextRotatingSlot = kSharedDataSlot;
        uint32_t lastSerial = 0;
    };

    SFrame Find(const SAvcEncodedPicture& picture, uint8_t index) const;
    SAvcReference LookUp(
        const SAvcEncodedPicture& picture, uint32_t position, const SFrame& frame) const;
    uint8_t TakeFrameStore(uint32_t serial, std::span<const uint32_t> named);
    uint8_t TakeDataSlot(const SAvcEncodedPicture& picture);
    bool IsContinuedBy(const SFrame& frame, const SEncodePicture& picture) const;
    void PlaceOwnFrame(SEncodePicture& common, const SAvcEncodedPicture& picture);

    const CEncodeContext& context_;
    // Which of the two a list's entries mean, each picture says.
    std::array<SFrame, 128> bySource_;
    std::array<SFrame, 128> byReconstructed_;
    SUse use_;

    SFrame placedFrame_;
    SUse placedUse_;
};

} // namespace Media
