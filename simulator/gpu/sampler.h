// Filters a texture as a sampler state says.
#pragma once

#include <optional>

#include "simulator/gpu/surface.h"

namespace sim {

struct SSamplerState {
    enum EFilter : uint32_t { kPoint, kLinear, kAnisotropic };
    enum EMipFilter : uint32_t { kNoLevels = 0, kNearestLevel = 1, kBetweenLevels = 3 };
    enum EAddressing : uint32_t { kWrap, kMirror, kClamp, kBorder = 4, kMirrorOnce };

    // Leaves the border colour and the colour key for the caller to look up.
    static SSamplerState Decode(const std::array<uint32_t, 4>& words, uint32_t generation);
    bool UsesBorder() const { return std::ranges::count(addressing, kBorder) > 0; }

    float leastLod = 0, greatestLod = 0, bias = 0, baseLevel = 0;
    uint32_t magnify = kPoint, minify = kPoint, mipFilter = kNoLevels;
    uint32_t comparison = 0;
    std::array<uint32_t, 3> addressing = {};
    float greatestAnisotropy = 2;
    // Whether channels that the format lacks read as 1, as Direct3D 9 wants it.
    bool missingColoursAreOne = false;
    uint32_t borderOffset = 0;
    Vector4 border = {};
    bool hasKey = false;
    // Whether texels that match the colour key read as black; else the pixel is killed.
    bool keyMakesBlack = false;
    uint32_t keyNumber = 0;
    uint32_t keyLow = 0, keyHigh = 0;
    std::span<const uint32_t> palette;
};

struct SLookup {
    Vector4 at = {};
    Vector4 alongX = {}; // the level of detail; if missing, it follows from the gradients
    Vector4 alongY = {};
    std::optional<float> lod = {}; // follows from the gradients if it is missing
    float bias = 0;
    std::optional<float> reference = {};
    std::array<int32_t, 3> offset = {};
    // For cubes: `at` is then no direction, but a place on a face, from -1 to 1, and the face's
    // number.
    bool namesFace = false;
};

class CSampler {
public:
    CSampler(const SSurface& surface, const SSamplerState& state, const SLookup& lookup);

    Vector4 Sample();
    // Answers one channel of the four texels around the place.
    Vector4 Gather(uint32_t channel);
    float Lod() const { return lod_; }
    // Whether a texel that was read lay within the colour key.
    bool HasMetKey() const { return hasMetKey_; }

private:
    using Place = std::array<float, 3>;
    using Index = std::array<int32_t, 3>;

    void ProjectOntoFace();
    void MeasureFootprint();
    Place SizeOf(uint32_t level) const;
    Place InTexels(const Place& at, uint32_t level) const;
    Vector4 FilterLevel(uint32_t level, uint32_t filter);
    Vector4 Filter(const Place& at, uint32_t level, bool isLinear);
    Vector4 Fetch(const Index& index, uint32_t level);
    Vector4 Interpret(Vector4 texel);

    const SSurface& surface_;
    const SSamplerState& state_;
    const SLookup& lookup_;
    uint32_t axes_ = 2;
    uint32_t slice_ = 0;
    Place at_ = {}, alongX_ = {}, alongY_ = {};
    Place longerAxis_ = {};
    uint32_t taps_ = 1;
    float lod_ = 0;
    bool hasMetKey_ = false;
};

} // namespace sim
