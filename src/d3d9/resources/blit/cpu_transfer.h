// The copies between system and video memory that the processor makes alone, through a lock. The
// rectangles lie inside their subresources and have the same size.
#pragma once

#include "d3d9/resources/blit/blit_request.h"

namespace D3d {

// Both sides store their texels in the same way.
[[nodiscard]] HRESULT CopyRectCpu(const SCopiedPart& source, const SCopiedPart& destination);

// Converts between a depth buffer and one of the lockable formats. E_NOTIMPL for a pair of formats
// without a rule.
[[nodiscard]] HRESULT ConvertLockableDepth(
    const SCopiedPart& source, const SCopiedPart& destination);

} // namespace D3d
