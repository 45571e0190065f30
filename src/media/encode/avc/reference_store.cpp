#include "media/encode/avc/reference_store.h"

#include <algorithm>

namespace Media {

namespace {

bool SearchesSourcePictures(const SAvcEncodedPicture& picture) {
    return picture.parameters->control & SAvcPictureParameters::kSearchesSourcePictures;
}

// The number of the picture's structure has a bit for each field.
uint8_t GetFields(const SEncodePicture& picture) {
    return uint8_t(picture.structure);
}

} // namespace

// For a surface that holds no frame of this size, only the indices are known.
CAvcReferenceStore::SFrame CAvcReferenceStore::Find(
    const SAvcEncodedPicture& picture, uint8_t index) const {
    const SFrame& frame = (SearchesSourcePictures(picture) ? bySource_ : byReconstructed_)[index];
    if (frame.serial && frame.size == picture.common->size)
        return frame;
    SFrame unknown;
    unknown.sourceIndex = unknown.reconstructedIndex = index;
    return unknown;
}

SAvcReference CAvcReferenceStore::LookUp(
    const SAvcEncodedPicture& picture, uint32_t position, const SFrame& frame) const {
    const SEncodePicture& common = *picture.common;
    SAvcReference reference;
    reference.codedFields = frame.GetCodedFields(common);
    reference.dataSlot = frame.dataSlot;
    std::ranges::copy(picture.parameters->referenceOrderCounts[position], reference.orderCounts);

    CMediaDevice& device = context_.device;
    reference.reconstructed =
        MediaOsSurface::FromHandle(device, common.reconstructedPictures, frame.reconstructedIndex);
    reference.held = common.IsPacked() ? placedUse_.held.Find(frame.serial) : nullptr;
    if (common.IsPacked() && (!reference.held || !HoldsFrame(reference.reconstructed, common.size)))
        return {};
    if (common.IsSearched()) {
        reference.searched =
            SearchesSourcePictures(picture)
                ? MediaOsSurface::FromHandle(device, common.source.resource, frame.sourceIndex)
                : reference.reconstructed;
        if (!HoldsFrame(reference.searched, common.size))
            return {};
        reference.macroblockData = common.IsPacked()
                                       ? context_.GetMacroblockBuffer(frame.dataSlot)
                                       : MediaOsResource::FromHandle(device,
                                             common.macroblockData.resource, frame.dataSubresource);
        // The caller has bound other buffers since then. A search may begin from any vectors, so
        // the picture's own data stands in.
        if (reference.macroblockData.GetSize() < context_.setup.GetMacroblockDataSize())
            reference.macroblockData = common.macroblockData;
    }
    reference.exists = true;
    return reference;
}

// Finds a place for a frame: the one that it has already, or the first whose frame no decoder holds
// any more.
uint8_t CAvcReferenceStore::TakePlace(std::span<uint32_t> places, uint32_t serial) const {
    auto place = std::ranges::find(places, serial);
    if (place == places.end()) {
        place = std::ranges::find_if(
            places, [&](uint32_t taken) { return !placedUse_.held.Find(taken); });
        *place = serial;
    }
    return place - places.begin();
}

// References look for a free slot from the first one on and other pictures from the sixth, so they
// seldom meet. Among nine slots there is one that need not wait for packing, unless there are more
// than five references.
uint8_t CAvcReferenceStore::TakeDataSlot(const SAvcEncodedPicture& picture) {
    const uint32_t first = picture.parameters->isReference ? 0 : 5;
    for (const bool mayBeRecent : {false, true}) {
        for (uint32_t distance = 0; distance < kDataSlotCount; ++distance) {
            const uint8_t slot = (first + distance) % kDataSlotCount;
            const bool isNamed =
                std::ranges::any_of(picture.references, [&](const SAvcReference& reference) {
                    return reference.codedFields && reference.dataSlot == slot;
                });
            if (!isNamed && (mayBeRecent || !std::ranges::count(use_.recentSlots, slot)))
                return slot;
        }
    }
    return first;
}

// Whether the picture is the packing of what has been searched, or the frame's second field.
bool CAvcReferenceStore::IsContinuedBy(const SFrame& frame, const SEncodePicture& picture) const {
    const uint8_t fields = GetFields(picture);
    if (!frame.serial || frame.GetCodedFields(picture) & fields)
        return false;
    if (!picture.IsSearched() && (frame.searchedFields & fields) == fields)
        return true;
    return frame.serial == use_.lastSerial && frame.GetCodedFields(picture) != 0;
}

// Drops what a decoder held when the caller codes the latest picture or its whole frame once more,
// because it got too large, say. A picture that is only searched doesn't tell: it may be ahead, in
// the next group. Answers whether only a second field is repeated.
bool CAvcReferenceStore::DropRepeated(const SAvcEncodedPicture& picture) {
    constexpr uint8_t kBothFields = 3;
    const uint16_t frameNum = picture.parameters->frameNum;
    const uint8_t fields = GetFields(*picture.common);
    CAvcHeldFrames& held = placedUse_.held;
    if (!picture.common->IsPacked() || !held.EndsWith(frameNum, fields))
        return false;
    held = use_.heldBeforePicture;
    const bool isSecondField = held.EndsWith(frameNum, kBothFields & ~fields);
    if (!isSecondField)
        held = use_.heldBefore;
    return isSecondField;
}

void CAvcReferenceStore::PlaceOwnFrame(
    SEncodePicture& common, const SAvcEncodedPicture& picture, bool repeatsSecondField) {
    const SAvcPictureParameters& parameters = *picture.parameters;
    SFrame& frame = placedFrame_;
    frame = Find(picture,
        SearchesSourcePictures(picture) ? parameters.source.index : parameters.reconstructed.index);
    if (repeatsSecondField) {
        frame.packedFields &= ~GetFields(common);
        if (common.IsSearched()) {
            frame.searchedFields &= ~GetFields(common);
            common.waitsForPacking = true; // packing may still read what the kernels write anew
        }
    }
    if (!IsContinuedBy(frame, common)) {
        frame = {};
        frame.serial = ++placedUse_.lastSerial;
        frame.size = common.size;
        frame.dataSlot = TakeDataSlot(picture);
        common.waitsForPacking = std::ranges::count(use_.recentSlots, frame.dataSlot) != 0;
        std::shift_right(placedUse_.recentSlots.begin(), placedUse_.recentSlots.end(), 1);
        placedUse_.recentSlots[0] = frame.dataSlot;
    }
    common.isNewFrame = frame.GetCodedFields(common) == 0;
    if (common.function == EEncodeFunction::SearchAndPack)
        common.macroblockData = context_.GetMacroblockBuffer(frame.dataSlot);

    frame.dataSubresource = common.macroblockData.subresource;
    frame.sourceIndex = parameters.source.index;
    frame.reconstructedIndex = parameters.reconstructed.index;
    frame.searchedFields |= common.IsSearched() ? GetFields(common) : 0;
    frame.packedFields |= common.IsPacked() ? GetFields(common) : 0;
}

void CAvcReferenceStore::Place(SEncodePicture& common, SAvcEncodedPicture& picture) {
    placedUse_ = use_;
    const bool repeatsSecondField = DropRepeated(picture);
    picture.held = placedUse_.held.Get();
    for (uint32_t position = 0; position < picture.references.size(); ++position) {
        const uint8_t index = picture.parameters->references[position].index;
        SAvcReference& reference = picture.references[position] = {};
        if (index == SAvcPictureEntry::kNone)
            continue;
        reference = LookUp(picture, position, Find(picture, index));
        if (SearchesSourcePictures(picture))
            common.searchedSources[position] = reference.searched;
        if (reference.held) {
            reference.frameStore = TakePlace(placedUse_.frameStores, reference.held->serial);
            reference.vectorSlot = TakePlace(placedUse_.vectorSlots, reference.held->serial);
        }
    }
    PlaceOwnFrame(common, picture, repeatsSecondField);
    picture.dataSlot = placedFrame_.dataSlot;
    if (common.IsPacked())
        picture.vectorSlot = TakePlace(placedUse_.vectorSlots, placedFrame_.serial);
}

void CAvcReferenceStore::Commit(const SAvcEncodedPicture& picture) {
    const SAvcPictureParameters& parameters = *picture.parameters;
    if (picture.common->IsPacked() && parameters.isReference) {
        placedUse_.heldBeforePicture = placedUse_.held;
        if (picture.common->isNewFrame)
            placedUse_.heldBefore = placedUse_.held;
        if (parameters.isIdr)
            placedUse_.held.Clear();
        SAvcHeldFrame frame{placedFrame_.serial, parameters.frameNum,
            parameters.isIdr && picture.slices[0].becomesLongTerm, GetFields(*picture.common)};
        frame.isOfFields = picture.common->IsField();
        std::ranges::copy(parameters.orderCounts, frame.orderCounts);
        placedUse_.held.Add(frame, picture.mostHeldFrames);
    }
    bySource_[placedFrame_.sourceIndex] = placedFrame_;
    byReconstructed_[placedFrame_.reconstructedIndex] = placedFrame_;
    use_ = placedUse_;
}

} // namespace Media
