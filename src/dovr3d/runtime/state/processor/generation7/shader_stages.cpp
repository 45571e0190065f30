// The shaders of the stages that generation 7 adds, and the commands of the stages between the
// vertex stage and the clipper.
#include "dovr3d/runtime/state/cache/vorn7_state_processor_cache.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/shaders/compute_shader.h"
#include "dovr3d/shaders/hull_shader.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn7;

// Shaders can also declare partitioning by powers of two. Their own code does that rounding.
EPartitioning GetPartitioning(uint32_t declared) {
    using enum EPartitioning;
    constexpr EPartitioning kPartitionings[] = {Integer, Integer, OddFractional, EvenFractional};
    // A value beyond the table falls back to Integer instead of reading past its end: 2 gives
    // OddFractional, 3 gives EvenFractional, and 4 or more gives Integer.
    return declared < std::size(kPartitionings) ? kPartitionings[declared] : Integer;
}

} // namespace

CShader* CVorn7StateProcessor::CreateHullShader(CShader& shader) {
    return CreatePatchShader(shader, EShaderStage::Hull);
}

// Builds a hull shader for draws that bring only a domain and fixed factors. The patch size is the
// same for input and output, and the result goes through CreateHullShader like a client's own
// shader.
CShader* CVorn7StateProcessor::CreateDefaultHullShader(
    uint32_t patchSize, ETessellationDomain domain, std::span<const float> factors) {
    constexpr uint32_t kRegisters = 2;
    CHullShader* shader = nullptr;
    if (!Succeeded(CHullShader::Create(capabilities_.shaderLevel, shader)))
        return nullptr;
    shader->SetInputPatchSize(patchSize);
    shader->SetOutputPatchSize(patchSize);
    // Registers 0 and 1 are declared with all their components, so a control point carries at most
    // two registers into this shader.
    for (uint32_t reg = 0; reg < kRegisters; ++reg)
        shader->DeclareControlPointInput(
            reg, EShaderUsage::Unknown, SDestinationToken::kAllComponents);
    // A failed build skips CreateHullShader, and the release below runs in either case.
    CShader* created = Succeeded(shader->BuildDefaultHullShader(domain, factors))
                           ? CreateHullShader(*shader)
                           : nullptr;
    SafeRelease(shader);
    return created;
}

CShader* CVorn7StateProcessor::CreateDomainShader(CShader& shader) {
    return CreatePatchShader(shader, EShaderStage::Domain);
}

// Hull and domain shaders share this path. The stage is tested before AcceptShader, so a shader of
// the wrong stage is turned away before anything is done with it, and the cache hears only of
// accepted shaders.
CShader* CVorn7StateProcessor::CreatePatchShader(CShader& shader, EShaderStage stage) {
    if (shader.GetStage() != stage || !AcceptShader(shader))
        return nullptr;
    GetVorn7Cache().OnShaderCreated(shader);
    return &shader;
}

// Unlike the patch shaders, a compute shader is not announced to the cache when it is created,
// though DestroyShader does tell the cache of its end.
CComputeShader* CVorn7StateProcessor::CreateComputeShader(CComputeShader& shader) {
    return AcceptShader(shader) ? &shader : nullptr;
}

void CVorn7StateProcessor::DestroyComputeShader(CComputeShader* shader) {
    DestroyShader(shader);
}

// The order matters: first no stage may refer to the shader, then the cache drops what it keeps
// for it, and only then is the reference released. The first two steps still need the object. Null
// is ignored.
void CVorn7StateProcessor::DestroyShader(CShader* shader) {
    if (!shader)
        return;
    UnbindShaderEverywhere(*shader);
    GetVorn7Cache().OnShaderDestroyed(*shader);
    SafeRelease(shader);
}

bool CVorn7StateProcessor::RespecializePixelProgram(CPixelShader* shader,
    const SSamplerSpecialization& state, const SSamplerSpecialization* request) {
    return Succeeded(GetVorn7Cache().RespecializePixelProgram(shader, state, request));
}

template <typename Command>
void CVorn7StateProcessor::SetThreadFields(
    Command& command, EShaderStage stage, SShaderLimits::SRange threads) {
    // The tessellation stages fetch samplers ahead on every adapter.
    const uint32_t samplerCount = GetSamplerCount(stage);
    // Only the geometry stage goes through GetSamplerGroups, which may take the adapter into
    // account. The other stages convert their sampler count directly.
    command.Set(Command::kSamplerGroups, stage == EShaderStage::Geometry
                                             ? GetSamplerGroups(samplerCount)
                                             : V6HDL::SamplerGroups(samplerCount));
    // The field holds the index of the last thread, not a count: a limit of 64 threads is written
    // as 63.
    command.Set(Command::kLastThread, LimitThreads(stage, threads) - 1);
}

// The program is applied first, because the thread fields, the tessellator and the topology filter
// are all set to suit the hull program that the cache then holds.
void CVorn7StateProcessor::BuildHullStage() {
    GetVorn7Cache().ApplyHullProgramState();
    SetThreadFields(Image().hullStage, EShaderStage::Hull, limits_.shaders.hullThreads);
    BuildTessellatorState();

    // Primitives other than the shader's patches must not reach the stage.
    const CHullKernelProgram* program = GetVorn7Cache().GetHullProgram();
    const uint32_t points = program ? program->GetDispatch().inputControlPointCount : 0;
    // Patch lists follow one another by their number of points, starting at one, so a program that
    // reads 3 points takes FirstPatchList + 2. Without a program the filter is 0, which
    // SendClosing reads as no filtering.
    record_->Update(EBlock::TopologyFilter, Image().topologyFilter,
        V6HDL::FilterTopology::kTopology,
        program ? GetHardwareTopology(Nth(EPrimitiveTopology::FirstPatchList, points - 1)) : 0);
}

void CVorn7StateProcessor::BuildTessellatorState() {
    const CHullKernelProgram* program = GetVorn7Cache().GetHullProgram();
    // The command is reset before the test for a program, so that unbinding the hull shader does
    // not leave the former tessellator settings in place.
    auto& tessellator = record_->Edit(EBlock::Tessellator, Image().tessellator) = {};
    if (!program)
        return;
    const SHullDispatch& declared = program->GetDispatch();
    tessellator.Set(ConfigureTessellator::kEnable, true);
    tessellator.Set(ConfigureTessellator::kDomain, declared.domain);
    tessellator.Set(ConfigureTessellator::kOutputTopology, declared.outputTopology);
    tessellator.Set(ConfigureTessellator::kPartitioning, GetPartitioning(declared.partitioning));
}

// The program state goes first and the thread fields are then set in the same command.
void CVorn7StateProcessor::BuildDomainStage() {
    GetVorn7Cache().ApplyDomainProgramState();
    SetThreadFields(Image().domainStage, EShaderStage::Domain, limits_.shaders.domainThreads);
}

uint32_t CVorn7StateProcessor::BuildGeometryStage() {
    // A failure here does not end the method: the thread and rasterization fields are still
    // brought up to date, and the result is handed on at the end.
    const uint32_t result = cache_->ApplyGeometryProgramState();
    ConfigureGeometryStage& stage = Image().geometryStage;
    SetThreadFields(stage, EShaderStage::Geometry, limits_.shaders.geometryThreads);
    // This depends on more than the geometry program, so it has to be set again even when the
    // program stays the same.
    stage.Set(ConfigureGeometryStage::kRasterizing, IsRasterizationNeeded());
    // A vertex of one row has no header that stream output could skip.
    if (record_->streamOutput.declaration && stage.Get(ConfigureGeometryStage::kEnable) &&
        stage.Get(ConfigureGeometryStage::kVertexSizeLess1) == 0) {
        record_->Update(
            EBlock::StreamOutput, Image().streamOutput, ConfigureStreamOutput::kUrbReads, 0u);
    }
    return result;
}

} // namespace Dovr3D
