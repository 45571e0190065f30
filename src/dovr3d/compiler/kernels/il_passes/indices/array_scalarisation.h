#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Turns the elements of arrays that no index register reaches into temporaries, and removes those
// arrays.
uint32_t ScalarizeIndexedTemporaries(CShader& shader);

} // namespace Dovr3D
