// The two commands of the pixel stage.
#include <algorithm>

#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn7;

EComputedDepth GetComputedDepth(const SPixelShaderInfo& info) {
    if (!info.writesDepth)
        return EComputedDepth::None;
    if (info.depthComparison == EComparison::None)
        return EComputedDepth::Any;
    return info.depthComparison == EComparison::GreaterEqual ? EComputedDepth::NoLess
                                                             : EComputedDepth::NoGreater;
}

} // namespace

uint32_t CVorn7StateProcessor::BuildPixelStage() {
    const uint32_t result = CVorn6PrivateStateProcessor::BuildPixelStage();
    if (!Succeeded(result))
        return result;
    BuildDepthOutputControls();

    SPixelStageSettings& settings = record_->EditPixelStage();
    const CPixelShader* shader = record_->GetPixelShader();
    const bool testsLate =
        shader && (shader->GetInfo().writesMemory ||
                      (shader->GetInfo().writesDepth && (WritesDepth() || WritesStencil())));
    if (adapter_.IsSet(EAdapterFlag::FewPixelThreadsWithDiscards) &&
        (settings.mayDiscard || testsLate)) {
        // The scratch space stays large enough for all threads: this limit may be lifted while the
        // kernel stays.
        const uint32_t most = adapter_.IsSet(EAdapterFlag::HalfConfiguration) ? 42 : 84;
        settings.lastThread = std::min(settings.lastThread, most - 1);
    }
    if (adapter_.IsSet(EAdapterFlag::EightPixelThreads))
        settings.lastThread = std::min(settings.lastThread, 7u);
    return kSuccess;
}

void CVorn7StateProcessor::BuildDepthOutputControls() {
    const CPixelShader* shader = record_->GetPixelShader();
    ConfigurePixelTests& tests = record_->Edit(EBlock::PixelTests, Image().pixelTests);
    tests.Set(ConfigurePixelTests::kComputedDepth,
        shader ? GetComputedDepth(shader->GetInfo()) : EComputedDepth::None);
    tests.Set(ConfigurePixelTests::kEarlyDepth,
        shader && record_->pixelStage.dispatches
            ? static_cast<uint32_t>(shader->GetInfo().earlyDepthMode)
            : 0);
}

void CVorn7StateProcessor::EncodePixelStage() {
    const SPixelStageSettings& settings = record_->pixelStage;
    settings.EncodeTests(record_->Edit(EBlock::PixelTests, Image().pixelTests));

    ConfigurePixelStage& stage = Image().pixelStage;
    settings.EncodeKernel(stage);
    stage.Set(ConfigurePixelStage::kHasAttributes, settings.attributeCount != 0);
    stage.Set(ConfigurePixelStage::kHasPushConstants,
        record_->Stage(EShaderStage::Pixel).pushConstantLength != 0);
    if (!settings.dispatches) {
        stage.Set(ConfigurePixelStage::kSamplerGroups, 0);
        stage.Set(ConfigurePixelStage::kPrefetchedSurfaces, 0);
    }
}

void CVorn7StateProcessor::SetColorOperation(EColorOperation operation) {
    record_->Update(EBlock::PixelStage, Image().pixelStage, ConfigurePixelStage::kFastClear,
        operation == EColorOperation::FastClear);
    record_->Update(EBlock::PixelStage, Image().pixelStage, ConfigurePixelStage::kColorResolve,
        operation == EColorOperation::Resolve);
}

} // namespace Dovr3D
