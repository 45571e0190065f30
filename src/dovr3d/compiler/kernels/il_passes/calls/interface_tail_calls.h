#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Where all bodies that an interface call chooses from end with the same interface call, that last
// call moves from the bodies to the caller. Answers 2 where several of the bodies end so, but not
// all.
uint32_t HoistInterfaceTailCalls(CShader& shader);

} // namespace Dovr3D
