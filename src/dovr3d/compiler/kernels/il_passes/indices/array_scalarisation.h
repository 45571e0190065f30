#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// The elements of arrays that no index register reaches into become temporaries, and those arrays
// go.
uint32_t ScalarizeIndexedTemporaries(CShader& shader);

} // namespace Dovr3D
