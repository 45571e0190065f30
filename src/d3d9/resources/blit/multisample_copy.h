// The copies that the hardware layer must make, for it alone knows how samples and stencil lie.
#pragma once

#include "d3d9/resources/blit/blit_request.h"

namespace D3d {

// Averages all of a multisampled subresource into one like it with one sample.
bool ResolveSubresource(D3DSUBRESOURCE& source, D3DSUBRESOURCE& destination);

// The source or the destination has several samples, or both have. These copies neither mirror nor
// know colour keys.
bool CopyMultisampled(const SBlitRequest& request);

// Whether the request copies a whole level of a depth buffer onto the same level of another.
bool IsWholeDepthCopy(const SBlitRequest& request);
bool CopyWholeDepth(const SBlitRequest& request);

} // namespace D3d
