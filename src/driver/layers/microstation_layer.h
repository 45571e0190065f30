// Two of the application's vertex shaders loop over its lights, of which it mostly has two. While
// it has, each is replaced by a copy that knows their number, so that the compiler unrolls the
// loop.
#pragma once

#include <array>

#include "driver/layers/device_layer.h"

namespace D3d {

class MicroStationLayer9 final : public DeviceLayer9 {
public:
    using CSignatures = std::array<SShaderSignature, 2>;
    static constexpr CSignatures kLighting = {
        {{2404, 0xABD4D9E573AADFF3}, {2504, 0xAF80253753A67CDD}}};

    explicit MicroStationLayer9(const CSignatures& signatures = kLighting)
        : signatures_(signatures) {}

private:
    // The count, start and step of a loop.
    using CLoop = std::array<INT, 4>;

    struct SReplaced {
        HANDLE recognised = nullptr;
        // The copy of the shader for `loop`, made when it is first needed. The device deletes what
        // is left.
        HANDLE replacement = nullptr;
        CLoop loop{};
    };

    void Install(D3DDDI_DEVICEFUNCS& functions) override;

    HRESULT CreateVertexShaderFunc(D3DDDIARG_CREATEVERTEXSHADERFUNC* arguments, const UINT* code);
    HRESULT DeleteVertexShaderFunc(HANDLE shader);
    HRESULT SetVertexShaderFunc(HANDLE shader);
    HRESULT SetVertexShaderConstI(const D3DDDI_SHADERCONSTRANGE* range, const INT* values);

    HRESULT BindEffectiveShader();
    HANDLE CreateReplacement(HANDLE shader) const;
    void Forget(SReplaced& replaced);

    const CSignatures signatures_;
    std::array<SReplaced, 2> replaced_{};
    CLoop loop_{};
    HANDLE applicationShader_ = nullptr;
    HANDLE deviceShader_ = nullptr;
};

} // namespace D3d
