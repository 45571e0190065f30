// A blit between any two subresources, by the way that their memory and their samples ask for.
#pragma once

#include "d3d9/resources/blit/blit_request.h"

namespace D3d {

// E_INVALIDARG, with nothing touched, for a rectangle outside its subresource. Between two in
// system memory it copies nothing: that is the runtime's part.
[[nodiscard]] HRESULT BltSubresources(const SBlitRequest& request);

} // namespace D3d
