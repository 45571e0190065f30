#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Leaves each function with one return, at its end. The others become breaks out of a block around
// all of it that runs once.
uint32_t StructureReturns(CShader& shader);

} // namespace Dovr3D
