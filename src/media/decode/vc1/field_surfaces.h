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
        // Whether the surface holds a copy of the picture that it stands for.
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
    // To be called when something is decoded into the target itself: a copy of it is then out of
    // date.
    void Invalidate(const MediaOsResource& target);
    void Forget(const D3d::D3DRESOURCE& resource);

private:
    static constexpr uint32_t kReferenceCount = 3;

    SEntry* CodecHal_GetReferenceSlot(const MediaOsResource& surface, const SMpegPicture& picture);

    // The last entry is for bidirectional pictures, which nothing refers to.
    std::array<SEntry, kReferenceCount + 1> entries_;
    uint32_t next_ = 0;
    SEntry* lastTarget_ = nullptr;
};

} // namespace Media
