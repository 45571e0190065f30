#include "dovr3d/runtime/state/cache/pixel_key.h"

#include <optional>

#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/resources/surface_views.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using SKey = SVorn6PixelShaderKernelProgramCacheKey;

constexpr uint32_t kComponentW = 3;

uint32_t AddSamplers(const SStageState& stage, SKey& key) {
    for (const uint32_t slot : stage.shader->GetData().samplers.GetDeclaredIndices()) {
        const CSamplerState* sampler = stage.samplers[slot];
        if (!sampler ||
            (sampler->colorKeyEnable && sampler->colorKeyMode > EColorKeyMode::Transparent))
            return kInvalidRequest;
        // Transparent needs no code in the kernel: the sampler makes the texels transparent by
        // itself.
        if (sampler->colorKeyEnable && sampler->colorKeyMode != EColorKeyMode::Transparent) {
            key.chromaKeySamplers |= 1u << slot;
            key.chromaKeyIndices |= static_cast<uint32_t>(sampler->colorKeyMode) << 2 * slot;
        }
        if (sampler->isYuv) {
            key.yuvSamplers |= 1u << slot;
            key.bt709Samplers |= sampler->isBt709 << slot;
        }
    }
    return kSuccess;
}

void AddInterpolation(const SPixelShaderInfo& info, const SAttributeState& attributes, SKey& key) {
    if (info.hasDefaultColors)
        key.colorInterpolation = attributes.colorInterpolation;
    if (info.hasDefaultFog)
        key.fogInterpolation = attributes.fogInterpolation;
    if (info.hasDefaultTextureCoordinates)
        key.textureInterpolation = attributes.textureInterpolation;
}

// ---- Fog

struct SComponent {
    uint32_t reg = 0;
    uint32_t component = 0;
};

// Finds the component that brings the fog. In the secondary colour that is w, and only a register
// that holds the whole colour will do.
template <class Declarations>
std::optional<SComponent> FindFogComponent(const Declarations& declarations, EShaderUsage usage) {
    for (const uint32_t reg : declarations.GetDeclaredIndices()) {
        const auto& declared = declarations.GetRecord(reg);
        uint32_t matching = 0;
        for (uint32_t component = 0; component < 4; ++component)
            matching |= uint32_t{declared.usages[component] == usage} << component;
        matching &= declared.componentMask;
        if (usage == EShaderUsage::SecondaryColor ? matching == 0xF : matching != 0) {
            const auto first = static_cast<uint32_t>(std::countr_zero(matching));
            return SComponent{reg, usage == EShaderUsage::SecondaryColor ? kComponentW : first};
        }
    }
    return std::nullopt;
}

// Has the key say which input brings the fog: one of the shader's own, or one more that is added
// for it. False when neither the shader nor the vertices have the usage.
bool FindFogSource(const SStateRecord& record, EShaderUsage usage, SKey& key) {
    const CShaderInputDecl& inputs = key.shader->GetData().inputs;
    std::optional<SComponent> source;
    // A secondary colour that is flat cannot bring the fog: an input is flat as a whole, and fog
    // never is.
    if (usage != EShaderUsage::SecondaryColor ||
        record.attributes.colorInterpolation != EInterpolationMode::Constant)
        source = FindFogComponent(inputs, usage);
    if (!source) {
        if (const CShader* previous = record.GetLastVertexShader())
            source = FindFogComponent(previous->GetData().outputs, usage);
        if (!source && usage == EShaderUsage::SecondaryColor)
            source = SComponent{0, kComponentW};
        if (!source && record.FindVertexElement(usage))
            source = SComponent{};
        if (!source)
            return false;
        source->reg = inputs.GetCount() ? inputs.GetHighestIndex() + 1 : 0;
        key.fogInterpolation = record.attributes.fogInterpolation;
    }
    key.fogComponent = source->component;
    if (source->reg < CPixelShader::kInputCount)
        key.fogRegister = source->reg;
    return true;
}

void AddFog(const SStateRecord& record, SKey& key) {
    key.hasFog = true;
    key.fogTableMode = record.fog.tableMode;
    if (record.fog.tableMode == EFogTableMode::None) {
        if (!FindFogSource(record, EShaderUsage::FogFactor, key))
            FindFogSource(record, EShaderUsage::SecondaryColor, key);
        return;
    }
    key.fogSource = record.fog.source;
    if (record.fog.source == EFogSource::Input)
        key.hasFog = FindFogSource(record, EShaderUsage::FogCoordinate, key);
}

// ---- Samplers that the kernel knows more of

// A shader gets only one kernel for samplers without levels: for the first set of such samplers
// that it meets.
void AddSamplersWithoutMips(const SStageState& stage, SKey& key) {
    SShaderData& shader = stage.shader->GetData();
    uint16_t withoutMips = 0;
    for (const uint32_t slot : shader.samplers.GetDeclaredIndices()) {
        const CSamplerState& sampler = *stage.samplers[slot];
        // A level that the shader states also chooses between the magnifying and the minifying
        // filter.
        if (sampler.magFilter == sampler.minFilter &&
            (sampler.lodMax < 1 || sampler.lodMin == sampler.lodMax ||
                sampler.mipFilter == EMipFilter::None))
            withoutMips |= shader.lodSamplers & 1u << slot;
    }
    if (shader.samplersWithoutMips == 0)
        shader.samplersWithoutMips = withoutMips;
    if (shader.samplersWithoutMips == withoutMips)
        key.samplersWithoutMips = withoutMips;
}

SSamplerSpecialization PrepareSamplerSpecialization(
    const SPixelShaderInfo& info, const SStageState& stage) {
    using enum EShaderOpcode;
    const EShaderOpcode opcode = info.shadowOpcode;
    if (info.shadowSampler >= kStageSamplerCount ||
        (opcode != SampleCompare && opcode != SampleCompareLodZero &&
            opcode != SampleCompareProjected && opcode != GatherCompare))
        return {};

    bool hasOneLevel = true;
    for (uint32_t slot = 0; slot <= info.highestShadowResource; ++slot) {
        const CSurfaceState* view = info.isShadowResource[slot] ? stage.textures[slot] : nullptr;
        if (!view)
            continue;
        if (view->format != ESurfaceFormat::D24X8 || view->IsBuffer())
            return {};
        const auto& texture = static_cast<const CSurface1DState&>(*view);
        hasOneLevel &= opcode == SampleCompareLodZero || texture.firstMip == texture.lastMip;
    }

    const CSamplerState* sampler = stage.samplers[info.shadowSampler];
    // Without a comparison the sampler does all the work.
    if (!sampler || !CVorn6PixelShaderKernelProgram::IsComparison(sampler->compareFunction))
        return {};
    SSamplerSpecialization specialization{
        .isValid = 1, .sampler = info.shadowSampler, .comparison = sampler->compareFunction};
    if (opcode == GatherCompare)
        return specialization;
    if (sampler->magFilter != sampler->minFilter || sampler->magFilter > EFilter::Linear ||
        (sampler->mipFilter != EMipFilter::None && !hasOneLevel))
        return {};
    specialization.filter = static_cast<uint32_t>(sampler->magFilter);
    return specialization;
}

} // namespace

uint32_t PreparePixelKey(const SStateRecord& record, const CAdapterFlags& adapter, SKey& key) {
    const SStageState& stage = record.Stage(EShaderStage::Pixel);
    key.shader = record.GetPixelShader();
    if (const uint32_t result = AddSamplers(stage, key); !Succeeded(result))
        return result;
    AddInterpolation(key.shader->GetInfo(), record.attributes, key);
    if (record.fog.isEnabled)
        AddFog(record, key);
    if (adapter.IsSet(EAdapterFlag::KernelsForSamplersWithoutMips))
        AddSamplersWithoutMips(stage, key);
    if (adapter.IsSet(EAdapterFlag::EmulateSamplerComparison))
        key.specialization = PrepareSamplerSpecialization(key.shader->GetInfo(), stage);
    return kSuccess;
}

} // namespace Dovr3D
