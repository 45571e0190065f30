// What the decomposers of hull and domain shaders share: their inputs are the control points of a
// patch, which all have the same registers, without holes.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/vector_prologue.h"
#include "dovr3d/compiler/decomposers/vector_stage_decomposer.h"

namespace Dovr3D {

class CPatchStageDecomposer : public CVectorStageDecomposer {
public:
    uint32_t GetInputCount() const final { return GetInputs().GetCount(); }
    uint32_t GetHighestInputIndex() const final { return GetInputs().GetHighestIndex(); }
    uint32_t GetInputVertexCount() const final { return pointCount_; }

protected:
    CPatchStageDecomposer(
        const SDecomposerSetup& setup, CShader& shader, uint32_t pointCount, bool pullsInputs)
        : CVectorStageDecomposer(setup, shader, pullsInputs), pointCount_(pointCount) {}

    // Writes what all kernels of hull and domain shaders begin with.
    void BeginPatchKernel(CVectorTranslation& t) const {
        EmitCallStackSetup(t);
        EmitLookupTables(t, GetShaderData(), t.GetSymbols());
    }

private:
    const CShaderOutputDecl& GetInputs() const {
        return GetStageShader()->GetSharedData().controlPointInputs;
    }

    const uint32_t pointCount_;
};

} // namespace Dovr3D
