/*
 * Adds fast colour clears, raw clears of views and predication to the clears of the base class.
 * ClearRenderTarget first splits views that need one draw per slice, then tries a fast clear, and
 * leaves the rest to the base. A fast clear of a target with one sample is noted as pending in the
 * surface's auxiliary record, and ResolveFastClear must draw it out before the surface's own
 * memory holds the colour. Both go through DrawColorOperation and differ in operation and block
 * size. Raw clears bypass all this and write bits through an unsigned integer format.
 */
#include "dovr3d/runtime/processors/clear/vorn7_clear_processor.h"

#include <bit>
#include <optional>

#include "dovr3d/base/rounding.h"
#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/processors/primitive_processor.h"
#include "dovr3d/runtime/resources/auxiliary_record.h"
#include "dovr3d/runtime/resources/private_resource.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

// A fast clear knows only 0 and 1 for each channel; red is the lowest bit. The colour of an integer
// format comes as its bits.
std::optional<uint32_t> GetColorBits(const SFloat4& color, ESurfaceFormat format) {
    // Values are compared as bits, so 1 is 0x3F800000 for a float format and 0x00000001 for an
    // integer one. A negative zero has its sign bit set and thus fails the test below.
    const uint32_t one = DescribeFormat(format).isInteger ? 1 : std::bit_cast<uint32_t>(1.0f);
    uint32_t bits = 0;
    for (uint32_t channel = 0; channel < color.size(); ++channel) {
        const auto value = std::bit_cast<uint32_t>(color[channel]);
        if (value != 0 && value != one)
            return {};
        // Opaque red, (1, 0, 0, 1), sets bits 0 and 3 and gives 9.
        bits |= uint32_t{value == one} << channel;
    }
    return bits;
}

// Each pixel of a fast clear's rectangle stands for many of the target.
SExtent GetFastClearBlocks(const CSurface2DResource& surface, uint32_t bits) {
    // At 4 samples, 1920 x 1080 becomes 240 x 540 blocks; at 8 samples it becomes 960 x 540.
    if (surface.sampleCount > 1)
        return {DivideRoundingUp(surface.width, surface.sampleCount == 4 ? 8 : 2),
            DivideRoundingUp(surface.height, 2)};
    // Blocks of a target with one sample are cleared in pairs.
    const bool isY = surface.tileMode == ETileMode::Y;
    // With Y tiling and 32 bits a pair covers 128 x 128 pixels: 1920 x 1080 needs 15 x 9 pairs,
    // rounded up, which makes 30 x 18 blocks.
    return {2 * DivideRoundingUp(surface.width, (isY ? 4096 : 8192) / bits),
        2 * DivideRoundingUp(surface.height, isY ? 128 : 64)};
}

// A resolve has much finer blocks than a clear: with Y tiling and 32 bits they cover 4 x 2 pixels,
// so 1920 x 1080 gives 480 x 540.
SExtent GetResolveBlocks(const CSurface2DResource& surface, uint32_t bits) {
    const bool isY = surface.tileMode == ETileMode::Y;
    return {DivideRoundingUp(surface.width, (isY ? 128 : 256) / bits),
        DivideRoundingUp(surface.height, isY ? 2 : 1)};
}

} // namespace

bool CVorn7ClearProcessor::CanFastClear(
    const CSurfaceState& view, const SClearRectangle& rectangle) const {
    if (view.type != EResourceType::Surface2D || !view.resource || !view.resource->HasRows())
        return false;
    const auto& surface = static_cast<const CSurface2DResource&>(*view.resource);
    const SAuxiliaryRecord* auxiliary = surface.GetAuxiliary();
    const SExtent extent = GetBaseExtent(surface);
    // The record describes the whole surface, so the clear must cover all of it; a rectangle that
    // reaches past the edges still counts, as it is clipped first. Under predication the GPU might
    // skip the draw, and the record would then be wrong.
    if (!auxiliary || !auxiliary->surface || surface.noAuxiliarySurface || isPredicated_ ||
        GetLevelExtent(view) != extent || ClipRectangle(rectangle, extent) != GetRectangle(extent))
        return false;
    // In a surface with several slices the GPU would look for the later ones in the wrong place, as
    // it goes by the height in blocks.
    if (surface.arraySize > 1)
        return false;

    if (surface.sampleCount == 1) {
        // Shaders that read the target would not look into the auxiliary surface.
        constexpr uint32_t kSeenByShaders =
            ResourceUsage::kShaderRead | ResourceUsage::kComputeWrite | ResourceUsage::kPixelWrite;
        // A 96-bit format lies within the range but is no power of two, so it is cleared the
        // ordinary way.
        return std::has_single_bit(view.bitsPerElement) &&
               SRange<uint32_t>{32, 128}.Contains(view.bitsPerElement) &&
               !(surface.usageFlags & kSeenByShaders);
    }
    return auxiliary->hasMultisampleControl && surface.sampleCount >= 4 &&
           !state_.GetAdapter().IsSet(EAdapterFlag::NoFastMultisampleClears);
}

uint32_t CVorn7ClearProcessor::DrawColorOperation(
    CSurface2DResource& surface, ESurfaceFormat format, EColorOperation operation, SExtent blocks) {
    const CTemporaryView view = CTemporaryView::OfBlocks(state_, surface, format, blocks);
    if (!view)
        return kOutOfMemory;
    // Declared after the view, so it ends first: the record lets go of the target before the
    // view's handle is destroyed.
    const CDrawScope scope(*this);
    BindTarget(*view);
    state_.SetPrimitiveTopology(EPrimitiveTopology::TiledRectangleList);
    state_.SetColorOperation(operation);
    // Control data have room for no other sample than the first.
    state_.SetSampleMask(1);
    if (operation == EColorOperation::Resolve)
        state_.RequestStall();
    uint32_t result = shaders_.Bind(EClearPixelShader::FastClear);
    // The source rectangle is empty because no source is bound; the target rectangle is measured
    // in blocks.
    if (Succeeded(result))
        result = DrawVertices(BuildCopyVertices(GetRectangle(blocks), {}));
    // Ordinary draws, which come next, write the target in another way, so the cache is emptied.
    return Succeeded(result) ? WriteClearFlush(FlushFlags::kRenderTargetCache) : result;
}

uint32_t CVorn7ClearProcessor::FastClear(CSurfaceState& view, uint32_t colorBits) {
    auto& surface = static_cast<CSurface2DResource&>(*view.resource);
    // The record is changed before the draw, whose surface state is made from it.
    CJournaled<SFastClear>& fastClear = surface.GetAuxiliary()->fastClear;
    const SFastClear before = *fastClear;
    SFastClear& cleared = fastClear.Edit(GetJournal());
    cleared.color = colorBits;
    cleared.format = view.format;
    // With several samples nothing is left pending, so ResolveFastClear returns early for such a
    // surface.
    cleared.isPending = surface.sampleCount == 1;

    const uint32_t result = DrawColorOperation(surface, view.format, EColorOperation::FastClear,
        GetFastClearBlocks(surface, view.bitsPerElement));
    // This second edit is given the state from before the clear, not the one set above. If the
    // draw failed, that state is put back, so that no colour is noted that was not drawn.
    SFastClear& drawn = fastClear.Edit(GetJournal(), before);
    if (!Succeeded(result))
        drawn = before;
    return result;
}

// Whether each slice needs a draw of its own. One draw can reach several slices through the
// geometry stage, but on some adapters such a draw doesn't update the control data of multisampled
// surfaces, which would then be wrong.
bool CVorn7ClearProcessor::MustClearSliceBySlice(const CSurfaceState& view) const {
    if (view.type != EResourceType::Surface2D || !view.resource)
        return false;
    const auto& slices = static_cast<const CSurface1DState&>(view);
    const SAuxiliaryRecord* auxiliary = view.resource->GetAuxiliary();
    // A view of a single slice gives false, which ends the recursion in ClearRenderTarget after
    // one step.
    return slices.firstSlice < slices.lastSlice && auxiliary && auxiliary->hasMultisampleControl &&
           state_.GetAdapter().IsSet(EAdapterFlag::NoMultisampleControlWithSlices);
}

uint32_t CVorn7ClearProcessor::ClearRenderTarget(CSurfaceState& view,
    const SClearRectangle& rectangle, const SFloat4& color, SChannelMask channels) {
    if (MustClearSliceBySlice(view)) {
        const auto& all = static_cast<const CSurface1DState&>(view);
        uint32_t result = kSuccess;
        for (uint32_t slice = all.firstSlice; slice <= all.lastSlice && Succeeded(result);
             ++slice) {
            // The last slice defaults to the first, so this view holds one slice. A failure ends
            // the loop, but slices drawn before it stay cleared.
            const CTemporaryView one(state_, {*view.resource, all.firstMip, slice}, view.format);
            result = one ? ClearRenderTarget(*one, rectangle, color, channels) : kOutOfMemory;
        }
        return result;
    }
    const std::optional<uint32_t> colorBits = GetColorBits(color, view.format);
    // A fast clear can't leave a channel out, so a partial mask takes the ordinary way.
    return colorBits && channels.HasAll() && CanFastClear(view, rectangle)
               ? FastClear(view, *colorBits)
               : CVorn6ClearProcessor::ClearRenderTarget(view, rectangle, color, channels);
}

uint32_t CVorn7ClearProcessor::ResolveFastClear(CResource& resource) {
    SAuxiliaryRecord* auxiliary = resource.GetAuxiliary();
    if (!auxiliary || !auxiliary->fastClear->isPending || !resource.HasRows())
        return kSuccess;
    auto& surface = static_cast<CSurface2DResource&>(resource);
    const CUnpredicatedScope unpredicated(*this);
    // The format is the one noted by the clear, which may differ from that of the view in use now;
    // the block size follows from it.
    const ESurfaceFormat format = auxiliary->fastClear->format;
    const uint32_t result = DrawColorOperation(surface, format, EColorOperation::Resolve,
        GetResolveBlocks(surface, GetBitsPerElement(format)));
    // After a failure the clear stays pending, so a later call tries again.
    if (Succeeded(result))
        auxiliary->fastClear.Edit(GetJournal()).isPending = false;
    return result;
}

uint32_t CVorn7ClearProcessor::DrawRawValues(
    CSurfaceState& view, ESurfaceFormat format, const SColorBits& values) {
    const CDrawScope scope(*this);
    BindTarget(view);
    state_.SetDrawMode(EDrawMode::Raw);
    // The target is seen in an unsigned integer format, and the values travel as floats in their
    // bits alone, so that no conversion changes them on the way.
    CVorn7StateProcessor::Of(context_).SetSurfaceFormatOverride(format);
    const SClearRectangle area = GetRectangle(GetLevelExtent(view));
    uint32_t result = shaders_.Bind(EClearPixelShader::Color);
    if (Succeeded(result))
        result = DrawSlices(view, BuildClearVertices(area, std::bit_cast<SFloat4>(values), 1),
            EClearGeometryShader::LayeredClear);
    return result;
}

uint32_t CVorn7ClearProcessor::ClearViewRawValues(CSurfaceState& view, const SColorBits& values) {
    const bool isUntyped = view.type >= EResourceType::RawBuffer;
    const ESurfaceFormat format =
        isUntyped ? ESurfaceFormat::R32Uint : GetUnsignedIntegerFormat(view.format);
    if (format == ESurfaceFormat::Unknown || !view.resource)
        return kInvalidRequest;
    uint32_t result = kSuccess;
    if (view.IsBuffer()) {
        // Targets have a greatest width: a longer buffer is drawn piece by piece.
        const uint32_t piece =
            state_.GetCapabilities().maxTargetWidth * GetBitsPerElement(format) / 8;
        uint64_t size = static_cast<const CBufferState&>(view).extent;
        if (view.type == EResourceType::StructuredBuffer)
            size *= static_cast<const CStructuredBufferResource&>(*view.resource).stride;
        // The size has 64 bits, so neither the product with the stride nor this sum wraps round
        // and slips past the check.
        if (view.offset + size > view.resource->size)
            return kInvalidRequest;
        for (uint64_t start = 0; start < size && Succeeded(result); start += piece) {
            const CTemporaryView part =
                CTemporaryView::OfRange(state_, view, static_cast<uint32_t>(start),
                    static_cast<uint32_t>(std::min<uint64_t>(piece, size - start)));
            result = part ? DrawRawValues(*part, format, values) : kOutOfMemory;
        }
    } else {
        result = DrawRawValues(view, format, values);
    }
    // Requested after a failure too, since earlier pieces may already have been drawn.
    state_.RequestFlush(FlushFlags::kRenderTargetCache);
    return result;
}

uint32_t CVorn7ClearProcessor::ClearViewPackedValues(
    CSurfaceState& view, const SColorBits& values) {
    const bool isUntyped = view.type >= EResourceType::RawBuffer;
    // Untyped views have no format to pack for, so their values go on unchanged.
    return ClearViewRawValues(view, isUntyped ? values : PackClearValues(view.format, values));
}

uint32_t CVorn7ClearProcessor::WriteCopyBufferValue(
    CResource& destination, uint32_t offset, CSurfaceState& source) {
    // The size asked for must be the most that the call can write: the cursor is advanced by
    // reference, and WriteCommands gives back what lies behind it.
    return WriteCommands(state_.GetCopyBufferValueSize(), [&](uint8_t*& cursor) {
        return state_.CopyBufferValue(destination, offset, source, cursor);
    });
}

uint32_t CVorn7ClearProcessor::WriteBufferCounter(CSurfaceState& view, uint32_t value) {
    return WriteCommands(state_.GetBufferCounterWriteSize(),
        [&](uint8_t*& cursor) { return state_.WriteBufferCounterValue(view, value, cursor); });
}

void CVorn7ClearProcessor::SetPredication(bool on) {
    // The flag must change together with the GPU's predicate, since CanFastClear relies on it to
    // refuse clears that might be skipped.
    isPredicated_ = on;
    primitives_->SetPredicateEnable(on);
}

} // namespace Dovr3D
