#include "driver/layers/microstation_layer.h"

#include <algorithm>
#include <utility>

#include "containers/dynamic_array.h"
#include "d3d9/shaders/vertex/vertex_shader.h"

namespace D3d {

namespace {

constexpr INT kUsualLightCount = 2;
constexpr UINT kDefineLoop[] = {0x05000030, 0xF00F0000}; // defi i0

} // namespace

void MicroStationLayer9::Install(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnCreateVertexShaderFunc = Entry<&MicroStationLayer9::CreateVertexShaderFunc>;
    functions.pfnDeleteVertexShaderFunc = Entry<&MicroStationLayer9::DeleteVertexShaderFunc>;
    functions.pfnSetVertexShaderFunc = Entry<&MicroStationLayer9::SetVertexShaderFunc>;
    functions.pfnSetVertexShaderConstI = Entry<&MicroStationLayer9::SetVertexShaderConstI>;
}

HRESULT MicroStationLayer9::CreateVertexShaderFunc(
    D3DDDIARG_CREATEVERTEXSHADERFUNC* arguments, const UINT* code) {
    const HRESULT result = saved_.pfnCreateVertexShaderFunc(device_, arguments, code);
    for (size_t i = 0; result >= 0 && i < signatures_.size(); ++i) {
        if (!signatures_[i].Matches(arguments->Size, code))
            continue;
        // The shader that was created last counts. The replacement of an earlier one is unbound
        // before it goes.
        SReplaced earlier = std::exchange(replaced_[i], {arguments->ShaderHandle});
        BindEffectiveShader();
        Forget(earlier);
    }
    return result;
}

HRESULT MicroStationLayer9::DeleteVertexShaderFunc(HANDLE shader) {
    for (SReplaced& replaced : replaced_) {
        if (replaced.recognised == shader)
            Forget(replaced);
    }
    if (applicationShader_ == shader)
        applicationShader_ = deviceShader_ = nullptr;
    return saved_.pfnDeleteVertexShaderFunc(device_, shader);
}

void MicroStationLayer9::Forget(SReplaced& replaced) {
    if (const HANDLE replacement = std::exchange(replaced, {}).replacement)
        saved_.pfnDeleteVertexShaderFunc(device_, replacement);
}

HRESULT MicroStationLayer9::SetVertexShaderFunc(HANDLE shader) {
    applicationShader_ = shader;
    return BindEffectiveShader();
}

HRESULT MicroStationLayer9::SetVertexShaderConstI(
    const D3DDDI_SHADERCONSTRANGE* range, const INT* values) {
    const HRESULT result = saved_.pfnSetVertexShaderConstI(device_, range, values);
    if (result < 0 || range->Register != 0 || range->Count == 0)
        return result;
    std::copy_n(values, loop_.size(), loop_.begin());
    return BindEffectiveShader();
}

HRESULT MicroStationLayer9::BindEffectiveShader() {
    HANDLE shader = applicationShader_;
    for (SReplaced& replaced : replaced_) {
        if (!applicationShader_ || applicationShader_ != replaced.recognised ||
            loop_[0] != kUsualLightCount)
            continue;
        if (!replaced.replacement)
            replaced = {applicationShader_, CreateReplacement(applicationShader_), loop_};
        if (replaced.replacement && replaced.loop == loop_)
            shader = replaced.replacement;
    }
    return std::exchange(deviceShader_, shader) == shader
               ? S_OK
               : saved_.pfnSetVertexShaderFunc(device_, shader);
}

HANDLE MicroStationLayer9::CreateReplacement(HANDLE shader) const {
    const std::span<const UINT> tokens = static_cast<CD3dVertexShader*>(shader)->GetTokens();
    Ktl::CDynamicArray<UINT, CAllocator> code;
    if (!code.Resize(tokens.size() + std::size(kDefineLoop) + loop_.size()))
        return nullptr;
    UINT* next = std::copy_n(tokens.begin(), 1, code.begin()); // the version
    next = std::ranges::copy(kDefineLoop, next).out;
    next = std::ranges::copy(loop_, next).out;
    std::ranges::copy(tokens.subspan(1), next);

    D3DDDIARG_CREATEVERTEXSHADERFUNC arguments = {UINT(code.GetSize() * sizeof(UINT)), nullptr};
    const HRESULT result = saved_.pfnCreateVertexShaderFunc(device_, &arguments, code.begin());
    return result >= 0 ? arguments.ShaderHandle : nullptr;
}

} // namespace D3d
