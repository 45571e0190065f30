/*
 * Stores a shader's tokens and runs the translation that a derived class supplies.
 * StoreShaderFunction comes first; it scans the copy, and its verdict in isUsable_ decides whether
 * Translate does anything.
 */
#include "d3d9/shaders/d3d_shader.h"

#include <algorithm>

#include "containers/release.h"

namespace D3d {

CD3dShader::CD3dShader(const SEnvironment& environment, uint32_t version)
    : settings_(environment.settings), context_(environment.context),
      constants_(environment.settings, version, environment.constants), version_(version) {}

CD3dShader::~CD3dShader() {
    Dovr3D::SafeRelease(translation_);
}

bool CD3dShader::StoreShaderFunction(std::span<const uint32_t> tokens) {
    isUsable_ = !tokens.empty() && tokens_.Resize(tokens.size());
    if (!isUsable_)
        return false;
    std::ranges::copy(tokens, tokens_.begin());
    isUsable_ = ScanConstantUsage(GetTokens(), constants_, usage_);
    OnFunctionStored();
    return true;
}

void CD3dShader::Translate() {
    Dovr3D::SafeRelease(translation_);
    if (!isUsable_)
        return;
    const uint32_t result = TranslateProgram();
    if (Dovr3D::Succeeded(result))
        return;
    Dovr3D::SafeRelease(translation_);
    // After a want of memory a later call may try again. Any other failure is final, since
    // Translate then returns early.
    isUsable_ = result == Dovr3D::kOutOfMemory;
}

} // namespace D3d
