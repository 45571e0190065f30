#include "dovr3d/runtime/processors/clear/private_clear_processor.h"

#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/primitive_processor.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/resources/vertex_fetch_stream.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kSourceCount = 2;

constexpr SVertexElement kVertexElements[] = {
    {EShaderUsage::Position, 0, ESurfaceFormat::R32G32B32A32Float, 0,
        offsetof(SClearVertex, position), true},
    {EShaderUsage::PrimaryColor, 0, ESurfaceFormat::R32G32B32A32Float, 0,
        offsetof(SClearVertex, value), true},
    {EShaderUsage::Unknown, 0, ESurfaceFormat::R32Uint, 0, offsetof(SClearVertex, integers), true},
    {EShaderUsage::Unknown, 0, ESurfaceFormat::R32Uint, 0,
        offsetof(SClearVertex, integers) + sizeof(uint32_t), true},
};

std::array<SFloat4, 3> GetCorners(const SClearRectangle& rectangle, float z, float w) {
    return {{{rectangle.right, rectangle.bottom, z, w}, {rectangle.left, rectangle.bottom, z, w},
        {rectangle.left, rectangle.top, z, w}}};
}

} // namespace

SRectangleVertices BuildClearVertices(
    const SClearRectangle& rectangle, const SFloat4& color, float depth) {
    const auto [first, second, third] = GetCorners(rectangle, depth, 1);
    return {{{first, color, {}}, {second, color, {}}, {third, color, {}}}};
}

// The middles of pixels lie at whole coordinates.
SRectangleVertices BuildCopyVertices(const SClearRectangle& to, const SClearRectangle& from) {
    SRectangleVertices vertices = BuildClearVertices(
        {to.left - 0.5f, to.right - 0.5f, to.top - 0.5f, to.bottom - 0.5f}, {}, 1);
    const std::array<SFloat4, 3> places = GetCorners(from, 0, 0);
    for (uint32_t corner = 0; corner < vertices.size(); ++corner)
        vertices[corner].value = places[corner];
    return vertices;
}

SRectangleVertices BuildCubeFaceVertices(const SClearRectangle& to, uint32_t face) {
    SRectangleVertices vertices = BuildCopyVertices(to, {});
    for (uint32_t corner = 0; corner < vertices.size(); ++corner) {
        const auto& [x, y, z] = kCubeFaceCorners[face % std::size(kCubeFaceCorners)][corner];
        vertices[corner].value = {x, y, z, 0};
    }
    return vertices;
}

SClearRectangle GetRectangle(SExtent extent) {
    return {0, static_cast<float>(extent.width), 0, static_cast<float>(extent.height)};
}

SClearRectangle ClipRectangle(const SClearRectangle& rectangle, SExtent extent) {
    const SRange<float> columns{0, static_cast<float>(extent.width)};
    const SRange<float> rows{0, static_cast<float>(extent.height)};
    return {columns.Clamp(rectangle.left), columns.Clamp(rectangle.right),
        rows.Clamp(rectangle.top), rows.Clamp(rectangle.bottom)};
}

CPrivateClearProcessor::CDrawScope::CDrawScope(CPrivateClearProcessor& processor)
    : state_(processor.state_), record_(state_, processor.record_) {
    // Emitting the target tiling stalls the GPU. That parts this operation from the one before,
    // also when both share a switch of records.
    state_.GetRecord().dirty.Add(EBlock::TargetTiling);
}

CPrivateClearProcessor::CDrawScope::~CDrawScope() {
    state_.SetRenderTarget(nullptr, 0);
    state_.SetDepthStencilView(nullptr);
    for (uint32_t slot = 0; slot < kSourceCount; ++slot)
        state_.SetStageTexture(nullptr, EShaderStage::Pixel, slot);
    state_.SetSamplerState(nullptr, EShaderStage::Pixel, 0);
    state_.SetPixelShader(nullptr);
    state_.SetGeometryShader(nullptr);
    state_.SetPrimitiveTopology(EPrimitiveTopology::RectangleList);
    state_.SetDrawMode(EDrawMode::Ordinary);
    state_.SetDepthTestEnable(false);
    state_.SetDepthWriteEnable(false);
    state_.SetDepthFunction(ECompareFunction::Always);
    state_.SetStencilTestEnable(false);
    state_.SetStencilWriteEnable(false);
    state_.SetDepthBufferClearOp(false);
    state_.SetDepthResolveOp(EDepthOperation::None);
    state_.SetColorOperation(EColorOperation::None);
    state_.SetSampleMask(~0u);
}

CPrivateClearProcessor::CUnpredicatedScope::CUnpredicatedScope(CPrivateClearProcessor& processor)
    : processor_(processor) {
    processor_.primitives_->SetPredicateEnable(false);
}

CPrivateClearProcessor::CUnpredicatedScope::~CUnpredicatedScope() {
    processor_.primitives_->SetPredicateEnable(processor_.isPredicated_);
}

CPrivateClearProcessor::CPrivateClearProcessor(CContext& context, uint32_t maxOutputVertices)
    : context_(context), state_(CVorn6PrivateStateProcessor::Of(context)),
      shaders_(state_, maxOutputVertices) {}

CPrivateClearProcessor::~CPrivateClearProcessor() {
    state_.DestroyRecord(record_);
    state_.DestroyRecord(spareRecord_);
    SafeRelease(primitives_);
}

uint32_t CPrivateClearProcessor::Initialize() {
    record_ = state_.CreateRecord();
    spareRecord_ = state_.CreateRecord();
    if (!record_ || !spareRecord_)
        return kOutOfMemory;
    SetLastingState();
    const uint32_t result = CPublicPrimitiveProcessor::Create(context_, primitives_);
    if (Succeeded(result)) {
        primitives_->SetVertexCountPerInstance(std::tuple_size_v<SRectangleVertices>);
        primitives_->SetInstanceCount(1);
    }
    return result;
}

// Sets the state that all clears and copies share and for which a new record has other values.
void CPrivateClearProcessor::SetLastingState() {
    const CDrawScope scope(*this);
    for (uint32_t index = 0; index < std::size(kVertexElements); ++index)
        state_.SetVertexElement(index, kVertexElements[index]);
    state_.SetPositionTransformMode(EPositionMode::Screen);
    state_.SetFrontWinding(EWinding::Clockwise);
    state_.SetCullMode(ECullMode::CounterClockwise);
    state_.SetDepthRange(0, 0, 1);
    state_.SetStencilWriteMask(0xFF);
    state_.SetStencilPassOp(EStencilOperation::Replace);
    state_.SetPostBlendClamp(0, true);
}

CBatchJournal& CPrivateClearProcessor::GetJournal() const {
    return context_.GetResourceManager()->GetJournal();
}

void CPrivateClearProcessor::BindTarget(CSurfaceState& view, SChannelMask channels) {
    state_.SetRenderTarget(&view, 0);
    state_.SetColorWriteMask(0, channels);
}

uint32_t CPrivateClearProcessor::Reserve(uint32_t size, uint8_t*& cursor) {
    context_.GetCommandTransport()->AcquireCommandBuffer();
    return context_.GetCommandTransport()->ReserveSpace(size, cursor);
}

void CPrivateClearProcessor::Release(uint32_t unusedSize) {
    context_.GetCommandTransport()->ReleaseSpace(unusedSize);
}

template <typename Write>
uint32_t CPrivateClearProcessor::EmitClearState(uint32_t addedSize, Write write) {
    constexpr uint32_t kAttempts = 4;
    CPrivateCommandTransport& transport = *context_.GetCommandTransport();
    const auto attempt = [&] {
        transport.AcquireCommandBuffer();
        if (const uint32_t result = state_.ValidateState(); !Succeeded(result))
            return result;
        state_.DropUnchangedDirtyBlocks();
        return WriteCommands(state_.GetStateSize() + addedSize, [&](uint8_t*& cursor) {
            state_.EmitState(cursor);
            write(cursor);
            return kSuccess;
        });
    };
    const auto makeRoom = [&](uint32_t result) {
        if (result & kOutOfBatchSpace)
            return Succeeded(transport.Flush());
        if (result & kOutOfMemory)
            return context_.ReclaimTransientMemory();
        if (result & kOutOfTransientMemory)
            return context_.ReclaimTransientSpace();
        return !(result & kInvalidRequest);
    };
    uint32_t result = attempt();
    for (uint32_t count = 1; count < kAttempts && !Succeeded(result) && makeRoom(result); ++count)
        result = attempt();
    return result;
}

uint32_t CPrivateClearProcessor::DrawVertices(const SRectangleVertices& vertices) {
    const uint32_t result = context_.GetVertexFetchStream()->SetVertexStream(
        0, vertices.data(), sizeof(SClearVertex), static_cast<uint32_t>(vertices.size()));
    if (!Succeeded(result))
        return result;
    state_.RequestCacheFlushes();
    return EmitClearState(
        primitives_->GetDrawSize(), [&](uint8_t*& cursor) { primitives_->Draw(cursor); });
}

uint32_t CPrivateClearProcessor::DrawSlices(
    const CSurfaceState& view, SRectangleVertices vertices, EClearGeometryShader layers) {
    if (view.IsBuffer())
        return DrawVertices(vertices);
    // Slices count from the view's first one, but the faces of a cube from face 0.
    const auto& slices = static_cast<const CSurface1DState&>(view);
    const uint32_t skipped = view.type == EResourceType::Cube ? 0 : slices.firstSlice;
    const uint32_t last = slices.lastSlice - skipped;
    if (last == 0)
        return DrawVertices(vertices);

    uint32_t result = shaders_.Bind(layers);
    const uint32_t step = shaders_.GetSlicesPerDraw();
    for (uint32_t first = slices.firstSlice - skipped; first <= last && Succeeded(result);
         first += step) {
        for (SClearVertex& vertex : vertices)
            vertex.integers = {first, std::min(first + step - 1, last)};
        result = DrawVertices(vertices);
    }
    return result;
}

uint32_t CPrivateClearProcessor::WriteClearFlush(uint32_t flags) {
    CCommandProcessor& commands = *context_.GetCommandProcessor();
    return EmitClearState(commands.GetFlushSize(),
        [&](uint8_t*& cursor) { commands.WriteFlushDefault(cursor, flags); });
}

} // namespace Dovr3D
