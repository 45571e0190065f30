// How far the registers of a list of declarations reach.
#pragma once

#include "dovr3d/il/shader_declarations.h"

namespace Dovr3D {

// How many registers there are up to the highest declared one, with the gaps between them: the size
// of a table that their indices lead into.
inline uint32_t CountUpToHighest(const CShaderDecl& list) {
    return list.GetCount() ? list.GetHighestIndex() + 1 : 0;
}

} // namespace Dovr3D
