#include "d3d9/shaders/pixel/pixel_shader_1_3.h"

namespace D3d {

DX8PIXELSHADER1_3::DX8PIXELSHADER1_3(const SEnvironment& environment, uint32_t version)
    : D3DPIXELSHADER(environment, version), stageVariants_(kVariantTableSize) {}

void DX8PIXELSHADER1_3::SetTextureTransform(uint32_t stage, bool isProjected, uint32_t mask) {
    if (stage >= kTextureStageCount || !IsSamplerDeclared(stage))
        return;
    // The number of coordinates only tells which of them divides, so without a projection it
    // doesn't count.
    const SStageTransform transform{isProjected, isProjected ? mask : 0};
    isRebuildPending_ |= std::exchange(state_.transforms[stage], transform) != transform;
}

STexStageStateKey DX8PIXELSHADER1_3::BuildTexStageStateKey() const {
    STexStageStateKey key{
        .transforms = state_.transforms, .hasCentroidTexCoords = state_.hasCentroidTexCoords};
    for (uint32_t sampler = 0; sampler < kSamplerCount; ++sampler) {
        if (usage_.sampled >> sampler & 1)
            key.samplers[sampler] = state_.samplers[sampler];
    }
    return key;
}

bool DX8PIXELSHADER1_3::FindCompiledVariant(SCompiledVariant& variant) const {
    return stageVariants_.Get(BuildTexStageStateKey(), variant);
}

bool DX8PIXELSHADER1_3::StoreCompiledVariant(const SCompiledVariant& variant) {
    return stageVariants_.Add(BuildTexStageStateKey(), variant);
}

} // namespace D3d
