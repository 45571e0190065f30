// The kernels of a pixel shader, on all generations: up to three, for 8, 16 and 32 pixels a thread.
// They lie in the binary in this order, each aligned as the hardware wants it.
//
// Their payload: the thread header, what SPixelInputs asks for, and from the dispatch start
// register on the pushed constants and two registers of set-up data for each interpolated input.
//
// A shader that brings a precompiled kernel is not compiled: its program wraps that code.
#pragma once

#include <array>
#include <cstdint>

#include "containers/dynamic_array.h"
#include "dovr3d/compiler/backend/codegen/compile_flags.h"
#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/compiler/kernels/programs/kernel_program.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_inputs.h"

namespace Dovr3D {

class CVorn4CodeGeneratorContext;
class CVorn4PixelShaderSymbolTable;
struct SPrecompiledKernel;

enum class EPixelWidth : uint32_t { Simd8, Simd16, Simd32 };
inline constexpr std::array kPixelWidths = {
    EPixelWidth::Simd8, EPixelWidth::Simd16, EPixelWidth::Simd32};

constexpr uint32_t GetPixelCount(EPixelWidth width) {
    return 8u << static_cast<uint32_t>(width);
}

struct SPixelKernel {
    bool isPresent = false;
    // Where the kernel lies in the binary, in bytes, with padding. An absent kernel has size 0,
    // where it would lie.
    uint32_t offset = 0;
    uint32_t size = 0;
    uint32_t dispatchStartRegister = 0;
    uint32_t scratchRegisters = 0;
    // Whether all pixels take one path through the kernel.
    bool isStraightLine = false;
};

class CVorn6PixelShaderKernelProgram final : public CVorn6KernelProgram {
public:
    using SKey = SVorn6PixelShaderKernelProgramCacheKey;

    // The key's shader has been through the shader compiler; answers 2 without a shader. The
    // program keeps a copy of the key.
    static uint32_t Create(
        const SProgramTarget& target, const SKey& key, CVorn6PixelShaderKernelProgram*& out);
    CVorn6PixelShaderKernelProgram(const SProgramTarget& target, const SKey& key)
        : CVorn6KernelProgram(target), key_(key) {}
    uint32_t Initialize();

    static SKernelCompileFlags GetCompileFlags(uint32_t generation);

    const SKey& GetKey() const { return key_; }
    bool IsPrecompiled() const;
    const SPixelKernel& GetKernel(EPixelWidth width) const {
        return kernels_[static_cast<uint32_t>(width)];
    }
    const SPixelInputs& GetInputs() const { return inputs_; }
    bool UsesDiscard() const; // No caller reaches this.
    bool WritesCoverage() const;
    // Whether the payload has one more value behind the source W.
    bool HasPayloadPerHalf() const;
    // Whether none of the kernels branches. The stage has one setting for all of them, whichever
    // runs.
    bool IsSingleProgramFlow() const override;
    // `target` is the position among the shader's render targets.
    uint32_t GetRenderTargetBindingIndex(uint32_t target) const {
        return bindingTable_.GetEntry(bindingTable_.renderTargets, target);
    }

    // In a key, the comparison that the kernels leave to a patch.
    static constexpr uint32_t kOpenComparison = 8;
    // Whether the function is neither "never" nor "always", whose number the open comparison has.
    static constexpr bool IsComparison(uint32_t function) {
        return function > 1 && function < kOpenComparison;
    }
    // Whether a patch would make this the program of a key with that specialization.
    bool CanBePatchedTo(SSamplerSpecialization specialization) const;
    // Renews the specialization in the key and gives its comparison to the instructions that the
    // kernels left open. The binary must be uploaded again.
    uint32_t PatchSamplerComparison(SSamplerSpecialization specialization);
    void SetBreakpoints() override;

private:
    // What the compiles of the widths hand on to each other.
    struct SBuild;

    uint32_t WrapPrecompiledKernel(const SPrecompiledKernel& kernel);
    uint32_t Build(CVorn4CodeGeneratorContext& context);
    bool AllowsSimd16() const;
    bool AllowsSimd32(const SBuild& build) const;
    uint32_t CompileWidth(SBuild& build, EPixelWidth width, bool mustFinish);
    uint32_t CreateSymbolTable(EPixelWidth width, CVorn4PixelShaderSymbolTable*& out);

    SPixelKernel& Kernel(EPixelWidth width) { return kernels_[static_cast<uint32_t>(width)]; }

    SKey key_;
    SPixelInputs inputs_;
    std::array<SPixelKernel, kPixelWidths.size()> kernels_;
    // The kernels as they were before the first patch.
    Ktl::CDynamicArray<uint8_t, CAllocator> unpatchedCode_;
};

} // namespace Dovr3D
