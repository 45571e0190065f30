#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// An append becomes an atomic addition to the fill of its buffer and, where the record fits, the
// stores of its words. The capacity comes in a direct constant; 2 when none is left.
uint32_t ExpandAppendInstructions(CShader& shader);

} // namespace Dovr3D
