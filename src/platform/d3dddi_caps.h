// Display driver interface: what an adapter tells about itself, for each level of Direct3D.
#pragma once

#include "platform/d3dddi_types.h"

// Carries the runtime's questions about a display adapter and the records in which the driver
// answers them. D3DDDIARG_GETCAPS is the envelope: its Type, a value of this enum, settles what
// pInfo and pData point to. Many questions come in pairs, a count and then the list, so the caller
// can allocate memory between the two calls. The records run from DirectDraw to Direct3D 9 and
// cross the interface as raw memory, so the order and width of their fields are part of the
// contract.
enum D3DDDICAPS_TYPE : UINT {
    D3DDDICAPS_DDRAW = 1,
    D3DDDICAPS_DDRAW_MODE_SPECIFIC = 2,
    D3DDDICAPS_GETFORMATCOUNT = 3,
    D3DDDICAPS_GETFORMATDATA = 4,
    D3DDDICAPS_GETMULTISAMPLEQUALITYLEVELS = 5,
    D3DDDICAPS_GETD3DQUERYCOUNT = 6,
    D3DDDICAPS_GETD3DQUERYDATA = 7,
    D3DDDICAPS_GETD3D3CAPS = 8,
    D3DDDICAPS_GETD3D5CAPS = 9,
    D3DDDICAPS_GETD3D6CAPS = 10,
    D3DDDICAPS_GETD3D7CAPS = 11,
    D3DDDICAPS_GETD3D8CAPS = 12,
    D3DDDICAPS_GETD3D9CAPS = 13,
    D3DDDICAPS_GETDECODEGUIDCOUNT = 14,
    D3DDDICAPS_GETDECODEGUIDS = 15,
    D3DDDICAPS_GETDECODERTFORMATCOUNT = 16,
    D3DDDICAPS_GETDECODERTFORMATS = 17,
    D3DDDICAPS_GETDECODECOMPRESSEDBUFFERINFOCOUNT = 18,
    D3DDDICAPS_GETDECODECOMPRESSEDBUFFERINFO = 19,
    D3DDDICAPS_GETDECODECONFIGURATIONCOUNT = 20,
    D3DDDICAPS_GETDECODECONFIGURATIONS = 21,
    D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDCOUNT = 22,
    D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDS = 23,
    D3DDDICAPS_GETVIDEOPROCESSORRTFORMATCOUNT = 24,
    D3DDDICAPS_GETVIDEOPROCESSORRTFORMATS = 25,
    D3DDDICAPS_GETVIDEOPROCESSORRTSUBSTREAMFORMATCOUNT = 26,
    D3DDDICAPS_GETVIDEOPROCESSORRTSUBSTREAMFORMATS = 27,
    D3DDDICAPS_GETVIDEOPROCESSORCAPS = 28,
    D3DDDICAPS_GETPROCAMPRANGE = 29,
    D3DDDICAPS_FILTERPROPERTYRANGE = 30,
    D3DDDICAPS_GETEXTENSIONGUIDCOUNT = 31,
    D3DDDICAPS_GETEXTENSIONGUIDS = 32,
    D3DDDICAPS_GETEXTENSIONCAPS = 33,
    D3DDDICAPS_GETGAMMARAMPCAPS = 34,
    D3DDDICAPS_CHECKOVERLAYSUPPORT = 35,
    D3DDDICAPS_DXVAHD_GETVPDEVCAPS = 36,
    D3DDDICAPS_DXVAHD_GETVPOUTPUTFORMATS = 37,
    D3DDDICAPS_DXVAHD_GETVPINPUTFORMATS = 38,
    D3DDDICAPS_DXVAHD_GETVPCAPS = 39,
    D3DDDICAPS_DXVAHD_GETVPCUSTOMRATES = 40,
    D3DDDICAPS_DXVAHD_GETVPFILTERRANGE = 41,
    D3DDDICAPS_GETCONTENTPROTECTIONCAPS = 42,
    D3DDDICAPS_GETCERTIFICATESIZE = 43,
    D3DDDICAPS_GETCERTIFICATE = 44,
};

// pInfo is input, such as the GUID of the decoder whose formats are asked for, and pData is where
// the answer goes. Both are untyped, so look at Type before casting either, and compare DataSize,
// in bytes, with what is to be written: 200 bytes hold ten FORMATOP records of 20 bytes.
struct D3DDDIARG_GETCAPS {
    D3DDDICAPS_TYPE Type;
    const void* pInfo;
    void* pData;
    UINT DataSize;
};

// --- DirectDraw

struct DDRAW_CAPS {
    UINT Caps;
    UINT Caps2;
    UINT CKeyCaps;
    UINT FxCaps;
    UINT MaxVideoPorts;
};

// Head goes in and selects the display output; the fields after it are the answer for that head,
// which is why they stand apart from DDRAW_CAPS.
struct DDRAW_MODE_SPECIFIC_CAPS {
    UINT Head;
    UINT Caps;
    UINT CKeyCaps;
    UINT FxCaps;
    UINT MaxVisibleOverlays;
    UINT MinOverlayStretch;
    UINT MaxOverlayStretch;
};

// --- Formats

struct FORMATOP {
    D3DDDIFORMAT Format;
    // A mask of the FORMATOP_ bits below. Most bits grant a use, so leaving one out withholds that
    // use from applications without any error from the driver.
    UINT Operations;
    UINT FlipMsTypes;
    UINT BltMsTypes;
    // Goes with FORMATOP_PIXELSIZE: the runtime cannot work out the pixel width of a private
    // format from its four-character code.
    UINT PrivateFormatBitCount;
};

// Bits of FORMATOP::Operations.
inline constexpr UINT FORMATOP_TEXTURE = 0x1;
inline constexpr UINT FORMATOP_VOLUMETEXTURE = 0x2;
inline constexpr UINT FORMATOP_CUBETEXTURE = 0x4;
inline constexpr UINT FORMATOP_OFFSCREEN_RENDERTARGET = 0x8;
// Allows a render target just when the display mode has this very format. Bit 0x100 relaxes that
// to a difference in alpha, as for A8R8G8B8 on an X8R8G8B8 display.
inline constexpr UINT FORMATOP_SAME_FORMAT_RENDERTARGET = 0x10;
inline constexpr UINT FORMATOP_ZSTENCIL = 0x40;
inline constexpr UINT FORMATOP_ZSTENCIL_WITH_ARBITRARY_COLOR_DEPTH = 0x80;
inline constexpr UINT FORMATOP_SAME_FORMAT_UP_TO_ALPHA_RENDERTARGET = 0x100;
inline constexpr UINT FORMATOP_DISPLAYMODE = 0x400;
inline constexpr UINT FORMATOP_3DACCELERATION = 0x800;
inline constexpr UINT FORMATOP_PIXELSIZE = 0x1000;
inline constexpr UINT FORMATOP_CONVERT_TO_ARGB = 0x2000;
inline constexpr UINT FORMATOP_OFFSCREENPLAIN = 0x4000;
inline constexpr UINT FORMATOP_SRGBREAD = 0x8000;
inline constexpr UINT FORMATOP_BUMPMAP = 0x10000;
// Takes a use away instead of granting it, as FORMATOP_NOALPHABLEND does, so a format without this
// bit is promised to be filterable.
inline constexpr UINT FORMATOP_NOFILTER = 0x40000;
inline constexpr UINT FORMATOP_MEMBEROFGROUP_ARGB = 0x80000;
inline constexpr UINT FORMATOP_SRGBWRITE = 0x100000;
inline constexpr UINT FORMATOP_NOALPHABLEND = 0x200000;
inline constexpr UINT FORMATOP_AUTOGENMIPMAP = 0x400000;
inline constexpr UINT FORMATOP_VERTEXTEXTURE = 0x800000;
inline constexpr UINT FORMATOP_OVERLAY = 0x4000000;

inline constexpr DWORD DDPF_ALPHAPIXELS = 0x1;
inline constexpr DWORD DDPF_ALPHA = 0x2;
inline constexpr DWORD DDPF_FOURCC = 0x4;
inline constexpr DWORD DDPF_RGB = 0x40;
inline constexpr DWORD DDPF_LUMINANCE = 0x20000;
inline constexpr DWORD DDPF_BUMPLUMINANCE = 0x40000;
inline constexpr DWORD DDPF_BUMPDUDV = 0x80000;

// dwFlags decides which other fields count: DDPF_FOURCC selects dwFourCC, DDPF_RGB the bit count
// and the masks. A8R8G8B8, for example, has flags 0x41, 32 bits, masks 0xFF0000, 0xFF00 and 0xFF,
// and alpha mask 0xFF000000. The structure takes 32 bytes.
struct DDPIXELFORMAT {
    DWORD dwSize;
    DWORD dwFlags;
    DWORD dwFourCC;
    DWORD dwBitCount;
    DWORD dwBitMasks[3];
    DWORD dwAlphaBitMask;
};

// The driver fills in the pixel format alone.
struct DDSURFACEDESC {
    // Placeholder that puts the pixel format at byte 80; with Caps the whole is 120 bytes, the
    // step between entries in a list of these.
    BYTE Surface[80];
    DDPIXELFORMAT ddpfPixelFormat;
    BYTE Caps[8];
};

// Question and answer share this one record: the first three fields are read, then QualityLevels
// is written, so the record must not be cleared beforehand.
struct DDIMULTISAMPLEQUALITYLEVELSDATA {
    D3DDDIFORMAT Format;
    BOOL Flip;
    UINT MsType;
    UINT QualityLevels; // answered
};

// --- Overlays

struct DDICHECKOVERLAYSUPPORTINPUT {
    // Input of D3DDDICAPS_CHECKOVERLAYSUPPORT, handed over through pInfo; the answer is a
    // D3DOVERLAYCAPS in pData.
    UINT OverlayWidth;
    UINT OverlayHeight;
    D3DDDIFORMAT OverlayFormat;
    UINT DisplayWidth;
    UINT DisplayHeight;
    UINT DisplayRefreshRate;
    D3DDDIFORMAT DisplayFormat;
    UINT DisplayScanLineOrdering;
    D3DDDI_ROTATION DisplayRotation;
};

struct D3DOVERLAYCAPS {
    UINT Caps;
    UINT MaxOverlayDisplayWidth;
    UINT MaxOverlayDisplayHeight;
};

// --- The vertex cache, as GetInfo and a query tell of it

inline constexpr UINT D3DDEVINFOID_VCACHE = 4;

// CacheSize is meaningful when OptMethod is 1, which asks for meshes ordered for the vertex cache;
// 0 asks for long strips instead.
struct D3DDEVINFO_VCACHE {
    DWORD Pattern;
    DWORD OptMethod;
    DWORD CacheSize;
    DWORD MagicNumber;
};

// --- Direct3D 3 to 7

struct D3DPRIMCAPS {
    DWORD dwSize;
    DWORD dwMiscCaps;
    DWORD dwRasterCaps;
    DWORD dwZCmpCaps;
    DWORD dwSrcBlendCaps;
    DWORD dwDestBlendCaps;
    DWORD dwAlphaCmpCaps;
    DWORD dwShadeCaps;
    DWORD dwTextureCaps;
    DWORD dwTextureFilterCaps;
    DWORD dwTextureBlendCaps;
    DWORD dwTextureAddressCaps;
    DWORD dwStippleWidth;
    DWORD dwStippleHeight;
};

struct D3DTRANSFORMCAPS {
    DWORD dwSize;
    DWORD dwCaps;
};

struct D3DLIGHTINGCAPS {
    DWORD dwSize;
    DWORD dwCaps;
    DWORD dwLightingModel;
    DWORD dwNumLights;
};

struct D3DDEVICEDESC_V1 {
    DWORD dwSize;
    DWORD dwFlags;
    DWORD dcmColorModel;
    DWORD dwDevCaps;
    D3DTRANSFORMCAPS dtcTransformCaps;
    BOOL bClipping;
    D3DLIGHTINGCAPS dlcLightingCaps;
    D3DPRIMCAPS dpcLineCaps;
    D3DPRIMCAPS dpcTriCaps;
    DWORD dwDeviceRenderBitDepth;
    DWORD dwDeviceZBufferBitDepth;
    DWORD dwMaxBufferSize;
    DWORD dwMaxVertexCount;
};

// hwCaps takes 172 bytes, so the counts end at byte 188 and the compiler pads four bytes to align
// the pointer at 192. lpTextureFormats must outlive the call, since its address alone is handed
// over.
struct D3DHAL_GLOBALDRIVERDATA {
    DWORD dwSize;
    D3DDEVICEDESC_V1 hwCaps;
    DWORD dwNumVertices;
    DWORD dwNumClipVertices;
    DWORD dwNumTextureFormats;
    const void* lpTextureFormats;
};

// Two generations share this record. The Direct3D 6 part is the first 84 bytes and the whole is
// 116, so an answer for the older interface has to stop at the shorter length. The WORD pairs keep
// the fields after them aligned to four bytes.
struct D3DHAL_D3DEXTENDEDCAPS {
    DWORD dwSize;
    DWORD dwMinTextureWidth;
    DWORD dwMaxTextureWidth;
    DWORD dwMinTextureHeight;
    DWORD dwMaxTextureHeight;
    DWORD dwMinStippleWidth;
    DWORD dwMaxStippleWidth;
    DWORD dwMinStippleHeight;
    DWORD dwMaxStippleHeight;
    DWORD dwMaxTextureRepeat;
    DWORD dwMaxTextureAspectRatio;
    DWORD dwMaxAnisotropy;
    float dvGuardBandLeft;
    float dvGuardBandTop;
    float dvGuardBandRight;
    float dvGuardBandBottom;
    float dvExtentsAdjust;
    DWORD dwStencilCaps;
    DWORD dwFVFCaps;
    DWORD dwTextureOpCaps;
    WORD wMaxTextureBlendStages;
    WORD wMaxSimultaneousTextures;
    // Direct3D 6 ends here.
    DWORD dwMaxActiveLights;
    float dvMaxVertexW;
    WORD wMaxUserClipPlanes;
    WORD wMaxVertexBlendMatrices;
    DWORD dwVertexProcessingCaps;
    DWORD dwReserved1;
    DWORD dwReserved2;
    DWORD dwReserved3;
    DWORD dwReserved4;
};

// --- Direct3D 8 and 9

struct D3DVSHADERCAPS2_0 {
    DWORD Caps;
    INT DynamicFlowControlDepth;
    INT NumTemps;
    INT StaticFlowControlDepth;
};

struct D3DPSHADERCAPS2_0 {
    DWORD Caps;
    INT DynamicFlowControlDepth;
    INT NumTemps;
    INT StaticFlowControlDepth;
    INT NumInstructionSlots;
};

// The Direct3D 8 part is 53 fields of four bytes, 212 in all, and the whole is 304. One filled
// record can thus serve both questions, provided that no more than 212 bytes are copied for
// Direct3D 8.
struct D3DCAPS9 {
    UINT DeviceType;
    UINT AdapterOrdinal;
    DWORD Caps;
    DWORD Caps2;
    DWORD Caps3;
    DWORD PresentationIntervals;
    DWORD CursorCaps;
    DWORD DevCaps;
    DWORD PrimitiveMiscCaps;
    DWORD RasterCaps;
    DWORD ZCmpCaps;
    DWORD SrcBlendCaps;
    DWORD DestBlendCaps;
    DWORD AlphaCmpCaps;
    DWORD ShadeCaps;
    DWORD TextureCaps;
    DWORD TextureFilterCaps;
    DWORD CubeTextureFilterCaps;
    DWORD VolumeTextureFilterCaps;
    DWORD TextureAddressCaps;
    DWORD VolumeTextureAddressCaps;
    DWORD LineCaps;
    DWORD MaxTextureWidth;
    DWORD MaxTextureHeight;
    DWORD MaxVolumeExtent;
    DWORD MaxTextureRepeat;
    DWORD MaxTextureAspectRatio;
    DWORD MaxAnisotropy;
    float MaxVertexW;
    float GuardBandLeft;
    float GuardBandTop;
    float GuardBandRight;
    float GuardBandBottom;
    float ExtentsAdjust;
    DWORD StencilCaps;
    DWORD FVFCaps;
    DWORD TextureOpCaps;
    DWORD MaxTextureBlendStages;
    DWORD MaxSimultaneousTextures;
    DWORD VertexProcessingCaps;
    DWORD MaxActiveLights;
    DWORD MaxUserClipPlanes;
    DWORD MaxVertexBlendMatrices;
    DWORD MaxVertexBlendMatrixIndex;
    float MaxPointSize;
    DWORD MaxPrimitiveCount;
    DWORD MaxVertexIndex;
    DWORD MaxStreams;
    DWORD MaxStreamStride;
    // Holds a tagged version, not a plain number: vertex shader 3.0 is 0xFFFE0300, whereas pixel
    // shader 3.0 in PixelShaderVersion is 0xFFFF0300.
    DWORD VertexShaderVersion;
    DWORD MaxVertexShaderConst;
    DWORD PixelShaderVersion;
    float PixelShader1xMaxValue;
    // Direct3D 8 ends here.
    DWORD DevCaps2;
    float MaxNpatchTessellationLevel;
    DWORD Reserved5;
    UINT MasterAdapterOrdinal;
    UINT AdapterOrdinalInGroup;
    UINT NumberOfAdaptersInGroup;
    DWORD DeclTypes;
    DWORD NumSimultaneousRTs;
    DWORD StretchRectFilterCaps;
    D3DVSHADERCAPS2_0 VS20Caps;
    D3DPSHADERCAPS2_0 PS20Caps;
    DWORD VertexTextureFilterCaps;
    DWORD MaxVShaderInstructionsExecuted;
    DWORD MaxPShaderInstructionsExecuted;
    DWORD MaxVertexShader30InstructionSlots;
    DWORD MaxPixelShader30InstructionSlots;
};
