// How a pixel is tested and blended: value by value, or by a state object.
#include <new>

#include "dovr3d/runtime/resources/blend_state.h"
#include "dovr3d/runtime/resources/depth_stencil_state.h"
#include "dovr3d/runtime/resources/rasterizer_state.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/runtime/state/processor/state_record.h"

namespace Dovr3D {
namespace {

using V6HDL::BlendState;
using V6HDL::ColorCalculatorState;
using V6HDL::DepthStencilState;
using V6HDL::EHardwareBlendFactor;
using V6HDL::Field;

constexpr uint32_t kLargestDitherOffset = 3;
constexpr uint32_t kLargestStencil = 0xFF;

// The functions named Put ignore a value that the field has no code for, and answer whether the
// field has changed.

template <typename Record>
bool Put(Record& record, Field<bool> field, bool on) {
    return ChangeField(record, field, on);
}

template <typename Record>
bool Put(Record& record, Field<> field, uint32_t value) {
    return value <= field.Mask() >> field.low && ChangeField(record, field, value);
}

template <typename Record, typename Enum>
requires std::is_enum_v<Enum>
bool Put(Record& record, Field<> field, Enum value) {
    return Put(record, field, static_cast<uint32_t>(value));
}

bool Put(BlendState& state, Field<EHardwareBlendFactor> field, EBlendFactor factor) {
    using enum EHardwareBlendFactor;
    constexpr EHardwareBlendFactor kCodes[] = {Zero, One, SourceColor, InverseSourceColor,
        SourceAlpha, InverseSourceAlpha, TargetAlpha, InverseTargetAlpha, TargetColor,
        InverseTargetColor, SourceAlphaSaturated, BlendColor, InverseBlendColor, BlendAlpha,
        InverseBlendAlpha, SecondColor, InverseSecondColor, SecondAlpha, InverseSecondAlpha};
    const auto index = static_cast<uint32_t>(factor);
    return index < std::size(kCodes) && ChangeField(state, field, kCodes[index]);
}

bool PutWriteMask(BlendState& state, SChannelMask mask) {
    const BlendState before = state;
    state.Set(BlendState::kBlockRed, !mask.red);
    state.Set(BlendState::kBlockGreen, !mask.green);
    state.Set(BlendState::kBlockBlue, !mask.blue);
    state.Set(BlendState::kBlockAlpha, !mask.alpha);
    return state != before;
}

template <typename FieldType, typename Value>
void SetOfTarget(SStateRecord& record, uint32_t target, FieldType field, Value value) {
    if (target < kRenderTargetCount && Put(record.blend[target], field, value))
        record.changes.Add(EChange::Blend);
}

// Sets a field in which the targets never differ.
template <typename FieldType, typename Value>
void SetOfAllTargets(SStateRecord& record, FieldType field, Value value) {
    if (!Put(record.blend[0], field, value))
        return;
    for (BlendState& state : record.blend)
        Put(state, field, value);
    record.changes.Add(EChange::Blend);
}

template <typename FieldType, typename Value>
void SetDepthStencilField(SStateRecord& record, FieldType field, Value value) {
    if (Put(record.depthStencil, field, value))
        record.changes.Add(EChange::DepthStencil);
}

template <typename FieldType, typename Value>
void SetCalculatorField(SStateRecord& record, FieldType field, Value value) {
    if (ChangeField(record.indirect.colorCalculator, field, value))
        record.derive.Add(EDerive::ColorCalculator);
}

BlendState EncodeTarget(const SBlendDescription& all, const STargetBlendDescription& target) {
    BlendState state;
    Put(state, BlendState::kEnable, target.blendEnable);
    Put(state, BlendState::kSeparateAlpha, target.separateAlphaEnable);
    Put(state, BlendState::kAlphaOperation, target.alphaOperation);
    Put(state, BlendState::kSourceAlphaFactor, target.sourceAlpha);
    Put(state, BlendState::kTargetAlphaFactor, target.destinationAlpha);
    Put(state, BlendState::kColorOperation, target.colorOperation);
    Put(state, BlendState::kSourceColorFactor, target.sourceColor);
    Put(state, BlendState::kTargetColorFactor, target.destinationColor);
    Put(state, BlendState::kAlphaToCoverage, all.alphaToCoverage);
    Put(state, BlendState::kDitherCoverage, all.alphaToCoverage);
    Put(state, BlendState::kAlphaToOne, all.alphaToOne);
    PutWriteMask(state, target.writeMask);
    Put(state, BlendState::kLogicEnable, target.logicOpEnable);
    Put(state, BlendState::kLogicOperation, target.logicOp);
    Put(state, BlendState::kAlphaTest, target.alphaTestEnable);
    Put(state, BlendState::kAlphaFunction, target.alphaTestFunction);
    Put(state, BlendState::kDither, target.ditherEnable);
    if ((target.ditherOffsetX | target.ditherOffsetY) <= kLargestDitherOffset) {
        Put(state, BlendState::kDitherX, target.ditherOffsetX);
        Put(state, BlendState::kDitherY, target.ditherOffsetY);
    }
    Put(state, BlendState::kClampRange, target.clampRange);
    Put(state, BlendState::kClampBefore, target.clampBeforeBlend);
    Put(state, BlendState::kClampAfter, target.clampAfterBlend);
    return state;
}

void EncodeFace(DepthStencilState& state, const DepthStencilState::SFace& fields,
    const SStencilFaceDescription& face) {
    Put(state, fields.function, face.function);
    Put(state, fields.fail, face.fail);
    Put(state, fields.depthFail, face.depthFail);
    Put(state, fields.pass, face.pass);
    Put(state, fields.testMask, face.testMask);
    Put(state, fields.writeMask, face.writeMask);
}

DepthStencilState EncodeDepthStencil(const SDepthStencilDescription& description) {
    DepthStencilState state;
    EncodeFace(state, DepthStencilState::kFront, description.front);
    EncodeFace(state, DepthStencilState::kBack, description.back);
    Put(state, DepthStencilState::kTwoSided, description.twoSidedStencil);
    Put(state, DepthStencilState::kStencilWrite, description.stencilWrite);
    Put(state, DepthStencilState::kStencilTest, description.stencilTest);
    Put(state, DepthStencilState::kDepthWrite, description.depthWrite);
    Put(state, DepthStencilState::kDepthTest, description.depthTest);
    Put(state, DepthStencilState::kDepthFunction, description.depthFunction);
    return state;
}

} // namespace

// ---- State objects

CBlendState* CPublicStateProcessor::CreateBlendState(CBlendState& state) {
    if (!state.encodedState)
        state.encodedState = AllocateMemory(0, sizeof(SBlendStates));
    if (!state.encodedState)
        return nullptr;
    SBlendStates& table = *new (state.encodedState) SBlendStates;
    for (uint32_t target = 0; target < kRenderTargetCount; ++target)
        table[target] = EncodeTarget(state.description, state.description.targets[target]);
    state.changed = false;
    state.IncRefCount();
    return &state;
}

CDepthStencilState* CPublicStateProcessor::CreateDepthStencilState(CDepthStencilState& state) {
    state.encodedState = EncodeDepthStencil(state.description);
    state.IncRefCount();
    return &state;
}

CRasterizerState* CPublicStateProcessor::CreateRasterizerState(CRasterizerState& state) {
    state.IncRefCount();
    return &state;
}

void CPublicStateProcessor::SetBlendState(CBlendState* state) {
    if ((!state || state->encodedState) &&
        record_->Change(EChange::Blend, record_->blendObject, state))
        record_->changes.Add(EChange::RenderTargetWrites);
}

void CPublicStateProcessor::SetDepthStencilState(CDepthStencilState* state) {
    record_->Change(EChange::DepthStencil, record_->depthStencilObject, state);
}

void CPublicStateProcessor::SetRasterizerState(CRasterizerState* state) {
    if (std::exchange(record_->rasterizerObject, state) == state || !state)
        return;
    const SRasterizerDescription& description = state->description;
    SetFillMode(description.fillMode);
    SetBackFaceFillMode(description.backFaceFillMode);
    SetCullMode(description.cullMode);
    SetFrontWinding(description.frontWinding);
    SetDepthBiasConstant(description.depthBias);
    SetDepthBiasClamp(description.depthBiasClamp);
    SetDepthBiasSlopeScale(description.depthBiasSlopeScale);
    SetViewportZClipTest(description.depthClip);
    SetScissorEnable(description.scissor);
    SetMultisampleFlags(description.multisampleRasterization, description.multisamplePattern);
    SetAntialiasedLineEnable(description.antialiasedLines);
    SetLineWidth(description.lineWidth);
}

void CPublicStateProcessor::DestroyBlendState(CBlendState* state) {
    for (SStateRecord* record : records_)
        if (record->blendObject == state) {
            record->blendObject = nullptr;
            record->changes.Add(EChange::Blend, EChange::RenderTargetWrites);
        }
    SafeRelease(state);
}

void CPublicStateProcessor::DestroyDepthStencilState(CDepthStencilState* state) {
    for (SStateRecord* record : records_)
        if (record->depthStencilObject == state)
            record->Change(EChange::DepthStencil, record->depthStencilObject, nullptr);
    SafeRelease(state);
}

void CPublicStateProcessor::DestroyRasterizerState(CRasterizerState* state) {
    for (SStateRecord* record : records_)
        if (record->rasterizerObject == state)
            record->rasterizerObject = nullptr;
    SafeRelease(state);
}

// ---- Depth and stencil

void CPublicStateProcessor::SetDepthTestEnable(bool on) {
    SetDepthStencilField(*record_, DepthStencilState::kDepthTest, on);
}

void CPublicStateProcessor::SetDepthWriteEnable(bool on) {
    SetDepthStencilField(*record_, DepthStencilState::kDepthWrite, on);
}

void CPublicStateProcessor::SetStencilTestEnable(bool on) {
    SetDepthStencilField(*record_, DepthStencilState::kStencilTest, on);
}

void CPublicStateProcessor::SetStencilWriteEnable(bool on) {
    SetDepthStencilField(*record_, DepthStencilState::kStencilWrite, on);
}

void CPublicStateProcessor::SetTwoSidedStencilEnable(bool on) {
    SetDepthStencilField(*record_, DepthStencilState::kTwoSided, on);
}

void CPublicStateProcessor::SetDepthFunction(ECompareFunction function) {
    SetDepthStencilField(*record_, DepthStencilState::kDepthFunction, function);
}

void CPublicStateProcessor::SetStencilFunction(ECompareFunction function) {
    SetDepthStencilField(*record_, DepthStencilState::kFront.function, function);
}

void CPublicStateProcessor::SetStencilFailOp(EStencilOperation operation) {
    SetDepthStencilField(*record_, DepthStencilState::kFront.fail, operation);
}

void CPublicStateProcessor::SetStencilDepthFailOp(EStencilOperation operation) {
    SetDepthStencilField(*record_, DepthStencilState::kFront.depthFail, operation);
}

void CPublicStateProcessor::SetStencilPassOp(EStencilOperation operation) {
    SetDepthStencilField(*record_, DepthStencilState::kFront.pass, operation);
}

void CPublicStateProcessor::SetStencilTestMask(uint32_t mask) {
    SetDepthStencilField(*record_, DepthStencilState::kFront.testMask, mask);
}

void CPublicStateProcessor::SetStencilWriteMask(uint32_t mask) {
    SetDepthStencilField(*record_, DepthStencilState::kFront.writeMask, mask);
}

void CPublicStateProcessor::SetStencilReference(uint32_t reference) {
    if (reference <= kLargestStencil)
        SetCalculatorField(*record_, ColorCalculatorState::kStencilReference, reference);
}

void CPublicStateProcessor::SetBackStencilFunction(ECompareFunction function) {
    SetDepthStencilField(*record_, DepthStencilState::kBack.function, function);
}

void CPublicStateProcessor::SetBackStencilFailOp(EStencilOperation operation) {
    SetDepthStencilField(*record_, DepthStencilState::kBack.fail, operation);
}

void CPublicStateProcessor::SetBackStencilDepthFailOp(EStencilOperation operation) {
    SetDepthStencilField(*record_, DepthStencilState::kBack.depthFail, operation);
}

void CPublicStateProcessor::SetBackStencilPassOp(EStencilOperation operation) {
    SetDepthStencilField(*record_, DepthStencilState::kBack.pass, operation);
}

void CPublicStateProcessor::SetBackStencilTestMask(uint32_t mask) {
    SetDepthStencilField(*record_, DepthStencilState::kBack.testMask, mask);
}

void CPublicStateProcessor::SetBackStencilWriteMask(uint32_t mask) {
    SetDepthStencilField(*record_, DepthStencilState::kBack.writeMask, mask);
}

void CPublicStateProcessor::SetBackStencilReference(uint32_t reference) {
    if (reference <= kLargestStencil)
        SetCalculatorField(*record_, ColorCalculatorState::kBackStencilReference, reference);
}

// ---- Blending: of one target

void CPublicStateProcessor::SetBlendEnable(uint32_t target, bool on) {
    SetOfTarget(*record_, target, BlendState::kEnable, on);
}

void CPublicStateProcessor::SetSeparateAlphaBlendEnable(uint32_t target, bool on) {
    SetOfTarget(*record_, target, BlendState::kSeparateAlpha, on);
}

void CPublicStateProcessor::SetSrcColorBlend(uint32_t target, EBlendFactor factor) {
    SetOfTarget(*record_, target, BlendState::kSourceColorFactor, factor);
}

void CPublicStateProcessor::SetDestColorBlend(uint32_t target, EBlendFactor factor) {
    SetOfTarget(*record_, target, BlendState::kTargetColorFactor, factor);
}

void CPublicStateProcessor::SetColorBlendOp(uint32_t target, EBlendOperation operation) {
    SetOfTarget(*record_, target, BlendState::kColorOperation, operation);
}

void CPublicStateProcessor::SetSrcAlphaBlend(uint32_t target, EBlendFactor factor) {
    SetOfTarget(*record_, target, BlendState::kSourceAlphaFactor, factor);
}

void CPublicStateProcessor::SetDestAlphaBlend(uint32_t target, EBlendFactor factor) {
    SetOfTarget(*record_, target, BlendState::kTargetAlphaFactor, factor);
}

void CPublicStateProcessor::SetAlphaBlendOp(uint32_t target, EBlendOperation operation) {
    SetOfTarget(*record_, target, BlendState::kAlphaOperation, operation);
}

void CPublicStateProcessor::SetPreBlendClamp(uint32_t target, bool on) {
    SetOfTarget(*record_, target, BlendState::kClampBefore, on);
}

void CPublicStateProcessor::SetPostBlendClamp(uint32_t target, bool on) {
    SetOfTarget(*record_, target, BlendState::kClampAfter, on);
}

void CPublicStateProcessor::SetColorWriteMask(uint32_t target, SChannelMask mask) {
    if (target < kRenderTargetCount && PutWriteMask(record_->blend[target], mask))
        record_->changes.Add(EChange::Blend, EChange::RenderTargetWrites);
}

// ---- Blending: of all targets

void CPublicStateProcessor::SetRenderTargetWriteEnable(bool on) {
    record_->Change(EChange::RenderTargetWrites, record_->writesRenderTargets, on);
}

void CPublicStateProcessor::SetBlendFactor(const SFloat4& color) {
    for (uint32_t channel = 0; channel < color.size(); ++channel)
        SetCalculatorField(*record_, ColorCalculatorState::BlendColor(channel), color[channel]);
}

void CPublicStateProcessor::SetAlphaTestReference(float reference) {
    record_->Change(EChange::AlphaReference, record_->alphaReference, reference);
}

void CPublicStateProcessor::SetColorClampRange(EColorClampRange range) {
    SetOfAllTargets(*record_, BlendState::kClampRange, range);
}

void CPublicStateProcessor::SetAlphaTestEnable(bool on) {
    SetOfAllTargets(*record_, BlendState::kAlphaTest, on);
}

void CPublicStateProcessor::SetAlphaTestFunction(ECompareFunction function) {
    SetOfAllTargets(*record_, BlendState::kAlphaFunction, function);
}

void CPublicStateProcessor::SetAlphaToCoverageEnable(bool on) {
    SetOfAllTargets(*record_, BlendState::kAlphaToCoverage, on);
}

void CPublicStateProcessor::SetAlphaToOneEnable(bool on) {
    SetOfAllTargets(*record_, BlendState::kAlphaToOne, on);
}

void CPublicStateProcessor::SetDitherEnable(bool on) {
    SetOfAllTargets(*record_, BlendState::kDither, on);
}

void CPublicStateProcessor::SetLogicOpEnable(bool on) {
    SetOfAllTargets(*record_, BlendState::kLogicEnable, on);
}

void CPublicStateProcessor::SetLogicOp(uint32_t truthTable) {
    SetOfAllTargets(*record_, BlendState::kLogicOperation, truthTable);
}

void CPublicStateProcessor::SetDitherOffsets(uint32_t x, uint32_t y) {
    if ((x | y) > kLargestDitherOffset)
        return;
    SetOfAllTargets(*record_, BlendState::kDitherX, x);
    SetOfAllTargets(*record_, BlendState::kDitherY, y);
}

} // namespace Dovr3D
