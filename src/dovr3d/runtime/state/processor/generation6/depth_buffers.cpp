// Generation 6 uses a depth buffer either alone, with the stencil between the depths, or with
// hierarchical depth and a separate stencil buffer.
#include <optional>

#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "dovr3d/runtime/state/processor/generation6/vorn6_0_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using V6HDL::EDepthFormat;
using V6HDL::Vorn6::BindDepthBuffer;

std::optional<EDepthFormat> GetDepthFormat(ESurfaceFormat format, bool isStencilApart) {
    if (format == ESurfaceFormat::R32Float)
        return EDepthFormat::Float32;
    if (format == ESurfaceFormat::R16Unorm)
        return EDepthFormat::Unorm16;
    if (!HasStencil(format))
        return {};
    if (format <= ESurfaceFormat::X32S8X24)
        return isStencilApart ? EDepthFormat::Float32 : EDepthFormat::Float32Stencil8;
    return isStencilApart ? EDepthFormat::Unorm24 : EDepthFormat::Unorm24Stencil8;
}

} // namespace

bool CVorn6_0StateProcessor::CanUseHierarchicalDepth(const CSurfaceState& view) const {
    constexpr uint32_t kWidestWithLevels = 32;
    if (adapter_.IsSet(EAdapterFlag::NoHierarchicalDepth))
        return false;
    const auto& resource = static_cast<const CSurface1DResource&>(*view.resource);
    return !HasStencil(view.format) || resource.mipLevels == 1 ||
           (adapter_.IsSet(EAdapterFlag::HierarchicalDepthWithStencilLevels) &&
               resource.width <= kWidestWithLevels);
}

bool CVorn6_0StateProcessor::IsHierarchicalDepthUsable() const {
    const SStateRecord& record = *record_;
    const SDepthLevelRecord* level = FindDepthLevel(record.depthView);
    if (!level || !level->state->isValid)
        return false;
    if (HasStencil(level->format) && !KeepsStencilApart(*level))
        return false;
    if (adapter_.IsSet(EAdapterFlag::NoHierarchicalDepthWithSmoothLines) &&
        record.image.rasterizer.Get(V6HDL::ConfigureRasterizer::kSmoothLines) && UsesDepthBuffer())
        return false;
    const CPixelShader* shader = record.GetPixelShader();
    return !(adapter_.IsSet(EAdapterFlag::NoHierarchicalDepthWithDiscards) && shader &&
             (MayDiscardPixels() || shader->GetInfo().writesDepth) && UsesDepthBuffer());
}

uint32_t CVorn6_0StateProcessor::DescribeDepthBuffer(CSurfaceState& view, bool isHierarchical) {
    const std::optional<EDepthFormat> format = GetDepthFormat(view.format, isHierarchical);
    if (view.IsBuffer() || !view.resource || view.resource->tileMode != ETileMode::Y || !format)
        return kInvalidRequest;
    const auto& levels = static_cast<const CSurface1DState&>(view);
    const auto& resource = static_cast<const CSurfaceResource&>(*view.resource);
    const SExtent last = GetLastDepthPixel(view);

    auto& [record, command] = record_->image.vorn6.depthBuffer;
    command.Set(BindDepthBuffer::kType, GetSurfaceType(view.type));
    command.Set(BindDepthBuffer::kFormat, *format);
    command.Set(BindDepthBuffer::kTiled, true);
    command.Set(BindDepthBuffer::kHierarchical, isHierarchical);
    command.Set(BindDepthBuffer::kSeparateStencil, isHierarchical);
    command.Set(BindDepthBuffer::kAddress, static_cast<uint32_t>(resource.gpuAddress));
    command.Set(BindDepthBuffer::kPitchLess1, resource.pitch - 1);
    command.Set(BindDepthBuffer::kLastColumn, last.width);
    command.Set(BindDepthBuffer::kLastRow, last.height);
    command.Set(BindDepthBuffer::kLevel, levels.firstMip);
    command.Set(BindDepthBuffer::kOffsetX, record_->depthOffsetX);
    command.Set(BindDepthBuffer::kOffsetY, record_->depthOffsetY);
    if (view.type == EResourceType::Surface2D && resource.HasRows())
        command.Set(BindDepthBuffer::kMipsToTheRight,
            static_cast<const CSurface2DResource&>(resource).mipsLieRight);
    if (view.type != EResourceType::Cube) {
        command.Set(BindDepthBuffer::kFirstSlice, levels.firstSlice);
        command.Set(BindDepthBuffer::kLastSlice, levels.lastSlice - levels.firstSlice);
        command.Set(BindDepthBuffer::kSliceExtent, levels.lastSlice - levels.firstSlice);
    }
    return ListWritten(*view.resource, record);
}

uint32_t CVorn6_0StateProcessor::BuildDepthBuffer() {
    SVorn6Image& image = record_->image.vorn6;
    CSurfaceState* view = record_->depthView;
    SDepthLevelRecord* level = FindDepthLevel(view);
    const bool isHierarchical = IsHierarchicalDepthUsable();

    record_->Edit(EBlock::DepthBuffer, image.depthBuffer) = {};
    uint32_t result = view ? DescribeDepthBuffer(*view, isHierarchical) : kSuccess;
    if (Succeeded(result))
        result = BindDepthCompanion(EBlock::HierarchicalDepth, image.hierarchicalDepth,
            isHierarchical ? level->hierarchicalDepth : nullptr);
    if (Succeeded(result))
        result = BindDepthCompanion(EBlock::StencilBuffer, image.stencilBuffer,
            isHierarchical ? level->separateStencil : nullptr);
    if (!Succeeded(result) || !level)
        return result;

    if (isHierarchical) {
        NoteHierarchicalDepthUse(*level, image.depthClearValue.Get(image.depthClearValue.kValid));
    } else if (level->state->isValid) {
        // From now on the depths are written without the hierarchical depth.
        SDepthLevelState& state = level->state.Edit(GetResourceManager().GetJournal());
        state.isValid = state.isHierarchyStale = false;
    }
    return kSuccess;
}

void CVorn6_0StateProcessor::SetDepthClearValue(float depth, ESurfaceFormat format) {
    auto& command = record_->Edit(EBlock::DepthClearValue, record_->image.vorn6.depthClearValue);
    command.Set(command.kValid, true);
    command.Set(command.kValue, EncodeDepth(depth, format));
}

} // namespace Dovr3D
