#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// A loop that every path leaves by one break at its own level loses its brackets, that break and
// what stands behind it.
uint32_t RemoveSinglePassLoops(CShader& shader); // No caller reaches this.

} // namespace Dovr3D
