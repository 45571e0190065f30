#include "media/encode/avc/reference_store.h"

#include <algorithm>

namespace Media {

namespace {

bool SearchesSourcePictures(const SAvcEncodedPicture& picture) {
    return picture.parameters->control & SAvcPictureParameters::kSearchesSourcePictures;
}

// The structure's number has a bit for each field.
uint8_t GetFields(const SEncodePicture& picture) {
    return uint8_t(picture.structure);
}

} // namespace

// Of a surface that holds no frame of this size, only the indices are known.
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
    reference.isLongTerm = picture.parameters->references[position].flag;
    reference.wasField = frame.lastStructure != EEncodeStructure::Frame;
    reference.wasBottomField = frame.lastStructure == EEncodeStructure::BottomField;
    reference.codedFields = frame.GetCodedFields(common);
    reference.dataSlot = frame.dataSlot;
    reference.frameNum = frame.frameNum;
    std::ranges::copy(picture.parameters->referenceOrderCounts[position], reference.orderCounts);

    CMediaDevice& device = context_.device;
    reference.reconstructed =
        MediaOsSurface::FromHandle(device, common.reconstructedPictures, frame.reconstructedIndex);
    if (common.IsPacked() &&
        (!reference.codedFields || !HoldsFrame(reference.reconstructed, common.size)))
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
        // The caller has bound other buffers since: any vectors will do for a search.
        if (reference.macroblockData.GetSize() < context_.setup.GetMacroblockDataSize())
            reference.macroblockData = common.macroblockData;
    }
    reference.exists = true;
    return reference;
}

// There are as many stores as a list has places, so one is always to be had.
uint8_t CAvcReferenceStore::TakeFrameStore(uint32_t serial, std::span<const uint32_t> named) {
    auto& stores = placedUse_.frameStores;
    auto store = std::ranges::find(stores, serial);
    if (store == stores.end()) {
        store = std::ranges::find_if(
            stores, [&](uint32_t held) { return !held || !std::ranges::count(named, held); });
        *store = serial;
    }
    return store - stores.begin();
}

uint8_t CAvcReferenceStore::TakeDataSlot(const SAvcEncodedPicture& picture) {
    const auto isNamed = [&](uint32_t slot) {
        return std::ranges::any_of(picture.references, [&](const SAvcReference& reference) {
            return reference.codedFields && reference.dataSlot == slot;
        });
    };
    if (!picture.parameters->isReference) {
        uint8_t& next = placedUse_.nextRotatingSlot;
        const uint8_t slot = next == kSharedDataSlot && isNamed(next) ? next + 1 : next;
        next = slot + 1u < CEncodeContext::kMacroblockBufferCount ? slot + 1 : kSharedDataSlot;
        return slot;
    }
    for (const bool mayBeRecent : {false, true}) {
        for (uint8_t slot = 0; slot < kSharedDataSlot; ++slot) {
            if (!isNamed(slot) && (mayBeRecent || !std::ranges::count(use_.recentSlots, slot)))
                return slot;
        }
    }
    return kSharedDataSlot;
}

// By the packing of what has been searched, or by its second field.
bool CAvcReferenceStore::IsContinuedBy(const SFrame& frame, const SEncodePicture& picture) const {
    const uint8_t fields = GetFields(picture);
    if (!frame.serial || frame.GetCodedFields(picture) & fields)
        return false;
    if (!picture.IsSearched() && (frame.searchedFields & fields) == fields)
        return true;
    return frame.serial == use_.lastSerial && frame.GetCodedFields(picture) != 0;
}

void CAvcReferenceStore::PlaceOwnFrame(SEncodePicture& common, const SAvcEncodedPicture& picture) {
    const SAvcPictureParameters& parameters = *picture.parameters;
    SFrame& frame = placedFrame_;
    frame = Find(picture,
        SearchesSourcePictures(picture) ? parameters.source.index : parameters.reconstructed.index);
    if (!IsContinuedBy(frame, common)) {
        frame = {};
        frame.serial = ++placedUse_.lastSerial;
        frame.size = common.size;
        frame.dataSlot = TakeDataSlot(picture);
        std::shift_right(placedUse_.recentSlots.begin(), placedUse_.recentSlots.end(), 1);
        placedUse_.recentSlots[0] = frame.dataSlot;
    }
    common.isNewFrame = frame.GetCodedFields(common) == 0;
    if (common.function == EEncodeFunction::SearchAndPack)
        common.macroblockData = context_.GetMacroblockBuffer(frame.dataSlot);

    frame.dataSubresource = common.macroblockData.subresource;
    frame.frameNum = parameters.frameNum;
    frame.sourceIndex = parameters.source.index;
    frame.reconstructedIndex = parameters.reconstructed.index;
    frame.searchedFields |= common.IsSearched() ? GetFields(common) : 0;
    frame.packedFields |= common.IsPacked() ? GetFields(common) : 0;
    frame.lastStructure = common.structure;
}

void CAvcReferenceStore::Place(SEncodePicture& common, SAvcEncodedPicture& picture) {
    placedUse_ = use_;
    std::array<uint32_t, SAvcPictureParameters::kReferenceCount> named{};
    for (uint32_t position = 0; position < named.size(); ++position) {
        const uint8_t index = picture.parameters->references[position].index;
        picture.references[position] = {};
        if (index == SAvcPictureEntry::kNone)
            continue;
        const SFrame frame = Find(picture, index);
        picture.references[position] = LookUp(picture, position, frame);
        if (picture.references[position].exists)
            named[position] = frame.serial;
    }
    for (uint32_t position = 0; position < named.size(); ++position) {
        if (named[position])
            picture.references[position].frameStore = TakeFrameStore(named[position], named);
    }
    PlaceOwnFrame(common, picture);
    picture.dataSlot = placedFrame_.dataSlot;
}

void CAvcReferenceStore::Commit() {
    bySource_[placedFrame_.sourceIndex] = placedFrame_;
    byReconstructed_[placedFrame_.reconstructedIndex] = placedFrame_;
    use_ = placedUse_;
}

} // namespace Media
