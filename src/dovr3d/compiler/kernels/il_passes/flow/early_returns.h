#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Leaves each function with one return, at its end. For that, the whole function becomes a block
// that runs once, and its other returns become breaks out of this block.
uint32_t StructureReturns(CShader& shader);

} // namespace Dovr3D
