// The cache of generation 7, which also has the programs of the hull, domain and compute stage. A
// shader of these stages has one program, whatever the state, and knows its entry.
#pragma once

#include "dovr3d/runtime/state/cache/state_processor_cache.h"

namespace Dovr3D {

class CVorn7StateProcessorCache final : public CVorn6StateProcessorCache {
public:
    explicit CVorn7StateProcessorCache(CVorn6PrivateStateProcessor& owner);

    // For hull and domain shaders.
    void OnShaderCreated(CShader& shader);
    // For hull, domain and compute shaders, before the last reference goes.
    void OnShaderDestroyed(CShader& shader);
    // Has the program that was made with the shader compare as a sampler in this state does; a
    // request for the same sampler decides the comparison. kInvalidRequest for a shader without
    // such a program.
    uint32_t RespecializePixelProgram(CPixelShader* shader, const SSamplerSpecialization& state,
        const SSamplerSpecialization* request);

    uint32_t SelectHullProgram();
    uint32_t SelectDomainProgram();
    uint32_t SelectComputeProgram();

    const CHullKernelProgram* GetHullProgram() const {
        return static_cast<const CHullKernelProgram*>(GetProgram(EShaderStage::Hull));
    }
    const CDomainKernelProgram* GetDomainProgram() const {
        return static_cast<const CDomainKernelProgram*>(GetProgram(EShaderStage::Domain));
    }
    const CComputeKernelProgram* GetComputeProgram() const {
        return static_cast<const CComputeKernelProgram*>(GetProgram(EShaderStage::Compute));
    }

    void ApplyHullProgramState();
    void ApplyDomainProgramState();
    uint32_t ApplyGeometryProgramState() override;
    uint32_t ApplyPixelProgramState() override;
    // kInvalidRequest when the program's groups share more memory than there is.
    uint32_t ApplyComputeProgramState();
    uint32_t UpdateScratchSpace() override;
    // Also decides how many threads of the compute stage run.
    uint32_t UpdateComputeScratchSpace();

private:
    // A shader of the hull, domain or compute stage passes as its base.
    using SKey = SKernelProgramKey<CShader>;

    uint32_t SelectOnlyProgram(EShaderStage stage);
    void SetGeometryScratchSpace(uint32_t offset) override;

    CKernelProgramStateCache<SKey> programs_;
};

} // namespace Dovr3D
