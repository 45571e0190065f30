// The game's colour grading blends in a part that mostly has the weight 0. While it has, a shader
// without that part draws in its place.
#pragma once

#include "driver/layers/device_layer.h"

namespace D3d {

class Fifa11Layer9 final : public DeviceLayer9 {
public:
    static constexpr SShaderSignature kColorGrading = {392, 0x3C8C2390334EE20A};

    explicit Fifa11Layer9(const SShaderSignature& signature = kColorGrading)
        : signature_(signature) {}

private:
    void Install(D3DDDI_DEVICEFUNCS& functions) override;
    void Uninstall() override;

    HRESULT CreatePixelShader(D3DDDIARG_CREATEPIXELSHADER* arguments, const UINT* code);
    HRESULT DeletePixelShader(HANDLE shader);
    // The device learns of the shader at the next draw.
    HRESULT SetPixelShader(HANDLE shader);
    HRESULT SetPixelShaderConst(const D3DDDI_SHADERCONSTRANGE* range, const float* values);
    template <auto kEntry, class... Arguments>
    static HRESULT Draw(HANDLE device, Arguments... arguments);
    void BindEffectiveShader();

    const SShaderSignature signature_;
    HANDLE recognised_ = nullptr;
    HANDLE replacement_ = nullptr;
    HANDLE applicationShader_ = nullptr;
    HANDLE deviceShader_ = nullptr;
    float weight_ = 0;
};

} // namespace D3d
