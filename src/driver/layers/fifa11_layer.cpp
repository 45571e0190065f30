#include "driver/layers/fifa11_layer.h"

#include <utility>

namespace D3d {

namespace {

// clang-format off
constexpr UINT kGradingWithoutBlend[] = {
    0xFFFF0300,                                                     // ps_3_0
    0x05000051, 0xA00F0002, 0xBF800000, 0, 0x3F800000, 0,           // def c2, -1, 0, 1, 0
    0x0200001F, 0x80000005, 0x90030000,                             // dcl_texcoord v0.xy
    0x0200001F, 0x90000000, 0xA00F0800,                             // dcl_2d s0
    0x0200001F, 0xA0000000, 0xA00F0801,                             // dcl_volume s1
    0x0200001F, 0xA0000000, 0xA00F0803,                             // dcl_volume s3
    0x03000042, 0x800F0000, 0x90E40000, 0xA0E40800,                 // texld r0, v0, s0
    0x03000005, 0x80070000, 0x80E40000, 0xA0000001,                 // mul r0.xyz, r0, c1.x
    0x03000042, 0x800F0000, 0x80E40000, 0xA0E40803,                 // texld r0, r0, s3
    0x03000002, 0x80080000, 0x81000000, 0xA0AA0002,                 // add r0.w, -r0.x, c2.z
    0x03000042, 0x800F0000, 0x80ED0000, 0xA0E40801,                 // texld r0, r0.ywzw, s1
    0x02000001, 0x80070800, 0x80E40000,                             // mov oC0.xyz, r0
    0x02000001, 0x80080800, 0xA0AA0002,                             // mov oC0.w, c2.z
    0x0000FFFF,
};
// clang-format on
static_assert(sizeof kGradingWithoutBlend == 184);

} // namespace

template <auto kEntry, class... Arguments>
HRESULT Fifa11Layer9::Draw(HANDLE device, Arguments... arguments) {
    if (!device)
        return E_INVALIDARG;
    auto& layer = static_cast<Fifa11Layer9&>(Of(device));
    layer.BindEffectiveShader();
    return (layer.saved_.*kEntry)(device, arguments...);
}

void Fifa11Layer9::Install(D3DDDI_DEVICEFUNCS& functions) {
    using F = D3DDDI_DEVICEFUNCS;
    functions.pfnCreatePixelShader = Entry<&Fifa11Layer9::CreatePixelShader>;
    functions.pfnDeletePixelShader = Entry<&Fifa11Layer9::DeletePixelShader>;
    functions.pfnSetPixelShader = Entry<&Fifa11Layer9::SetPixelShader>;
    functions.pfnSetPixelShaderConst = Entry<&Fifa11Layer9::SetPixelShaderConst>;
    functions.pfnDrawPrimitive = Draw<&F::pfnDrawPrimitive>;
    functions.pfnDrawIndexedPrimitive = Draw<&F::pfnDrawIndexedPrimitive>;
    functions.pfnDrawRectPatch = Draw<&F::pfnDrawRectPatch>;
    functions.pfnDrawTriPatch = Draw<&F::pfnDrawTriPatch>;
    functions.pfnDrawPrimitive2 = Draw<&F::pfnDrawPrimitive2>;
    functions.pfnDrawIndexedPrimitive2 = Draw<&F::pfnDrawIndexedPrimitive2>;

    D3DDDIARG_CREATEPIXELSHADER arguments = {sizeof kGradingWithoutBlend, nullptr};
    if (saved_.pfnCreatePixelShader(device_, &arguments, kGradingWithoutBlend) >= 0)
        replacement_ = arguments.ShaderHandle;
}

void Fifa11Layer9::Uninstall() {
    if (replacement_)
        saved_.pfnDeletePixelShader(device_, replacement_);
}

HRESULT Fifa11Layer9::CreatePixelShader(D3DDDIARG_CREATEPIXELSHADER* arguments, const UINT* code) {
    const HRESULT result = saved_.pfnCreatePixelShader(device_, arguments, code);
    if (result >= 0 && arguments && signature_.Matches(arguments->CodeSize, code))
        recognised_ = arguments->ShaderHandle;
    return result;
}

// The handle of a deleted shader must not be bound later, nor be taken for a new shader at its
// address.
HRESULT Fifa11Layer9::DeletePixelShader(HANDLE shader) {
    // When the shader in use is deleted, the fixed-function pipeline takes its place. So the device
    // must have the application's shader set, and not the layer's replacement.
    if (shader == applicationShader_)
        saved_.pfnSetPixelShader(device_, deviceShader_ = shader);
    for (HANDLE* kept : {&recognised_, &applicationShader_, &deviceShader_}) {
        if (*kept == shader)
            *kept = nullptr;
    }
    return saved_.pfnDeletePixelShader(device_, shader);
}

HRESULT Fifa11Layer9::SetPixelShader(HANDLE shader) {
    applicationShader_ = shader;
    return S_OK;
}

HRESULT Fifa11Layer9::SetPixelShaderConst(
    const D3DDDI_SHADERCONSTRANGE* range, const float* values) {
    const HRESULT result = saved_.pfnSetPixelShaderConst(device_, range, values);
    if (result >= 0 && range && values && range->Register == 0 && range->Count > 0)
        weight_ = values[0];
    return result;
}

void Fifa11Layer9::BindEffectiveShader() {
    const bool isReplaced =
        recognised_ && replacement_ && applicationShader_ == recognised_ && weight_ == 0;
    const HANDLE shader = isReplaced ? replacement_ : applicationShader_;
    if (std::exchange(deviceShader_, shader) != shader)
        saved_.pfnSetPixelShader(device_, shader);
}

} // namespace D3d
