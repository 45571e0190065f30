// The taller surfaces that stand in for target and references where the engine can't decode the
// fields of a frame with an odd number of macroblock rows.
#pragma once

#include <array>

#include "media/decode/picture_parameters.h"

namespace Media {

class CVc1FieldSurfaces {
public:
    struct SEntry {
        COwnedSurface surface;
        MediaOsResource standsFor;
        // It holds a copy of that picture.
        bool isPrepared = false;
    };
    struct SChoice {
        SEntry* target;
        SEntry* forward;
        SEntry* backward;
    };

    bool Allocate(const SDecoderSetup& setup);
    // No two different surfaces of the picture get the same entry, and a second field gets the
    // target of the first.
    SChoice Choose(const SMpegPicture& picture);
    // Something is decoded into it: a copy is out of date.
    void Invalidate(const MediaOsResource& target);
    void Forget(const D3d::D3DRESOURCE& resource);

private:
    static constexpr uint32_t kReferenceCount = 3;

    SEntry* CodecHal_GetReferenceSlot(const MediaOsResource& surface, const SMpegPicture& picture);

    // The last is for bidirectional pictures, which nothing refers to.
    std::array<SEntry, kReferenceCount + 1> entries_;
    uint32_t next_ = 0;
    SEntry* lastTarget_ = nullptr;
};

} // namespace Media
