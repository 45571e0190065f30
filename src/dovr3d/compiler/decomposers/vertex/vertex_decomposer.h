// Turns a vertex shader into low-level instructions, on all generations.
//
// The translator takes every instruction. This class gives the registers their first values and in
// the end writes the vertex to the URB: header, position, the distances if there are any, and the
// declared outputs without gaps.
//
// Generation 6 keeps inputs and outputs that an index may pick in scratch memory; later ones leave
// them in registers.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/compiler/decomposers/vector_stage_decomposer.h"

namespace Dovr3D {

class CVorn4VertexShaderSymbolTable;

class CVorn6_0VertexShaderDecomposer final : public CVectorStageDecomposer {
public:
    using SKey = SVorn6VertexShaderKernelProgramCacheKey;

    // The setup's symbol table is one of vertex shaders.
    static uint32_t Create(
        const SDecomposerSetup& setup, const SKey& key, CVorn6_0VertexShaderDecomposer*& out);
    CVorn6_0VertexShaderDecomposer(const SDecomposerSetup& setup, const SKey& key);

    // Hands on header and position as they stand in their registers.
    uint32_t DecomposeDefaultKernel(CVorn4LIRInstructionList& list) override;

    EInputAccessKind GetInputAccessKind() const override {
        return IsVorn6() ? EInputAccessKind::None : EInputAccessKind::DualObject;
    }

private:
    void BeginKernel(CVectorTranslation& t) override;
    void EndKernel(CVectorTranslation& t) override;

    bool IsVorn6() const { return GetGeneration() == kGeneration6; }
    void StoreIndexedInputs(const CLirBuilder& b) const;
    // Writes the vertex and ends the thread.
    void EmitURBWrite(CVectorTranslation& t, std::span<const SLirOperand> vectors) const;
    void EmitVorn6Message(const CLirBuilder& b, std::span<const SLirOperand> vectors, uint32_t row,
        bool isLast) const;

    const CVorn4VertexShaderSymbolTable& symbols_;
    const bool writesTrace_;
};

} // namespace Dovr3D
