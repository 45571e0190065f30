// The one walk over a shader's tokens before it is first translated.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "dovr3d/il/resource_dimension.h"

namespace D3d {

class CConstantMap;

inline constexpr uint32_t kSamplerCount = 16;

struct STokenUsage {
    // Sets with a bit for each sampler: `sampled` has those that the shader reads, `samplers` also
    // the stages whose texture coordinates it reads.
    uint32_t sampled = 0;
    uint32_t samplers = 0;
    // What the shader takes each sampled texture for, until one is bound.
    std::array<Dovr3D::EResourceDimension, kSamplerCount> dimensions{};
    uint32_t temporaryCount = 0;
    bool indexesInputs = false;
};

// Gives the map the shader's literals and tells it of relative addressing. False for a stream that
// is malformed, has no end, or names a temporary, sampler or literal that doesn't exist.
bool ScanConstantUsage(std::span<const uint32_t> tokens, CConstantMap& map, STokenUsage& usage);

} // namespace D3d
