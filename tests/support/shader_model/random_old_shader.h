// Pixel shaders 1.1 to 1.4 by chance; `WriteRandomShader` is the way to them.
#pragma once

#include "support/shader_model/random_shader.h"

namespace shader_model {

Lines WriteRandomOldPixelShader(std::string_view model, uint32_t seed);

} // namespace shader_model
