#include "dovr3d/compiler/kernels/shader_compiler/shader_compiler.h"

#include "dovr3d/compiler/kernels/floating_point_scope.h"
#include "dovr3d/compiler/kernels/il_passes/calls/call_graph.h"
#include "dovr3d/compiler/kernels/il_passes/function_split.h"
#include "dovr3d/compiler/kernels/il_passes/indices/unused_indexing.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

uint32_t CShaderCompiler::Create(
    uint32_t generation, const SKernelCaps& caps, CShaderCompiler*& out) {
    return CreateObject(out, generation, caps);
}

uint32_t CShaderCompiler::Compile(CShader& shader, const SShaderCompileOptions&) const {
    if (shader.IsFinalized() || shader.IsEmpty())
        return kSuccess;
    const CDefaultFloatingPointScope floatingPoint;
    uint32_t result = shader.Revalidate();
    for (const auto pass : {BuildFunctions, BuildCallGraph, ClearUnusedIndexing}) {
        if (Succeeded(result))
            result = pass(shader);
    }
    return Succeeded(result) ? shader.Finalize() : result;
}

} // namespace Dovr3D
