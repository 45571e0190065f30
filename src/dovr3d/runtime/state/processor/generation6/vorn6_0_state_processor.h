// The state processor of generation 6: its own commands and surface states, and the order in which
// it sends all of them.
#pragma once

#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {

class CVorn6_0StateProcessor final : public CVorn6PrivateStateProcessor {
public:
    explicit CVorn6_0StateProcessor(CContext& context);

    V6HDL::EncodedSurface BuildSurfaceState(
        const CSurfaceState* view, bool isTarget, EDrawMode mode) const override;
    V6HDL::SamplerState EncodeSamplerState(const SSamplerDescription& sampler) const override;
    uint32_t GetBorderColorSize() const override;
    void ConvertBorderColor(const float (&color)[4], void* out) const override;

    void SetStatePointer(EStatePointer pointer, uint32_t offset) override;
    void SetSamplerStatePointer(EShaderStage stage, uint32_t offset) override;
    void SetBindingTablePointer(EShaderStage stage, uint32_t offset) override;
    void SetPushConstantBuffer(
        EShaderStage stage, uint32_t piece, uint32_t offset, uint32_t length) override;
    void SetSamplesMultisampledTexture(bool on) override;
    void SetDepthClearValue(float depth, ESurfaceFormat format) override;

private:
    uint32_t CreateCacheAndStream() override;
    void InitializeRecord(SStateRecord& record) override;
    void ApplyStatistics(uint32_t mask) override;
    bool IsStagePresent(EShaderStage stage) const override;
    void EncodePixelStage() override;
    void RequestStateFlushes() override;

    uint32_t BuildUrbAllocation() override;
    uint32_t BuildGeometryStage() override;
    uint32_t GetGeometryThreadLimit() const;
    uint32_t BuildStreamOutput() override;
    uint32_t BuildStreamOutputIndex(uint32_t buffer, bool& isRestarted);

    uint32_t BuildDepthBuffer() override;
    uint32_t DescribeDepthBuffer(CSurfaceState& view, bool isHierarchical);
    bool IsHierarchicalDepthUsable() const override;
    bool CanUseHierarchicalDepth(const CSurfaceState& view) const override;

    void PrepareEmission(bool isFull) override;
    void SendState(CStateWriter& writer) override;
    void SendFrame(CStateWriter& writer);
    void SendStages(CStateWriter& writer);
    void SendUrb(CStateWriter& writer);
    // Whether registers are about to be set that work under way still reads.
    bool SetsRegisters() const;
    static bool HasManyAttributes(const SHardwareStateImage& image) {
        using V6HDL::MapPixelInputs;
        return image.pixelInputs.Get(MapPixelInputs::kAttributeCount) >
               MapPixelInputs::kMappedAttributes;
    }
};

} // namespace Dovr3D
