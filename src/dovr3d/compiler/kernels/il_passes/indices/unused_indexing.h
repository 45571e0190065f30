#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Inputs and outputs that were declared for an index, but which no index picks any more, become
// ordinary ones. Those cost less.
uint32_t ClearUnusedIndexing(CShader& shader);

} // namespace Dovr3D
