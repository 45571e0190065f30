#include "media/encode/mpeg2/scaled_pictures.h"

#include <algorithm>

#include "media/encode/mpeg2/mpeg2_kernels.h"
#include "media/encode/mpeg2/search_surfaces.h"

namespace Media {

namespace {

constexpr uint32_t kFactor = 2;
// Entries of the binding table.
constexpr uint32_t kInput = 0;
constexpr uint32_t kOutput = 24;

} // namespace

CMpeg2ScaledPictures::SEntry* CMpeg2ScaledPictures::Find(const MediaOsResource& original) {
    const auto entry = std::ranges::find(pool_, original, &SEntry::original);
    return original.IsLive() && entry != pool_.end() ? &*entry : nullptr;
}

CMpeg2ScaledPictures::SEntry& CMpeg2ScaledPictures::CodecHal_Mpeg2FindFreeScaledSurface() {
    const auto entry = std::ranges::find(pool_, false, &SEntry::isInUse);
    return entry != pool_.end() ? *entry : pool_[0];
}

HRESULT CMpeg2ScaledPictures::Scale(const SEncodePicture& picture, const MediaOsSurface& original) {
    // The surface has a new picture now, so its old copy is stale.
    if (SEntry* stale = Find(original))
        stale->original = {};
    SEntry& entry = CodecHal_Mpeg2FindFreeScaledSurface();
    entry.original = {};
    const SBlockGrid largest = stage_.GetLargestFrame();
    if (!scaler_.CreateCopy(entry.copy, largest.GetWidth(), largest.GetHeight()))
        return E_OUTOFMEMORY;
    CSurfaceRecords surfaces = stage_.NewSurfaces(kMpeg2Table);
    surfaces.BindLuma(kInput, original, GetPictureView(picture));
    surfaces.BindLuma(kOutput, entry.copy, GetPictureView(picture), 0, EKernelAccess::Write);
    const HRESULT result = scaler_.Submit(picture, kFactor, Mpeg2Kernel::kScaling, surfaces);
    if (result >= 0) {
        entry.original = original;
        entry.isInUse = true;
    }
    return result;
}

HRESULT CMpeg2ScaledPictures::ScaleFrames(
    const SEncodePicture& picture, std::span<const MediaOsSurface> references) {
    for (SEntry& entry : pool_)
        entry.isInUse = false;
    for (const MediaOsSurface& reference : references) {
        if (SEntry* entry = Find(reference))
            entry->isInUse = true;
    }
    HRESULT result = stage_.WaitForPacking(picture);
    for (const MediaOsSurface& reference : references) {
        if (result >= 0 && reference.IsLive() && !Find(reference))
            result = Scale(picture, reference);
    }
    if (result >= 0)
        result = Scale(picture, picture.source);
    // The second field is predicted from the first, which is in the reconstructed picture.
    return result >= 0 && picture.IsField() ? Scale(picture, picture.reconstructed) : result;
}

} // namespace Media
