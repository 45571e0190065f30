#include "d3d9/device/caps/adapter_features.h"

#include "d3d9/device/adapter/adapter_info.h"
#include "services/adapter_flag.h"

namespace {

// What the features depend on, apart from the switches.
struct SHardware {
    const SAdapterInfo& info;
    uint32_t code = info.GetGeneration();
    uint32_t product = info.GetProductCode();
    bool isLow = IsCoreGenerationLow(code);
    bool isHigh = IsCoreGenerationHigh(code);
    bool isKnown = isLow || isHigh;

    bool IsFrom(uint32_t firstCode) const { return isHigh && code >= firstCode; }
    bool Has(EAdapterFlag flag) const { return info.IsSet(flag); }
};

void SetFormats(const SHardware& hardware, SAdapterFeatures& f) {
    const bool isKnown = hardware.isKnown;
    const bool isWide = !hardware.Has(EAdapterFlag::NoWideFormats);
    f.fmtA8 = f.fmt10BitRgb = f.fmtQ8W8V8U8 = f.fmtA2W10V10U10 = isKnown;
    f.fmtL16 = f.fmtVideo = f.fmtBump = f.srgb = isKnown;
    f.fmtX8L8V8U8 = hardware.isLow;
    f.display10BitRgb = f.renderG16R16 = hardware.isHigh;
    f.fmtG16R16 = f.fmtV16U16 = f.fmtV8U8 = isKnown && isWide;
    f.fmtQ16W16V16U16 = f.filterG16R16 = f.filterV16U16 = f.filterQ16W16V16U16 =
        hardware.isHigh && isWide;
    f.fmtA16B16G16R16 = f.fmtR16F = f.fmtG16R16F = f.fmtA16B16G16R16F = f.fmtR32F = f.fmtG32R32F =
        f.fmtA32B32G32R32F = hardware.isHigh && isWide && hardware.Has(EAdapterFlag::FloatFormats);
    f.blendA16B16G16R16 = f.blendG16R16 = hardware.IsFrom(5) && isWide;
    f.filterR32F = f.filterG32R32F = f.filterA32B32G32R32F = hardware.IsFrom(7) && isWide;
    f.srgbLuminance = hardware.IsFrom(5);
    f.fmtAlphaToCoverage = hardware.IsFrom(8);
    f.fmtJpegPlanes = hardware.IsFrom(9);
    f.fmtInstrumentation = true;
    f.noPlanarOverlay = f.overlayRgb = hardware.IsFrom(5) || hardware.product == 8;
}

void SetTextures(const SHardware& hardware, SAdapterFeatures& f) {
    f.volumeTextures = f.texOpLerp = f.deviceDescTextureCaps = f.mirrorOnce = hardware.isKnown;
    f.depthTextures = hardware.isHigh;
    f.autoMipmaps = true;
    f.filterGaussQuad = f.filterPyramidalQuad = hardware.isLow;
    f.cubeFilterQuad = f.cubePow2Exempt = f.smallCubeLevels =
        hardware.isHigh || hardware.product == 3 || hardware.product == 4 || hardware.product == 7;
    f.anisotropyLimit = hardware.isHigh ? 16 : hardware.isLow ? 4 : 0;
}

void SetRasterizer(const SHardware& hardware, SAdapterFeatures& f) {
    f.depthBias = f.twoSidedStencil = f.colorPerspective = f.fogInFvf = hardware.isKnown;
    f.antialiasedLines = hardware.IsFrom(5);
    f.multisample4x = hardware.IsFrom(8);
    f.multisample8x = hardware.IsFrom(9);
    f.multipleRenderTargets = hardware.isHigh && hardware.Has(EAdapterFlag::MultipleRenderTargets);
    f.renderTargetLimit = f.multipleRenderTargets ? 4 : hardware.isKnown ? 1 : 0;

    if (!hardware.isKnown)
        return;
    f.maxTextureSize = hardware.IsFrom(9)   ? 32768
                       : hardware.IsFrom(7) ? 16384
                       : hardware.isHigh    ? 8192
                                            : 4096;
    if (!hardware.IsFrom(7)) {
        f.guardBandViewportWidth = 1024;
        f.guardBandViewportHeight = 768;
    }
}

void SetPixelShaders(const SHardware& hardware, const SCapsSwitches& allow, SAdapterFeatures& f) {
    const bool hasModel3 = hardware.Has(EAdapterFlag::ShaderModel3);
    f.pixelShaders = hardware.isKnown && allow.enablePixelShaders;
    f.pixelShader20 = f.pixelShaders && (allow.enablePixelShader20 || allow.enablePixelShader2x);
    f.pixelShader2x = hasModel3 && allow.enablePixelShader2x;
    f.pixelShader30 = hasModel3 && allow.enablePixelShader30;
}

void SetVertices(const SHardware& hardware, const SCapsSwitches& allow, SAdapterFeatures& f) {
    f.hwBuffers = f.largeIndices = hardware.isHigh;
    f.hwVertexProcessing = hardware.Has(EAdapterFlag::HardwareVertexProcessing) &&
                           allow.hwvpOverride != SCapsSwitches::kNeverHardwareVertices;
    if (!f.hwVertexProcessing)
        return;
    f.userClipPlanes = true;
    f.vertexShader11 = allow.enableVertexShader11;
    f.vertexShader20 = allow.enableVertexShader20 || allow.enableVertexShader2x;
    f.vertexShader2x = allow.enableVertexShader2x;
    f.vertexShader30 = allow.enableVertexShader30;
    f.vertexShaders = f.vertexShader11 || f.vertexShader20 || f.vertexShader30;
    f.fixedFunctionTnL = f.texCoordGeneration = f.vertexTweening = allow.enableFixedFunctionTnL;
    f.hwVertexPipe = f.vertexShaders || f.fixedFunctionTnL;
}

void SetQueries(const SHardware& hardware, SAdapterFeatures& f) {
    f.queryEvent = hardware.isKnown;
    f.queryOcclusion = hardware.isHigh && hardware.Has(EAdapterFlag::OcclusionQueries);
    f.queryVertexCache = f.vertexShaders;
    f.queryTimestamp = f.queryTimestampDisjoint = f.queryTimestampFreq = hardware.isHigh;
}

} // namespace

SAdapterFeatures BuildAdapterFeatures(const SAdapterInfo& info, const SCapsSwitches& switches) {
    const SHardware hardware{info};
    SAdapterFeatures features{};
    features.noKnownGeneration = !hardware.isKnown;
    SetFormats(hardware, features);
    SetTextures(hardware, features);
    SetRasterizer(hardware, features);
    SetPixelShaders(hardware, switches, features);
    SetVertices(hardware, switches, features);
    SetQueries(hardware, features);
    return features;
}

Dovr3D::SPixelRectangle GetGuardBand(const SAdapterFeatures& features) {
    const auto size = int32_t(features.maxTextureSize);
    const auto width = int32_t(features.guardBandViewportWidth);
    const auto height = int32_t(features.guardBandViewportHeight);
    return {.left = (width - size) / 2,
        .top = (height - size) / 2,
        .right = (width + size) / 2,
        .bottom = (height + size) / 2};
}
