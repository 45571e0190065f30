// Stands in for the kernels and the enhancement engine: whatever a batch writes shows the pictures
// that it reads.
//
// A deinterlacer makes two pictures, that of the field before the frame and that of its first
// field. Without a frame before it there is only the second.
#pragma once

#include <functional>

#include "media/devices/films/picture.h"
#include "simulator/media/media_engine.h"

namespace Media {

class CStandInKernels {
public:
    void Run(const sim::SMediaBatch& batch) const;

    // Told of each frame that is denoised or deinterlaced: its statistics are due. Without a frame
    // before it the second is unwritten.
    std::function<void(const SShownPicture& frame, const SShownPicture& before)> onFilter;

private:
    struct SFilterRun;

    void Run(const sim::SMediaDispatch& kernel) const;
    void Filter(const SFilterRun& run) const;
    void DenoiseChroma(const sim::SMediaDispatch& kernel) const;
};

} // namespace Media
