// How a shader samples a texture. Its maker fills the description; the state processor encodes it
// and keeps what it encoded in the object.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/create_object.h"

namespace Dovr3D {

enum class EAddressMode : uint32_t { Wrap, Mirror, Clamp, Border, MirrorOnce };
enum class EFilter : uint32_t { Point, Linear, Anisotropic, Pyramidal, Gaussian, Monochrome };
enum class EMipFilter : uint32_t { None, Point, Linear };
// What becomes of a texel that has the colour key: the pixel goes, or the texel is transparent.
enum class EColorKeyMode : uint32_t { Kill, KillNearest, Transparent };

struct SSamplerDescription {
    // compareFunction takes the hardware's codes of comparisons. These are two of them.
    static constexpr uint32_t kNoComparison = 1;
    static constexpr uint32_t kShadowComparison = 2;

    EAddressMode addressU = EAddressMode::Wrap;
    EAddressMode addressV = EAddressMode::Wrap;
    EAddressMode addressW = EAddressMode::Wrap;
    uint32_t cubeControl = 1;
    EFilter magFilter = EFilter::Point;
    EFilter minFilter = EFilter::Point;
    EMipFilter mipFilter = EMipFilter::None;
    // The most and the least detailed level that may be used.
    float lodMin = 0;
    float lodMax = 0;
    uint32_t baseMipLevel = 0;
    float lodBias = 0;
    uint32_t maxAnisotropy = 0;
    // In the order red, green, blue, alpha.
    float borderColor[4] = {};
    uint32_t compareFunction = kNoComparison;
    bool colorKeyEnable = false;
    // Which of the hardware's colour keys is meant.
    uint32_t colorKeyIndex = 0;
    EColorKeyMode colorKeyMode = EColorKeyMode::Kill;
    bool isSrgb = false;
    // With `isYuv` the pixel kernel converts what it samples to RGB, by BT.601 or BT.709.
    bool isYuv = false;
    bool isBt709 = false;
};

class CSamplerState final : public Ktl::CObject<CAllocator>, public SSamplerDescription {
public:
    static uint32_t Create(const SSamplerDescription& description, CSamplerState*& out) {
        return CreateObject(out, description);
    }
    explicit CSamplerState(const SSamplerDescription& description)
        : SSamplerDescription(description) {}
    CSamplerState(const CSamplerState&) = delete;
    CSamplerState& operator=(const CSamplerState&) = delete;
    ~CSamplerState() override {
        FreeMemory(encodedState);
        FreeMemory(encodedBorderColor);
    }
    uint32_t Initialize() { return kSuccess; }

    // Whoever changes the description sets `changed`; the state processor clears it.
    bool changed = true;
    bool isBound = false;
    // The sampler and its border colour as the state processor has encoded them, allocated with
    // AllocateMemory.
    void* encodedState = nullptr;
    void* encodedBorderColor = nullptr;
};

} // namespace Dovr3D
