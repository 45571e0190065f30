// Chooses the kernels that do what a request asks. Each kernel does a part of it, and leaves the
// rest, and a surface in a format of its choosing, to the next.
#pragma once

#include <array>
#include <cstdint>

#include "media/vp/passes/kernel_rows.h"
#include "media/vp/passes/render_flags.h"

namespace Media {

struct SSelectionOptions {
    // The bilinear kernel writes NV12 itself, which saves a pass and gives a coarser result.
    bool scalesIntoNv12 = false;
    // The deinterlacer writes into surfaces of its own, and a further pass draws the picture from
    // there. It makes two frames, which must lie alike in memory: so the target can't be one of
    // them where the picture is to lie elsewhere than in the source, or where the second frame is
    // to be shown.
    bool deinterlacesAside = false;
    // The deinterlacer only measures, and the pass behind it reads the same source.
    bool ignoresDeinterlacedFrame = false;
};

struct SPassChain {
    std::array<VpPassRequest, 4> passes;
    uint32_t count = 0;
};

// Drops flags that can't apply. False for formats between which no kernel converts.
bool MediaHw_SanitizeRenderFlags(VpPassRequest& request);
// Chooses the kernel of the first pass. False when the list has no kernel for it.
bool MediaHw_SelectRenderKernel(
    const VpKernelList& kernels, VpPassRequest& pass, const SSelectionOptions& options = {});
// Empty when a kernel is missing or four passes don't suffice.
SPassChain MediaHw_SelectRenderKernelChain(
    const VpKernelList& kernels, VpPassRequest request, const SSelectionOptions& options = {});

} // namespace Media
