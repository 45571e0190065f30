#include "dovr3d/runtime/state/cache/kernel_program_entry.h"

#include "commands/shader_stages.h"
#include "dovr3d/compiler/kernels/programs/compute/compute_program.h"
#include "dovr3d/compiler/kernels/programs/domain/domain_program.h"
#include "dovr3d/compiler/kernels/programs/geometry/geometry_program.h"
#include "dovr3d/compiler/kernels/programs/hull/hull_program.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/compiler/kernels/programs/system_routine/system_routine_program.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/shaders/compute_shader.h"
#include "dovr3d/shaders/domain_shader.h"

namespace Dovr3D {
namespace {

// The hardware fetches instructions ahead, past the end of a kernel.
constexpr uint32_t kKernelTailSize = 128;

template <class Program, class... Key>
uint32_t Compile(const SProgramTarget& target, CVorn6KernelProgram*& out, const Key&... key) {
    Program* program = nullptr;
    const uint32_t result = Program::Create(target, key..., program);
    out = program;
    if (!Succeeded(result))
        return result;
    if constexpr (requires { program->IsPrecompiled(); }) {
        if (program->IsPrecompiled())
            return kSuccess;
    }
    return program->GetKernelBinary().Reserve(kKernelTailSize) ? kSuccess : kOutOfMemory;
}

uint32_t CreateProgram(const SProgramTarget& target,
    const SVorn6VertexShaderKernelProgramCacheKey& key, CVorn6KernelProgram*& out) {
    return Compile<CVorn6VertexShaderKernelProgram>(target, out, key);
}

uint32_t CreateProgram(const SProgramTarget& target,
    const SVorn6PixelShaderKernelProgramCacheKey& key, CVorn6KernelProgram*& out) {
    return Compile<CVorn6PixelShaderKernelProgram>(target, out, key);
}

uint32_t CreateProgram(const SProgramTarget& target,
    const SVorn6GeometryShaderKernelProgramCacheKey& key, CVorn6KernelProgram*& out) {
    return Compile<CVorn6GeometryShaderKernelProgram>(target, out, key);
}

uint32_t CreateProgram(const SProgramTarget& target,
    const SVorn6SystemInstructionKernelProgramCacheKey&, CVorn6KernelProgram*& out) {
    return Compile<CVorn6SystemInstructionKernelProgram>(target, out);
}

template <class Program, class Shader>
uint32_t CompileAs(const SProgramTarget& target, const SKernelProgramKey<CShader>& key,
    CVorn6KernelProgram*& out) {
    return Compile<Program>(target, out,
        SKernelProgramKey<Shader>{
            .writesTrace = key.writesTrace, .shader = static_cast<Shader*>(key.shader)});
}

// Hull, domain and compute shaders share a cache.
uint32_t CreateProgram(const SProgramTarget& target, const SKernelProgramKey<CShader>& key,
    CVorn6KernelProgram*& out) {
    if (!key.shader)
        return kInvalidRequest;
    switch (key.shader->GetStage()) {
    case EShaderStage::Hull:
        return CompileAs<CVorn7HullShaderKernelProgram, CHullShader>(target, key, out);
    case EShaderStage::Domain:
        return CompileAs<CVorn7DomainShaderKernelProgram, CDomainShader>(target, key, out);
    case EShaderStage::Compute:
        return CompileAs<CVorn7ComputeShaderKernelProgram, CComputeShader>(target, key, out);
    default:
        return kInvalidRequest;
    }
}

} // namespace

template <class Key>
uint32_t CVorn6KernelProgramCacheData::Create(
    Owner& owner, const Key& key, CVorn6KernelProgramCacheData*& out) {
    out = nullptr;
    CVorn6KernelProgram* program = nullptr;
    uint32_t result = CreateProgram(owner.GetProgramTarget(), key, program);
    if (Succeeded(result))
        result = CreateObject(out, owner, *program);
    SafeRelease(program);
    return result;
}

uint32_t CVorn6KernelProgramCacheData::Upload() {
    CKernelProgram::CKernelStream& binary = program_->GetKernelBinary();
    const uint8_t* code = binary.GetLinearBuffer();
    return code ? FillBlock(code, binary.GetSize(), V6HDL::kKernelAlignment) : kOutOfMemory;
}

#define INSTANTIATE(Key)                                    \
    template uint32_t CVorn6KernelProgramCacheData::Create( \
        Owner&, const Key&, CVorn6KernelProgramCacheData*&)
INSTANTIATE(SVorn6VertexShaderKernelProgramCacheKey);
INSTANTIATE(SVorn6GeometryShaderKernelProgramCacheKey);
INSTANTIATE(SVorn6PixelShaderKernelProgramCacheKey);
INSTANTIATE(SVorn6SystemInstructionKernelProgramCacheKey);
// Hull, domain and compute shaders.
INSTANTIATE(SKernelProgramKey<CShader>);

} // namespace Dovr3D
