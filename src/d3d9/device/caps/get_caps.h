// How the runtime learns what an adapter can do.
#pragma once

#include "platform/d3dddi_caps.h"

namespace D3d {

class LH_D3DADAPTER;

// Answers all questions but the media side's. An output that is too short gets E_OUTOFMEMORY and
// stays as it was; a type that has no answer gets S_OK and nothing.
HRESULT GetCaps(LH_D3DADAPTER& adapter, const D3DDDIARG_GETCAPS& request);

} // namespace D3d
