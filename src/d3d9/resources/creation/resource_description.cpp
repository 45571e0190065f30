#include "d3d9/resources/creation/resource_description.h"

#include <bit>

#include "d3d9/device/adapter/adapter_info.h"
#include "d3d9/resources/resource_lifetime.h"
#include "d3d9/resources/surface_formats.h"
#include "dovr3d/runtime/resources/resource.h"
#include "services/adapter_flag.h"
#include "surface_layout/resource_info_accessors.h"

namespace D3d {

namespace {

using Flags = D3DDDI_RESOURCEFLAGS;

constexpr uint32_t kBuffers = Flags::VertexBuffer | Flags::IndexBuffer;
constexpr uint32_t kVideoTargets = Flags::DecodeRenderTarget | Flags::VideoProcessRenderTarget;
constexpr uint32_t kLastDecoderFormat = 181;
constexpr uint32_t kLinearOverlayWidth = 640;

struct SRequest {
    bool Has(uint32_t flags) const { return arguments.Flags.Value & flags; }
    bool IsPlainTarget() const {
        return (Has(Flags::RenderTarget) && !Has(Flags::Texture | Flags::CubeMap)) ||
               Has(Flags::MatchGdiPrimary);
    }

    const D3DDDIARG_CREATERESOURCE& arguments;
    const D3DDDI_SURFACEINFO& surface;
    SFormat format;
    uint32_t options;
};

SarqType UmGetResourceType(const SRequest& request) {
    const uint32_t flags = request.arguments.Flags.Value;
    const D3DDDI_SURFACEINFO& surface = request.surface;
    if (request.options & CreationOptions::kStreamBuffer)
        return SarqType::LinearBlock;
    if (request.format.IsPlanar() || request.Has(Flags::Overlay | Flags::Primary) ||
        request.IsPlainTarget())
        return SarqType::Texture2D;
    if (request.Has(Flags::CubeMap))
        return SarqType::Cube;
    if (request.Has(Flags::Volume))
        return SarqType::Volume;
    if (request.Has(Flags::Texture | Flags::ZBuffer))
        return SarqType::Texture2D;
    if (request.Has(kBuffers))
        return SarqType::Buffer;

    const bool isPlainSurface = !flags || flags == Flags::NotLockable ||
                                flags == Flags::SharedResource ||
                                request.Has(Flags::DiscardRenderTarget);
    const bool isVideoSurface =
        request.Has(kVideoTargets) ||
        (request.Has(Flags::DecodeCompressedBuffer) && !request.Has(Flags::Video));
    // A buffer cannot have several rows.
    if (isVideoSurface || surface.Height > 1)
        return SarqType::Texture2D;
    return isPlainSurface && surface.Height ? SarqType::Texture2D : SarqType::Buffer;
}

// Where the placement allows several tilings, the memory manager chooses.
uint32_t ChooseTiling(const SRequest& request) {
    using namespace SarqPlacement;
    const D3DDDIFORMAT format = request.format.format;
    if ((request.options & CreationOptions::kLinear) || request.Has(Flags::Volume))
        return kLinear;
    if (request.format.IsPlanar())
        return GetChromaSubsampling(format).pitch == 1 ? kTilings : kLinear;
    if (request.Has(Flags::Overlay))
        return format == FourCc("YUY2") && request.surface.Width == kLinearOverlayWidth ? kLinear
                                                                                        : kTileX;
    if (request.Has(Flags::Primary))
        return kTileX;
    if (request.Has(Flags::Texture | Flags::RenderTarget | Flags::ZBuffer | Flags::CubeMap))
        return kTileY;
    if (request.format.IsPackedYuv())
        return kTilings;
    if (request.Has(kBuffers))
        return kLinear | kAperture;
    if ((request.Has(Flags::DecodeRenderTarget) && format == D3DDDIFMT_P8) ||
        (format >= D3DDDIFMT_PICTUREPARAMSDATA && format <= kLastDecoderFormat))
        return kLinear;
    return request.surface.Width >= 2 && request.surface.Height >= 2 ? kTilings : kLinear;
}

uint32_t GetPlacement(const SRequest& request, uint32_t generation) {
    using namespace SarqPlacement;
    uint32_t placement = ChooseTiling(request);
    if ((request.Has(Flags::NotLockable) && !(request.options & CreationOptions::kLinear)) ||
        request.arguments.MultisampleType > 1)
        placement |= kNotLockable;
    if (request.Has(Flags::SharedResource))
        placement |= kShared;
    // The display cannot read Y tiles, nor can generation 6 draw the widest texels into them.
    if (request.Has(Flags::Overlay))
        placement &= ~kTileY;
    if ((placement & kTileY) && request.format.format == D3DDDIFMT_A32B32G32R32F &&
        generation < Dovr3D::kGeneration7)
        placement = (placement & ~kTileY) | kTileX;
    return placement;
}

uint32_t GetMainUsage(const SRequest& request) {
    using namespace SarqUsage;
    const uint32_t video = request.Has(Flags::Video) ? kVideo : 0;
    const uint32_t overlay = request.Has(Flags::Overlay) ? kOverlay : 0;
    if (request.format.IsPlanar())
        return kVideo | overlay;
    if (overlay)
        return overlay;
    if (request.Has(Flags::Primary))
        return kPresentable | kFlipChain | kRenderTarget;
    if (request.IsPlainTarget())
        return kPresentable | kRenderTarget | (request.Has(Flags::RenderTarget) ? video : 0);
    if (request.Has(Flags::Texture | Flags::CubeMap | Flags::Volume))
        return kTexture;
    if (request.Has(kBuffers))
        return request.Has(Flags::VertexBuffer) ? kVertexBuffer : kIndexBuffer;
    if (request.Has(kVideoTargets))
        return kPresentable | kRenderTarget | video;
    if (video)
        return video;
    if (request.Has(Flags::DecodeCompressedBuffer))
        return kDecodeBuffer;
    return request.Has(Flags::TextApi) ? kText : kTexture;
}

uint32_t GetUsage(const SRequest& request) {
    if (request.options & CreationOptions::kStreamBuffer)
        return SarqUsage::kStreamBuffer;
    return GetMainUsage(request) | (request.Has(Flags::ZBuffer) ? SarqUsage::kDepth : 0) |
           (request.Has(Flags::RenderTarget) ? SarqUsage::kRenderTarget : 0);
}

uint32_t GetHardwareUsage(uint32_t usage) {
    using namespace Dovr3D;
    constexpr struct {
        uint32_t layout;
        uint32_t hardware;
    } kUsages[] = {
        {SarqUsage::kVertexBuffer, ResourceUsage::kVertexBuffer},
        {SarqUsage::kIndexBuffer, ResourceUsage::kIndexBuffer},
        {SarqUsage::kConstantBuffer, ResourceUsage::kConstantBuffer},
        {SarqUsage::kRenderTarget, ResourceUsage::kRenderTarget},
        {SarqUsage::kDepth, ResourceUsage::kDepthBuffer},
        {SarqUsage::kQueryBuffer, ResourceUsage::kReadBack},
        {SarqUsage::kOverlay | SarqUsage::kFlipChain | SarqUsage::kPresentable,
            ResourceUsage::kDisplayable},
    };
    uint32_t flags = 0;
    for (const auto& [layout, hardware] : kUsages)
        flags |= usage & layout ? hardware : 0;
    return flags;
}

uint32_t GetSampleCount(uint32_t multisampleType) {
    if (multisampleType == 1)
        return 4;
    return multisampleType <= 8 && std::has_single_bit(multisampleType) ? multisampleType : 1;
}

} // namespace

SarqResCreateParams DescribeAllocation(const SAdapterInfo& adapter,
    const D3DDDIARG_CREATERESOURCE& arguments, uint32_t mipCount, uint32_t options) {
    const SRequest request = {
        arguments, arguments.pSurfList[0], FindFormat(arguments.Format), options};
    SarqResCreateParams params = {};
    params.type = UmGetResourceType(request);
    params.format = request.format.layoutIndex;
    // The memory manager's table has no entry for formats that only the processor works on: they
    // are described as plain elements of the same size.
    if (request.Has(kBuffers))
        params.format = SarqFormat::kPlain8;
    else if (params.format == SarqFormat::kPlain8)
        params.format = SarqFormat::GetPlain(request.format.bitsPerPixel);
    params.flags.placement = GetPlacement(request, adapter.GetGeneration());
    params.flags.usage = GetUsage(request);
    if (request.Has(Flags::DecodeRenderTarget) && arguments.Format == D3DDDIFMT_P8 &&
        adapter.IsSet(EAdapterFlag::AlignPalettedDecodeTargets))
        params.flags.alignmentRequests = SarqAlignmentRequest::k512KiB;

    // The hardware cannot store two samples a pixel, so a request for that gets four.
    params.samples = arguments.MultisampleType == 1 || arguments.MultisampleType == 2
                         ? 4
                         : arguments.MultisampleType;
    params.width = request.surface.Width;
    params.height = request.Has(kBuffers) ? 1 : std::max(request.surface.Height, 1u);
    params.depth = params.type == SarqType::Volume ? request.surface.Depth : 1;
    params.maxLod = mipCount - 1;
    params.arraySize = 1;
    params.rotated =
        arguments.Rotation >= D3DDDI_ROTATION_90 && arguments.Rotation <= D3DDDI_ROTATION_270;

    params.refreshRate = std::bit_cast<uint64_t>(arguments.RefreshRate);
    params.runtimeFlags = arguments.Flags.Value;
    params.runtimeFormat = arguments.Format;
    params.vidPnSourceId = arguments.VidPnSourceId;
    return params;
}

Dovr3D::SResourceDescription DescribeForHardware(
    const SarqResInfo& layout, D3DKMT_HANDLE allocation, uint32_t multisampleType) {
    using Dovr3D::ETileMode;
    const SarqTileType tiling = SarqResGetTileType(&layout);
    const bool isBuffer = layout.runtimeFlags & kBuffers;
    const bool isVolume = SarqResGetResourceType(&layout) == SarqType::Volume;
    return {.allocationHandle = allocation,
        .pitch = SarqResGetRenderPitch(&layout),
        .size = isBuffer ? SarqResGetBaseWidth(&layout) : SarqResGetSize(&layout),
        .tileMode = tiling == SarqTileType::X   ? ETileMode::X
                    : tiling == SarqTileType::Y ? ETileMode::Y
                                                : ETileMode::Linear,
        .mipsLieRight = SarqResGetTextureLayout(&layout) != 0,
        .width = SarqResGetBaseWidth(&layout),
        .height = SarqResGetBaseHeight(&layout),
        .mipLevels = SarqResGetMaxLod(&layout) + 1,
        .arraySize = isVolume ? SarqResGetDepth(&layout) : 1,
        .sampleCount = GetSampleCount(multisampleType),
        .usageFlags = GetHardwareUsage(layout.tex.flags.usage)};
}

} // namespace D3d
