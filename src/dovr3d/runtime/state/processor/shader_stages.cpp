// What the commands of the vertex and the pixel stage say beside what they take from their kernel
// programs.
#include <algorithm>

#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using V6HDL::BlendState;

// Whether the format's channels are no whole bytes: a write to some of them reads the pixel first.
bool HasPackedChannels(ESurfaceFormat format) {
    using enum ESurfaceFormat;
    return (format >= R11G11B10Float && format <= R9G9B9E5Float) ||
           (format >= B5G6R5Unorm && format <= R5G5SnormB6Unorm);
}

bool DiscardsByColorKey(const SStageState& stage) {
    return std::ranges::any_of(
        stage.shader->GetSharedData().samplers.GetDeclaredIndices(), [&](uint32_t slot) {
            const CSamplerState* sampler = stage.samplers[slot];
            return sampler && sampler->colorKeyEnable &&
                   sampler->colorKeyMode != EColorKeyMode::Transparent;
        });
}

} // namespace

uint32_t CVorn6PrivateStateProcessor::GetSamplerCount(EShaderStage stage) const {
    const CShader* shader = record_->Stage(stage).shader;
    if (!shader)
        return 0;
    const CShaderFiniteDecl& samplers = shader->GetSharedData().samplers;
    return samplers.GetCount() ? samplers.GetHighestIndex() + 1 : 0;
}

uint32_t CVorn6PrivateStateProcessor::GetSamplerGroups(uint32_t samplerCount) const {
    return adapter_.IsSet(EAdapterFlag::NoStatePrefetch) ? 0 : V6HDL::SamplerGroups(samplerCount);
}

uint32_t CVorn6PrivateStateProcessor::GetPrefetchedSurfaces(uint32_t entryCount) const {
    return adapter_.IsSet(EAdapterFlag::NoStatePrefetch)
               ? 0
               : std::min(entryCount, V6HDL::kMostPrefetchedSurfaces);
}

uint32_t CVorn6PrivateStateProcessor::LimitThreads(
    EShaderStage stage, SShaderLimits::SRange threads) {
    const uint32_t scratch = cache_->GetScratchSizePerThread(stage);
    return record_->Stage(stage).threadCount =
               threads.Clamp(scratch ? limits_.shaders.kernel.scratchBudget / scratch : ~0u);
}

uint32_t CVorn6PrivateStateProcessor::BuildVertexStage() {
    using Stage = V6HDL::ConfigureVertexStage;
    constexpr EShaderStage kVertex = EShaderStage::Vertex;
    const uint32_t result = cache_->ApplyVertexProgramState();
    Stage& stage = record_->Edit(EBlock::VertexStage, record_->image.vertexStage);
    stage.Set(Stage::kSamplerGroups, GetSamplerGroups(GetSamplerCount(kVertex)));
    stage.Set(Stage::kLastThread, LimitThreads(kVertex, limits_.shaders.vertexThreads) - 1);
    stage.Set(Stage::kCacheOff, adapter_.IsSet(EAdapterFlag::NoVertexCache));
    return result;
}

bool CVorn6PrivateStateProcessor::MayDiscardPixels() const {
    const CPixelShader* shader = record_->GetPixelShader();
    if (!shader)
        return false;
    const SPixelShaderInfo& info = shader->GetInfo();
    const BlendState& first = record_->GetBlend()[0];
    return info.usesDiscard || info.writesCoverage || first.Get(BlendState::kAlphaTest) ||
           first.Get(BlendState::kAlphaToCoverage) ||
           DiscardsByColorKey(record_->Stage(EShaderStage::Pixel));
}

// The colours of all threads' pixels must fit into the cache of the render targets.
bool CVorn6PrivateStateProcessor::MayDispatch32Pixels(const CPixelShader& shader) const {
    constexpr uint32_t kPixels = 32;
    const SPixelShaderInfo& info = shader.GetInfo();
    uint32_t bytesPerThread = 0;
    for (uint32_t position = 0; position < info.renderTargetCount; ++position) {
        if (!IsRenderTargetWritten(shader, position))
            continue;
        const CSurfaceState& view = *record_->renderTargets[info.renderTargets[position].target];
        const BlendState& blend = record_->indirect.blend[position];
        if (blend.Get(BlendState::kEnable) || blend.Get(BlendState::kLogicEnable) ||
            (HasPackedChannels(view.format) && blend.WritesColor()))
            return false;
        bytesPerThread += kPixels * view.bitsPerElement / 8;
    }
    const SKernelCaps& caps = limits_.shaders.kernel;
    return bytesPerThread * caps.executionUnitCount * caps.threadsPerExecutionUnit <
           limits_.shaders.renderCacheSize;
}

void CVorn6PrivateStateProcessor::ChoosePixelKernels(
    const CVorn6PixelShaderKernelProgram& program) {
    const SPixelKernel& kernel8 = program.GetKernel(EPixelWidth::Simd8);
    const SPixelKernel& kernel16 = program.GetKernel(EPixelWidth::Simd16);
    const SPixelKernel& kernel32 = program.GetKernel(EPixelWidth::Simd32);
    const bool hasSamples = record_->multisample.sampleCount > 1;
    const bool isPerPixel = hasSamples && !program.GetInputs().isPerSample &&
                            !adapter_.IsSet(EAdapterFlag::NoPerPixelDispatch);

    bool by8 = kernel8.isPresent;
    bool by16 = kernel16.isPresent;
    bool by32 =
        kernel32.isPresent && (!(by8 || by16) || MayDispatch32Pixels(*record_->GetPixelShader()));
    // A kernel that runs for each sample has one width only, and so has a kernel that gives all
    // samples of a pixel their depth.
    if (hasSamples && !isPerPixel && by8) {
        if (isVorn6_)
            by8 = !by16;
        else
            by16 = by32 = false;
    } else if (isPerPixel && program.GetInputs().computesDepth && by8) {
        by16 = by32 = false;
    }

    SPixelStageSettings& settings = record_->EditPixelStage();
    settings.isPerPixel = isPerPixel;
    settings.dispatches8 = by8;
    settings.dispatches16 = by16;
    settings.dispatches32 = by32;
    settings.kernels = settings.firstRegisters = {};
    const uint32_t base = cache_->GetKernelStartAddress(EShaderStage::Pixel);
    const bool isAlone = by8 + by16 + by32 == 1;
    const auto place = [&](bool isDispatched, const SPixelKernel& kernel, uint32_t sharedSlot) {
        if (isDispatched) {
            settings.kernels[isAlone ? 0 : sharedSlot] = base + kernel.offset;
            settings.firstRegisters[isAlone ? 0 : sharedSlot] = kernel.dispatchStartRegister;
        }
    };
    place(by8, kernel8, 0);
    place(by32, kernel32, 1);
    place(by16, kernel16, 2);
}

uint32_t CVorn6PrivateStateProcessor::BuildPixelStage() {
    constexpr EShaderStage kPixel = EShaderStage::Pixel;
    SStateRecord& record = *record_;
    const CPixelShader* shader = record.GetPixelShader();
    const CVorn6PixelShaderKernelProgram* program = cache_->GetPixelProgram();
    if (shader && !program)
        return kInvalidRequest;
    if (record.derive.HasAny(EDerive::PixelKernel, EDerive::Multisample)) {
        if (const uint32_t result = cache_->ApplyPixelProgramState(); !Succeeded(result))
            return result;
    }

    SPixelStageSettings& settings = record.EditPixelStage();
    settings.mayDiscard = MayDiscardPixels();
    settings.dispatches = false;
    if (shader) {
        const SPixelShaderInfo& info = shader->GetInfo();
        ChoosePixelKernels(*program);
        settings.dispatches = settings.mayDiscard || WritesAnyRenderTarget(*shader) ||
                              info.usesCounters || info.writesMemory ||
                              info.earlyDepthMode == EEarlyDepthMode::AlwaysExecutes ||
                              (info.writesDepth && record.depthView);
    }
    settings.multisampleMode = GetMultisampleRasterizationMode();
    const uint32_t samplerCount = GetSamplerCount(kPixel);
    // Derivatives read the neighbours of a pixel just as samplers do.
    settings.hasSamplers = samplerCount != 0 || (shader && shader->GetInfo().usesDerivatives);
    // From generation 7 on, the pixel stage fetches ahead on every adapter.
    settings.samplerGroups =
        isVorn6_ ? GetSamplerGroups(samplerCount) : V6HDL::SamplerGroups(samplerCount);

    const SShaderLimits& limits = limits_.shaders;
    const uint32_t threads = LimitThreads(kPixel, cache_->GetScratchSizePerThread(kPixel)
                                                      ? limits.pixelThreadsWithScratch
                                                      : limits.pixelThreads);
    settings.lastThread = threads - threads % kPixelThreadGranule - 1;
    return kSuccess;
}

} // namespace Dovr3D
