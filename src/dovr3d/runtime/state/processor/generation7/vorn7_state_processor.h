// The state processor of generations 7 and 7.5. It adds the tessellation stages and a compute
// pipeline to what the generations share, and has its own commands for most of what they do alike.
//
// A state record is in one of the two pipeline modes, and a validation and an emission serve that
// mode alone. The bodies of the functions stand in the files of this folder, by subject.
#pragma once

#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

namespace Dovr3D {

enum class ETessellationDomain : uint32_t;
class CVorn7StateProcessorCache;
class CVorn7StateProcessorStream;

class CVorn7StateProcessor : public CVorn6PrivateStateProcessor {
public:
    explicit CVorn7StateProcessor(CContext& context);

    static CVorn7StateProcessor& Of(const CContext& context) {
        return static_cast<CVorn7StateProcessor&>(CVorn6PrivateStateProcessor::Of(context));
    }
    CVorn7StateProcessorCache& GetVorn7Cache() const;
    CVorn7StateProcessorStream& GetVorn7Stream() const;

    // After a change of mode the next draw or dispatch builds and sends everything again.
    void SetPipelineMode(EPipelineMode mode);
    uint32_t ValidateState() final;

    // ---- Shaders

    CShader* CreateHullShader(CShader& shader) override;
    // Makes a hull shader that hands on two registers of each control point, with constant factors.
    // No caller reaches this.
    CShader* CreateDefaultHullShader(
        uint32_t patchSize, ETessellationDomain domain, std::span<const float> factors);
    CShader* CreateDomainShader(CShader& shader) override;
    CComputeShader* CreateComputeShader(CComputeShader& shader) override;
    void DestroyHullShader(CShader* shader) final { DestroyShader(shader); }
    void DestroyDomainShader(CShader* shader) final { DestroyShader(shader); }
    void DestroyComputeShader(CComputeShader* shader) final;
    bool RespecializePixelProgram(CPixelShader* shader, const SSamplerSpecialization& state,
        const SSamplerSpecialization* request) final;
    // The kernel that prepares a buffer for traces. Only an instrumented processor has one.
    virtual CComputeShader* GetInstrumentationShader() { return nullptr; }

    // ---- Views

    CSurfaceState* CreateSurfaceState(CSurfaceState& view) final;
    bool BindInstrumentationUav(CSurfaceState* view) final;
    // The format in which a raw draw sees buffers.
    void SetSurfaceFormatOverride(ESurfaceFormat format);

    uint32_t GetCopyBufferValueSize() const final;
    uint32_t GetBufferCounterWriteSize() const final;
    uint32_t CopyBufferValue(
        CResource& destination, uint32_t offset, CSurfaceState& source, uint8_t*& cursor) final;
    uint32_t WriteBufferCounterValue(CSurfaceState& view, uint32_t value, uint8_t*& cursor) final;

    // ---- For the state stream

    V6HDL::EncodedSurface BuildSurfaceState(
        const CSurfaceState* view, bool isTarget, EDrawMode mode) const final;
    // Encodes anew the fields that change while a view stays the same: what its resource's
    // auxiliary surface knows, and its least level.
    void RefreshSurfaceState(
        const CSurfaceState& view, bool isTarget, V6HDL::SurfaceState& surface) const;
    V6HDL::SamplerState EncodeSamplerState(const SSamplerDescription& sampler) const final;
    uint32_t GetBorderColorSize() const final;
    void ConvertBorderColor(const float (&color)[4], void* out) const final;

    void SetStatePointer(EStatePointer pointer, uint32_t offset) final;
    void SetSamplerStatePointer(EShaderStage stage, uint32_t offset) final;
    void SetBindingTablePointer(EShaderStage stage, uint32_t offset) final;
    void SetPushConstantBuffer(
        EShaderStage stage, uint32_t piece, uint32_t offset, uint32_t length) final;
    void SetInterfaceDescriptorOffset(uint32_t offset);

    // ---- For the clear processor

    void SetDepthClearValue(float depth, ESurfaceFormat format) final;
    void SetColorOperation(EColorOperation operation) final;

protected:
    uint32_t CreateCacheAndStream() final;
    void InitializeRecord(SStateRecord& record) final;
    void ApplyStatistics(uint32_t mask) final;
    void ForgetView(CSurfaceState& view) final;

    void DeriveGroupMask() final;
    void DeriveItemMask() final;
    uint32_t SelectKernelPrograms() final;
    uint32_t RunDeriveGroupPassesB() final;
    void EncodePixelStage() final;
    void RequestStateFlushes() final;

    uint32_t BuildStreamOutput() final;
    uint32_t BuildUrbAllocation() final;
    uint32_t BuildGeometryStage() final;
    uint32_t BuildPixelStage() final;
    uint32_t BuildDepthBuffer() final;
    bool IsHierarchicalDepthUsable() const final;
    bool CanUseHierarchicalDepth(const CSurfaceState&) const final { return true; }

    void PrepareEmission(bool isFull) final;
    void SendState(CStateWriter& writer) final;

private:
    SVorn7Image& Image() const { return record_->image.vorn7; }
    void PlaceBlocks();
    CShader* CreatePatchShader(CShader& shader, EShaderStage stage);
    void DestroyShader(CShader* shader);

    // ---- Validation

    void SelectPipeline();
    uint32_t ValidateComputeState();
    void BuildComputeFrontEnd();
    void CompleteClipper();
    void RequestUavFlush();
    // Finds the place of what the hull and the geometry stage keep at the end of the URB, and
    // answers how many rows that takes.
    uint32_t PlaceUrbTails(uint32_t urbRows, bool forHull, bool forGeometry);
    void AllocatePushConstants();
    template <typename Command>
    void SetThreadFields(Command& command, EShaderStage stage, SShaderLimits::SRange threads);
    void BuildTessellatorState();
    void BuildHullStage();
    void BuildDomainStage();
    void BuildDepthOutputControls();
    uint32_t BindDepthView(const CSurface1DState& view);

    uint32_t BuildStreamOutputOffsets();
    uint32_t SaveStreamOutputOffset(uint32_t buffer, CBufferResource& target);
    uint32_t LoadStreamOutputOffset(uint32_t buffer, CBufferResource& target);
    template <typename Command>
    uint32_t NameCounter(V6HDL::Addressed<Command>& move, const CBufferResource& target);
    uint32_t BuildStreamOutputBuffers();
    uint32_t BuildStreamOutputDeclarationList();
    void BuildStreamOutputState();

    // ---- Views

    uint32_t CreateMultisampleControlSurface(const CSurfaceState& view);
    uint32_t CreateBufferCounterSurface(CStructuredBufferState& view);

    // ---- Emission

    void Send3DState(CStateWriter& writer);
    void SendComputeState(CStateWriter& writer);
    void SendOpening(CStateWriter& writer, bool stallsDepthTests);
    void SendFrame(CStateWriter& writer, bool stallsDepthTests);
    void SendL3Configuration(CStateWriter& writer);
    void SendStages(CStateWriter& writer);
    void SendStageConstants(CStateWriter& writer, EShaderStage stage);
    void SendPointers(CStateWriter& writer);
    void SendStreamOutputDeclarations(CStateWriter& writer);
    void SendStreamOutputOffsets(CStateWriter& writer);
    void SendClosing(CStateWriter& writer);

    // The draw before this one may have written memory through the data port.
    bool wroteUavs_ = false;
};

} // namespace Dovr3D
