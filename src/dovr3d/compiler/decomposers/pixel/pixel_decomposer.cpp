#include "dovr3d/compiler/decomposers/pixel/pixel_decomposer.h"

#include "dovr3d/compiler/decomposers/pixel/interpolation_mode.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace Dovr3D {

namespace {

constexpr bool HasSampler(uint32_t samplers, uint32_t sampler) {
    return sampler < SShaderData::kSamplerCount && (samplers >> sampler & 1);
}

} // namespace

uint32_t CVorn6_0PixelShaderDecomposer::Create(
    const SDecomposerSetup& setup, const SKey& key, CVorn6_0PixelShaderDecomposer*& out) {
    out = nullptr;
    const uint32_t generation = setup.descriptor.renderCoreGeneration;
    if (generation < kGeneration6 || generation > kGeneration7_5 || !key.shader)
        return kInvalidRequest;
    return CreateObject(out, setup, key);
}

CVorn6_0PixelShaderDecomposer::CVorn6_0PixelShaderDecomposer(
    const SDecomposerSetup& setup, const SKey& key)
    : CSerialStageDecomposer(setup, *key.shader), key_(key),
      symbols_(static_cast<CVorn4PixelShaderSymbolTable&>(setup.symbols)) {}

uint32_t CVorn6_0PixelShaderDecomposer::Initialize() {
    takesRowsInTurn_ = IsVorn6() && symbols_.rows.GetCount() > 1 && GetShaderData().hasFlowControl;
    if (takesRowsInTurn_)
        symbols_.rows.UseOneAtATime();
    return CSerialStageDecomposer::Initialize();
}

const SPixelShaderInfo& CVorn6_0PixelShaderDecomposer::GetInfo() const {
    return key_.shader->GetInfo();
}

// ---- Rows

void CVorn6_0PixelShaderDecomposer::DecomposeMainFunction(const CLirBuilder& b) {
    if (!takesRowsInTurn_)
        return CStageDecomposer::DecomposeMainFunction(b);
    for (uint32_t row = 0; row < CDispatchRows::kMostRows; ++row) {
        symbols_.rows.Select(row);
        uint32_t end = 0;
        if (!b.Report(GetLabels().AllocateLabel(end)))
            return;
        b.Branch(ECommonOpcode::FORK, {row + 1, end});
        CStageDecomposer::DecomposeMainFunction(b);
        b.Label(end);
        b.Branch(ECommonOpcode::ENDFORK, {});
    }
}

bool CVorn6_0PixelShaderDecomposer::IsLastRow(uint32_t row) const {
    return takesRowsInTurn_ ? symbols_.rows.GetSelected() + 1 == CDispatchRows::kMostRows
                            : row + 1 == symbols_.rows.GetCount();
}

uint32_t CVorn6_0PixelShaderDecomposer::GetScratchOffset(
    uint32_t reg, uint32_t component, uint32_t row) const {
    const uint32_t value = reg * symbols_.kComponents + component;
    return (value * symbols_.rows.GetCount() + row) * symbols_.GetHalfCount();
}

// ---- Instructions

uint32_t CVorn6_0PixelShaderDecomposer::DecomposeInstruction(
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) {
    using enum EShaderOpcode;
    const EShaderOpcode opcode = instruction.GetOpcode();
    const bool isDiscard = IsBetween(opcode, DiscardCompare, DiscardVectorCompare);
    const bool isEvaluation = IsBetween(opcode, EvaluateOffset, EvaluateCentroid);
    if (!isDiscard && !isEvaluation && opcode != Synchronize)
        return CStageDecomposer::DecomposeInstruction(instruction, list);
    if (!isDiscard && IsVorn6())
        return kInvalidRequest;

    uint32_t result = kSuccess;
    const CLirBuilder b = MakeBuilder(list, result);
    if (isDiscard)
        DecomposeDiscard(b, instruction);
    else if (isEvaluation)
        DecomposeEvaluation(b, instruction);
    else
        DecomposeSynchronize(b, instruction);
    return result;
}

// ---- What the translator asks

bool CVorn6_0PixelShaderDecomposer::IsYuvSampler(uint32_t sampler) const {
    return HasSampler(key_.yuvSamplers, sampler);
}

uint32_t CVorn6_0PixelShaderDecomposer::GetYuvColorStandard(uint32_t sampler) const {
    return HasSampler(key_.bt709Samplers, sampler);
}

bool CVorn6_0PixelShaderDecomposer::IsChromaKeySampler(uint32_t sampler) const {
    return HasSampler(key_.chromaKeySamplers, sampler);
}

uint32_t CVorn6_0PixelShaderDecomposer::GetChromaKeyIndex(uint32_t sampler) const {
    return sampler < SShaderData::kSamplerCount ? key_.chromaKeyIndices >> 2 * sampler & 3 : 0;
}

bool CVorn6_0PixelShaderDecomposer::IgnoresSamplerLod(uint32_t sampler) const {
    return HasSampler(key_.samplersWithoutMips, sampler);
}

EShaderOpcode CVorn6_0PixelShaderDecomposer::GetSpecialSampleOpcode() const {
    return !IsVorn6() && key_.specialization.isValid && key_.shader->HasShadowSamples()
               ? GetInfo().shadowOpcode
               : kNoSpecialSampleOpcode;
}

bool CVorn6_0PixelShaderDecomposer::IsSpecialSampler(uint32_t sampler) const {
    return !IsVorn6() && key_.specialization.isValid && key_.specialization.sampler == sampler;
}

bool CVorn6_0PixelShaderDecomposer::IsIndexedInputStrided() const {
    return AreIndexedInputsInScratch(
        GetShaderData().inputs, GetSimdWidth() * symbols_.rows.GetCount());
}

} // namespace Dovr3D
