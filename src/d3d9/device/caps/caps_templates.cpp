#include "d3d9/device/caps/caps_templates.h"

#include <algorithm>

#include "d3d9/device/caps/adapter_features.h"
#include "platform/d3d_caps_bits.h"

namespace {

// What every adapter can do, as the caps of several Direct3D levels tell it.
constexpr DWORD kDevCaps = 0x8AE51;
constexpr DWORD kAllComparisons = 0xFF;
constexpr DWORD kSourceBlends = 0x1FFF;
constexpr DWORD kDestinationBlends = 0x7FF;
constexpr DWORD kShadeCaps = 0xC528A;
constexpr DWORD kFilters = 0x703073F;
constexpr DWORD kAddressModes = 0x1F;
constexpr DWORD kStencilOperations = 0xFF;
constexpr DWORD kLargestTexture = 8192;
constexpr float kLargestW = 1e10f;
constexpr DWORD kBumpOperations = D3DTEXOPCAPS_BUMPENVMAP | D3DTEXOPCAPS_BUMPENVMAPLUMINANCE;

D3DCAPS9 MakeCommonCaps() {
    D3DCAPS9 caps{};
    caps.DeviceType = 1;
    caps.Caps = 0x80020100;
    caps.Caps2 = 0x20428800;
    caps.Caps3 = 0x20;
    caps.CursorCaps = 1;
    caps.DevCaps = kDevCaps;
    caps.PrimitiveMiscCaps = 0xCF2;
    caps.RasterCaps = 0x13261B1;
    caps.ZCmpCaps = caps.AlphaCmpCaps = kAllComparisons;
    caps.SrcBlendCaps = kSourceBlends;
    caps.DestBlendCaps = kDestinationBlends;
    caps.ShadeCaps = kShadeCaps;
    caps.TextureCaps = 0x14855;
    caps.TextureFilterCaps = caps.CubeTextureFilterCaps = kFilters;
    caps.TextureAddressCaps = kAddressModes;
    caps.LineCaps = 0x1F;
    caps.MaxTextureWidth = caps.MaxTextureHeight = kLargestTexture;
    caps.MaxTextureRepeat = caps.MaxTextureAspectRatio = kLargestTexture;
    caps.MaxVertexW = kLargestW;
    caps.StencilCaps = kStencilOperations;
    caps.FVFCaps = 0x180008;
    caps.TextureOpCaps = 0x19FFFFF;
    caps.MaxTextureBlendStages = caps.MaxSimultaneousTextures = 8;
    caps.MaxPointSize = 256.0f;
    caps.MaxPrimitiveCount = 0xFFFF;
    caps.MaxVertexIndex = 0xFFFE;
    caps.MaxStreamStride = 255;
    caps.VertexShaderVersion = 0xFFFE0000;
    caps.PixelShaderVersion = 0xFFFF0000;
    caps.NumberOfAdaptersInGroup = 1;
    caps.NumSimultaneousRTs = 1;
    caps.StretchRectFilterCaps = 0x3000300;
    return caps;
}

void AddTextureCaps(const SAdapterFeatures& features, D3DCAPS9& caps) {
    if (features.texOpLerp)
        caps.TextureOpCaps |= D3DTEXOPCAPS_LERP;
    if (features.fmtBump)
        caps.TextureOpCaps |= kBumpOperations;
    if (features.volumeTextures) {
        caps.TextureCaps |= D3DPTEXTURECAPS_VOLUMEMAP | D3DPTEXTURECAPS_MIPVOLUMEMAP;
        caps.VolumeTextureFilterCaps = kFilters;
        caps.VolumeTextureAddressCaps = kAddressModes | D3DPTADDRESSCAPS_MIRRORONCE;
        caps.MaxVolumeExtent = 2048;
    }
    if (!features.cubePow2Exempt)
        caps.TextureCaps |= D3DPTEXTURECAPS_CUBEMAP_POW2;
    if (features.mirrorOnce)
        caps.TextureAddressCaps |= D3DPTADDRESSCAPS_MIRRORONCE;
    if (features.autoMipmaps)
        caps.Caps2 |= D3DCAPS2_CANAUTOGENMIPMAP;
    caps.MaxAnisotropy = features.anisotropyLimit;
}

void AddRasterizerCaps(const SAdapterFeatures& features, D3DCAPS9& caps) {
    if (features.colorPerspective)
        caps.RasterCaps |= D3DPRASTERCAPS_COLORPERSPECTIVE;
    if (features.multipleRenderTargets) {
        caps.PrimitiveMiscCaps |= D3DPMISCCAPS_INDEPENDENTWRITEMASKS |
                                  D3DPMISCCAPS_MRTINDEPENDENTBITDEPTHS |
                                  D3DPMISCCAPS_MRTPOSTPIXELSHADERBLENDING;
        caps.NumSimultaneousRTs = std::min(features.renderTargetLimit, 4u);
    }
    // Caps name the last pixels inside the band.
    const Dovr3D::SPixelRectangle band = GetGuardBand(features);
    caps.GuardBandLeft = float(band.left);
    caps.GuardBandTop = float(band.top);
    caps.GuardBandRight = float(band.right - 1);
    caps.GuardBandBottom = float(band.bottom - 1);
}

void AddVertexCaps(
    const SAdapterFeatures& features, const SCapsSwitches& switches, D3DCAPS9& caps) {
    if (features.hwBuffers && switches.enableHwVertexBuffers)
        caps.DevCaps |= D3DDEVCAPS_HWVERTEXBUFFER;
    if (features.hwBuffers && switches.enableHwIndexBuffers)
        caps.DevCaps |= D3DDEVCAPS_HWINDEXBUFFER;
    caps.MaxStreams = features.pixelShaders ? 16 : 1;
    if (features.userClipPlanes)
        caps.MaxUserClipPlanes = 6;

    if (!features.fixedFunctionTnL || !switches.enableFixedFunctionTnL)
        return;
    caps.VertexProcessingCaps = D3DVTXPCAPS_MATERIALSOURCE7 | D3DVTXPCAPS_DIRECTIONALLIGHTS |
                                D3DVTXPCAPS_POSITIONALLIGHTS | D3DVTXPCAPS_LOCALVIEWER;
    caps.DevCaps |= D3DDEVCAPS_HWTRANSFORMANDLIGHT | D3DDEVCAPS_PUREDEVICE;
    caps.RasterCaps |= D3DPRASTERCAPS_FOGVERTEX | D3DPRASTERCAPS_FOGRANGE;
    caps.MaxActiveLights = 8;
    caps.MaxVertexBlendMatrixIndex = 8;
    if (features.texCoordGeneration)
        caps.VertexProcessingCaps |= D3DVTXPCAPS_TEXGEN | D3DVTXPCAPS_TEXGEN_SPHEREMAP;
    if (features.vertexTweening) {
        caps.VertexProcessingCaps |= D3DVTXPCAPS_TWEENING;
        caps.MaxVertexBlendMatrices = 4;
    }
}

D3DHAL_D3DEXTENDEDCAPS MakeExtendedCaps(const SAdapterFeatures& features) {
    // Caps name the last pixels inside the band.
    const Dovr3D::SPixelRectangle band = GetGuardBand(features);
    D3DHAL_D3DEXTENDEDCAPS caps{};
    caps.dwSize = sizeof caps;
    caps.dwMinTextureWidth = caps.dwMinTextureHeight = 1;
    caps.dwMaxTextureWidth = caps.dwMaxTextureHeight = kLargestTexture;
    caps.dwMaxTextureRepeat = caps.dwMaxTextureAspectRatio = kLargestTexture;
    caps.dwMaxAnisotropy = features.anisotropyLimit;
    caps.dvGuardBandLeft = float(band.left);
    caps.dvGuardBandTop = float(band.top);
    caps.dvGuardBandRight = float(band.right - 1);
    caps.dvGuardBandBottom = float(band.bottom - 1);
    caps.dwStencilCaps = kStencilOperations;
    caps.dwFVFCaps = 0x80008;
    caps.dwTextureOpCaps = 0x9FFFFF | (features.fmtBump ? kBumpOperations : 0);
    caps.wMaxTextureBlendStages = caps.wMaxSimultaneousTextures = 4;
    caps.dvMaxVertexW = kLargestW;
    return caps;
}

D3DDEVICEDESC_V1 MakeDeviceDescription(const SAdapterFeatures& features) {
    constexpr DWORD kColorKeys = D3DPTEXTURECAPS_TRANSPARENCY | D3DPTEXTURECAPS_COLORKEYBLEND;
    const auto primitiveCaps = [&](DWORD miscCaps) {
        return D3DPRIMCAPS{.dwSize = sizeof(D3DPRIMCAPS),
            .dwMiscCaps = miscCaps,
            .dwRasterCaps = 0x3261A1,
            .dwZCmpCaps = kAllComparisons,
            .dwSrcBlendCaps = kSourceBlends,
            .dwDestBlendCaps = kDestinationBlends,
            .dwAlphaCmpCaps = kAllComparisons,
            .dwShadeCaps = kShadeCaps,
            .dwTextureCaps = 0x855 | (features.deviceDescTextureCaps ? kColorKeys : 0),
            .dwTextureFilterCaps = kFilters,
            .dwTextureBlendCaps = 0xCF,
            .dwTextureAddressCaps = kAddressModes,
            .dwStippleWidth = 0,
            .dwStippleHeight = 0};
    };
    D3DDEVICEDESC_V1 description{};
    description.dwSize = sizeof description;
    description.dwFlags = 0x1E3;
    description.dcmColorModel = 2;
    description.dwDevCaps = kDevCaps;
    description.dtcTransformCaps.dwSize = sizeof(D3DTRANSFORMCAPS);
    description.dlcLightingCaps.dwSize = sizeof(D3DLIGHTINGCAPS);
    description.dpcLineCaps = primitiveCaps(0x2);
    description.dpcTriCaps = primitiveCaps(0x72);
    description.dwDeviceRenderBitDepth = 0x500;
    description.dwDeviceZBufferBitDepth = 0x600;
    return description;
}

} // namespace

SCapsTemplates BuildCapsTemplates(const SAdapterFeatures& features, const SCapsSwitches& switches) {
    SCapsTemplates templates{
        MakeCommonCaps(), MakeExtendedCaps(features), MakeDeviceDescription(features), {}};
    AddTextureCaps(features, templates.d3d9);
    AddRasterizerCaps(features, templates.d3d9);
    AddVertexCaps(features, switches, templates.d3d9);

    const std::pair<bool, D3DDDIQUERYTYPE> queries[] = {
        {features.queryEvent, D3DDDIQUERYTYPE_EVENT},
        {features.queryOcclusion, D3DDDIQUERYTYPE_OCCLUSION},
        {features.queryTimestamp, D3DDDIQUERYTYPE_TIMESTAMP},
        {features.queryTimestampDisjoint, D3DDDIQUERYTYPE_TIMESTAMPDISJOINT},
        {features.queryTimestampFreq, D3DDDIQUERYTYPE_TIMESTAMPFREQ},
        {features.queryVertexCache, D3DDDIQUERYTYPE_VCACHE}};
    for (const auto& [isOffered, type] : queries) {
        if (isOffered)
            templates.queries.Append(type);
    }
    return templates;
}

D3DHAL_GLOBALDRIVERDATA BuildD3d3Caps(
    const SCapsTemplates& templates, const SFormatTables& tables) {
    D3DHAL_GLOBALDRIVERDATA data{};
    data.dwSize = sizeof data;
    data.hwCaps = templates.deviceDescription;
    data.dwNumTextureFormats = tables.d3d3.count;
    data.lpTextureFormats = tables.d3d3.entries;
    return data;
}
