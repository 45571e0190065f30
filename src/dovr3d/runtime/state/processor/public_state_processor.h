// The state of the 3D pipeline as its clients see it: they create shaders, views and state objects
// here, bind them and set values, and before a draw they have it all turned into commands.
//
// State lives in records (state_record.h), of which one is current. A setter compares, stores and
// marks what changed; it ignores a value or an index outside its range. What the marks lead to is
// the business of the levels above.
//
// A draw goes: GetPendingDepthResolve until it answers None, ValidateState,
// DropUnchangedDirtyBlocks, GetStateSize, reserve, EmitState, and the primitive.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/linked_list.h"
#include "containers/object.h"
#include "dovr3d/runtime/state/pipeline_types.h"
#include "dovr3d/runtime/state/pixel_rectangle.h"

namespace Dovr3D {

class CBlendState;
class CComputeShader;
class CContext;
class CDepthStencilState;
class CDomainShader;
class CGeometryShader;
class CHullShader;
class CPixelShader;
class CRasterizerState;
class CResource;
class CSamplerState;
class CShader;
class CSurfaceState;
class CVertexShader;
enum class EBindingKind : uint32_t;
enum class EShaderStage : uint32_t;
struct SGenerationLimits;
struct SVorn6StateProcessorContext;

using SStateRecord = SVorn6StateProcessorContext;

// What clients must know of the hardware; the counts that never differ are in pipeline_types.h.
struct SPipelineCapabilities {
    bool hasTessellation = false;
    bool hasCompute = false;
    bool hasPerformanceCounters = true;
    // The shader level that shaders are to be created with.
    uint32_t shaderLevel = 0;
    uint32_t maxSampleCount = 0;
    uint32_t maxTargetWidth = 0;
    uint32_t maxTargetHeight = 0;
    SRange<float> pointSize;
    SRange<float> lodBias;
};

enum class EBindingPoint : uint32_t { ConstantBuffer, Texture, RenderTarget };

class CPublicStateProcessor : public Ktl::CObject<CAllocator> {
public:
    // A stream-output offset that goes on where the last draw ended.
    static constexpr uint32_t kAppend = ~0u;

    // Makes the processor for the context's generation. `out` is set before the processor's own
    // members are made, which reach it through the context, and is null again after a failure.
    static uint32_t Create(CContext& context, CPublicStateProcessor*& out);
    // Called before the last reference goes, while the context's resource manager still stands.
    virtual void Uninitialize() = 0;

    CContext& GetContext() const { return context_; }
    const SPipelineCapabilities& GetCapabilities() const { return capabilities_; }
    const SGenerationLimits& GetLimits() const { return limits_; }

    // ---- Records. After a change of record the next draw builds and sends everything again.

    // Null when memory ran out.
    SStateRecord* CreateRecord();
    // SetCurrentRecord and CopyRecordToCurrent answer false for null. A record is not copied over
    // itself.
    bool SetCurrentRecord(SStateRecord* record);
    bool CopyRecordToCurrent(SStateRecord* record); // No caller reaches this.
    // The processor's own record cannot be destroyed, and becomes current in place of one that is.
    void DestroyRecord(SStateRecord* record);
    SStateRecord* GetOwnRecord() const { return ownRecord_; }
    SStateRecord* GetCurrentRecord() const { return record_; }

    // ---- A draw

    // What the clear processor must do to the bound depth view first.
    virtual EDepthOperation GetPendingDepthResolve() = 0;
    // Compiles and writes what the changes ask for. After kOutOfBatchSpace flush and repeat; after
    // kOutOfMemory and kOutOfTransientMemory release memory and repeat; after kHeapFull alone
    // repeat.
    virtual uint32_t ValidateState() = 0;
    virtual void DropUnchangedDirtyBlocks() = 0;
    // Each emission writes no more bytes than its size, asked just before, has answered, and
    // advances the cursor. The first of a batch is a full one. False for a null cursor.
    virtual uint32_t GetStateSize() = 0;
    virtual bool EmitState(uint8_t*& cursor) = 0;
    virtual uint32_t GetFullStateSize() = 0;
    virtual bool EmitFullState(uint8_t*& cursor) = 0;

    // ---- Flushes, which the next emission begins with

    // `flushBits` are FlushFlags.
    void RequestFlush(uint32_t flushBits);
    // Waits for all earlier work, and tells the resource manager that it is done.
    void RequestStall();
    // For when memory has changed behind the pipeline's back, or the pipeline has written what is
    // now to be read.
    void RequestCacheFlushes();
    // Whether something was bound for reading that had been drawn into. It may still be bound as a
    // target: whoever draws notes that in its `bindingKind` again, and then sets here whether any
    // such target is left.
    bool HasReadTargets() const { return hasReadTargets_; }
    void SetHasReadTargets(bool hasReadTargets) { hasReadTargets_ = hasReadTargets; }
    void InvalidateVertexBuffers();

    // ---- The batch and its memory

    // Has everything built and sent again.
    virtual void InvalidateAllState() = 0;
    virtual void OnNewBatch() = 0;
    // The bytes at the end of the command buffer that binding tables and surface states may take.
    virtual void SetBatchStateAreaSize(uint32_t size) = 0;
    // True when something was released.
    virtual bool ReleaseUnusedMemory() = 0;
    // Never releases anything: no memory is retained that ReleaseUnusedMemory would not release.
    bool ReleaseRetainedMemory() { return false; }

    // ---- Shaders. Create compiles the shader's instructions and answers it with a reference of
    // its own, or null. Destroy unbinds it everywhere and gives that reference back. Binding takes
    // none.

    // Any thread may create a pixel shader without a request, and a vertex shader that is marked as
    // built asynchronously. The device's thread registers the latter before it binds it; a failure
    // destroys it.
    virtual CVertexShader* CreateVertexShader(CVertexShader& shader) = 0;
    virtual uint32_t RegisterVertexShader(CVertexShader& shader) = 0;
    virtual CGeometryShader* CreateGeometryShader(CGeometryShader& shader) = 0;
    virtual CPixelShader* CreatePixelShader(
        CPixelShader& shader, const SSamplerSpecialization* request = nullptr) = 0;
    virtual void DestroyVertexShader(CVertexShader* shader) = 0;
    virtual void DestroyGeometryShader(CGeometryShader* shader) = 0;
    virtual void DestroyPixelShader(CPixelShader* shader) = 0;
    void SetVertexShader(CVertexShader* shader);
    void SetGeometryShader(CGeometryShader* shader);
    void SetPixelShader(CPixelShader* shader);

    // The hull and domain stages exist from generation 7 on. Their shaders pass as their base.
    virtual CShader* CreateHullShader(CShader&) { return nullptr; }
    virtual CShader* CreateDomainShader(CShader&) { return nullptr; }
    virtual CComputeShader* CreateComputeShader(CComputeShader&) { return nullptr; }
    virtual void DestroyHullShader(CShader*) {}   // No caller reaches this.
    virtual void DestroyDomainShader(CShader*) {} // No caller reaches this.
    virtual void DestroyComputeShader(CComputeShader*) {}
    void SetHullShader(CShader* shader);   // No caller reaches this.
    void SetDomainShader(CShader* shader); // No caller reaches this.
    void SetComputeShader(CComputeShader* shader);
    // Builds the shader's kernel anew for one sampler's state. No caller reaches this.
    virtual bool RespecializePixelProgram(CPixelShader*, const SSamplerSpecialization& /*state*/,
        const SSamplerSpecialization* /*request*/) {
        return false;
    }
    // Two marks of a shader's program, which no compile sets. No caller reaches this.
    virtual bool QueryPixelProgramFlagA(const CShader*) const { return false; }
    virtual bool QueryPixelProgramFlagB(const CShader*) const { return false; }

    // The constants that kernels find in their registers; values are four words each.
    void SetShaderConstant(EShaderStage stage, uint32_t index, const void* value);
    void SetVertexShaderConstantF(uint32_t index, const void* value);   // No caller reaches this.
    void SetGeometryShaderConstantF(uint32_t index, const void* value); // No caller reaches this.
    void SetPixelShaderConstantF(uint32_t index, const void* value);    // No caller reaches this.
    void SetVertexShaderBelowModel3(bool on);

    // ---- Views. Create answers the view with a reference of its own, or null. Only render targets
    // are referenced while bound; all other views are unbound everywhere when their last reference
    // is given back here. Binding answers false for a slot that does not exist.

    virtual CSurfaceState* CreateSurfaceState(CSurfaceState& view) = 0;
    virtual void DestroySurfaceState(CSurfaceState* view) = 0;
    // Gives back a view that was bound in one place of the current record at most.
    // No caller reaches this.
    virtual void UnbindSurfaceState(
        EBindingPoint point, EShaderStage stage, uint32_t slot, CSurfaceState* view) = 0;
    CSurfaceState* AddViewReference(CSurfaceState& view);

    bool SetStageTexture(CSurfaceState* view, EShaderStage stage, uint32_t slot);
    bool SetStageConstantBuffer(CSurfaceState* view, EShaderStage stage, uint32_t slot);
    bool SetRenderTarget(CSurfaceState* view, uint32_t index);
    bool SetDepthStencilView(CSurfaceState* view);
    bool SetStreamOutputTarget(CSurfaceState* view, uint32_t buffer); // No caller reaches this.
    void SetStreamOutputBufferOffset(uint32_t buffer, uint32_t offset);
    virtual bool BindPixelUav(CSurfaceState* view, uint32_t index);   // No caller reaches this.
    virtual bool BindComputeUav(CSurfaceState* view, uint32_t index); // No caller reaches this.
    virtual bool BindInstrumentationUav(CSurfaceState* view);
    bool SetAuxiliaryView(uint32_t index, CSurfaceState* view); // No caller reaches this.
    void DestroyAuxiliaryView(CSurfaceState* view);             // No caller reaches this.
    void SetDrawMode(EDrawMode mode);
    // The samples of the first target that the pixel shader writes, else of the depth view, else 1.
    uint32_t GetSampleCount() const;

    // ---- Samplers, which are referenced while bound

    virtual CSamplerState* CreateSamplerState(CSamplerState& sampler) = 0;
    void DestroySamplerState(CSamplerState* sampler);
    bool SetSamplerState(CSamplerState* sampler, EShaderStage stage, uint32_t slot);
    // A colour with a channel outside 0 to 1 is ignored.
    void SetChromaKey(uint32_t key, const SFloat4& low, const SFloat4& high);
    // The colours are ARGB.
    void LoadPalette0(std::span<const uint32_t, 256> colors);
    void SetMonochromeFilterSize(uint32_t width, uint32_t height); // No caller reaches this.

    // ---- State objects. One that is bound takes the place of the single values below.
    // No caller reaches this: Direct3D 9 sets single values.

    CBlendState* CreateBlendState(CBlendState& state);
    CDepthStencilState* CreateDepthStencilState(CDepthStencilState& state);
    CRasterizerState* CreateRasterizerState(CRasterizerState& state);
    void SetBlendState(CBlendState* state);
    void SetDepthStencilState(CDepthStencilState* state);
    // Sets the single values to those of the object.
    void SetRasterizerState(CRasterizerState* state);
    void DestroyBlendState(CBlendState* state);
    void DestroyDepthStencilState(CDepthStencilState* state);
    void DestroyRasterizerState(CRasterizerState* state);

    // ---- Vertex input. A buffer is bound as a view, or as a bare resource, which is referenced.

    bool SetVertexBufferState(CSurfaceState* view, uint32_t slot); // No caller reaches this.
    bool SetVertexBufferResource(uint32_t slot, CResource* resource);
    void SetVertexBufferOffset(uint32_t slot, uint32_t bytes);
    void SetVertexBufferStride(uint32_t slot, uint32_t bytes);
    void SetVertexBufferInstanceData(uint32_t slot, bool isPerInstance);
    void SetVertexBufferStepRate(uint32_t slot, uint32_t rate);
    void SetVertexElement(uint32_t index, const SVertexElement& element);
    bool SetIndexBufferState(CSurfaceState* view); // No caller reaches this.
    void SetIndexBuffer(CResource* resource);
    void SetIndexBufferOffset(uint32_t bytes);
    void SetIndexFormat(ESurfaceFormat format);
    void SetIndexCutEnable(bool on); // No caller reaches this.
    void SetPrimitiveTopology(EPrimitiveTopology topology);

    // ---- Clipping and rectangles

    void SetPositionTransformMode(EPositionMode mode);
    void SetGuardBandClipTest(bool on);
    void SetViewportXYClipTest(bool on);
    void SetViewportZClipTest(bool on);
    void SetGuardBand(const SPixelRectangle& band);
    void SetViewport(uint32_t index, uint32_t x, uint32_t y, uint32_t width, uint32_t height,
        float minZ, float maxZ);
    void SetDepthRange(uint32_t index, float minZ, float maxZ);
    void SetDrawingRectangle(const SPixelRectangle& area);
    // Where the target's first pixel lies in its surface. All that is drawn moves with it.
    void SetDrawingRectangleOrigin(int32_t x, int32_t y);
    void SetScissorRect(uint32_t index, const SPixelRectangle& area);
    void SetScissorEnable(bool on);
    void SetDepthCoordinateOffset(int32_t x, int32_t y); // No caller reaches this.

    // ---- Rasterizer

    void SetFillMode(EFillMode mode);
    void SetBackFaceFillMode(EFillMode mode);
    void SetCullMode(ECullMode mode);
    void SetFrontWinding(EWinding winding);
    bool SetProvokingVertexMode(EProvokingVertex vertex); // No caller reaches this.
    void SetDepthBiasEnable(bool on);
    void SetDepthBiasConstant(float bias);
    void SetDepthBiasSlopeScale(float scale);
    void SetDepthBiasClamp(float clamp);
    void SetPointSize(float size);
    void SetPointSizeMinimum(float size);
    void SetPointSizeMaximum(float size);
    void SetLineWidth(float width);
    void SetLastPixelEnable(bool on);
    void SetAntialiasedLineEnable(bool on);
    // How far smoothing reaches beside a line and past its ends, as codes from 0 to 3.
    void SetLineAntialiasRegion(uint32_t code); // No caller reaches this.
    void SetLineEndRegion(uint32_t code);       // No caller reaches this.
    void SetLineStippleEnable(bool on);
    void SetPolygonStippleEnable(bool on);
    void SetLineStipplePattern(uint32_t pattern);                      // No caller reaches this.
    void SetLineStippleRepeat(uint32_t count);                         // No caller reaches this.
    void SetPolygonStippleOffset(uint32_t x, uint32_t y);              // No caller reaches this.
    void SetPolygonStipplePattern(std::span<const uint32_t, 32> rows); // No caller reaches this.
    void SetMultisampleEnable(bool on);
    bool GetMultisampleEnable() const;
    bool RasterizesSeveralSamples() const { return GetMultisampleEnable() && GetSampleCount() > 1; }
    void SetSampleMask(uint32_t mask);

    // ---- From the vertices' outputs to the pixel shader's inputs

    // For inputs with the default interpolation: colours, fog, texture coordinates.
    void SetShadeMode(EInterpolationMode mode);
    void SetOtherInterpolation(EInterpolationMode mode);
    void SetTexCoordInterpolation(EInterpolationMode mode);
    // What the first colour input reads where no vertex has that colour, or where this value is
    // forced; SetColorBias says the same for the second colour input.
    void SetColorScale(const SFloat4& firstColor);
    void SetColorBias(const SFloat4& secondColor);
    void SetColorInputForce(uint32_t color, bool on); // No caller reaches this.
    // Switches the effect of SetTextureCoordinateIndex on or off.
    void SetShaderLinkSwitchA(bool on);
    void SetTextureCoordinateIndex(uint32_t coordinate, uint32_t source);
    void SetTextureCoordinateWrap(uint32_t coordinate, bool u, bool v, bool w);
    void SetPointSpriteTexCoord(uint32_t coordinate, bool on);
    void SetPointSpriteOrigin(bool isLowerLeft); // No caller reaches this.
    // Switches the effect of SetAttributeSource on or off, which says which output of the vertices
    // an input register reads.
    void SetSemanticBindingEnable(bool on);
    void SetAttributeSource(uint32_t input, uint32_t output);

    // ---- Fog, which the pixel kernel computes

    void SetFogEnable(bool on);
    void SetFogColor(const SFloat4& color);
    void SetFogTableMode(EFogTableMode mode);
    void SetFogVertexMode(EFogSource source);
    // `scaledEnd` is end / (end - start), and `inverseRange` is 1 / (end - start).
    void SetFogRange(float scaledEnd, float inverseRange);
    void SetFogDensity(float density);

    // ---- Depth and stencil. Masks and references have eight bits.

    void SetDepthTestEnable(bool on);
    void SetDepthWriteEnable(bool on);
    void SetDepthFunction(ECompareFunction function);
    void SetStencilTestEnable(bool on);
    void SetStencilWriteEnable(bool on);
    void SetTwoSidedStencilEnable(bool on);
    void SetStencilFunction(ECompareFunction function);
    void SetStencilFailOp(EStencilOperation operation);
    void SetStencilDepthFailOp(EStencilOperation operation);
    void SetStencilPassOp(EStencilOperation operation);
    void SetStencilReference(uint32_t reference);
    void SetStencilTestMask(uint32_t mask);
    void SetStencilWriteMask(uint32_t mask);
    void SetBackStencilFunction(ECompareFunction function);
    void SetBackStencilFailOp(EStencilOperation operation);
    void SetBackStencilDepthFailOp(EStencilOperation operation);
    void SetBackStencilPassOp(EStencilOperation operation);
    void SetBackStencilReference(uint32_t reference);
    void SetBackStencilTestMask(uint32_t mask);
    void SetBackStencilWriteMask(uint32_t mask);

    // ---- Blending: of one target

    void SetBlendEnable(uint32_t target, bool on);
    void SetSeparateAlphaBlendEnable(uint32_t target, bool on);
    void SetSrcColorBlend(uint32_t target, EBlendFactor factor);
    void SetDestColorBlend(uint32_t target, EBlendFactor factor);
    void SetColorBlendOp(uint32_t target, EBlendOperation operation);
    void SetSrcAlphaBlend(uint32_t target, EBlendFactor factor);
    void SetDestAlphaBlend(uint32_t target, EBlendFactor factor);
    void SetAlphaBlendOp(uint32_t target, EBlendOperation operation);
    void SetPreBlendClamp(uint32_t target, bool on);
    void SetPostBlendClamp(uint32_t target, bool on);
    void SetColorWriteMask(uint32_t target, SChannelMask mask);

    // ---- Blending: of all targets

    void SetRenderTargetWriteEnable(bool on);
    void SetBlendFactor(const SFloat4& color);
    void SetColorClampRange(EColorClampRange range);
    void SetAlphaTestEnable(bool on);
    void SetAlphaTestFunction(ECompareFunction function);
    void SetAlphaTestReference(float reference);
    void SetAlphaToCoverageEnable(bool on);
    void SetAlphaToOneEnable(bool on); // No caller reaches this.
    void SetDitherEnable(bool on);
    void SetDitherOffsets(uint32_t x, uint32_t y); // No caller reaches this.
    void SetLogicOpEnable(bool on);
    void SetLogicOp(uint32_t truthTable); // No caller reaches this.

    // ---- Queries

    void SetStatisticsEnable(bool on);
    // `mask` has bits of EStatistics.
    void SetStatisticsMask(uint32_t mask);
    void BeginOcclusionQuery();
    void EndOcclusionQuery();
    // The running kernel trace; only an instrumented processor keeps it.
    virtual void* GetInstrumentation() const { return nullptr; }
    virtual void SetInstrumentation(void*) {}

    // ---- Counters of buffers

    // The view of the values in which stream output counts what it wrote into the resource.
    CSurfaceState* GetCounterStorage(const CResource& resource) const;
    uint32_t GetCounterStorageUnits() const;
    // Waits for the GPU. Answers kOutOfBatchSpace while the work that counts has not been
    // submitted.
    uint32_t ReadCounterStorage(CSurfaceState& storage, uint32_t& vertexCount);
    // From generation 7 on: commands that read and write the counter of a structured view.
    virtual uint32_t GetCopyBufferValueSize() const { return 0; }
    virtual uint32_t GetBufferCounterWriteSize() const { return 0; }
    virtual uint32_t CopyBufferValue(
        CResource& destination, uint32_t offset, CSurfaceState& source, uint8_t*& cursor);
    virtual uint32_t WriteBufferCounterValue(CSurfaceState& view, uint32_t value, uint8_t*& cursor);

protected:
    CPublicStateProcessor(CContext& context, const SGenerationLimits& limits);

    // Makes the processor's own record.
    uint32_t InitializeRecords();
    void DestroyRecords();
    // Gives a new record the values that depend on the generation.
    virtual void InitializeRecord(SStateRecord& record) = 0;
    // `mask` names the parts of the pipeline that count now.
    virtual void ApplyStatistics(uint32_t mask);
    // Encode anew a view or a sampler that its owner has changed.
    virtual void RefreshView(CSurfaceState& view) = 0;
    virtual void RefreshSampler(CSamplerState& sampler) = 0;
    // Called when another record has become current.
    virtual void ResumeRecord() = 0;
    // Called before the view's last reference goes.
    virtual void ForgetView(CSurfaceState& view) = 0;

    void UnbindShaderEverywhere(const CShader& shader);
    uint32_t CreateCounterStorage(CResource& resource);
    void ReleaseCounterStorage(CResource& resource);
    // Gives back one reference; before the last goes, the view leaves every record.
    void ReleaseView(CSurfaceState* view);
    void SetMultisampleFlags(bool rasterization, bool pattern);

    CContext& context_;
    const SGenerationLimits& limits_;
    SPipelineCapabilities capabilities_;
    SStateRecord* record_ = nullptr;
    uint32_t activeOcclusionQueries_ = 0;
    // One bit for each slot that ever had a buffer, in any record. All other slots are empty
    // everywhere.
    uint64_t usedVertexBuffers_ = 0;

private:
    void SetShader(EShaderStage stage, CShader* shader);
    // Notes in the view and its resource that they are bound. True when the place must be written
    // again.
    bool BindView(CSurfaceState*& place, CSurfaceState* view, uint32_t role, EBindingKind kind);
    bool BindBuffer(CResource*& place, CResource* resource, uint32_t role);
    void NoteVertexBuffer(uint32_t slot, const CResource* resource);
    uint32_t GetCounterStride() const;
    void RequestDepthRangeFlush();
    void ReleaseBindings(SStateRecord& record);

    bool hasReadTargets_ = false;
    SStateRecord* ownRecord_ = nullptr;
    Ktl::CLinkedList<SStateRecord*, CAllocator> records_;
};

} // namespace Dovr3D
