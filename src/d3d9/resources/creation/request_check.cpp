#include "d3d9/device/adapter/adapter.h"
#include "d3d9/queries/query_kinds.h"
#include "d3d9/resources/resource_lifetime.h"
#include "d3d9/resources/surface_formats.h"
#include "platform/results.h"

namespace D3d {

namespace {

using Flags = D3DDDI_RESOURCEFLAGS;

// Formats that the runtime converts from, whether the adapter can show them or not.
bool IsDisplayFormat(D3DDDIFORMAT format) {
    return (format >= D3DDDIFMT_A8R8G8B8 && format <= D3DDDIFMT_A1R5G5B5) ||
           format == D3DDDIFMT_A2B10G10R10 || format == D3DDDIFMT_A2R10G10B10;
}

bool IsDecoderBufferFormat(uint32_t format) {
    return format == D3DDDIFMT_P8 ||
           (format >= D3DDDIFMT_PICTUREPARAMSDATA && format <= D3DDDIFMT_MOTIONVECTORBUFFER) ||
           (format >= 160 && format <= 163) || (format >= 170 && format <= 172);
}

// Clients of the media sub-devices begin with a decoder for YUY2.
bool IsDecoderTargetFormat(D3DDDIFORMAT format) {
    return IsAnyOf(format,
        {FourCc("NV12"), FourCc("IMC3"), FourCc("IMC4"), D3DDDIFMT_P8, FourCc("422H"),
            FourCc("422V"), FourCc("411P"), FourCc("444P"), FourCc("400P"), FourCc("YUY2")});
}

bool AllowsBuffer(
    const SCapsSwitches& switches, uint32_t interface, const D3DDDIARG_CREATERESOURCE& arguments) {
    if (arguments.Pool == D3DDDIPOOL_VIDEOMEMORY)
        return interface >= 8 && (switches.enableHwVertexBuffers || switches.enableHwIndexBuffers);
    // Only the driver's own resources may ask for local memory.
    return arguments.Pool == D3DDDIPOOL_SYSTEMMEM ||
           (arguments.Pool == D3DDDIPOOL_LOCALVIDMEM && !arguments.hResource);
}

bool IsOffered(
    const LH_D3DADAPTER& adapter, uint32_t interface, const D3DDDIARG_CREATERESOURCE& arguments) {
    const FORMATOP* entry =
        adapter.GetFormats().Find(static_cast<D3DDDIFORMAT>(GetReportedFormat(arguments.Format)));
    const uint32_t operations = entry ? entry->Operations : 0;
    const uint32_t flags = arguments.Flags.Value;
    if (flags & Flags::Overlay)
        return operations & FORMATOP_OVERLAY;
    if (flags & Flags::RenderTarget) {
        return operations & (FORMATOP_OFFSCREEN_RENDERTARGET | FORMATOP_SAME_FORMAT_RENDERTARGET |
                                FORMATOP_SAME_FORMAT_UP_TO_ALPHA_RENDERTARGET);
    }
    if (flags & Flags::ZBuffer)
        return operations & (FORMATOP_ZSTENCIL | FORMATOP_ZSTENCIL_WITH_ARBITRARY_COLOR_DEPTH);
    if (flags & Flags::CubeMap)
        return operations & FORMATOP_CUBETEXTURE;
    if (flags & Flags::Volume)
        return operations & FORMATOP_VOLUMETEXTURE;
    if (flags & Flags::Texture)
        return operations & FORMATOP_TEXTURE;
    if (flags & Flags::DecodeCompressedBuffer)
        return IsDecoderBufferFormat(arguments.Format);
    if (flags & (Flags::VertexBuffer | Flags::IndexBuffer))
        return AllowsBuffer(adapter.GetSwitches(), interface, arguments);
    if (flags & (Flags::Primary | Flags::MatchGdiPrimary))
        return FindFormat(arguments.Format).surfaceFormat != ESurfaceFormat::Unknown;

    constexpr uint32_t kOffscreenUses = Flags::Video | Flags::DecodeRenderTarget |
                                        Flags::VideoProcessRenderTarget |
                                        Flags::DiscardRenderTarget | Flags::SharedResource;
    if (!(flags & kOffscreenUses) && (flags & ~Flags::NotLockable))
        return false;
    return (operations & FORMATOP_OFFSCREENPLAIN) ||
           (arguments.Pool == D3DDDIPOOL_SYSTEMMEM && IsLockableDepthFormat(arguments.Format));
}

bool AllowsSamples(const SAdapterFeatures& features, const D3DDDIARG_CREATERESOURCE& arguments) {
    const uint32_t most = !features.multisample4x ? 0 : features.multisample8x ? 8 : 4;
    return arguments.MultisampleQuality <= 1 && arguments.MultisampleType <= most;
}

} // namespace

HRESULT ValidateCreateResource(
    const LH_D3DADAPTER& adapter, uint32_t interface, const D3DDDIARG_CREATERESOURCE& arguments) {
    const bool isInSystemMemory = arguments.Pool == D3DDDIPOOL_SYSTEMMEM;
    if (isInSystemMemory && IsDisplayFormat(arguments.Format))
        return S_OK;
    // RESZ and ATOC are offered only to tell applications of a feature.
    if (IsAnyOf(arguments.Format, {FourCc("RESZ"), FourCc("ATOC")}) ||
        !IsOffered(adapter, interface, arguments))
        return D3DERR_NOTAVAILABLE;

    const uint32_t flags = arguments.Flags.Value;
    if (((flags & Flags::DecodeRenderTarget) && !IsDecoderTargetFormat(arguments.Format)) ||
        ((flags & Flags::VideoProcessRenderTarget) && isInSystemMemory))
        return E_INVALIDARG;
    return AllowsSamples(adapter.GetFeatures(), arguments) ? S_OK : D3DERR_NOTAVAILABLE;
}

} // namespace D3d
