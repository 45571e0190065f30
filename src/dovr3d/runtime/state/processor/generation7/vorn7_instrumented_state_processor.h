// The state processor of generation 7 while a performance tool listens: the shaders that it creates
// get a buffer to write a trace into, and it keeps the query that the trace is for.
#pragma once

#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"

namespace Dovr3D {

class CVorn7InstrumentedStateProcessor final : public CVorn7StateProcessor {
public:
    using CVorn7StateProcessor::CVorn7StateProcessor;
    void Uninitialize() override;

    CVertexShader* CreateVertexShader(CVertexShader& shader) override;
    CShader* CreateHullShader(CShader& shader) override;
    CShader* CreateDomainShader(CShader& shader) override;
    CGeometryShader* CreateGeometryShader(CGeometryShader& shader) override;
    CPixelShader* CreatePixelShader(
        CPixelShader& shader, const SSamplerSpecialization* request) override;
    CComputeShader* CreateComputeShader(CComputeShader& shader) override;

    void* GetInstrumentation() const override { return record_->vorn7.kernelTrace; }
    void SetInstrumentation(void* query) override;
    // Made at the first call; null when that fails.
    CComputeShader* GetInstrumentationShader() override;

private:
    CComputeShader* BuildInstrumentationShader();

    CComputeShader* instrumentationShader_ = nullptr;
};

} // namespace Dovr3D
