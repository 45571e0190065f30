// The shader stage that a sampler belongs to.
#pragma once

#include "d3d9/state/textures/sampler_numbers.h"
#include "dovr3d/shaders/shader.h"

namespace D3d {

constexpr Dovr3D::EShaderStage GetSamplerStage(uint32_t sampler) {
    return IsPixelSampler(sampler) ? Dovr3D::EShaderStage::Pixel : Dovr3D::EShaderStage::Vertex;
}

} // namespace D3d
