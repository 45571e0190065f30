/*
 * Keeps what a domain shader declares of its patch, separating what the patch has from what the
 * shader reads. Declarations may arrive in any order, because Finalize merges the reads into the
 * patch's description and closes the holes. PullsControlPoints depends on the completed counts and
 * is therefore meaningful only afterwards.
 */
#include "dovr3d/shaders/domain_shader.h"

namespace Dovr3D {

struct CDomainShader::SData final : SShaderData {
    SData()
        : SShaderData({.inputs = kPatchRegisterCount,
              .outputs = kPatchRegisterCount,
              .controlPoints = kPatchRegisterCount}) {}

    uint32_t Initialize() override {
        uint32_t result = SShaderData::Initialize();
        if (Succeeded(result))
            result = info.patchConstantReads.Initialize();
        return Succeeded(result) ? info.patchConstantInputs.Initialize() : result;
    }

    SDomainShaderInfo info;
};

uint32_t CDomainShader::Initialize() {
    return InitializeCommon(new SData);
}

CDomainShader* CDomainShader::Clone() const {
    return CloneShader(*this);
}

const SDomainShaderInfo& CDomainShader::GetInfo() const {
    return static_cast<const SData&>(GetData()).info;
}

SDomainShaderInfo& CDomainShader::EditInfo() {
    return static_cast<SData&>(GetData()).info;
}

void CDomainShader::SetControlPointCount(uint32_t count) {
    EditInfo().controlPointCount = count;
}

void CDomainShader::DeclarePatchConstantInput(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    // The function returns nothing, so a register that does not fit is remembered in this flag,
    // which later successes do not reset.
    GetData().exceedsRegisterFiles |=
        !DeclareComponents(EditInfo().patchConstantInputs, reg, usage, mask);
}

void CDomainShader::DeclarePatchConstantRead(uint32_t reg, EShaderUsage usage, uint32_t mask) {
    GetData().exceedsRegisterFiles |=
        !DeclareComponents(EditInfo().patchConstantReads, reg, usage, mask);
}

void CDomainShader::DeclarePatchConstantReadRange(uint32_t first, uint32_t last) {
    GetData().exceedsRegisterFiles |= !DeclareIndexable(EditInfo().patchConstantReads, first, last);
}

uint32_t CDomainShader::ValidateDeclarations() {
    return GetInfo().controlPointCount <= kMostControlPoints ? kSuccess : kInvalidRequest;
}

bool CDomainShader::ValidateStageSourceRegister(
    ERegisterType file, uint32_t reg, bool isIndexed) const {
    // Patch constants are the only register file accepted here, and only where a read was
    // declared, not merely an input.
    return file == ERegisterType::PatchConstant &&
           IsReadable(GetInfo().patchConstantReads, reg, isIndexed);
}

uint32_t CDomainShader::Finalize() {
    SShaderData& data = GetData();
    SDomainShaderInfo& info = EditInfo();
    // The merges must come before the filling, since a merged register can open a new hole below
    // it.
    MergeDeclarations(data.controlPointInputs, data.inputs);
    MergeDeclarations(info.patchConstantInputs, info.patchConstantReads);
    FillDeclarationHoles(data.inputs);
    FillDeclarationHoles(data.controlPointInputs);
    FillDeclarationHoles(info.patchConstantInputs);
    // The base comes last so that it works on the completed declarations.
    return CShader::Finalize();
}

bool CDomainShader::PullsControlPoints() const {
    const uint32_t registers = GetData().controlPointInputs.GetCount();
    // The registers of a control point are rounded up to an even number. With 5 registers, 3
    // control points and 4 patch constants this is 6 * 3 + 4 = 22 vectors; a total equal to the
    // limit is still pushed.
    return (registers + registers % 2) * GetInfo().controlPointCount +
               GetInfo().patchConstantInputs.GetCount() >
           kMostPushedPatchVectors;
}

} // namespace Dovr3D
