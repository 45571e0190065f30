/*
 * Hooks the creation of pixel shaders: the first substitution that has a replacement and matches
 * the code goes to the saved function instead, and any other shader passes unchanged.
 */
#include "driver/layers/autocad_layer.h"

namespace D3d {

void AutoCadLayer9::Install(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnCreatePixelShader = Entry<&AutoCadLayer9::CreatePixelShader>;
}

HRESULT AutoCadLayer9::CreatePixelShader(D3DDDIARG_CREATEPIXELSHADER* arguments, const UINT* code) {
    for (const auto& [signature, replacement] : substitutions_) {
        if (!arguments || replacement.empty() || !signature.Matches(arguments->CodeSize, code))
            continue;
        D3DDDIARG_CREATEPIXELSHADER own = {UINT(replacement.size_bytes()), arguments->ShaderHandle};
        const HRESULT result = saved_.pfnCreatePixelShader(device_, &own, replacement.data());
        // The saved function worked on the local copy, so its handle must be carried back to the
        // runtime.
        arguments->ShaderHandle = own.ShaderHandle;
        return result;
    }
    return saved_.pfnCreatePixelShader(device_, arguments, code);
}

} // namespace D3d
