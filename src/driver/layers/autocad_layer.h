// The application's two shaders that light each pixel can be swapped for quicker ones when they are
// created.
#pragma once

#include "driver/layers/device_layer.h"

namespace D3d {

struct SShaderSubstitution {
    SShaderSignature signature;
    // Without a replacement, the application's own shader serves.
    std::span<const UINT> replacement;
};

class AutoCadLayer9 final : public DeviceLayer9 {
public:
    // A replacement must read the lights from the constants just as the application lays them out.
    // None is shipped: one that is not checked against the application would spoil its pictures.
    static constexpr SShaderSubstitution kLighting[] = {
        {{4472, 0xA5B027762722E487}, {}},
        {{4056, 0xF8FF326D136925EF}, {}},
    };

    explicit AutoCadLayer9(std::span<const SShaderSubstitution> substitutions = kLighting)
        : substitutions_(substitutions) {}

private:
    void Install(D3DDDI_DEVICEFUNCS& functions) override;
    HRESULT CreatePixelShader(D3DDDIARG_CREATEPIXELSHADER* arguments, const UINT* code);

    const std::span<const SShaderSubstitution> substitutions_;
};

} // namespace D3d
