#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// For generation 7, which has no switch: each becomes a block that runs once and that its breaks
// leave, with an if for every case.
uint32_t LowerSwitches(CShader& shader);

} // namespace Dovr3D
