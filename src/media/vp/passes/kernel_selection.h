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
    // The deinterlacer doesn't write the target; a further pass does. It makes two frames that lie
    // alike in memory, and the target can only stand in for the first: not if it shows the second,
    // or has the picture in another place than the source.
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
