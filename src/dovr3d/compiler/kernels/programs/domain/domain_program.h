// The kernel of a domain shader, from generation 7 on.
//
// Its payload: the thread header, the points of the domain, the pushed constants, the patch's
// constants if the shader reads any, and its control points unless they are too many.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/compiler/kernels/programs/stage_dispatch.h"

namespace Dovr3D {

class CVorn4CodeGeneratorContext;
class CVorn7DomainShaderSymbolTable;

class CVorn7DomainShaderKernelProgram final : public CDomainKernelProgram {
public:
    using SKey = SVorn7DomainShaderKernelProgramCacheKey;

    // The key's shader has been through the shader compiler.
    static uint32_t Create(
        const SProgramTarget& target, const SKey& key, CVorn7DomainShaderKernelProgram*& out);
    CVorn7DomainShaderKernelProgram(const SProgramTarget& target, CDomainShader& shader)
        : CDomainKernelProgram(target), shader_(shader) {}
    uint32_t Initialize();

private:
    uint32_t Compile(CVorn4CodeGeneratorContext& context);
    uint32_t CreateSymbolTable(CVorn7DomainShaderSymbolTable*& out);
    void LayoutPatch(CVorn7DomainShaderSymbolTable& symbols);

    CDomainShader& shader_;
};

} // namespace Dovr3D
