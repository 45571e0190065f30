// The writers of generation 7: two more stages that draw, views that shaders write, auxiliary
// surfaces, and all that a compute kernel is started with.
#pragma once

#include "dovr3d/runtime/state/streams/vorn6_state_stream.h"

namespace Dovr3D {

class CVorn7StateProcessor;

class CVorn7StateProcessorStream final : public CVorn6StateProcessorStream {
public:
    explicit CVorn7StateProcessorStream(CVorn7StateProcessor& owner);

    // Writes samplers, payload and binding table as far as they must be derived, then the
    // descriptor.
    uint32_t WriteComputeState();
    // Where the constants and thread numbers of one group lie in the dynamic heap; both are 0 for a
    // kernel that needs none. kInvalidRequest when they have not been written.
    uint32_t GetComputeThreadPayload(uint32_t& offset, uint32_t& size) const;

private:
    std::span<const EShaderStage> GetDrawingStages() const override;
    uint32_t WriteTransformViewports() override;
    void WriteSamplePositions(uint8_t* destination) const override;

    uint32_t GetTableSize(EShaderStage stage, const CVorn6KernelProgram& program) const override;
    uint32_t WriteTableEntries(const SStageBindings& bindings) override;
    uint32_t CompleteSurface(
        const CSurfaceState& view, EUse use, V6HDL::EncodedSurface& surface) override;
    void SetLastElement(V6HDL::SurfaceState& surface, uint32_t last) const override;
    void SizeLikeDepthBuffer(
        V6HDL::SurfaceState& surface, const CSurface1DState& depth) const override;

    uint32_t BindUavs(const SStageBindings& bindings, std::span<CSurfaceState* const> views);
    uint32_t BindUav(const SBindingTableSpace& table, uint32_t entry, uint32_t counterEntry,
        CSurfaceState* view);

    uint32_t WriteComputeThreadPayload();
    uint32_t WriteComputeDescriptor();

    // False once a target of the current table is shown on a display.
    bool cachesTargets_ = true;
    bool isPayloadWritten_ = false;
    uint32_t payloadOffset_ = 0;
    uint32_t payloadSize_ = 0;
};

} // namespace Dovr3D
