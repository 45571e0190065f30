#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// A call with a condition becomes an if around a plain one.
uint32_t LowerConditionalCalls(CShader& shader);

} // namespace Dovr3D
