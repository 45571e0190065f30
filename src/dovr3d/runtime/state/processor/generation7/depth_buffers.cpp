// The depth buffer, and the stencil and the hierarchical depth that always lie beside it.
#include <optional>

#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/runtime/state/processor/view_queries.h"

namespace Dovr3D {
namespace {

using V6HDL::EDepthFormat;
using V6HDL::Vorn7::BindDepthBuffer;

// The hardware's format for the depths. None has room for the stencil.
std::optional<EDepthFormat> GetDepthFormat(ESurfaceFormat format) {
    switch (format) {
    case ESurfaceFormat::R32Float:
    case ESurfaceFormat::D32FloatX32:
    case ESurfaceFormat::D32FloatS8X24:
    case ESurfaceFormat::X32S8X24:
        return EDepthFormat::Float32;
    case ESurfaceFormat::D24X8:
    case ESurfaceFormat::D24S8:
    case ESurfaceFormat::X24S8:
        return EDepthFormat::Unorm24;
    case ESurfaceFormat::R16Unorm:
        return EDepthFormat::Unorm16;
    default:
        return std::nullopt;
    }
}

} // namespace

uint32_t CVorn7StateProcessor::BuildDepthBuffer() {
    const CSurfaceState* view = record_->depthView;
    SVorn7Image& image = Image();
    record_->Edit(EBlock::DepthBuffer, image.depthBuffer) = {};
    if (view && (view->IsBuffer() || !view->resource))
        return kInvalidRequest;
    uint32_t result = view ? BindDepthView(static_cast<const CSurface1DState&>(*view)) : kSuccess;

    SDepthLevelRecord* level = FindDepthLevel(view);
    CPrivate2DResource* stencil =
        level && HasStencil(view->format) ? level->separateStencil : nullptr;
    CPrivate2DResource* hierarchy =
        IsHierarchicalDepthUsable() ? level->hierarchicalDepth : nullptr;
    if (Succeeded(result))
        result = BindDepthCompanion(EBlock::StencilBuffer, image.stencilBuffer, stencil);
    if (Succeeded(result))
        result = BindDepthCompanion(EBlock::HierarchicalDepth, image.hierarchicalDepth, hierarchy);
    if (Succeeded(result) && hierarchy) {
        image.depthBuffer.command.Set(BindDepthBuffer::kHierarchical, true);
        NoteHierarchicalDepthUse(
            *level, image.depthClearValue.Get(V6HDL::Vorn7::SetDepthClearValue::kValid));
    }
    return result;
}

uint32_t CVorn7StateProcessor::BindDepthView(const CSurface1DState& view) {
    const std::optional<EDepthFormat> format = GetDepthFormat(view.format);
    if (!format)
        return kInvalidRequest;
    auto& resource = static_cast<CSurfaceResource&>(*view.resource);
    auto& [relocation, depth] = Image().depthBuffer;
    depth.Set(BindDepthBuffer::kAddress, static_cast<uint32_t>(resource.gpuAddress));
    depth.Set(BindDepthBuffer::kPitchLess1, resource.pitch - 1);
    depth.Set(BindDepthBuffer::kType, GetSurfaceType(view.type));
    depth.Set(BindDepthBuffer::kDepthWritable, !(view.viewFlags & ViewFlags::kReadOnlyDepth));
    depth.Set(BindDepthBuffer::kStencilWritable, !(view.viewFlags & ViewFlags::kReadOnlyStencil));
    depth.Set(BindDepthBuffer::kFormat, *format);
    record_->Update(EBlock::Rasterizer, record_->image.rasterizer,
        V6HDL::ConfigureRasterizer::kDepthFormat, static_cast<uint32_t>(*format));

    const auto [lastColumn, lastRow] = GetLastDepthPixel(view);
    depth.Set(BindDepthBuffer::kLastColumn, lastColumn);
    depth.Set(BindDepthBuffer::kLastRow, lastRow);
    depth.Set(BindDepthBuffer::kLevel, view.firstMip);
    if (view.type != EResourceType::Cube) {
        depth.Set(BindDepthBuffer::kFirstSlice, view.firstSlice);
        depth.Set(BindDepthBuffer::kLastSlice, view.lastSlice - view.firstSlice);
        depth.Set(BindDepthBuffer::kSliceExtent, view.lastSlice - view.firstSlice);
    }
    depth.Set(BindDepthBuffer::kOffsetX, record_->depthOffsetX);
    depth.Set(BindDepthBuffer::kOffsetY, record_->depthOffsetY);
    return ListWritten(resource, relocation);
}

bool CVorn7StateProcessor::IsHierarchicalDepthUsable() const {
    const SDepthLevelRecord* level = FindDepthLevel(record_->depthView);
    return level && level->state->isValid;
}

void CVorn7StateProcessor::SetDepthClearValue(float depth, ESurfaceFormat format) {
    using Command = V6HDL::Vorn7::SetDepthClearValue;
    Command& command = Image().depthClearValue;
    record_->Update(EBlock::DepthClearValue, command, Command::kValue, EncodeDepth(depth, format));
    record_->Update(EBlock::DepthClearValue, command, Command::kValid, true);
}

} // namespace Dovr3D
