// Writes the state that the GPU reads through pointers: viewports, blend and depth-stencil states,
// samplers, push constants, binding tables and surface states.
//
// A writer runs for what the current record says must be derived. It takes room, fills it from the
// record and hands the offset to the state processor, which sends the pointer commands. A writer
// ends at its first failure; the offsets that were handed over until then stay.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/base/create_object.h"
#include "dovr3d/runtime/state/streams/state_stream.h"

namespace Dovr3D {

class CSamplerState;
class CVorn6KernelProgram;
struct SStreamOutputDeclaration;
enum class EStatePointer : uint32_t;

class CVorn6StateProcessorStream : public CStateProcessorStream {
public:
    // The processor must have its cache already, and releases the stream before that.
    static uint32_t Create(CVorn6PrivateStateProcessor& owner, CVorn6StateProcessorStream*& out) {
        return CreateObject(out, owner);
    }
    explicit CVorn6StateProcessorStream(CVorn6PrivateStateProcessor& owner)
        : CStateProcessorStream(owner) {}

    uint32_t WriteUnitStates();
    uint32_t WriteViewportStates();
    // WriteSamplerStates and WriteBindingTables write for all stages that draw.
    uint32_t WriteSamplerStates();
    uint32_t WriteBindingTables();
    // Writes the constants whether they must be derived or not.
    uint32_t WritePushConstants(EShaderStage stage);

protected:
    // What a binding table is written for.
    struct SStageBindings {
        SBindingTableSpace table;
        const CShader* shader;
        const CVorn6KernelProgram& program;
    };

    // The stages that draw, in the order of the pipeline.
    virtual std::span<const EShaderStage> GetDrawingStages() const;

    // ---- Into the dynamic heap

    virtual uint32_t WriteTransformViewports();
    template <typename State>
    uint32_t WriteStates(EKind kind, EStatePointer pointer, std::span<const State> states) {
        return WriteBytes(kind, pointer, std::as_bytes(states));
    }
    uint32_t WriteStageSamplers(EShaderStage stage);
    // Writes one register, which tells the kernel of a pixel's samples.
    virtual void WriteSamplePositions(uint8_t* destination) const;
    // Copies the program's direct constants; answers the place behind them.
    uint8_t* CopyConstants(
        EShaderStage stage, const CVorn6KernelProgram& program, uint8_t* destination) const;

    // ---- Binding tables

    uint32_t WriteBindingTable(EShaderStage stage);
    virtual uint32_t GetTableSize(EShaderStage stage, const CVorn6KernelProgram& program) const;
    virtual uint32_t WriteTableEntries(const SStageBindings& bindings);
    // BindTextures and BindConstantBuffers bind all slots below the count, whether the shader
    // declares them or not.
    uint32_t BindTextures(const SStageBindings& bindings, uint32_t count);
    uint32_t BindConstantBuffers(const SStageBindings& bindings, uint32_t count);
    uint32_t BindDeclaredTextures(const SStageBindings& bindings);
    uint32_t BindDeclaredConstantBuffers(const SStageBindings& bindings);
    uint32_t BindRenderTargets(const SStageBindings& bindings);

    enum class EUse { Sampled, SampledAsArray, Constants, Rendered, ShaderWritten };
    // Binds the null surface when there is no view, or the view has no resource.
    uint32_t BindView(
        const SBindingTableSpace& table, uint32_t entry, CSurfaceState* view, EUse use);
    // Brings up to date what may have changed since the view's surface state was built.
    virtual uint32_t CompleteSurface(
        const CSurfaceState& view, EUse use, V6HDL::EncodedSurface& surface);
    virtual void SetLastElement(V6HDL::SurfaceState& surface, uint32_t last) const;
    // The hardware wants the null surface of a missing target to be as large as the depth buffer.
    virtual void SizeLikeDepthBuffer(
        V6HDL::SurfaceState& surface, const CSurface1DState& depth) const;
    template <typename Fields>
    static void SizeLike(V6HDL::SurfaceState& surface, const CSurface1DState& view) {
        const uint32_t lastSlice =
            view.type == EResourceType::Cube ? 0 : view.lastSlice - view.firstSlice;
        surface.Set(Fields::kLastColumn, view.width - 1);
        surface.Set(Fields::kLastRow,
            view.HasRows() ? static_cast<const CSurface2DState&>(view).height - 1 : 0);
        surface.Set(V6HDL::SurfaceState::kLastSlice, lastSlice);
        surface.Set(Fields::kSliceExtent, lastSlice);
        surface.Set(Fields::kLevels, view.firstMip);
    }

private:
    uint32_t WriteBytes(EKind kind, EStatePointer pointer, std::span<const std::byte> bytes);
    uint32_t WriteSampler(
        EKind kind, const CSamplerState& sampler, bool needsBorder, uint8_t* destination);
    uint8_t* WriteFixedFunctionConstants(uint32_t flags, uint8_t* destination) const;

    uint32_t BindTexture(const SStageBindings& bindings, uint32_t slot);
    uint32_t BindConstantBuffer(const SStageBindings& bindings, uint32_t slot);
    uint32_t BindNullTarget(const SBindingTableSpace& table, uint32_t entry);
    uint32_t BindStreamOutput(const SStageBindings& bindings);
    // Binds the surface through which one declared element is written. The elements lie `pitch`
    // bytes apart, from `offset` behind what the buffer holds.
    uint32_t BindStreamOutputElement(const SBindingTableSpace& table, uint32_t entry,
        const SStreamOutputDeclaration& element, uint32_t offset, uint32_t pitch);
    void NoteMultisampledTextures(const CShader& shader);

    CSurfaceState::SWrittenSurface writtenNullTarget_;
};

} // namespace Dovr3D
