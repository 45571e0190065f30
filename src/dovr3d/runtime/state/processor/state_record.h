// All state of the pipeline: what clients have set, what the validation has derived from it, the
// commands that say so, and the marks between the three. A new record holds the defaults.
//
// A record holds a reference to its samplers, its render targets and its bare vertex and index
// buffers, and to nothing else; the state processor takes these references and gives them back.
#pragma once

#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "dovr3d/runtime/state/pixel_rectangle.h"
#include "dovr3d/runtime/state/processor/generation_limits.h"
#include "dovr3d/runtime/state/processor/hardware_state_image.h"
#include "dovr3d/runtime/state/processor/pixel_stage_settings.h"
#include "dovr3d/runtime/state/processor/state_bits.h"
#include "dovr3d/shaders/geometry_shader.h"
#include "dovr3d/shaders/pixel_shader.h"
#include "dovr3d/shaders/vertex_shader.h"

namespace Dovr3D {

class CBlendState;
class CDepthStencilState;
class CRasterizerState;
class CResource;
class CSamplerState;
class CStreamOutput;
class CSurfaceState;

struct SViewport {
    uint32_t x = 0, y = 0, width = 0, height = 0;
    float minZ = 0, maxZ = 0;

    V6HDL::SetupViewport GetTransform() const;
    // The viewport's pixels, as far as a surface can reach.
    SPixelRectangle GetPixels(uint32_t largestSurface) const;
    bool operator==(const SViewport&) const = default;
};

struct SStageState {
    CShader* shader = nullptr;
    // Whether the stage runs, as the last validation found it. On generation 6 stream output alone
    // makes a geometry stage.
    bool isPresent = false;
    uint32_t threadCount = 0;
    // Lengths in registers, which the state stream notes: of all push constants, and of those from
    // constant buffers, by piece.
    uint32_t pushConstantLength = 0;
    std::array<uint32_t, kPushConstantPieceCount> pushedBufferLengths{};
    // No texture and no constant buffer is bound from these slots on.
    uint32_t textureCount = 0;
    uint32_t constantBufferCount = 0;
    std::array<CSamplerState*, kStageSamplerCount> samplers{};
    std::array<CSurfaceState*, kStageConstantBufferCount> constantBuffers{};
    std::array<std::array<uint32_t, 4>, kStageConstantCount> constants{};
    std::array<CSurfaceState*, kStageTextureCount> textures{};
};

// A vertex buffer, bound as a view or as a bare resource. Where a slot has both, the view counts.
// The offset is for either.
struct SVertexBufferBinding {
    CSurfaceState* view = nullptr;
    CResource* resource = nullptr;
    uint32_t stride = 0;
    uint32_t offset = 0;
    uint32_t stepRate = 0;
    bool isPerInstance = false;
};

struct SIndexBufferBinding {
    CSurfaceState* view = nullptr;
    CResource* resource = nullptr;
    ESurfaceFormat format{};
    uint32_t offset = 0;
    bool cutsStrips = false;
};

// What the vertices bring beside the inputs of a shader.
struct SVertexInputSummary {
    bool hasPointSize = false;

    bool hasViewport = false;
};

struct SStreamOutputState {
    // Whether a target has been bound at some time.
    bool isInUse = false;
    // The declaration of the bound geometry shader.
    CStreamOutput* declaration = nullptr;
    std::array<CSurfaceState*, kStreamOutputBufferCount> targets{};
    // The targets before the last change, kept until the next emission.
    std::array<CSurfaceState*, kStreamOutputBufferCount> previousTargets{};
    std::array<CSurfaceState*, kStreamOutputBufferCount> counterStorages{};
    std::array<uint32_t, kStreamOutputBufferCount> offsets{};
    // The counters whose value the hardware still holds, and the counters of vertex buffer 0.
    CSurfaceState* pendingCounter = nullptr;
    CSurfaceState* sourceCounter = nullptr;
};

struct SColorInput {
    SFloat4 value{1, 1, 1, 1};
    bool isForced = false;
};

// How the vertices' outputs become the pixel shader's inputs.
struct SAttributeState {
    SAttributeState();

    EInterpolationMode colorInterpolation = EInterpolationMode::None;
    EInterpolationMode fogInterpolation = EInterpolationMode::None;
    EInterpolationMode textureInterpolation = EInterpolationMode::None;
    std::array<SColorInput, 2> colors;
    bool remapsCoordinates = false;
    bool remapsInputs = false;
    // One bit for each texture coordinate that point sprites replace.
    uint32_t spriteCoordinates = 0;
    // The maps of texture coordinates and of inputs begin as the identity.
    std::array<uint8_t, kTextureCoordinateCount> coordinateSources{};
    std::array<uint8_t, kPixelInputCount> inputSources{};
    // Bits 0 to 2 wrap u, v and w.
    std::array<uint8_t, kTextureCoordinateCount> coordinateWraps{};
};

struct SFogState {
    bool isEnabled = false;
    EFogTableMode tableMode = EFogTableMode::None;
    EFogSource source{};
    SFloat4 color{};
    float scaledEnd = 0;
    float inverseRange = 0;
    float density = 0;
};

struct SMultisampleState {
    // The number of samples that the last validation found.
    uint32_t sampleCount = 1;
    uint32_t mask = 0xFF;
    bool rasterizesSamples = false;
    bool usesPattern = false;

    bool HasSeveralSamples() const { return sampleCount > 1 && rasterizesSamples; }
};

// The flush that the next emission begins with.
struct SFlushRequest {
    // FlushFlags.
    uint32_t flags = 0;
    // Whether the flush also stores the sequence number.
    bool storesSequence = false;
    // Whether a flush of all caches was asked for.
    bool isComplete = false;
};

inline constexpr uint64_t kAllVertexBuffers = (uint64_t{1} << kVertexBufferCount) - 1;

enum class EPipelineMode : uint32_t { Render, Compute };

struct SVorn6StateProcessorContext {
    static void* operator new(size_t size) noexcept { return CAllocator::AllocateObject(size); }
    static void operator delete(void* record) noexcept { CAllocator::FreeObject(record); }

    // ---- Marks

    CChangeSet changes = CChangeSet::All();
    CDeriveSet derive = CDeriveSet::All();
    CBlockSet dirty;
    // What an emission may send: the blocks of the generation and of the pipeline mode, except
    // those that were never set.
    CBlockSet activeBlocks;
    // The blocks that have been sent and that even a full emission does not repeat.
    CBlockSet sentOnce;
    // The vertex buffers that must be derived, and those that must be sent: one bit for each slot.
    uint64_t changedVertexBuffers = kAllVertexBuffers;
    uint64_t dirtyVertexBuffers = 0;
    SFlushRequest flush;
    // The state processor's epoch when all that had been derived was last marked as stale.
    uint64_t epoch = 0;
    bool lastValidationSucceeded = false;

    // ---- What clients have set

    EPipelineMode pipelineMode = EPipelineMode::Render;
    EPrimitiveTopology topology = EPrimitiveTopology::PointList;
    EDrawMode drawMode = EDrawMode::Ordinary;
    // The format in which a raw draw sees its target.
    ESurfaceFormat rawFormat{};
    std::array<CSurfaceState*, kRenderTargetCount> renderTargets{};
    bool writesRenderTargets = true;
    CSurfaceState* depthView = nullptr;
    // A bound state object takes the place of the values beside it.
    CBlendState* blendObject = nullptr;
    SBlendStates blend;
    CDepthStencilState* depthStencilObject = nullptr;
    V6HDL::DepthStencilState depthStencil;
    CRasterizerState* rasterizerObject = nullptr;
    float alphaReference = 0;

    SIndexBufferBinding indexBuffer;
    std::array<SVertexBufferBinding, kVertexBufferCount> vertexBuffers;
    std::array<SVertexElement, kVertexElementCount> vertexElements;
    // One bit for each element.
    uint64_t usedVertexElements = 0;

    bool isPretransformed = false;
    SPixelRectangle guardBand{-1, -1, 1, 1};
    std::array<SViewport, kViewportCount> viewports;
    std::array<SPixelRectangle, kViewportCount> scissors;
    bool isScissorEnabled = false;
    SPixelRectangle drawingRectangle;
    SPixelOffset drawingOrigin;

    int32_t depthOffsetX = 0;
    int32_t depthOffsetY = 0;
    SRange<float> pointSize;
    SMultisampleState multisample;
    SAttributeState attributes;
    SFogState fog;
    bool isCounting = false;
    uint32_t statisticsMask = kCountEverything;

    SStreamOutputState streamOutput;
    std::array<CSurfaceState*, kStageUavCount> pixelUavs{};
    std::array<CSurfaceState*, kStageUavCount> computeUavs{};
    CSurfaceState* instrumentationUav = nullptr;
    std::array<CSurfaceState*, 31> auxiliaryViews{};
    // By EShaderStage.
    std::array<SStageState, kShaderStageCount> stages;

    // ---- What the validation has derived

    SVertexInputSummary vertexInput;
    bool needsRasterization = false;
    uint32_t viewportCount = 1;
    // The drawn pixels and viewport 0's scissor, both before they are widened to whole blocks of
    // pixels.
    SPixelRectangle drawnArea;
    SPixelRectangle scissoredArea;
    // Change these settings through EditPixelStage.
    SPixelStageSettings pixelStage;
    SVorn7State vorn7;
    SIndirectState indirect;
    SHardwareStateImage image;

    // ---- Access

    SStageState& Stage(EShaderStage stage) { return stages[static_cast<uint32_t>(stage)]; }
    const SStageState& Stage(EShaderStage stage) const {
        return stages[static_cast<uint32_t>(stage)];
    }
    CVertexShader* GetVertexShader() const {
        return static_cast<CVertexShader*>(Stage(EShaderStage::Vertex).shader);
    }
    CGeometryShader* GetGeometryShader() const {
        return static_cast<CGeometryShader*>(Stage(EShaderStage::Geometry).shader);
    }
    CPixelShader* GetPixelShader() const {
        return static_cast<CPixelShader*>(Stage(EShaderStage::Pixel).shader);
    }
    // The shader whose vertices reach the clipper; null when they come straight from the buffers.
    const CShader* GetLastVertexShader() const;
    // The states of the bound object, or the record's own without one.
    const SBlendStates& GetBlend() const;
    const V6HDL::DepthStencilState& GetDepthStencil() const;

    // The first bound target that the pixel shader writes; null when there is none.
    const CSurfaceState* GetFirstTarget() const;
    // The view whose samples count: the first target, or else the depth view.
    const CSurfaceState* GetSampledTarget() const;
    // The first used element with this usage; null when there is none.
    const SVertexElement* FindVertexElement(EShaderUsage usage) const;

    // Stores the value, and notes the change if there is one.
    template <typename Value>
    bool Change(EChange change, Value& stored, const std::type_identity_t<Value>& value) {
        if (stored == value)
            return false;
        stored = value;
        changes.Add(change);
        return true;
    }
    void NoteVertexBufferChange(uint32_t slot) {
        changedVertexBuffers |= uint64_t{1} << slot;
        changes.Add(EChange::VertexBuffers);
    }

    bool HasDirtyBlocks() const { return dirty.HasAny(activeBlocks); }
    // Dirties the block and hands out its command for writing. A block that ends up as it was last
    // sent is dropped again.
    template <typename Command>
    Command& Edit(EBlock block, Command& command) {
        dirty.Add(block);
        return command;
    }
    SPixelStageSettings& EditPixelStage() { return Edit(EBlock::PixelStage, pixelStage); }
    // Sets the field. Dirties the block and answers true only when the field changes.
    template <typename Command, typename Field, typename Value>
    bool Update(EBlock block, Command& command, Field field, Value value) {
        const bool changed = ChangeField(command, field, value);
        if (changed)
            dirty.Add(block);
        return changed;
    }
};

using SStateRecord = SVorn6StateProcessorContext;

} // namespace Dovr3D
