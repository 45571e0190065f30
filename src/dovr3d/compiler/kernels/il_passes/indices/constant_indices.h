#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Follows the integers that temporaries hold between loops and calls. An index register whose value
// is known becomes a number, and so does the condition of an if. Sets `isChanged` when any did.
uint32_t PropagateConstantIndices(CShader& shader, bool& isChanged);

} // namespace Dovr3D
