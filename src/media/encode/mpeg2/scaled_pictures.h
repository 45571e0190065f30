// Copies of an MPEG-2 encoder's pictures at half their size, for kernels that search those first.
// None of today's does, so the encoder doesn't make them.
#pragma once

#include <span>

#include "media/encode/kernels/scaling.h"

namespace Media {

class CMpeg2ScaledPictures {
public:
    explicit CMpeg2ScaledPictures(CKernelStage& stage) : stage_(stage), scaler_(stage) {}

    // Scales the source, and those live references that have no copy yet. No caller reaches this.
    HRESULT ScaleFrames(const SEncodePicture& picture, std::span<const MediaOsSurface> references);

private:
    struct SEntry {
        COwnedSurface copy;
        MediaOsResource original; // only compared
        bool isInUse = false;     // by the picture at hand
    };

    SEntry* Find(const MediaOsResource& original);
    SEntry& CodecHal_Mpeg2FindFreeScaledSurface();
    HRESULT Scale(const SEncodePicture& picture, const MediaOsSurface& original);

    CKernelStage& stage_;
    CScaler scaler_;
    std::array<SEntry, 4> pool_;
};

} // namespace Media
