// The values that say where vertices come from and which pixels a primitive covers.
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/state/processor/generation_limits.h"
#include "dovr3d/runtime/state/processor/number_conversions.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/runtime/state/processor/state_record.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using Clipper = V6HDL::ConfigureClipper;
using Rasterizer = V6HDL::ConfigureRasterizer;

constexpr uint32_t kLargestRegionCode = 3;

template <typename Field, typename Value>
bool SetRasterizerField(SStateRecord& record, Field field, Value value) {
    if constexpr (std::is_enum_v<Value>)
        return SetRasterizerField(record, field, static_cast<uint32_t>(value));
    else
        return record.Update(EBlock::Rasterizer, record.image.rasterizer, field, value);
}

bool SetClipperFlag(SStateRecord& record, V6HDL::Flag flag, bool on) {
    const bool changed = record.Update(EBlock::Clipper, record.image.clipper, flag, on);
    if (changed)
        record.derive.Add(EDerive::Clipper);
    return changed;
}

template <typename Value>
void SetPixelSetting(SStateRecord& record, Value SPixelStageSettings::*setting, Value value) {
    if (record.pixelStage.*setting != value)
        record.EditPixelStage().*setting = value;
}

template <typename Value>
void SetVertexBufferValue(
    SStateRecord& record, uint32_t slot, Value SVertexBufferBinding::*member, Value value) {
    if (slot < kVertexBufferCount &&
        std::exchange(record.vertexBuffers[slot].*member, value) != value)
        record.NoteVertexBufferChange(slot);
}

bool Fits(const SPixelRectangle& area, const SGenerationLimits& limits) {
    const auto size = static_cast<int32_t>(limits.largestSurface);
    return area.IsEmpty() || SPixelRectangle{0, 0, size, size}.Contains(area);
}

} // namespace

// ---- Vertex input

void CPublicStateProcessor::SetVertexBufferOffset(uint32_t slot, uint32_t bytes) {
    SetVertexBufferValue(*record_, slot, &SVertexBufferBinding::offset, bytes);
}

void CPublicStateProcessor::SetVertexBufferStride(uint32_t slot, uint32_t bytes) {
    SetVertexBufferValue(*record_, slot, &SVertexBufferBinding::stride, bytes);
}

void CPublicStateProcessor::SetVertexBufferInstanceData(uint32_t slot, bool isPerInstance) {
    SetVertexBufferValue(*record_, slot, &SVertexBufferBinding::isPerInstance, isPerInstance);
}

void CPublicStateProcessor::SetVertexBufferStepRate(uint32_t slot, uint32_t rate) {
    SetVertexBufferValue(*record_, slot, &SVertexBufferBinding::stepRate, rate);
}

void CPublicStateProcessor::SetVertexElement(uint32_t index, const SVertexElement& element) {
    if (index < kVertexElementCount &&
        record_->Change(EChange::VertexElements, record_->vertexElements[index], element)) {
        record_->usedVertexElements &= ~(uint64_t{1} << index);
        record_->usedVertexElements |= uint64_t{element.isUsed} << index;
    }
}

void CPublicStateProcessor::SetIndexBufferOffset(uint32_t bytes) {
    record_->Change(EChange::IndexBuffer, record_->indexBuffer.offset, bytes);
}

void CPublicStateProcessor::SetIndexFormat(ESurfaceFormat format) {
    record_->Change(EChange::IndexBuffer, record_->indexBuffer.format, format);
}

void CPublicStateProcessor::SetIndexCutEnable(bool on) {
    record_->Change(EChange::IndexBuffer, record_->indexBuffer.cutsStrips, on);
}

void CPublicStateProcessor::SetPrimitiveTopology(EPrimitiveTopology topology) {
    if (topology <= EPrimitiveTopology::LastPatchList)
        record_->Change(EChange::Topology, record_->topology, topology);
}

void CPublicStateProcessor::SetVertexShaderBelowModel3(bool on) {
    record_->Update(EBlock::VertexStage, record_->image.vertexStage,
        V6HDL::ConfigureVertexStage::kLegacyFloats, on);
}

// ---- Clipping and rectangles

void CPublicStateProcessor::SetPositionTransformMode(EPositionMode mode) {
    if (mode > EPositionMode::ScreenClipped)
        return;
    const bool isVorn6 = context_.GetGeneration() == kGeneration6;
    const bool isScreen = mode == EPositionMode::Screen || mode == EPositionMode::ScreenClipped;
    record_->Change(EChange::Viewports, record_->isPretransformed, isScreen);
    SetClipperFlag(
        *record_, Clipper::kPretransformed, isVorn6 ? isScreen : mode == EPositionMode::Screen);
}

void CPublicStateProcessor::SetGuardBandClipTest(bool on) {
    if (SetClipperFlag(*record_, Clipper::kGuardBandTest, on))
        record_->changes.Add(EChange::GuardBand);
}

void CPublicStateProcessor::SetViewportXYClipTest(bool on) {
    SetClipperFlag(*record_, Clipper::kXYTest, on);
}

void CPublicStateProcessor::SetViewportZClipTest(bool on) {
    SetClipperFlag(*record_, Clipper::kZTest, on);
}

void CPublicStateProcessor::SetGuardBand(const SPixelRectangle& band) {
    const SRange<int32_t> sizes{0, limits_.largestGuardBand};
    if (sizes.Contains(band.right - band.left) && sizes.Contains(band.bottom - band.top))
        record_->Change(EChange::GuardBand, record_->guardBand, band);
}

void CPublicStateProcessor::SetViewport(uint32_t index, uint32_t x, uint32_t y, uint32_t width,
    uint32_t height, float minZ, float maxZ) {
    if (index >= kViewportCount)
        return;
    SViewport& viewport = record_->viewports[index];
    if (viewport.minZ != minZ || viewport.maxZ != maxZ)
        RequestDepthRangeFlush();
    record_->Change(EChange::Viewports, viewport, {x, y, width, height, minZ, maxZ});
}

void CPublicStateProcessor::SetDepthRange(uint32_t index, float minZ, float maxZ) {
    const V6HDL::DepthRange range{minZ, maxZ};
    if (index >= kViewportCount || record_->indirect.depthRanges[index] == range)
        return;
    RequestDepthRangeFlush();
    record_->indirect.depthRanges[index] = range;
    record_->derive.Add(EDerive::DepthRanges);
}

void CPublicStateProcessor::RequestDepthRangeFlush() {
    if (context_.GetAdapterFlags().IsSet(EAdapterFlag::FlushOnDepthRange))
        RequestFlush(FlushFlags::kStateCaches);
}

void CPublicStateProcessor::SetDrawingRectangle(const SPixelRectangle& area) {
    if (Fits(area, limits_))
        record_->Change(EChange::DrawingRectangle, record_->drawingRectangle, area);
}

void CPublicStateProcessor::SetDrawingRectangleOrigin(int32_t x, int32_t y) {
    if (limits_.GetOriginRange().Contains(x) && limits_.GetOriginRange().Contains(y))
        record_->Change(EChange::DrawingRectangle, record_->drawingOrigin, {x, y});
}

void CPublicStateProcessor::SetScissorRect(uint32_t index, const SPixelRectangle& area) {
    if (index < kViewportCount && Fits(area, limits_))
        record_->Change(EChange::Scissors, record_->scissors[index], area);
}

void CPublicStateProcessor::SetScissorEnable(bool on) {
    record_->Change(EChange::Scissors, record_->isScissorEnabled, on);
}

// The offsets take effect with the next depth buffer that is built.
void CPublicStateProcessor::SetDepthCoordinateOffset(int32_t x, int32_t y) {
    constexpr SRange<int32_t> kRange{-8192, 8191};
    constexpr int32_t kGranule = 8;
    if (kRange.Contains(x) && kRange.Contains(y)) {
        record_->depthOffsetX = x & -kGranule;
        record_->depthOffsetY = y & -kGranule;
    }
}

// ---- Rasterizer

void CPublicStateProcessor::SetFillMode(EFillMode mode) {
    if (mode <= EFillMode::Point && SetRasterizerField(*record_, Rasterizer::kFrontFill, mode))
        record_->changes.Add(EChange::FillMode);
}

void CPublicStateProcessor::SetBackFaceFillMode(EFillMode mode) {
    if (mode <= EFillMode::Point && SetRasterizerField(*record_, Rasterizer::kBackFill, mode))
        record_->changes.Add(EChange::FillMode);
}

void CPublicStateProcessor::SetCullMode(ECullMode mode) {
    if (mode <= ECullMode::CounterClockwise)
        SetRasterizerField(*record_, Rasterizer::kCullMode, mode);
}

void CPublicStateProcessor::SetFrontWinding(EWinding winding) {
    if (winding <= EWinding::CounterClockwise)
        SetRasterizerField(*record_, Rasterizer::kFrontWinding, winding);
}

// The first vertex of a fan's triangle is the one that all share, and never the provoking one.
bool CPublicStateProcessor::SetProvokingVertexMode(EProvokingVertex vertex) {
    if (vertex > EProvokingVertex::Last)
        return false;
    const bool isLast = vertex == EProvokingVertex::Last;
    SetRasterizerField(*record_, Rasterizer::kLineProvokingVertex, isLast ? 1u : 0u);
    SetRasterizerField(*record_, Rasterizer::kFanProvokingVertex, isLast ? 2u : 1u);
    SetRasterizerField(*record_, Rasterizer::kTriangleProvokingVertex, isLast ? 2u : 0u);
    return true;
}

void CPublicStateProcessor::SetDepthBiasEnable(bool on) {
    for (const V6HDL::Flag flag :
        {Rasterizer::kBiasSolid, Rasterizer::kBiasWireframe, Rasterizer::kBiasPoint})
        SetRasterizerField(*record_, flag, on);
}

void CPublicStateProcessor::SetDepthBiasConstant(float bias) {
    SetRasterizerField(*record_, Rasterizer::kDepthBias, bias);
}

void CPublicStateProcessor::SetDepthBiasSlopeScale(float scale) {
    SetRasterizerField(*record_, Rasterizer::kDepthBiasSlope, scale);
}

void CPublicStateProcessor::SetDepthBiasClamp(float clamp) {
    SetRasterizerField(*record_, Rasterizer::kDepthBiasClamp, clamp);
}

void CPublicStateProcessor::SetPointSize(float size) {
    SetRasterizerField(*record_, Rasterizer::kPointWidth,
        FloatToFixed(kPointSizeRange.Clamp(size), Rasterizer::kPointWidthFractionBits));
}

void CPublicStateProcessor::SetPointSizeMinimum(float size) {
    record_->Change(EChange::PointSizeRange, record_->pointSize.least, kPointSizeRange.Clamp(size));
}

void CPublicStateProcessor::SetPointSizeMaximum(float size) {
    record_->Change(
        EChange::PointSizeRange, record_->pointSize.greatest, kPointSizeRange.Clamp(size));
}

void CPublicStateProcessor::SetLineWidth(float width) {
    SetRasterizerField(*record_, Rasterizer::kLineWidth,
        FloatToFixed(kLineWidthRange.Clamp(width), Rasterizer::kLineWidthFractionBits));
}

void CPublicStateProcessor::SetLastPixelEnable(bool on) {
    SetRasterizerField(*record_, Rasterizer::kLastPixel, on);
}

void CPublicStateProcessor::SetAntialiasedLineEnable(bool on) {
    if (SetRasterizerField(*record_, Rasterizer::kSmoothLines, on) &&
        context_.GetAdapterFlags().IsSet(EAdapterFlag::NoHierarchicalDepthWithSmoothLines))
        record_->derive.Add(EDerive::DepthBuffer);
}

void CPublicStateProcessor::SetLineAntialiasRegion(uint32_t code) {
    if (code > kLargestRegionCode)
        return;
    SetRasterizerField(*record_, Rasterizer::kSmoothLineRegion, code);
    SetPixelSetting(*record_, &SPixelStageSettings::smoothLineRegion, code);
}

void CPublicStateProcessor::SetLineEndRegion(uint32_t code) {
    if (code <= kLargestRegionCode)
        SetPixelSetting(*record_, &SPixelStageSettings::lineEndRegion, code);
}

void CPublicStateProcessor::SetLineStippleEnable(bool on) {
    SetPixelSetting(*record_, &SPixelStageSettings::stipplesLines, on);
}

void CPublicStateProcessor::SetPolygonStippleEnable(bool on) {
    SetPixelSetting(*record_, &SPixelStageSettings::stipplesPolygons, on);
}

void CPublicStateProcessor::SetLineStipplePattern(uint32_t pattern) {
    if (pattern <= V6HDL::SetLineStipple::kPattern.Mask())
        record_->image.lineStipple.Set(V6HDL::SetLineStipple::kPattern, pattern);
}

void CPublicStateProcessor::SetLineStippleRepeat(uint32_t count) {
    using V6HDL::SetLineStipple;
    if (!SRange<uint32_t>{1, 256}.Contains(count))
        return;
    SetLineStipple& stipple = record_->image.lineStipple;
    stipple.Set(SetLineStipple::kRepeat, count);
    if (context_.GetGeneration() == kGeneration6)
        stipple.Set(SetLineStipple::kInverseRepeat13, (1 << 13) / count);
    else
        stipple.Set(SetLineStipple::kInverseRepeat16, (1 << 16) / count);
}

void CPublicStateProcessor::SetPolygonStippleOffset(uint32_t x, uint32_t y) {
    if ((x | y) >= V6HDL::SetPolygonStipplePattern::kRowCount)
        return;
    record_->image.polygonStippleOffset.Set(V6HDL::SetPolygonStippleOffset::kX, x);
    record_->image.polygonStippleOffset.Set(V6HDL::SetPolygonStippleOffset::kY, y);
}

void CPublicStateProcessor::SetPolygonStipplePattern(std::span<const uint32_t, 32> rows) {
    for (uint32_t row = 0; row < rows.size(); ++row)
        record_->image.polygonStipplePattern.Set(
            V6HDL::SetPolygonStipplePattern::Row(row), rows[row]);
}

void CPublicStateProcessor::SetMultisampleFlags(bool rasterization, bool pattern) {
    record_->Change(EChange::Multisample, record_->multisample.rasterizesSamples, rasterization);
    record_->Change(EChange::Multisample, record_->multisample.usesPattern, pattern);
}

void CPublicStateProcessor::SetMultisampleEnable(bool on) {
    SetMultisampleFlags(on, on);
}

bool CPublicStateProcessor::GetMultisampleEnable() const {
    return record_->multisample.rasterizesSamples;
}

void CPublicStateProcessor::SetSampleMask(uint32_t mask) {
    record_->Change(EChange::Multisample, record_->multisample.mask, mask);
}

} // namespace Dovr3D
