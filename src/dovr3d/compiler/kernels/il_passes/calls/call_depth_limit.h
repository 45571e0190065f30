#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Where calls may nest deeper than the stack has room for, they count their depth, and those beyond
// the thirty-second are skipped. Needs the call graph.
uint32_t LimitCallDepth(CShader& shader);

} // namespace Dovr3D
