// The render states of a device.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <utility>

#include "containers/allocator.h"
#include "containers/object.h"
#include "platform/d3d_states.h"

namespace Dovr3D {
class CPublicStateProcessor;
}

namespace D3d {

class LH_D3DCONTEXT;

// Keeps each state as the runtime set it. Most go on to the state processor at once, in its terms;
// those that depend on what is bound wait for ProcessStates, and those of the oldest interfaces
// become texture-stage states.
class CRenderState : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kCount = 256;

    explicit CRenderState(LH_D3DCONTEXT& context);

    // Ignores states outside the table.
    void SetRenderState(uint32_t state, uint32_t value);
    uint32_t Get(uint32_t state) const { return values_[state]; }
    float GetFloat(uint32_t state) const { return std::bit_cast<float>(values_[state]); }

    // Ignores a plane that doesn't exist. The vertex shader computes the distances from the planes.
    void SetClipPlane(uint32_t index, const float* coefficients);
    // One bit for each plane.
    uint32_t GetEnabledClipPlanes() const;

    // Gives the state processor a defined state; the runtime sends its own defaults later.
    void SendDefaults();
    // Called before every draw.
    void ProcessStates();

    // --- For the binding of targets

    // The next three functions send the value that they are given, and store none.
    void Process_ZEnable(uint32_t value);
    void Process_ZWriteEnable(uint32_t value);
    void Process_StencilEnable(uint32_t value);
    // Sends the depth bias. The steps in which D3DRS_ZBIAS counts depend on the depth buffer that
    // is bound.
    void SendDepthBias();

    // Table fog goes by W unless the projection leaves W at 1.
    void Process_UpdateWInfo(float wNear, float wFar);

private:
    struct SBlendChannel;
    static const SBlendChannel kColorChannel;
    static const SBlendChannel kAlphaChannel;

    void Process(uint32_t state, uint32_t value);
    bool ProcessBlendState(uint32_t state, uint32_t value);
    bool ProcessDepthStencilState(uint32_t state, uint32_t value);
    bool ProcessRasterizerState(uint32_t state, uint32_t value);
    bool ProcessFogState(uint32_t state, uint32_t value);
    bool ProcessTextureState(uint32_t state, uint32_t value);

    void Process_BlendEnable(uint32_t value);
    void SendBlendFunction(const SBlendChannel& channel);
    void Process_ColorWriteEnable(uint32_t target, uint32_t mask);
    bool AnyRenderTargetWritesColor() const;

    uint32_t GetDepthBits() const;
    void ResolveDepthIntoTexture();

    void Process_PointSize(uint32_t value);
    void SendPointSize();
    void Process_TextureMin(uint32_t value);
    void Process_TextureMapBlend(uint32_t value);

    void ProcessFogTables();
    void ProcessClipping();

    LH_D3DCONTEXT& context_;
    Dovr3D::CPublicStateProcessor& processor_;
    std::array<uint32_t, kCount> values_{};

    bool isFogByW_ = false;
    bool isFogChanged_ = true;
    float pointSize_ = 1.0f; // as it was asked for
    float pointSizeMin_ = 1.0f;
    float pointSizeMax_ = 256.0f;
    bool smoothsLines_ = false; // as it was sent last
};

} // namespace D3d
