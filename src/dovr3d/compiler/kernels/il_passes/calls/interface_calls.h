#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Serves generation 7 on, where a kernel has the bodies behind each interface call. Each body may
// stand there only once. So a call whose binding is known becomes the body itself, and calls that
// choose among the same bodies share a subroutine. What is known of the instances' data becomes
// immediates. Leaves the call graph up to date.
uint32_t ResolveInterfaceCalls(CShader& shader);

} // namespace Dovr3D
