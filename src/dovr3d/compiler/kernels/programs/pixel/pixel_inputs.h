// What the hardware must put into the payload of a pixel thread. The kernel is laid out by this
// record and the state processor programs it, so the two always agree.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/base/adapter_access.h"
#include "dovr3d/compiler/decomposers/kernel_keys.h"

namespace Dovr3D {

// Where in a pixel a value is taken.
enum class EPixelLocation : uint32_t { Center, Centroid, Sample };

// The sets of barycentric coordinates in the order of the payload.
inline constexpr std::array kBarycentricModes = {EInterpolationMode::Linear,
    EInterpolationMode::LinearCentroid, EInterpolationMode::LinearSample,
    EInterpolationMode::LinearNoPerspective, EInterpolationMode::LinearNoPerspectiveCentroid,
    EInterpolationMode::LinearNoPerspectiveSample};

struct SPixelInputs {
    std::array<bool, kBarycentricModes.size()> barycentricModes{};
    bool usesSourceDepth = false;
    bool usesSourceW = false;
    bool computesDepth = false;
    bool isPerSample = false;
    // Center means that x and y need no offsets.
    EPixelLocation positionXY = EPixelLocation::Center;
    EPixelLocation positionZW = EPixelLocation::Center;
};

// Answers 2 when an input leaves its interpolation to a key that names none.
uint32_t AnalyzeInputs(const SVorn6PixelShaderKernelProgramCacheKey& key,
    const CAdapterFlags& adapter, SPixelInputs& out);

} // namespace Dovr3D
