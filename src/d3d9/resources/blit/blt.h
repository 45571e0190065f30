// A blit between any two subresources, by the way that their memory and their samples ask for.
#pragma once

#include "d3d9/resources/blit/blit_request.h"

namespace D3d {

// Clips what reaches over an edge. A rectangle turned inside out is E_INVALIDARG, with nothing
// touched. Between two subresources in system memory this copies nothing: that is the runtime's
// part.
[[nodiscard]] HRESULT BltSubresources(SBlitRequest request);

} // namespace D3d
