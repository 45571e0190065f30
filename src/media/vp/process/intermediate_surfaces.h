// The surfaces that a video-process device keeps for itself: what one pass leaves for the next, and
// what one frame leaves for the next.
//
// Each function makes the surfaces of one feature, unless they are there in the right size. It
// answers false when memory ran out.
#pragma once

#include <array>
#include <cstdint>

#include "media/hw/common/frame_sequence.h"

namespace Media {

class CIntermediateSurfaces {
public:
    explicit CIntermediateSurfaces(CMediaDevice& device) : device_(device) {}

    // Makes or enlarges `first` or `second`. These two never shrink.
    bool Reserve(COwnedSurface& intermediate, uint32_t width, uint32_t height);

    bool PrepareMotionAdaptive(const MediaOsSurface& source);
    bool PrepareReferenceDeinterlace(const MediaOsSurface& source);
    bool PrepareFastDeinterlace(const MediaOsSurface& source);
    bool PrepareDenoise(const MediaOsSurface& source, bool usesKernel);
    bool PrepareDetail(const MediaOsSurface& source);
    bool PrepareStatistics();
    bool PreparePolyphaseTable();
    bool PrepareHistogram();

    COwnedSurface first;
    COwnedSurface second;
    COwnedSurface detailOutput;

    // The sampler's deinterlacer makes the pictures of both fields at once; this is the later one.
    COwnedSurface secondField;
    std::array<COwnedSurface, 2> motionHistory;
    uint32_t currentHistory = 0;
    bool hasMotionHistory = false;

    struct SDenoised {
        COwnedSurface surface;
        bool isValid = false;
    };
    std::array<SDenoised, 2> denoised;
    // The denoise kernels leave here how noisy each block is, and what they remember of it.
    COwnedSurface blockNoise;
    COwnedSurface noiseHistory;

    // The fast deinterlacer's output. Each frame takes the next two surfaces of this ring.
    std::array<COwnedSurface, 3> fastOutputs;
    uint32_t firstFastOutput = 0;
    COwnedSurface fastMotion;

    COwnedSurface statistics; // a ring of SStoredStatistics
    COwnedSurface histogram;  // a LumaHistogram
    COwnedSurface polyphaseTable;

private:
    EMediaFormat GetOutputFormat(EMediaFormat source) const;
    bool PrepareBytes(COwnedSurface& surface, uint32_t width, uint32_t height, uint8_t value,
        uint32_t flags = 0, bool* isNew = nullptr);
    bool PrepareSamplerHistory(const MediaOsSurface& source);

    CMediaDevice& device_;
};

} // namespace Media
