// Turns a domain shader into low-level instructions. A thread makes two vertices of one patch side
// by side, and writes them as a vertex kernel does.
//
// The second register of its payload has the coordinates of each point in x, y and z. The w of the
// first is the patch's handle, that of the second the number of the primitive.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/hull/patch_layout.h"
#include "dovr3d/compiler/decomposers/hull/patch_stage_decomposer.h"

namespace Dovr3D {

class CDomainShader;
class CVorn7DomainShaderSymbolTable;

// The shader is finalised.
SPatchLayout GetPatchLayout(const CDomainShader& shader);

class CVorn7DomainShaderDecomposer final : public CPatchStageDecomposer {
public:
    static constexpr uint32_t kSimdWidth = 8;

    // The setup's symbol table is one of domain shaders.
    CVorn7DomainShaderDecomposer(const SDecomposerSetup& setup, CDomainShader& shader);

    EInputAccessKind GetInputAccessKind() const override { return EInputAccessKind::DualInstance; }

private:
    void BeginKernel(CVectorTranslation& t) override;
    void EndKernel(CVectorTranslation& t) override;
    // Reads control points, and constants of the patch that an index picks.
    SLirOperand PullInput(CVectorTranslation& t, const SRegisterAddress& address) override;

    bool WritesTrace() const;

    const CVorn7DomainShaderSymbolTable& symbols_;
    const SPatchLayout patch_;
};

} // namespace Dovr3D
