// The kernels of the geometry stage: for each shader one that only streams out and one whose
// vertices are drawn too. On generation 6 a stream output without a shader gets three shaders that
// pass vertices on, for points, lines and triangles.
//
// The payload: the thread header, the stream output's limits or the primitive's number, the pushed
// constants, and the declared inputs of each vertex, an even number of them.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/backend/codegen/compile_flags.h"
#include "dovr3d/compiler/decomposers/geometry/vorn7_geometry_decomposer.h"
#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/compiler/kernels/programs/stage_dispatch.h"

namespace Dovr3D {

class CVorn4CodeGeneratorContext;

class CVorn6GeometryShaderKernelProgram final : public CGeometryKernelProgram {
public:
    using SKey = SVorn6GeometryShaderKernelProgramCacheKey;

    // The key's shader, if it has one, has been through the shader compiler.
    static uint32_t Create(
        const SProgramTarget& target, const SKey& key, CVorn6GeometryShaderKernelProgram*& out);
    CVorn6GeometryShaderKernelProgram(const SProgramTarget& target, const SKey& key);
    uint32_t Initialize();

    SEntry GetEntry(uint32_t corners, bool isRasterized) const override;
    bool IsSingleProgramFlow() const override {
        return plan_.dispatch == EGeometryDispatch::Primitive;
    }
    void SetBreakpoints() override;

private:
    // The kernel that only streams out comes first.
    using CKernelPair = std::array<SEntry, 2>;

    bool IsVorn6() const { return GetGeneration() == kGeneration6; }
    uint32_t CompilePair(CGeometryShader& shader, CKernelPair& pair);
    uint32_t CreateContext(const CGeometryShader& shader, CVorn4CodeGeneratorContext*& out) const;
    uint32_t CompileKernelInto(CKernelStream& code, CVorn4CodeGeneratorContext& context,
        CGeometryShader& shader, bool isRasterized);

    uint32_t CreateSymbolTable(
        const CGeometryShader& shader, CVorn4GeometryShaderSymbolTable*& out);
    uint32_t CreateSymbolTable(
        const CGeometryShader& shader, CVorn7GeometryShaderSymbolTable*& out);
    // Lays out all that follows the stage's own part of the payload.
    uint32_t LayoutRegisters(
        const CGeometryShader& shader, CVorn4ChannelParallelShaderSymbolTable& symbols);
    void LayoutInputs(
        const CGeometryShader& shader, CVorn4ChannelParallelShaderSymbolTable& symbols);
    void DescribeDispatch(const CGeometryShader& shader);

    const SKey key_;
    const CStreamOutput* streamOutput_ = nullptr;
    // The pattern and the plan of the shader that is being compiled. On generation 6 the plan stays
    // as it begins.
    SEmitPattern pattern_;
    SVorn7GeometryPlan plan_;
    std::array<CKernelPair, 3> kernels_{};
    uint32_t pairCount_ = 0;
};

} // namespace Dovr3D
