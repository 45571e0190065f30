// What becomes of a shaded pixel: its samples, its tests, its blending.
#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "dovr3d/runtime/state/processor/format_encoding.h"
#include "dovr3d/runtime/state/processor/number_conversions.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using V6HDL::BlendState;
using V6HDL::DepthStencilState;
using V6HDL::SetSamplePositions;
using enum V6HDL::EHardwareBlendFactor;

constexpr float kCoverageThreshold = 0.5f;

struct SSamplePattern {
    uint32_t code = 0;
    uint32_t firstFour = 0;
    uint32_t lastFour = 0;
    uint32_t mask = 1;
};

// Two samples are drawn as four: each is drawn twice.
constexpr SSamplePattern GetSamplePattern(uint32_t sampleCount) {
    switch (sampleCount) {
    case 2:
        return {2, 0x44CC44CC, 0, 0xF};
    case 4:
        return {2, 0xAE2AE662, 0, 0xF};
    case 8:
        return {3, 0x53D97B95, 0xF1BF173D, 0xFF};
    default:
        return {};
    }
}

// Blends as if the target's alpha were 1, because the byte that a target without alpha has in its
// place holds anything.
void AssumeOpaqueTarget(BlendState& state) {
    for (const auto field : {BlendState::kSourceColorFactor, BlendState::kTargetColorFactor,
             BlendState::kSourceAlphaFactor, BlendState::kTargetAlphaFactor}) {
        const V6HDL::EHardwareBlendFactor factor = state.Get(field);
        if (factor == TargetAlpha)
            state.Set(field, One);
        else if (factor == InverseTargetAlpha || factor == SourceAlphaSaturated)
            state.Set(field, Zero);
    }
}

void BlockAbsentChannels(BlendState& state, ESurfaceFormat format) {
    const SChannelMask channels = GetFormatCapabilities(format).channels;
    const auto block = [&](V6HDL::Flag flag, bool exists) {
        state.Set(flag, state.Get(flag) || !exists);
    };
    block(BlendState::kBlockRed, channels.red);
    block(BlendState::kBlockGreen, channels.green);
    block(BlendState::kBlockBlue, channels.blue);
    block(BlendState::kBlockAlpha, channels.alpha);
}

bool ReadsSecondColor(const BlendState& state) {
    const auto isSecond = [&](V6HDL::Field<V6HDL::EHardwareBlendFactor> field) {
        const V6HDL::EHardwareBlendFactor factor = state.Get(field);
        return factor == SecondColor || factor == SecondAlpha || factor == InverseSecondColor ||
               factor == InverseSecondAlpha;
    };
    return state.Get(BlendState::kEnable) &&
           (isSecond(BlendState::kSourceColorFactor) || isSecond(BlendState::kTargetColorFactor) ||
               (state.Get(BlendState::kSeparateAlpha) &&
                   (isSecond(BlendState::kSourceAlphaFactor) ||
                       isSecond(BlendState::kTargetAlphaFactor))));
}

bool ChangesStencil(const DepthStencilState& state, const DepthStencilState::SFace& face) {
    return state.Get(face.fail) || state.Get(face.depthFail) || state.Get(face.pass);
}

} // namespace

// ---- What is written

bool CVorn6PrivateStateProcessor::IsRenderTargetWritten(
    const CPixelShader& shader, uint32_t position) const {
    const SStateRecord& record = *record_;
    const SPixelShaderInfo& info = shader.GetInfo();
    if (!record.writesRenderTargets || position >= info.renderTargetCount)
        return false;
    const uint32_t target = info.renderTargets[position].target;
    if (target >= kRenderTargetCount || !record.renderTargets[target])
        return false;
    const BlendState& state = record.GetBlend()[target];
    return state.WritesColor() || !state.Get(BlendState::kBlockAlpha);
}

const CSurfaceState* CVorn6PrivateStateProcessor::GetFirstWrittenTarget() const {
    if (const CPixelShader* shader = record_->GetPixelShader()) {
        const SPixelShaderInfo& info = shader->GetInfo();
        for (uint32_t position = 0; position < info.renderTargetCount; ++position)
            if (IsRenderTargetWritten(*shader, position))
                return record_->renderTargets[info.renderTargets[position].target];
    }
    return nullptr;
}

bool CVorn6PrivateStateProcessor::WritesAnyRenderTarget(const CPixelShader& shader) const {
    for (uint32_t position = 0; position < shader.GetInfo().renderTargetCount; ++position)
        if (IsRenderTargetWritten(shader, position))
            return true;
    return false;
}

bool CVorn6PrivateStateProcessor::WritesDepth() const {
    const DepthStencilState& state = record_->GetDepthStencil();
    const auto function = static_cast<ECompareFunction>(state.Get(state.kDepthFunction));
    return state.Get(state.kDepthWrite) &&
           (function != ECompareFunction::Never || record_->pixelStage.resolvesDepth);
}

bool CVorn6PrivateStateProcessor::WritesStencil() const {
    const DepthStencilState& state = record_->GetDepthStencil();
    return state.Get(state.kStencilWrite) &&
           (ChangesStencil(state, state.kFront) ||
               (state.Get(state.kTwoSided) && ChangesStencil(state, state.kBack)));
}

void CVorn6PrivateStateProcessor::BuildTargetTiling() {
    // The upper half of the register's value says which bits count.
    constexpr uint32_t kByTileMode[] = {0x02800000, 0x02800200, 0x02800080};
    SStateRecord& record = *record_;
    const CSurfaceState* target = record.renderTargets[0];
    if (!target || !target->resource)
        return;
    const uint32_t tiling = kByTileMode[static_cast<uint32_t>(target->resource->tileMode)];
    if (record.image.targetTiling != tiling) {
        record.Edit(EBlock::TargetTiling, record.image.targetTiling) = tiling;
        RequestStall();
    }
}

// ---- Samples

uint32_t CVorn6PrivateStateProcessor::GetMultisampleRasterizationMode() const {
    const SMultisampleState& state = record_->multisample;
    return state.sampleCount > 1 ? state.rasterizesSamples | state.usesPattern << 1 : 0;
}

void CVorn6PrivateStateProcessor::BuildMultisampleState() {
    SStateRecord& record = *record_;
    SMultisampleState& state = record.multisample;
    const CSurface2DResource* surface = GetMultisampledSurface(record.GetSampledTarget());
    const uint32_t sampleCount = surface ? surface->sampleCount : 1;
    if (std::exchange(state.sampleCount, sampleCount) != sampleCount ||
        record.changes.Has(EChange::Multisample))
        record.derive.Add(EDerive::SetupViewports, EDerive::Scissors, EDerive::DrawingRectangle,
            EDerive::Blend, EDerive::ColorCalculator);

    const SSamplePattern pattern =
        GetSamplePattern(std::min(sampleCount, capabilities_.maxSampleCount));
    const bool isCentered = surface && surface->hasCenterPattern;
    const auto setPositions = [&](V6HDL::Field<> field, uint32_t value) {
        record.Update(EBlock::SamplePositions, record.image.samplePositions, field, value);
    };
    setPositions(SetSamplePositions::kSampleCountCode, pattern.code);
    setPositions(SetSamplePositions::kFirstFourPositions, isCentered ? 0 : pattern.firstFour);
    setPositions(SetSamplePositions::kLastFourPositions, isCentered ? 0 : pattern.lastFour);

    uint32_t mask = sampleCount > 1 ? state.mask & pattern.mask : 1;
    const CPixelShader* shader = record.GetPixelShader();
    const bool countsSamples =
        activeOcclusionQueries_ || (!isVorn6_ && shader && shader->GetInfo().isPerSample);
    if (sampleCount == 2 && countsSamples && !record.pixelStage.clearsDepth)
        mask &= 0x3;
    record.Update(EBlock::SampleMask, record.image.sampleMask, V6HDL::SetSampleMask::kMask, mask);
    record.Update(EBlock::Rasterizer, record.image.rasterizer,
        V6HDL::ConfigureRasterizer::kMultisampleMode, GetMultisampleRasterizationMode());
}

// ---- Indirect state

bool CVorn6PrivateStateProcessor::TestsAlphaForCoverage() const {
    const uint32_t sampleCount = record_->multisample.sampleCount;
    return record_->GetBlend()[0].Get(BlendState::kAlphaToCoverage) &&
           ((sampleCount == 1 && adapter_.IsSet(EAdapterFlag::AlphaTestForSingleSampleCoverage)) ||
               (sampleCount == 4 && adapter_.IsSet(EAdapterFlag::AlphaTestForMultisampleCoverage)));
}

void CVorn6PrivateStateProcessor::BuildBlendState() {
    SStateRecord& record = *record_;
    SBlendStates& states = record.indirect.blend = record.GetBlend();

    // The shader's own coverage takes precedence over alpha to coverage, and that over the alpha
    // test.
    const CPixelShader* shader = record.GetPixelShader();
    const bool writesCoverage = shader && shader->GetInfo().writesCoverage;
    const bool asksForCoverage = states[0].Get(BlendState::kAlphaToCoverage);
    const bool testsForCoverage = !writesCoverage && TestsAlphaForCoverage();
    const bool makesCoverage = asksForCoverage && !writesCoverage && !testsForCoverage;
    const bool dithersCoverage = makesCoverage && !adapter_.IsSet(EAdapterFlag::NoCoverageDither);
    const bool hidesUnusedFunction = adapter_.IsSet(EAdapterFlag::StrictBlendStates);

    for (uint32_t target = 0; target < kRenderTargetCount; ++target) {
        BlendState& state = states[target];
        if (!state.Get(BlendState::kAlphaTest) && (testsForCoverage || hidesUnusedFunction))
            state.Set(BlendState::kAlphaFunction,
                static_cast<uint32_t>(
                    testsForCoverage ? ECompareFunction::Greater : ECompareFunction::Always));
        if (asksForCoverage || writesCoverage) {
            state.Set(BlendState::kAlphaTest, testsForCoverage);
            state.Set(BlendState::kAlphaToCoverage, makesCoverage);
            state.Set(BlendState::kDitherCoverage, dithersCoverage);
        }
        if (const CSurfaceState* view = record.renderTargets[target]) {
            if (GetHardwareTargetFormat(view->format) != GetHardwareFormat(view->format))
                AssumeOpaqueTarget(state);
            // In another draw mode the channels of a draw are not those of the format.
            if (record.drawMode == EDrawMode::Ordinary &&
                adapter_.IsSet(EAdapterFlag::BlockAbsentChannels))
                BlockAbsentChannels(state, view->format);
        }
    }
    // The kernel numbers only the targets that it writes, and the hardware finds the blend states
    // by that number.
    if (shader) {
        const SBlendStates byTarget = states;
        const SPixelShaderInfo& info = shader->GetInfo();
        for (uint32_t position = 0; position < info.renderTargetCount; ++position)
            states[position] = byTarget[info.renderTargets[position].target];
    }
    record.EditPixelStage().blendsTwoSources =
        ReadsSecondColor(states[0]) && !adapter_.IsSet(EAdapterFlag::NoTwoSourceBlend);
}

void CVorn6PrivateStateProcessor::BuildDepthStencilState() {
    SStateRecord& record = *record_;
    DepthStencilState& state = record.indirect.depthStencil = record.GetDepthStencil();
    if (record.depthView && !HasStencil(record.depthView->format)) {
        state.Set(state.kStencilTest, false);
        state.Set(state.kStencilWrite, false);
    }

    // The depth buffer's size cuts a rectangle that was widened to whole blocks of pixels, but only
    // for the depth test. So the depth test is switched on, and always passes.
    SExtent last;
    if (!state.Get(state.kDepthTest) && !state.Get(state.kDepthWrite) &&
        (state.Get(state.kStencilTest) || state.Get(state.kStencilWrite)) && GetUnevenLimit(last)) {
        state.Set(state.kDepthTest, true);
        state.Set(state.kDepthFunction, static_cast<uint32_t>(ECompareFunction::Always));
    }
}

void CVorn6PrivateStateProcessor::BuildColorCalculatorState() {
    SStateRecord& record = *record_;
    V6HDL::ColorCalculatorState& state = record.indirect.colorCalculator;
    const bool isStandIn =
        TestsAlphaForCoverage() && !record.GetBlend()[0].Get(BlendState::kAlphaTest);
    const float reference = isStandIn ? kCoverageThreshold : record.alphaReference;
    // The first target decides whether or not its colours are written: a pass for depth alone must
    // test as the next pass does.
    const CSurfaceState* target = record.GetFirstTarget();
    const bool isFloat = target && GetFormatCapabilities(target->format).testsAlphaAsFloat;
    state.Set(state.kAlphaReferenceIsFloat, isFloat);
    if (isFloat) {
        state.Set(state.kFloatAlphaReference, reference);
    } else {
        // The reference is cut off, as half is not yet 128 of 255. A whole step counts though the
        // float lies a little below it.
        constexpr uint32_t kRoundingBits = 1;
        state.Set(state.kAlphaReference,
            FloatToFixed(SRange<float>{0, 1}.Clamp(reference) * 255.0f, 0, kRoundingBits));
    }
}

} // namespace Dovr3D
