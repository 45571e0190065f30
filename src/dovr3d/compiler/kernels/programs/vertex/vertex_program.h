// The kernel of a vertex shader, on all generations. A thread computes two vertices side by side.
//
// Its payload: the thread header, the pushed constants, one register for each declared input. It
// writes a vertex as header, position, two vectors of distances if the shader has any, and then the
// declared outputs in their order.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/codegen/compile_flags.h"
#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/compiler/kernels/programs/kernel_program.h"

namespace Dovr3D {

class CVorn4CodeGeneratorContext;
class CVorn4VertexShaderSymbolTable;

class CVorn6VertexShaderKernelProgram final : public CVorn6KernelProgram {
public:
    using SKey = SVorn6VertexShaderKernelProgramCacheKey;

    // The key's shader has been through the shader compiler.
    static uint32_t Create(
        const SProgramTarget& target, const SKey& key, CVorn6VertexShaderKernelProgram*& out);
    CVorn6VertexShaderKernelProgram(const SProgramTarget& target, const SKey& key)
        : CVorn6KernelProgram(target), key_(key) {}
    uint32_t Initialize();

    static SKernelCompileFlags GetCompileFlags(uint32_t generation);

    // The register with which the pushed constants begin; the inputs follow them.
    uint32_t GetFirstPayloadRegister() const { return firstPayloadRegister_; }

private:
    uint32_t CreateContext(CVorn4CodeGeneratorContext*& out) const;
    uint32_t Compile(CVorn4CodeGeneratorContext& context);
    uint32_t CreateSymbolTable(CVorn4VertexShaderSymbolTable*& out);
    void LayoutInputs(CVorn4VertexShaderSymbolTable& symbols);
    void ComputeBindingTableSize();

    const SKey key_;
    uint32_t firstPayloadRegister_ = 0;
};

} // namespace Dovr3D
