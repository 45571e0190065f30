// The kernel of a hull shader, from generation 7 on. Each phase is compiled by itself, and the
// kernel has them in a row. The hardware starts it several times for a patch, and each of these
// instances takes its share of the control points, of the fork phases and of the join phases.
//
// Its payload: the thread header, the handles of the input control points if it pulls them, the
// pushed constants, and else the control points themselves.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/hull/hull_decomposer.h"
#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/compiler/kernels/programs/stage_dispatch.h"

namespace Dovr3D {

class CPhaseLinker;
class CVorn7ChannelParallelCodeGeneratorContext;

class CVorn7HullShaderKernelProgram final : public CHullKernelProgram {
public:
    using SKey = SVorn7HullShaderKernelProgramCacheKey;

    // The key's shader has been through the shader compiler.
    static uint32_t Create(
        const SProgramTarget& target, const SKey& key, CVorn7HullShaderKernelProgram*& out);
    CVorn7HullShaderKernelProgram(const SProgramTarget& target, const CHullShader& shader)
        : CHullKernelProgram(target), shader_(shader), hull_(shader.GetInfo()), plan_(shader) {}
    uint32_t Initialize();

private:
    using CContext = CVorn7ChannelParallelCodeGeneratorContext;
    using CSymbols = CVorn7HullShaderSymbolTable;

    void DescribeDispatch();
    uint32_t AssembleHullKernel(CContext& context);
    void LinkControlPointPhase(CContext& context, CPhaseLinker& linker);
    void LinkPatchConstantPhases(CContext& context, CPhaseLinker& linker);
    void LinkPhaseKernels(
        CContext& context, CPhaseLinker& linker, const SHullShaderInfo::CPhases& phases);
    template <class Decomposer, class Phase>
    void LinkPhase(CContext& context, CPhaseLinker& linker, Phase& phase);
    uint32_t SelectFunctionTables(CContext& context, const CShader& phase);

    // `whole`: how many registers of the compiler share one of the hardware's.
    uint32_t CreatePayload(SDeclaredRegisters declared, uint32_t whole, CSymbols*& out);
    void LayoutInputs(CSymbols& symbols) const;
    uint32_t CreateSymbolTable(const CHullMiniShader& phase, uint32_t whole, CSymbols*& out);

    const CHullShader& shader_;
    const SHullShaderInfo& hull_;
    const SHullPlan plan_;
    uint32_t functionTableSets_ = 0;
};

} // namespace Dovr3D
