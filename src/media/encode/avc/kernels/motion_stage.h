// The hierarchical search: kernels find vectors on the pictures reduced by 16 and then by 4, and
// the macroblock kernel begins its own search from those. It owns the vectors.
#pragma once

#include "media/encode/avc/kernels/block_threads.h"
#include "media/encode/avc/kernels/reduced_pictures.h"

namespace Media {

class CMotionStage {
public:
    CMotionStage(CKernelStage& stage, CBlockSorter& sorter, const CReducedPictures& reduced)
        : stage_(stage), reduced_(reduced), fine_{{stage, sorter}}, coarse_{{stage, sorter}} {}

    // Prepares the steps that the settings ask for.
    bool Create();

    // `distortion` is the rate control's, and need not be live.
    HRESULT Run(const SAvcKernelPicture& picture, const MediaOsResource& distortion);
    const MediaOsResource& GetVectors() const { return fine_.vectors; }

private:
    struct SStep {
        CBlockThreads threads;
        COwnedSurface vectors{};
    };

    bool CreateStep(SStep& step, uint32_t factor);
    CSurfaceRecords SetupMeSurfaces(
        const SAvcKernelPicture& picture, uint32_t factor, const MediaOsResource& distortion) const;
    HRESULT RunStep(
        const SAvcKernelPicture& picture, uint32_t factor, const MediaOsResource& distortion);

    CKernelStage& stage_;
    const CReducedPictures& reduced_;
    SStep fine_;
    SStep coarse_;
};

} // namespace Media
