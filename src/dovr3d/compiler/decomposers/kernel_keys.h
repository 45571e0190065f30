// What a kernel is compiled for: a shader, and the state of the pipeline that becomes part of its
// code. The state processor's caches hash and compare keys word by word, so no bit of one is
// padding and a new key is all zero.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "dovr3d/il/shader_usage.h"

namespace Dovr3D {

class CComputeShader;
class CDomainShader;
class CGeometryShader;
class CHullShader;
class CPixelShader;
class CStreamOutput;
class CVertexShader;

template <class Shader>
struct SKernelProgramKey {
    // 1 if the kernel records when its threads begin and end.
    uint32_t writesTrace = 0;
    uint32_t unused = 0;
    Shader* shader = nullptr;

    bool operator==(const SKernelProgramKey&) const = default;
};

using SVorn6VertexShaderKernelProgramCacheKey = SKernelProgramKey<CVertexShader>;
using SVorn7HullShaderKernelProgramCacheKey = SKernelProgramKey<CHullShader>;
using SVorn7DomainShaderKernelProgramCacheKey = SKernelProgramKey<CDomainShader>;
using SVorn7ComputeShaderKernelProgramCacheKey = SKernelProgramKey<CComputeShader>;

struct SVorn6GeometryShaderKernelProgramCacheKey {
    uint32_t writesTrace = 0;
    uint32_t unused = 0;
    CGeometryShader* shader = nullptr;
    // Null if the shader's own stream output counts.
    CStreamOutput* streamOutput = nullptr;

    bool operator==(const SVorn6GeometryShaderKernelProgramCacheKey&) const = default;
};

// How the kernel turns a distance into the fog factor. With None an input is the factor itself.
enum class EFogTableMode : uint32_t { None, Exponential, ExponentialSquared, Linear };
enum class EFogSource : uint32_t { Depth, W, Input };

// The one sampler whose comparison the kernel makes itself, from generation 7 on.
struct SSamplerSpecialization {
    uint32_t isValid : 1 = 0;
    uint32_t sampler : 4 = 0;
    uint32_t comparison : 4 = 0; // as Direct3D numbers them
    uint32_t filter : 3 = 0;
    uint32_t unused : 20 = 0;

    bool operator==(const SSamplerSpecialization&) const = default;
};

// Fields named ...Samplers have a bit for each of the sixteen samplers.
struct SVorn6PixelShaderKernelProgramCacheKey {
    uint32_t writesTrace = 0;
    uint32_t unused0 = 0;
    CPixelShader* shader = nullptr;

    uint32_t chromaKeySamplers : 16 = 0;
    // The modes for inputs that leave their interpolation to the pipeline. None makes the compile
    // of such a shader fail.
    EInterpolationMode colorInterpolation : 4 = EInterpolationMode::None;
    EInterpolationMode fogInterpolation : 4 = EInterpolationMode::None;
    EInterpolationMode textureInterpolation : 4 = EInterpolationMode::None;
    uint32_t unused1 : 4 = 0;

    uint32_t chromaKeyIndices = 0; // two bits a sampler

    uint16_t bt709Samplers = 0; // of those in yuvSamplers; the others convert by BT.601
    uint16_t samplersWithoutMips = 0;

    uint32_t hasFog : 1 = 0;
    EFogTableMode fogTableMode : 2 = EFogTableMode::None;
    EFogSource fogSource : 2 = EFogSource::Depth; // counts only with a table mode
    // The input that brings the factor or the distance. The shader need not declare it.
    uint32_t fogRegister : 5 = 0;
    uint32_t fogComponent : 2 = 0;
    uint32_t yuvSamplers : 16 = 0;
    uint32_t unused2 : 4 = 0;

    SSamplerSpecialization specialization;
    uint32_t unused3 = 0;

    bool ReadsFogInput() const {
        return hasFog && (fogTableMode == EFogTableMode::None || fogSource == EFogSource::Input);
    }
    bool operator==(const SVorn6PixelShaderKernelProgramCacheKey&) const = default;
};

static_assert(sizeof(SVorn6VertexShaderKernelProgramCacheKey) == 16);
static_assert(sizeof(SVorn6GeometryShaderKernelProgramCacheKey) == 24);
static_assert(sizeof(SVorn6PixelShaderKernelProgramCacheKey) == 40);
static_assert(offsetof(SVorn6PixelShaderKernelProgramCacheKey, chromaKeyIndices) == 5 * 4);
static_assert(offsetof(SVorn6PixelShaderKernelProgramCacheKey, specialization) == 8 * 4);
static_assert(std::has_unique_object_representations_v<SVorn6PixelShaderKernelProgramCacheKey>);

} // namespace Dovr3D
