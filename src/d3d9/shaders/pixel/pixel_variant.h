// The state outside a pixel shader's tokens that its translation depends on.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/shaders/shader_semantic.h"
#include "d3d9/shaders/tokens/token_scan.h"

namespace Dovr3D {
class CPixelShader;
}

namespace D3d {

inline constexpr uint32_t kTextureStageCount = 8;

// The constants that the driver supplies below model 2, above the eight that those programs have.
inline constexpr uint32_t kTextureFactorRegister = 8;
inline constexpr uint32_t kZeroRegister = 9;
constexpr uint32_t GetBumpMatrixRegister(uint32_t stage) {
    return 11 + 2 * stage;
}
constexpr uint32_t GetLuminanceRegister(uint32_t stage) {
    return GetBumpMatrixRegister(stage) + 1;
}

// What the key of a variant says about one sampler. Keys are compared byte by byte.
struct SSamplerVariant {
    uint8_t dimension = 0; // an EResourceDimension; None until a texture or a declaration tells
    bool comparesShadow = false;
    bool fetchesFour = false;
    uint8_t unused = 0;
};
static_assert(sizeof(SSamplerVariant) == 4);

struct SStageTransform {
    uint32_t isProjected = false;
    uint32_t coordinateMask = 0;

    bool operator==(const SStageTransform&) const = default;
};

struct SPixelVariantState {
    std::array<SSamplerVariant, kSamplerCount> samplers{};
    std::array<SStageTransform, kTextureStageCount> transforms{};
    uint32_t shadowFilterSamplers = 0; // one bit each; see SetSamplerFilterFlags
    bool hasCentroidTexCoords = false;
    // Whether the bump matrix is that of the stage with the slopes, not that of the stage that is
    // sampled.
    bool isFixedFunction = false;
};

struct SSamplerStateKey {
    std::array<uint32_t, kSamplerCount> dimensions{};
    std::array<bool, kSamplerCount> comparesShadow{};
    std::array<bool, kSamplerCount> fetchesFour{};
    uint32_t hasCentroidTexCoords = false;
};
static_assert(sizeof(SSamplerStateKey) == 100);

struct SCompiledVariant {
    Dovr3D::CPixelShader* handle = nullptr; // the state processor's
    uint32_t samplers = 0;                  // the samplers that it reads, one bit each
};

// A pixel shader's inputs, by the register of the shader language. Model 3 has the position, v0 to
// v9 and the face, and then the semantics that share one of v0 to v9 with another. Sixteen inputs
// can be linked.
inline constexpr uint32_t kSharingInputCount = 6;
using CPixelInputs = std::array<SDeclaredRegister, kFixedRegisterCount + kSharingInputCount>;

} // namespace D3d
