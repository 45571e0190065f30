#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Where calls may nest deeper than the stack has room for, adds code that counts the depth and
// skips calls beyond the thirty-second level. Needs the call graph.
uint32_t LimitCallDepth(CShader& shader);

} // namespace Dovr3D
