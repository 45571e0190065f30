// What the shaders of a device must know of adapter, application and hardware layer. It doesn't
// change once the application has its device, so the pool's thread may read it.
#pragma once

#include <cstdint>

namespace D3d {

struct SShaderSettings {
    uint32_t coreGeneration = 0; // the GPU's generation by its code: 8, 9 or 10
    // The level of the shader language that the state processor accepts.
    uint32_t level = 0;
    // How many constants a kernel finds in its registers; 0 where the process flags forbid them.
    uint32_t vertexDirectConstants = 0;
    uint32_t pixelDirectConstants = 0;
    uint32_t renderTargetLimit = 1;
    uint32_t interfaceVersion = 9; // of Direct3D, as CreateDevice was told
    bool hasPixelShaders = true;
    bool hasMultipleRenderTargets = false;
    bool hasShadowFilter = false; // see D3DPIXELSHADER::SetSamplerFilterFlags
    // An application's layer asks that log and rsq of vs_3_0 take absolute values.
    bool takesAbsoluteOperands = false;
};

} // namespace D3d
