#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// An append becomes an atomic addition to the word that tells how far its buffer is filled and,
// where the record fits, the stores of its words. The buffer's capacity comes in a direct constant;
// answers 2 when none is left.
uint32_t ExpandAppendInstructions(CShader& shader);

} // namespace Dovr3D
