// The caps of Direct3D 8 and 9: the adapter's template, completed with what each level adds.
#pragma once

#include "platform/d3dddi_caps.h"

namespace D3d {

class LH_D3DADAPTER;

// The runtime of Direct3D 8 reads its caps up to DevCaps2.
D3DCAPS9 BuildD3d8Caps(const LH_D3DADAPTER& adapter);
D3DCAPS9 BuildD3d9Caps(const LH_D3DADAPTER& adapter);

} // namespace D3d
