// The states that Direct3D's three kinds of state block hold.
#pragma once

#include "platform/d3dddi_state.h"

namespace D3d {

class CStateBlock;
class LH_D3DCONTEXT;

// The block gets the states' values with its next capture.
void AddPredefinedStates(LH_D3DCONTEXT& context, D3DSTATEBLOCKTYPE type, CStateBlock& block);

} // namespace D3d
