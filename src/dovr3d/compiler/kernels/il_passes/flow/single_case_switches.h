#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// A switch with a single label becomes an if, or just its body when that is the default, unless a
// break leaves it under a condition. Answers 2 for a case whose value is no immediate.
uint32_t LowerSingleCaseSwitches(CShader& shader);

} // namespace Dovr3D
