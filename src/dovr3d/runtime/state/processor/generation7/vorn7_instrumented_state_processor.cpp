#include "dovr3d/runtime/state/processor/generation7/vorn7_instrumented_state_processor.h"

#include "dovr3d/il/il_builder.h"
#include "dovr3d/shaders/compute_shader.h"
#include "services/instrumentation_escapes.h"

namespace Dovr3D {
namespace {

// The stages that the tool wants traced, one bit each; none when it does not answer.
uint32_t ReadTracedStages() {
    uint32_t stages = 0;
    return ReadInstrumentationMode(stages) ? stages : 0;
}

void DeclareTrace(CShader& shader) {
    shader.DeclareTraceBuffer(0, sizeof(uint32_t));
}

// Touches no state record, because a shader may be created on another thread.
template <class Shader>
Shader& Instrument(Shader& shader) {
    if (ReadTracedStages() != 0)
        DeclareTrace(shader);
    return shader;
}

} // namespace

void CVorn7InstrumentedStateProcessor::Uninitialize() {
    DestroyComputeShader(std::exchange(instrumentationShader_, nullptr));
    CVorn7StateProcessor::Uninitialize();
}

CVertexShader* CVorn7InstrumentedStateProcessor::CreateVertexShader(CVertexShader& shader) {
    return CVorn7StateProcessor::CreateVertexShader(Instrument(shader));
}

CShader* CVorn7InstrumentedStateProcessor::CreateHullShader(CShader& shader) {
    return CVorn7StateProcessor::CreateHullShader(Instrument(shader));
}

CShader* CVorn7InstrumentedStateProcessor::CreateDomainShader(CShader& shader) {
    return CVorn7StateProcessor::CreateDomainShader(Instrument(shader));
}

CGeometryShader* CVorn7InstrumentedStateProcessor::CreateGeometryShader(CGeometryShader& shader) {
    return CVorn7StateProcessor::CreateGeometryShader(Instrument(shader));
}

CPixelShader* CVorn7InstrumentedStateProcessor::CreatePixelShader(
    CPixelShader& shader, const SSamplerSpecialization* request) {
    return CVorn7StateProcessor::CreatePixelShader(Instrument(shader), request);
}

CComputeShader* CVorn7InstrumentedStateProcessor::CreateComputeShader(CComputeShader& shader) {
    return CVorn7StateProcessor::CreateComputeShader(Instrument(shader));
}

void CVorn7InstrumentedStateProcessor::SetInstrumentation(void* query) {
    record_->vorn7.kernelTrace = query;
    record_->vorn7.tracedStages = query ? ReadTracedStages() : 0;
    record_->changes.Add(CChangeSet::Range(EChange::Shader, kShaderStageCount));
}

CComputeShader* CVorn7InstrumentedStateProcessor::GetInstrumentationShader() {
    if (!instrumentationShader_)
        instrumentationShader_ = BuildInstrumentationShader();
    return instrumentationShader_;
}

// Builds the instrumentation's own kernel. Its threads do nothing but wait for each other, so that
// every one of the hardware's threads is started and leaves its record in the trace.
CComputeShader* CVorn7InstrumentedStateProcessor::BuildInstrumentationShader() {
    constexpr uint32_t kGroupSize = 128;
    constexpr uint32_t kThreadsAndAllMemory = 0xB;
    CComputeShader* shader = nullptr;
    if (!Succeeded(CComputeShader::Create(capabilities_.shaderLevel, shader)))
        return nullptr;
    shader->SetThreadGroupSize(kGroupSize, 1, 1);
    DeclareTrace(*shader);

    SOpcodeToken wait(EShaderOpcode::Synchronize);
    wait.SetSubCode(kThreadsAndAllMemory);
    CILBuilder il(*shader);
    il.Emit(wait);
    il.Emit(EShaderOpcode::Return);
    CComputeShader* created =
        Succeeded(il.Finish()) ? CVorn7StateProcessor::CreateComputeShader(*shader) : nullptr;
    SafeRelease(shader);
    return created;
}

} // namespace Dovr3D
