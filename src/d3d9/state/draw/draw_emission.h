// The last step of every draw, the blitters' too.
#pragma once

namespace D3d {

class LH_D3DCONTEXT;

// Writes the state of the state processor's current record and the primitive processor's packet,
// both into the same command buffer. False when nothing was drawn.
bool EmitDraw(LH_D3DCONTEXT& context);

} // namespace D3d
