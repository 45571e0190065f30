// What the commands say of the pixel stage, the same for all generations.
#pragma once

#include "simulator/gpu/depth_stencil.h"

namespace sim {

struct SPixelState {
    struct SDispatch {
        uint32_t width = 0;
        uint32_t kernel = 0;
        uint32_t firstData = 0;
    };
    enum ELocation : uint32_t { kCentre, kCentroid, kSample };

    explicit SPixelState(const SDrawContext& context);

    std::vector<SDispatch> dispatches; // the kernels, the narrowest first; none when no kernel runs
    uint32_t attributeCount = 0;
    // A bit for each set of barycentric coordinates: bits 0 to 2 with perspective and 3 to 5
    // without, each at the three places in a pixel where inputs can be computed.
    uint32_t barycentricSets = 0;
    ELocation depthLocation = kCentre;
    bool hasConstants = true;
    bool needsDepth = false, needsW = false, needsCoverage = false;
    bool writesDepth = false, writesCoverage = false, mayDiscard = false;
    bool isPerSample = false;
    bool counts = false;
    bool clearsFast = false, resolvesColour = false;
    EDepthOperation depthOperation = EDepthOperation::Test;
};

} // namespace sim
