// The shader of the domain stage, which makes a vertex of a patch and of a point that the
// tessellator has chosen in it. The system value holds the point's coordinates.
//
// The shader must describe the patch as the hull shader writes it, whatever it reads of it: the
// registers of a control point through DeclareControlPointInput, and the patch's constants.
//
// No caller reaches this: Direct3D 9 has no domain shaders.
#pragma once

#include <cstdint>

#include "dovr3d/shaders/patch_declarations.h"
#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

// What is known of a domain shader. The shader and its clones share it.
struct SDomainShaderInfo {
    CShaderInputDecl patchConstantReads{kPatchRegisterCount};
    CShaderInputDecl patchConstantInputs{kPatchRegisterCount};
    uint32_t controlPointCount = 0;
};

class CDomainShader : public CShader {
public:
    static uint32_t Create(uint32_t level, CDomainShader*& out) { return CreateObject(out, level); }
    explicit CDomainShader(uint32_t level) : CShader(EShaderStage::Domain, level) {}
    uint32_t Initialize();

    CDomainShader* Clone() const override;
    const SDomainShaderInfo& GetInfo() const;

    void SetControlPointCount(uint32_t count);
    void DeclarePrimitiveId() { GetData().readsPrimitiveId = true; }
    // Declare a constant that the patch has, and one that the shader reads.
    void DeclarePatchConstantInput(uint32_t reg, EShaderUsage usage, uint32_t mask);
    void DeclarePatchConstantRead(uint32_t reg, EShaderUsage usage, uint32_t mask);
    void DeclarePatchConstantReadRange(uint32_t first, uint32_t last);

    // Completes the patch's declarations: it has at least what the shader reads of it, without
    // holes.
    uint32_t Finalize() override;
    // Whether the control points are too many for the payload, so that the kernel reads them
    // itself. Known once the shader is finalised.
    bool PullsControlPoints() const;

private:
    struct SData;

    CDomainShader(const CDomainShader&) = default;
    friend CShader;

    SDomainShaderInfo& EditInfo();
    uint32_t ValidateDeclarations() override;
    bool ValidateStageSourceRegister(
        ERegisterType file, uint32_t reg, bool isIndexed) const override;
};

} // namespace Dovr3D
