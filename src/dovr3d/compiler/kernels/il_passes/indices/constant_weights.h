// No caller reaches this: it serves direct_constant_placement.h alone.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CShaderDirectConstantBufferAccessList;
class CShaderFunction;

// Adds the function's reads of constant buffers at fixed places, each weighed by how often it may
// run.
uint32_t CollectFunctionConstantBufferAccesses(
    const CShaderFunction& function, CShaderDirectConstantBufferAccessList& accesses);

} // namespace Dovr3D
