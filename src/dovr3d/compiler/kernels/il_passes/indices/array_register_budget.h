#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Marks, from generation 7 on, the first arrays that fit into thirty-two registers to be kept
// there.
uint32_t PromoteIndexedTemporaryArrays(CShader& shader);

} // namespace Dovr3D
