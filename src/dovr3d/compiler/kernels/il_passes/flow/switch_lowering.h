#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Lowers switches for generation 7, which has none: each becomes a block that runs once and that
// its breaks leave, with an if for every case.
uint32_t LowerSwitches(CShader& shader);

} // namespace Dovr3D
