/*
 * Answers a translator's questions about declared resources: the register's type selects a
 * declaration table, and the register's number selects the record in it. Tables of resources and
 * writable resources come from the shader's shared data, those of group and thread memory from the
 * shader itself. Where there is no table, each question has its own neutral answer.
 */
#include "dovr3d/compiler/translators/shader_decomposer.h"

namespace Dovr3D {

const CShaderResourceDecl* CVorn4ShaderDecomposer::FindResources(ERegisterType type) const {
    switch (type) {
    case ERegisterType::Resource:
        return &shader_.GetSharedData().resources;
    case ERegisterType::WritableResource:
        return &shader_.GetSharedData().writableResources;
    case ERegisterType::GroupMemory:
        return shader_.GetGroupMemory();
    case ERegisterType::ThreadMemory:
        return shader_.GetThreadMemory();
    default:
        return nullptr;
    }
}

EResourceDimension CVorn4ShaderDecomposer::GetResourceDimension(
    uint32_t reg, ERegisterType type) const {
    const CShaderResourceDecl* resources = FindResources(type);
    // None also stands for a type without a table, so the answer alone doesn't prove that the
    // register was declared.
    return resources ? resources->GetRecord(reg).dimension : EResourceDimension::None;
}

EResourceReturnKind CVorn4ShaderDecomposer::GetResourceElementKind(
    uint32_t reg, ERegisterType type) const {
    const CShaderResourceDecl* resources = FindResources(type);
    return resources ? resources->GetRecord(reg).returnKind : kNoElementKind;
}

uint32_t CVorn4ShaderDecomposer::GetStructureStride(uint32_t reg, ERegisterType type) const {
    const CShaderResourceDecl* resources = FindResources(type);
    return resources ? resources->GetRecord(reg).stride : kNoStride;
}

uint32_t CVorn4ShaderDecomposer::GetGroupMemoryOffset(uint32_t reg) const {
    const CShaderResourceDecl* memory = shader_.GetGroupMemory();
    return memory ? memory->GetRecord(reg).offset : 0;
}

bool CVorn4ShaderDecomposer::UsesIndexedBindings() const {
    // In a kernel of a single vertex an index has but one value, so nothing has to be done for it.
    constexpr uint32_t kSingleVertexWidth = 4;
    const SShaderData& data = GetShaderData();
    // With a width of 8 or 16, one indexed kind of binding is enough for true; with a width of 4
    // the answer is false whatever the shader indexes.
    return GetSimdWidth() > kSingleVertexWidth &&
           (data.indexesResources || data.indexesSamplers || data.indexesConstantBuffers);
}

} // namespace Dovr3D
