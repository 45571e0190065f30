// The AVC kernels that decide how each macroblock is coded, and write the commands and vectors that
// the video engine packs.
#pragma once

#include "media/encode/avc/kernels/block_threads.h"
#include "media/encode/avc/kernels/reduced_pictures.h"

namespace Media {

// What earlier kernels have left; each is live where the picture has used them.
struct SMacroblockInputs {
    const CReducedPictures& reduced;
    const MediaOsResource& vectors;
    const MediaOsResource& distortion;
};

class CMacroblockStage {
public:
    CMacroblockStage(CKernelStage& stage, CBlockSorter& sorter)
        : stage_(stage), threads_(stage, sorter), steepThreads_(stage, sorter),
          intraThreads_(stage, sorter) {}

    bool Create();

    // Measures an I picture's reduced copy for the rate control.
    HRESULT RunIntraPass(const SAvcKernelPicture& picture, const SMacroblockInputs& inputs);
    // To be called before Run, and before the rate control's update, which reads the constants.
    bool PutConstants(const SAvcKernelPicture& picture) const;
    HRESULT Run(const SAvcKernelPicture& picture, const SMacroblockInputs& inputs);

private:
    CSurfaceRecords SetupMbEncSurfaces(
        const SAvcKernelPicture& picture, const SMacroblockInputs& inputs) const;

    CKernelStage& stage_;
    CBlockThreads threads_;
    // The threads for pictures whose macroblocks don't need their upper right neighbour.
    CBlockThreads steepThreads_;
    CBlockThreads intraThreads_;
    COwnedSurface statistics_; // for generation 7.5
};

} // namespace Media
