/*
 * Builds the capability records of Direct3D 8 and 9 by copying the adapter's template and adding
 * what its features and switches permit. Both levels start from BuildSharedCaps, which offers at
 * most pixel shader 1.4 and vertex shader 1.1. Only the Direct3D 9 path then hands the record to
 * the rasterizer, pixel shader and vertex shader steps. Those steps add flags to what is there or
 * replace whole values such as the shader versions, so they have to run after the shared part.
 * Nothing is kept between calls.
 */
#include "d3d9/device/caps/d3d9_caps.h"

#include <algorithm>
#include <limits>

#include "d3d9/device/adapter/adapter.h"
#include "platform/d3d_caps_bits.h"
#include "platform/shader_tokens.h"
#include "services/adapter_flag.h"

namespace D3d {
namespace {

constexpr DWORD kUnlimited = 0xFFFFFFFF;
// More slots than a branch can hold: a jump reaches no further than 16,383 of the GPU's
// instructions, and the compiler refuses a program that needs a longer one.
constexpr DWORD kModel3InstructionSlots = 32768;
// The members are flags, depth of dynamic flow control, temporary registers, depth of static flow
// control and instruction slots: plain 2.0 has 12 registers, 96 slots and no flow control.
constexpr D3DPSHADERCAPS2_0 kLeastPixelShader2 = {0, 0, 12, 0, 96};
constexpr D3DPSHADERCAPS2_0 kFullPixelShader2 = {0x1F, 24, 32, 4, 512};
// The same order as for pixel shaders, but without instruction slots. Static flow control has
// depth 1 even at the least level.
constexpr D3DVSHADERCAPS2_0 kLeastVertexShader2 = {0, 0, 12, 1};
constexpr D3DVSHADERCAPS2_0 kFullVertexShader2 = {D3DVS20CAPS_PREDICATION, 24, 32, 4};
constexpr DWORD kPointAndLinearFilters = 0x03030300;
constexpr DWORD kDeclarationTypes = 0x37F; // all but DEC3N
constexpr float kModel3GuardBand = 8192;

// Both the hardware and the switch must agree. Turning the switch off takes away every vertex
// shader version, 3.0 included, and hardware transform and lighting with it, because both callers
// ask here.
bool HasVertexShaders(const LH_D3DADAPTER& adapter) {
    return adapter.GetFeatures().vertexShaders && adapter.GetSwitches().enableVertexShader11;
}

// The caps that Direct3D 8 and 9 have in common.
D3DCAPS9 BuildSharedCaps(const LH_D3DADAPTER& adapter) {
    const SAdapterFeatures& features = adapter.GetFeatures();
    // This is a copy, so the flags added below never reach the template that the adapter keeps.
    D3DCAPS9 caps = adapter.GetCapsTemplates().d3d9;

    DWORD quadFilters = 0;
    if (features.filterGaussQuad)
        quadFilters |= D3DPTFILTERCAPS_MINFGAUSSIANQUAD | D3DPTFILTERCAPS_MAGFGAUSSIANQUAD;
    if (features.filterPyramidalQuad)
        quadFilters |= D3DPTFILTERCAPS_MINFPYRAMIDALQUAD | D3DPTFILTERCAPS_MAGFPYRAMIDALQUAD;
    caps.TextureFilterCaps |= quadFilters;
    // Plain textures get the quad filters whenever the adapter has them. Cube textures need a
    // feature of their own as well.
    if (features.cubeFilterQuad)
        caps.CubeTextureFilterCaps |= quadFilters;

    if (features.pixelShaders) {
        caps.TextureCaps |= D3DPTEXTURECAPS_PROJECTED;
        caps.PixelShaderVersion = D3DPS_VERSION(1, 4);
        caps.PixelShader1xMaxValue = std::numeric_limits<float>::max();
    }
    if (HasVertexShaders(adapter)) {
        caps.DevCaps |= D3DDEVCAPS_HWTRANSFORMANDLIGHT | D3DDEVCAPS_PUREDEVICE;
        caps.VertexShaderVersion = D3DVS_VERSION(1, 1);
        caps.MaxVertexShaderConst = 256;
        caps.MaxStreams = 16;
    }
    // The limits become 16,777,215 for an index and 1,048,575 for the primitives of a draw.
    // Without the feature the template's limits stand.
    if (features.largeIndices) {
        caps.MaxVertexIndex = 0xFFFFFF;
        caps.MaxPrimitiveCount = 0xFFFFF;
    }
    return caps;
}

void AddRasterizerCaps(const SAdapterFeatures& features, D3DCAPS9& caps) {
    caps.PrimitiveMiscCaps |= D3DPMISCCAPS_SEPARATEALPHABLEND | D3DPMISCCAPS_POSTBLENDSRGBCONVERT;
    caps.SrcBlendCaps |= D3DPBLENDCAPS_BLENDFACTOR;
    caps.DestBlendCaps |= D3DPBLENDCAPS_BLENDFACTOR;
    if (features.multisample4x || features.multisample8x)
        caps.RasterCaps |= D3DPRASTERCAPS_MULTISAMPLE_TOGGLE;
    if (features.depthBias)
        caps.RasterCaps |= D3DPRASTERCAPS_DEPTHBIAS | D3DPRASTERCAPS_SLOPESCALEDEPTHBIAS;
    if (features.fogInFvf)
        caps.PrimitiveMiscCaps |= D3DPMISCCAPS_FOGINFVF;
    if (features.twoSidedStencil)
        caps.StencilCaps |= D3DSTENCILCAPS_TWOSIDED;
    // Antialiased lines are announced only where 4x multisampling is missing, even if the adapter
    // has both.
    if (features.antialiasedLines && !features.multisample4x)
        caps.LineCaps |= D3DLINECAPS_ANTIALIAS;
}

void AddPixelShaderCaps(const SAdapterFeatures& features, D3DCAPS9& caps) {
    caps.PrimitiveMiscCaps |= D3DPMISCCAPS_PERSTAGECONSTANT;
    caps.TextureCaps |= D3DPTEXTURECAPS_NOPROJECTEDBUMPENV;
    // The highest model is tested first, since an adapter may have the flags of both. With neither
    // flag the record keeps version 1.4 from BuildSharedCaps.
    if (features.pixelShader30) {
        caps.PixelShaderVersion = D3DPS_VERSION(3, 0);
        caps.PS20Caps = kFullPixelShader2;
        caps.MaxPShaderInstructionsExecuted = kUnlimited;
        caps.MaxPixelShader30InstructionSlots = kModel3InstructionSlots;
    } else if (features.pixelShader20) {
        caps.PixelShaderVersion = D3DPS_VERSION(2, 0);
        caps.PS20Caps = features.pixelShader2x ? kFullPixelShader2 : kLeastPixelShader2;
        // Gives 512 with the extended 2.x features and 96 without, so the two slot counts can't
        // disagree.
        caps.MaxPShaderInstructionsExecuted = caps.PS20Caps.NumInstructionSlots;
    }
}

void AddVertexShaderCaps(const SAdapterFeatures& features, D3DCAPS9& caps) {
    caps.DeclTypes = kDeclarationTypes;
    if (features.vertexShader20) {
        caps.VertexShaderVersion = D3DVS_VERSION(2, 0);
        caps.MaxVShaderInstructionsExecuted = 65535;
        caps.VS20Caps = features.vertexShader2x ? kFullVertexShader2 : kLeastVertexShader2;
    }
    // Model 3.0 comes after the 2.0 branch and overwrites its version, instruction count and
    // VS20Caps. An adapter with only the 3.0 flag therefore still gets a full record.
    if (!features.vertexShader30)
        return;
    caps.VertexShaderVersion = D3DVS_VERSION(3, 0);
    caps.MaxVShaderInstructionsExecuted = kUnlimited;
    caps.VS20Caps = kFullVertexShader2;
    caps.MaxVertexShader30InstructionSlots = kModel3InstructionSlots;
    caps.VertexTextureFilterCaps = kPointAndLinearFilters;
    caps.DevCaps2 |= D3DDEVCAPS2_VERTEXELEMENTSCANSHARESTREAMOFFSET;
    // The left and top edges are negative, so the smaller value is the wider one: -4096 in the
    // template would become -8192, while -16384 would stay. The right and bottom edges use the
    // maximum for the same reason.
    caps.GuardBandLeft = std::min(caps.GuardBandLeft, -kModel3GuardBand);
    caps.GuardBandTop = std::min(caps.GuardBandTop, -kModel3GuardBand);
    caps.GuardBandRight = std::max(caps.GuardBandRight, kModel3GuardBand);
    caps.GuardBandBottom = std::max(caps.GuardBandBottom, kModel3GuardBand);
}

} // namespace

D3DCAPS9 BuildD3d8Caps(const LH_D3DADAPTER& adapter) {
    D3DCAPS9 caps = BuildSharedCaps(adapter);
    caps.Caps2 |= D3DCAPS2_CANRENDERWINDOWED;
    return caps;
}

D3DCAPS9 BuildD3d9Caps(const LH_D3DADAPTER& adapter) {
    const SAdapterFeatures& features = adapter.GetFeatures();
    D3DCAPS9 caps = BuildSharedCaps(adapter);
    caps.Caps |= D3DCAPS_OVERLAY;
    caps.Caps3 |= D3DCAPS3_COPY_TO_VIDMEM | D3DCAPS3_COPY_TO_SYSTEMMEM;
    if (adapter.GetInfo().IsSet(EAdapterFlag::HighDefinitionVideoProcessing))
        caps.Caps3 |= D3DCAPS3_DXVAHD;
    caps.DevCaps2 |= D3DDEVCAPS2_STREAMOFFSET;
    if (features.volumeTextures)
        caps.DevCaps |= D3DDEVCAPS_SUBVOLUMELOCK;
    AddRasterizerCaps(features, caps);
    if (features.pixelShaders)
        AddPixelShaderCaps(features, caps);
    // Must follow BuildSharedCaps, which would otherwise put version 1.1 over the higher one set
    // here.
    if (HasVertexShaders(adapter))
        AddVertexShaderCaps(features, caps);
    return caps;
}

} // namespace D3d
