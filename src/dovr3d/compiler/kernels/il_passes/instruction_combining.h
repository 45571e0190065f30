#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Merges neighbours: a product and its sum, a branch that only chooses between two moves, loads and
// logarithms of single components. A select whose condition is constant becomes a move.
uint32_t CombineILInstructions(CShader& shader);

} // namespace Dovr3D
