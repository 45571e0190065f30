// A pixel shader of the models 1.0 to 1.3. Whether it divides a texture coordinate by its last
// component is no part of the program but of the stage's state, and so of the variant's key.
#pragma once

#include "d3d9/shaders/pixel/pixel_shader.h"

namespace D3d {

struct STexStageStateKey {
    std::array<SStageTransform, kTextureStageCount> transforms{};
    std::array<SSamplerVariant, kSamplerCount> samplers{};
    uint32_t hasCentroidTexCoords = false;
};
static_assert(sizeof(STexStageStateKey) == 132);

class DX8PIXELSHADER1_3 : public D3DPIXELSHADER {
public:
    DX8PIXELSHADER1_3(const SEnvironment& environment, uint32_t version);

    void SetTextureTransform(uint32_t stage, bool isProjected, uint32_t mask) override;

private:
    bool FindCompiledVariant(SCompiledVariant& variant) const override;
    bool StoreCompiledVariant(const SCompiledVariant& variant) override;
    STexStageStateKey BuildTexStageStateKey() const;

    Ktl::CHashTable<STexStageStateKey, SCompiledVariant, CAllocator> stageVariants_;
};

} // namespace D3d
