// What an adapter offers to this process. Caps, format tables and the front end all read it here.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/state/pixel_rectangle.h"

struct SAdapterInfo;

// The render cores that the caps know, by their generation code. Only those of the hardware layer
// can have a device.
constexpr bool IsCoreGenerationLow(uint32_t code) {
    return code == 1 || code == 2;
}
constexpr bool IsCoreGenerationHigh(uint32_t code) {
    return code >= 3 && code <= 11;
}

// What the configuration allows of the hardware's abilities.
struct SCapsSwitches {
    // The values of the setting "HWVPOverride".
    static constexpr uint32_t kAlwaysHardwareVertices = 0;
    static constexpr uint32_t kNeverHardwareVertices = 1;
    static constexpr uint32_t kHardwareVerticesByProcess = 2;
    static constexpr uint32_t kNotSet = 0xFFFFFFFF;

    uint32_t hwvpOverride = kHardwareVerticesByProcess;
    // The highest vertex shader: 0 none, 1 = 1.1, 2 = 2.0 and 2.x, 3 = 3.0.
    uint32_t vertexShaderLevelLimit = kNotSet;
    // Which buffers the GPU reads: bit 0 vertex buffers, bit 1 index buffers.
    uint32_t hwBufferSelect = kNotSet;

    bool enableFixedFunctionTnL = true;
    bool enableVertexShader11 = true;
    bool enableVertexShader20 = true;
    bool enableVertexShader2x = true;
    bool enableVertexShader30 = true;
    bool enableHwVertexBuffers = true;
    bool enableHwIndexBuffers = true;
    bool enablePixelShaders = true;
    bool enablePixelShader20 = true;
    bool enablePixelShader2x = true;
    bool enablePixelShader30 = true;
};

struct SAdapterFeatures {
    // Which formats the adapter offers.
    bool fmtA8, fmtX8L8V8U8, fmt10BitRgb, display10BitRgb, fmtQ8W8V8U8, fmtA2W10V10U10;
    bool fmtG16R16, fmtV16U16, fmtV8U8, fmtL16, fmtVideo, fmtBump, fmtQ16W16V16U16;
    bool fmtA16B16G16R16, fmtR16F, fmtG16R16F, fmtA16B16G16R16F;
    bool fmtR32F, fmtG32R32F, fmtA32B32G32R32F;
    bool fmtJpegPlanes, fmtInstrumentation, fmtAlphaToCoverage;
    bool blendA16B16G16R16, blendG16R16, renderG16R16;
    bool filterG16R16, filterV16U16, filterQ16W16V16U16;
    bool filterR32F, filterG32R32F, filterA32B32G32R32F;
    bool srgb, srgbLuminance;
    bool noPlanarOverlay, overlayRgb;

    // Abilities of textures.
    bool volumeTextures, depthTextures, autoMipmaps, mirrorOnce, texOpLerp, deviceDescTextureCaps;
    bool filterGaussQuad, filterPyramidalQuad, cubeFilterQuad, cubePow2Exempt, smallCubeLevels;
    uint32_t anisotropyLimit;

    // Abilities of the rasterizer and of render targets.
    bool depthBias, twoSidedStencil, colorPerspective, fogInFvf, antialiasedLines;
    bool multisample4x, multisample8x, multipleRenderTargets;
    uint32_t renderTargetLimit;

    bool pixelShaders, pixelShader20, pixelShader2x, pixelShader30;

    // Abilities of vertex processing.
    bool hwVertexProcessing, hwVertexPipe, hwBuffers, largeIndices, userClipPlanes;
    bool vertexShaders, vertexShader11, vertexShader20, vertexShader2x, vertexShader30;
    bool fixedFunctionTnL, texCoordGeneration, vertexTweening;

    bool queryEvent, queryOcclusion, queryVertexCache;
    bool queryTimestamp, queryTimestampDisjoint, queryTimestampFreq;

    bool noKnownGeneration;

    // The guard band is a square of maxTextureSize around the middle of a viewport of the size
    // below.
    uint32_t maxTextureSize;
    uint32_t guardBandViewportWidth;
    uint32_t guardBandViewportHeight;
};

SAdapterFeatures BuildAdapterFeatures(const SAdapterInfo& info, const SCapsSwitches& switches);
Dovr3D::SPixelRectangle GetGuardBand(const SAdapterFeatures& features);
