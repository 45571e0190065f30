#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Prepares calls through an interface for the code generator of generation 7 on. Such a call
// chooses among several functions while the shader runs. Their code stands right behind the call,
// and only once in a kernel: so calls that choose among the same functions come to share one, in a
// subroutine of its own. Where it is known now what is bound to the interface, the function itself
// takes the call's place, and its data become immediates. Leaves the call graph up to date.
uint32_t ResolveInterfaceCalls(CShader& shader);

} // namespace Dovr3D
