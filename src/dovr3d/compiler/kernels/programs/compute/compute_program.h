// The kernel of a compute shader, from generation 7 on. It has one width, which the size of the
// thread group and the kernel's need for registers decide.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/compiler/kernels/programs/stage_dispatch.h"

namespace Dovr3D {

class CVorn5_75ComputeShaderCodeGeneratorContext;
class CVorn5_75ComputeShaderSymbolTable;
struct SComputeKernelLayout;

class CVorn7ComputeShaderKernelProgram final : public CComputeKernelProgram {
public:
    using SKey = SVorn7ComputeShaderKernelProgramCacheKey;

    // Answers 2 for a shader that leaves the size of its groups to the dispatch.
    static uint32_t Create(
        const SProgramTarget& target, const SKey& key, CVorn7ComputeShaderKernelProgram*& out);
    CVorn7ComputeShaderKernelProgram(const SProgramTarget& target, const SKey& key)
        : CComputeKernelProgram(target), key_(key) {}
    uint32_t Initialize();

private:
    using CContext = CVorn5_75ComputeShaderCodeGeneratorContext;
    using CSymbols = CVorn5_75ComputeShaderSymbolTable;

    uint32_t GetGroupSize() const;
    bool NeedsBarrierAt(uint32_t width) const;

    uint32_t Build(CContext& context);
    // Leaves the dispatch without a width when this one is refused, which is no failure.
    uint32_t CompileWidth(CContext& context, uint32_t width, bool mustFinish);
    uint32_t CreateSymbolTable(uint32_t width, SComputeKernelLayout& layout, CSymbols*& out);

    const SKey key_;
};

} // namespace Dovr3D
