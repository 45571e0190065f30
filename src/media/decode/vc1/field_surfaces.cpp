#include "media/decode/vc1/field_surfaces.h"

namespace Media {

bool CVc1FieldSurfaces::Allocate(const SDecoderSetup& setup) {
    constexpr uint32_t kPadding = 32;
    return std::ranges::all_of(entries_, [&](SEntry& entry) {
        return entry.surface.Create(setup.device, EMediaFormat::NV12, 16 * setup.widthInMbs,
                   16 * setup.heightInMbs + kPadding,
                   D3DDDI_RESOURCEFLAGS::DecodeRenderTarget) >= 0;
    });
}

CVc1FieldSurfaces::SEntry* CVc1FieldSurfaces::CodecHal_GetReferenceSlot(
    const MediaOsResource& surface, const SMpegPicture& picture) {
    for (SEntry& entry : std::span(entries_.data(), kReferenceCount)) {
        if (entry.standsFor == surface)
            return &entry;
    }
    // An entry that the picture uses must stay. The picture has two other surfaces at most, so one
    // entry is free.
    const auto isInUse = [&](const MediaOsResource& held) {
        return held.IsLive() &&
               (held == picture.target || held == picture.forward || held == picture.backward);
    };
    for (uint32_t tries = 1; tries < kReferenceCount && isInUse(entries_[next_].standsFor); ++tries)
        next_ = (next_ + 1) % kReferenceCount;
    SEntry& entry = entries_[std::exchange(next_, (next_ + 1) % kReferenceCount)];
    entry.standsFor = surface;
    entry.isPrepared = false;
    return &entry;
}

CVc1FieldSurfaces::SChoice CVc1FieldSurfaces::Choose(const SMpegPicture& picture) {
    const MediaOsResource& target = picture.target;
    if (!picture.isSecondField || !lastTarget_ || lastTarget_->standsFor != target) {
        lastTarget_ = picture.IsBidirectional() ? &entries_.back()
                                                : CodecHal_GetReferenceSlot(target, picture);
        lastTarget_->standsFor = target;
    }
    const auto find = [&](const MediaOsResource& reference) {
        return reference == target ? lastTarget_ : CodecHal_GetReferenceSlot(reference, picture);
    };
    return {lastTarget_, find(picture.forward), find(picture.backward)};
}

void CVc1FieldSurfaces::Invalidate(const MediaOsResource& target) {
    for (SEntry& entry : entries_)
        entry.isPrepared &= entry.standsFor != target;
}

void CVc1FieldSurfaces::Forget(const D3d::D3DRESOURCE& resource) {
    for (SEntry& entry : entries_)
        ForgetIfSame(entry.standsFor, resource);
}

} // namespace Media
