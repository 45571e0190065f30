// The front end's view of the 3D pipeline.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/object.h"
#include "d3d9/device/caps/adapter_features.h"
#include "dovr3d/base/adapter_access.h"
#include "platform/d3dddi_types.h"

struct D3DDDIARG_CLEAR;

namespace Dovr3D {
class CContext;
class CPublicStateProcessor;
class CResourceStreamManager;
} // namespace Dovr3D

namespace D3d {

class CGpuUsage;
class CHostDevice;
class CRenderState;
class CSamplerStateManager;
class CShaderState;
class CStateSets;
class CTargetBindings;
class CTextureStages;
class CViewport;
class CVorn4VertexProcessor;
class D3DRESOURCE;
class LH_D3DDEVICE;

// Owns the hardware layer's context and the objects that hold the Direct3D state, and hands them
// out: they reach each other only through it. All of them exist from before the context's first
// resource is made until after its last one is destroyed.
class LH_D3DCONTEXT final : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kScratchBufferCount = 4;
    static constexpr uint32_t kScratchBufferSize = 1 << 20;
    static constexpr uint32_t kDummyTexel = 0xFF000000;

    explicit LH_D3DCONTEXT(LH_D3DDEVICE& device);
    ~LH_D3DCONTEXT() override;

    // Call it when the device's GetContext already answers this context, because resources are made
    // on the way.
    bool Initialize();
    // Puts the pipeline into a defined state and compiles the first fixed-function shader.
    void InitializeDefaultStates();

    LH_D3DDEVICE& GetDevice() const { return device_; }
    // The features and flags are those from when the device was made.
    const SAdapterFeatures& GetFeatures() const { return features_; }
    Dovr3D::CAdapterFlags GetAdapterFlags() const { return adapterFlags_; }
    uint32_t GetGeneration() const { return generation_; }
    uint32_t GetInterface() const { return interface_; } // 9 for Direct3D 9

    Dovr3D::CContext& GetHardwareContext() const { return *hardware_; }
    Dovr3D::CPublicStateProcessor& GetStateProcessor() const { return *stateProcessor_; }

    CRenderState& GetRenderState() const { return *renderState_; }
    CTextureStages& GetTextureStages() const { return *textureStages_; }
    CSamplerStateManager& GetSamplers() const { return *samplers_; }
    CViewport& GetViewport() const { return *viewport_; }
    CStateSets& GetStateSets() const { return *stateSets_; }
    CVorn4VertexProcessor& GetVertexProcessor() const { return *vertexProcessor_; }
    CShaderState& GetShaders() const { return *shaders_; }
    CTargetBindings& GetTargets() const { return *targets_; }
    CGpuUsage& GetGpuUsage() const { return *gpuUsage_; }

    // Buffers for transfers between system and video memory.
    D3DRESOURCE* GetScratchBuffer(uint32_t index) const { return scratchBuffers_[index]; }
    Dovr3D::CResourceStreamManager& GetResourceStream() const { return *resourceStream_; }
    // A texture of one opaque black texel. It is made when it is first needed; the answer is null
    // when that fails.
    D3DRESOURCE* GetDummyTexture();

    // Submits the batch; false when the runtime refused it.
    [[nodiscard]] bool FlushWork();
    // Ends the batch when the device takes the command buffer away.
    [[nodiscard]] bool EndBatch();

    // Whoever is about to draw names itself: this context, or the blit context.
    void SetPipelineOwner(const void* owner);

    // Whether draws count for queries; see CStatisticsPause.
    void SetStatisticsEnable(bool isEnabled);
    bool GetStatisticsEnable() const { return areStatisticsEnabled_; }
    // Draws count for as long as there is a query that could count them.
    void AddStatisticsQuery() { SetStatisticsEnable(++statisticsQueryCount_); }
    void RemoveStatisticsQuery() { SetStatisticsEnable(--statisticsQueryCount_); }

    HRESULT ValidateDevice(UINT& passes) const;

    // Change the pixel shader, and what depends on it in the other state.
    void SetPixelShader(HANDLE shader);
    void DeletePixelShader(HANDLE shader);

    // False when the hardware layer could not clear.
    bool D3dClear(const D3DDDIARG_CLEAR& clear, std::span<const RECT> rectangles);
    void NoteDraw() { hasDrawnSinceTargetChange_ = true; }
    // Called before another target is bound. Those that were drawn into no longer hold the colour
    // or depth to which they were cleared.
    void InvalidateClearMemory();

private:
    bool CreateHardwareContext();
    bool CreateMembers();
    bool CreateTransferBuffers();
    void PrecompileFixedFunction();
    void OnPixelShaderChanged();

    LH_D3DDEVICE& device_;
    const SAdapterFeatures features_;
    const Dovr3D::CAdapterFlags adapterFlags_;
    const uint32_t generation_;
    const uint32_t interface_;

    CHostDevice* host_ = nullptr;
    Dovr3D::CContext* hardware_ = nullptr;
    Dovr3D::CPublicStateProcessor* stateProcessor_ = nullptr;

    CRenderState* renderState_ = nullptr;
    CTextureStages* textureStages_ = nullptr;
    CSamplerStateManager* samplers_ = nullptr;
    CViewport* viewport_ = nullptr;
    CStateSets* stateSets_ = nullptr;
    CVorn4VertexProcessor* vertexProcessor_ = nullptr;
    CShaderState* shaders_ = nullptr;
    CTargetBindings* targets_ = nullptr;
    CGpuUsage* gpuUsage_ = nullptr;

    std::array<D3DRESOURCE*, kScratchBufferCount> scratchBuffers_{};
    Dovr3D::CResourceStreamManager* resourceStream_ = nullptr;
    D3DRESOURCE* dummyTexture_ = nullptr;

    const void* pipelineOwner_ = nullptr;
    uint32_t statisticsQueryCount_ = 0;
    bool areStatisticsEnabled_ = false;
    bool hasDrawnSinceTargetChange_ = false;
};

} // namespace D3d
