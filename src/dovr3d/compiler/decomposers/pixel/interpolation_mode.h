// How a pixel shader's inputs are interpolated under a key. The kernel program lays out the payload
// by these answers and the decomposer reads it by them.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/il/shader_declarations.h"

namespace Dovr3D {

// The input's declared mode, unless that leaves it to the pipeline.
constexpr EInterpolationMode GetInterpolation(const SVorn6PixelShaderKernelProgramCacheKey& key,
    const SShaderInputDeclType& input, uint32_t component) {
    constexpr uint32_t kFogComponent = 3;
    if (input.interpolation != EInterpolationMode::Default)
        return input.interpolation;
    switch (input.usages[component]) {
    case EShaderUsage::Position:
        return EInterpolationMode::LinearNoPerspective;
    case EShaderUsage::TextureCoordinate:
        return key.textureInterpolation;
    case EShaderUsage::PrimaryColor:
        return key.colorInterpolation;
    case EShaderUsage::SecondaryColor:
        return component == kFogComponent ? key.fogInterpolation : key.colorInterpolation;
    case EShaderUsage::FogFactor:
        return key.fogInterpolation;
    default:
        return EInterpolationMode::Constant;
    }
}

// The mode of the input from which the key takes the fog.
inline EInterpolationMode GetFogInterpolation(
    const SVorn6PixelShaderKernelProgramCacheKey& key, const CShaderInputDecl& inputs) {
    const EInterpolationMode declared = inputs.GetRecord(key.fogRegister).interpolation;
    const bool hasOwn =
        inputs.IsDeclared(key.fogRegister) && declared != EInterpolationMode::Default;
    const EInterpolationMode mode = hasOwn ? declared : key.fogInterpolation;
    return mode == EInterpolationMode::None ? EInterpolationMode::Linear : mode;
}

// Whether the set-up unit computes the input; the others come with the thread's header.
constexpr bool IsAttribute(EShaderUsage usage) {
    return usage != EShaderUsage::Position && usage != EShaderUsage::Face &&
           usage != EShaderUsage::SampleIndex;
}

// A kernel for eight pixels has the first sixteen inputs in registers, where an index can pick one.
// Wider kernels, and those whose index may go beyond the sixteenth, read these inputs from scratch
// memory.
inline bool AreIndexedInputsInScratch(const CShaderInputDecl& inputs, uint32_t pixels) {
    constexpr uint32_t kMostInRegisters = 16;
    return pixels > 8 || inputs.GetIndexableRange().highest >= kMostInRegisters;
}

} // namespace Dovr3D
