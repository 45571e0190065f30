#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Prepares calls through an interface for the code generator of generation 7 on. Such a call
// chooses among several functions while the shader runs, by what the application has bound to the
// interface. The kernel has the code of all these functions right behind the call, and no
// function's code may stand in it twice. So calls that choose among the same functions are made to
// share one call, in a subroutine of its own. A call becomes the function itself where the binding
// is known now, and the data that is bound with it becomes immediates. Leaves the call graph up to
// date.
uint32_t ResolveInterfaceCalls(CShader& shader);

} // namespace Dovr3D
