// The state processor from generation 6 on: the validation that turns a record's changes into
// hardware state, and the emission of the commands. It owns the shader compiler, the cache of
// kernel programs and the stream that writes indirect state.
//
// All that the generations do alike is here; each generation's class adds the commands that are its
// own and the order in which they are sent. The public functions are for the hardware layer's other
// members: the cache, the stream, the clear and query processors.
#pragma once

#include <cstdint>

#include "dovr3d/base/adapter_access.h"
#include "dovr3d/runtime/resources/indirect_state_client.h"
#include "dovr3d/runtime/state/processor/generation_limits.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/runtime/state/processor/state_record.h"
#include "dovr3d/runtime/state/processor/state_writer.h"
#include "dovr3d/runtime/state/processor/view_queries.h"

namespace Dovr3D {

class CCommandProcessor;
class CPrivateResourceManager;
class CShaderCompiler;
class CVorn6PixelShaderKernelProgram;
class CVorn6StateProcessorCache;
class CVorn6StateProcessorStream;
struct SDepthLevelRecord;
struct SSamplerDescription;

enum class EStatePointer : uint32_t {
    Blend,
    DepthStencil,
    ColorCalculator,
    ClipViewports,
    SetupViewports,
    DepthRanges,
    Scissors,
};

// What a draw does to a render target with an auxiliary surface.
enum class EColorOperation : uint32_t { None, FastClear, Resolve };

class CVorn6PrivateStateProcessor : public CPublicStateProcessor, public IIndirectStateClient {
public:
    static CVorn6PrivateStateProcessor& Of(const CContext& context);

    uint32_t Initialize();
    void Uninitialize() override;

    SStateRecord& GetRecord() const { return *record_; }
    const CAdapterFlags& GetAdapter() const { return adapter_; }
    CVorn6StateProcessorCache& GetCache() const { return *cache_; }
    CVorn6StateProcessorStream& GetStream() const { return *stream_; }

    // ---- A draw

    EDepthOperation GetPendingDepthResolve() final;
    uint32_t ValidateState() override;
    void DropUnchangedDirtyBlocks() override;
    uint32_t GetStateSize() final;
    bool EmitState(uint8_t*& cursor) final;
    uint32_t GetFullStateSize() final;
    bool EmitFullState(uint8_t*& cursor) final;

    // ---- The batch and its memory

    void InvalidateAllState() override;
    void OnNewBatch() final;
    void SetBatchStateAreaSize(uint32_t size) final;
    bool ReleaseUnusedMemory() final;
    uint32_t BindIndirectStateHeap(EStatePool pool, CIndirectStateHeap& heap) final;
    void MarkPoolStateDirty(EStatePool pool) final;
    void RequestStateCacheFlush() final;
    void OnIndirectStateMemoryReset() final;
    uint32_t GetIndirectStatePoolLimit() const final { return limits_.bindingTableReach; }

    // ---- Objects

    CVertexShader* CreateVertexShader(CVertexShader& shader) override;
    uint32_t RegisterVertexShader(CVertexShader& shader) final;
    CGeometryShader* CreateGeometryShader(CGeometryShader& shader) override;
    CPixelShader* CreatePixelShader(
        CPixelShader& shader, const SSamplerSpecialization* request = nullptr) override;
    void DestroyVertexShader(CVertexShader* shader) final;
    void DestroyGeometryShader(CGeometryShader* shader) final;
    void DestroyPixelShader(CPixelShader* shader) final;
    CSurfaceState* CreateSurfaceState(CSurfaceState& view) override;
    void DestroySurfaceState(CSurfaceState* view) override;
    void UnbindSurfaceState(
        EBindingPoint point, EShaderStage stage, uint32_t slot, CSurfaceState* view) final;
    CSamplerState* CreateSamplerState(CSamplerState& sampler) final;

    // ---- For the state stream: the surface and sampler states that it writes. The caller fills in
    // where a surface is listed and staged.

    // The surface state of the view as a texture or as a target; the null surface without a view or
    // its resource.
    virtual V6HDL::EncodedSurface BuildSurfaceState(
        const CSurfaceState* view, bool isTarget, EDrawMode mode) const = 0;
    // The surface state that BuildSurfaceState makes, kept in the view. Null when memory ran out.
    const V6HDL::EncodedSurface* GetSurfaceState(
        CSurfaceState& view, bool isTarget, EDrawMode mode);
    // A view of one word that holds 0, for shaders that read what is not bound. Null on failure.
    CSurfaceState* GetDefaultView();
    // A handle that sees all of the resource as a buffer. Null on failure.
    CSurfaceState* CreateBufferView(CResource& resource, ESurfaceFormat format);
    virtual V6HDL::SamplerState EncodeSamplerState(const SSamplerDescription& sampler) const = 0;
    virtual uint32_t GetBorderColorSize() const = 0;
    virtual void ConvertBorderColor(const float (&color)[4], void* out) const = 0;

    // ---- For the state stream: where it has written indirect state; 0 for nowhere

    virtual void SetStatePointer(EStatePointer pointer, uint32_t offset);
    virtual void SetSamplerStatePointer(EShaderStage stage, uint32_t offset) = 0;
    virtual void SetBindingTablePointer(EShaderStage stage, uint32_t offset) = 0;
    // `length` counts registers.
    virtual void SetPushConstantBuffer(
        EShaderStage stage, uint32_t piece, uint32_t offset, uint32_t length) = 0;
    // Whether the pixel shader reads a multisampled texture; generation 6 may have to be told.
    virtual void SetSamplesMultisampledTexture(bool) {}

    // ---- For the cache

    void SetSystemInstructionPointer(uint32_t offset);
    // What a stage's fields hold for a number of samplers, and for a number of entries in its
    // binding table.
    uint32_t GetSamplerGroups(uint32_t samplerCount) const;
    uint32_t GetPrefetchedSurfaces(uint32_t entryCount) const;
    // Tells the set-up unit and the pixel stage how many attributes there are.
    void SetAttributeCount(uint32_t count);

    // ---- What the current state means

    // How many viewports a primitive can choose from.
    uint32_t GetViewportCount() const;
    // False when no pixel could change anything.
    bool IsRasterizationNeeded() const;
    // Whether the shader's render target of this position reaches memory.
    bool IsRenderTargetWritten(const CPixelShader& shader, uint32_t position) const;
    bool WritesAnyRenderTarget(const CPixelShader& shader) const;
    bool WritesDepth() const;
    bool WritesStencil() const;
    // Whether draws test or write depth or stencil.
    bool UsesDepthBuffer() const;
    // The topology that reaches the clipper.
    virtual EPrimitiveTopology GetEffectiveTopology() const;

    // ---- For the clear processor

    // Whether draws can use the hierarchical depth of the bound depth view, with the state as it
    // is.
    virtual bool IsHierarchicalDepthUsable() const = 0;
    // Whether draws go to the level's separate stencil.
    bool KeepsStencilApart(const SDepthLevelRecord& level) const;

    void SetDepthBufferClearOp(bool on);
    // `operation` is None, ResolveDepth or ResolveHierarchy.
    void SetDepthResolveOp(EDepthOperation operation);
    virtual void SetDepthClearValue(float depth, ESurfaceFormat format) = 0;
    // Sets what the next draws do to a render target with an auxiliary surface, from generation 7
    // on.
    virtual void SetColorOperation(EColorOperation) {}

protected:
    explicit CVorn6PrivateStateProcessor(CContext& context);

    // ---- What a generation's class brings

    // Makes the cache and then the stream, and sets cache_ and stream_.
    virtual uint32_t CreateCacheAndStream() = 0;
    // The override adds the generation's defaults and its activeBlocks to the record.
    void InitializeRecord(SStateRecord& record) override;
    void RefreshView(CSurfaceState& view) final;
    void RefreshSampler(CSamplerState& sampler) final;
    void ResumeRecord() final;
    void ForgetView(CSurfaceState& view) override;

    // The steps of the validation, in their order. An override does its own part after that of this
    // class.
    virtual void DeriveGroupMask();
    virtual uint32_t RunDeriveGroupPassesA();
    virtual bool IsStagePresent(EShaderStage stage) const;
    virtual void DeriveItemMask();
    virtual uint32_t SelectKernelPrograms();
    virtual uint32_t RunDeriveGroupPassesB();
    // Turns the record's settings into the commands. Called when the pixel stage is dirty.
    virtual void EncodePixelStage() = 0;
    // Asks for the flushes that the new state needs. Called after the other steps of the
    // validation, also when one has failed.
    virtual void RequestStateFlushes();

    virtual uint32_t BuildStreamOutput() = 0;
    virtual uint32_t BuildUrbAllocation() = 0;
    virtual uint32_t BuildGeometryStage() = 0;
    virtual uint32_t BuildDepthBuffer() = 0;

    virtual bool CanUseHierarchicalDepth(const CSurfaceState& view) const = 0;

    virtual void BuildClipper();
    virtual uint32_t BuildPixelStage();

    // Called once before each emission; may ask for flushes.
    virtual void PrepareEmission(bool isFull) = 0;
    virtual void SendState(CStateWriter& writer) = 0;

    // ---- For the generations' classes

    // Binds the heaps unless they are bound already in this batch and record.
    uint32_t BindHeaps();
    CCommandProcessor& GetCommandProcessor() const;
    CPrivateResourceManager& GetResourceManager() const;
    // Checks and compiles the shader's instructions and takes a reference to it; false when a check
    // or the compiler refuses.
    bool AcceptShader(CShader& shader, bool mayPushConstants = true) const;
    // Writes the flush that the record asks for, and clears the request.
    void SendPendingFlush(CStateWriter& writer);
    void SendFlush(CStateWriter& writer, uint32_t flags);
    // Writes the flush that tells the resource manager how far the GPU has come.
    void SendClosingFlush(CStateWriter& writer, uint32_t flags);
    // Whether it is time for a closing flush, if the emission changes shaders or pointers.
    bool IsClosingFlushPeriodic() const;
    void SendRegister(CStateWriter& writer, uint32_t reg, uint32_t value);
    void SendStagedState(CStateWriter& writer);

    // Limits the threads to those that the scratch space has room for, and notes their number in
    // the stage.
    uint32_t LimitThreads(EShaderStage stage, SShaderLimits::SRange threads);
    // The number of sampler slots up to the highest that the stage's shader declares.
    uint32_t GetSamplerCount(EShaderStage stage) const;
    uint32_t GetMultisampleRasterizationMode() const;
    // Whether pixels may be discarded by the shader, by a colour key or by their alpha.
    bool MayDiscardPixels() const;
    // Whether rectangles must be whole blocks of 2 x 2 pixels.
    bool AlignsToPixelPairs() const;
    // The depth in the form in which the format holds depths.
    static uint32_t EncodeDepth(float depth, ESurfaceFormat format);
    // The last column and row that the depth buffer is told to have.
    SExtent GetLastDepthPixel(const CSurfaceState& view) const;
    // Lists the surface and names it in the command; null unbinds it.
    template <typename Command>
    uint32_t BindDepthCompanion(
        EBlock block, V6HDL::Addressed<Command>& bound, CSurface2DResource* surface) {
        record_->Edit(block, bound) = {};
        if (!surface)
            return kSuccess;
        bound.command.Set(Command::kPitchLess1, surface->pitch - 1);
        bound.command.Set(Command::kAddress, static_cast<uint32_t>(surface->gpuAddress));
        return ListWritten(*surface, bound.record);
    }
    uint32_t ListWritten(CResource& resource, V6HDL::AddressRecord& record) const;
    // Notes that the next draws use the level's hierarchical depth.
    void NoteHierarchicalDepthUse(SDepthLevelRecord& level, bool isClearValueValid);

    const CAdapterFlags adapter_;
    const bool isVorn6_;
    CShaderCompiler* compiler_ = nullptr;
    CVorn6StateProcessorCache* cache_ = nullptr;
    CVorn6StateProcessorStream* stream_ = nullptr;
    // Where the blocks lie in an image. The generation's constructor adds its own blocks, as
    // members of lastSent_.
    CBlockTable blocks_;
    // The state that the GPU has. Only the emission writes it.
    SHardwareStateImage lastSent_;
    // The blocks that were sent in this batch. The batch may have begun with another record, to
    // which some blocks mean nothing.
    CBlockSet sentInBatch_;

private:
    uint32_t RunValidation();
    void UpdateStagePresence();
    void DeriveStageItems(EShaderStage stage);
    void DerivePixelItems();
    uint32_t WriteIndirectState();
    void BuildIndirectState();

    uint32_t BuildVertexElements();
    uint32_t BuildVertexBuffers();
    uint32_t BuildVertexBuffer(uint32_t slot, SVertexBufferBlock& block);
    uint32_t BuildIndexBuffer();
    uint32_t BuildVertexStage();

    void BuildViewportTransforms();
    void BuildClipViewports();
    void BuildScissorRectangles();
    void BuildDrawingRectangle();
    void BuildSetupAttributes();
    V6HDL::EClipMode GetClipMode(bool& isEnabled) const;

    void BuildTargetTiling();
    void BuildMultisampleState();
    void BuildBlendState();
    void BuildDepthStencilState();
    void BuildColorCalculatorState();
    // Whether an alpha test does the work of alpha to coverage.
    bool TestsAlphaForCoverage() const;
    const CSurfaceState* GetFirstWrittenTarget() const;
    // Answers the last column and row in which anything can be drawn; false when both are odd, or
    // when nothing is widened to blocks of 2 x 2 pixels.
    bool GetUnevenLimit(SExtent& last) const;

    void ChoosePixelKernels(const CVorn6PixelShaderKernelProgram& program);
    bool MayDispatch32Pixels(const CPixelShader& shader) const;

    uint32_t AddDepthView(const CSurfaceState& view);
    void RemoveDepthView(const CSurfaceState& view);

    CStateWriter::SEmission GetEmission(bool isFull);
    // Answers the most bytes that the emission may take.
    uint32_t BeginEmission(bool isFull);
    bool Emit(uint8_t*& cursor, bool isFull);

    const SGenerationLimits ownLimits_;
    CSurfaceState* defaultView_ = nullptr;
    // A number that grows when a batch begins or a heap is renewed: what was derived before in any
    // record is stale then.
    uint64_t epoch_ = 1;
    // Whether the heaps are bound: they must be listed in every batch, and named in every record.
    bool areHeapsBound_ = true;
};

} // namespace Dovr3D
