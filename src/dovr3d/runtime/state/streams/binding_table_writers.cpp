// The writers of binding tables and of the surface states that they name.
#include <algorithm>

#include "commands/vorn6_indirect_state.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "dovr3d/runtime/state/streams/vorn6_state_stream.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using V6HDL::EncodedSurface;
using V6HDL::StagedSurface;
using V6HDL::SurfaceState;

constexpr uint32_t kCachingOfWrittenTargets = 1;

// Holes count too: a shader that declares only slots 0 and 5 gets 6, since a table is indexed by
// slot. The test of the count keeps an empty declaration from being asked for its highest index
// and gives 0.
uint32_t CountSlots(const CShaderDecl& declared) {
    return declared.GetCount() ? declared.GetHighestIndex() + 1 : 0;
}

// Decides in BindTexture whether a texture is sampled as an array. The dimension comes from the
// shader's declaration, not from the view that is bound.
bool IsArray(EResourceDimension dimension) {
    using enum EResourceDimension;
    return dimension == Texture1DArray || dimension == Texture2DArray ||
           dimension == TextureCubeArray;
}

// The vertex stage's binding table lists all textures that are bound, so that it can serve the next
// shader too.
uint32_t CountVertexTextures(const SStageState& state) {
    // With 3 textures bound and slot 5 the highest declared, this gives 6. Slots in between that
    // have no view still get an entry.
    return std::max(state.textureCount, CountSlots(state.shader->GetSharedData().resources));
}

} // namespace

// A stage whose binding table is not marked in the record's derive set is skipped and keeps the
// pointer it has. The first failure ends the loop, so stages before it already point to their new
// tables while later ones are untouched.
uint32_t CVorn6StateProcessorStream::WriteBindingTables() {
    for (const EShaderStage stage : GetDrawingStages()) {
        if (!owner_.GetRecord().derive.Has(Nth(EDerive::BindingTable, stage)))
            continue;
        if (const uint32_t result = WriteBindingTable(stage); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CVorn6StateProcessorStream::WriteBindingTable(EShaderStage stage) {
    BeginKind(Nth(EKind::Surfaces, stage));
    const CVorn6KernelProgram* program = owner_.GetCache().GetProgram(stage);
    const uint32_t entryCount = program ? GetTableSize(stage, *program) : 0;
    // The pointer has to be reset here, or the stage would go on naming the table of an earlier
    // program.
    if (entryCount == 0) {
        owner_.SetBindingTablePointer(stage, 0);
        return kSuccess;
    }

    // The program can't be null here, because a null one gives an entry count of 0 above. The
    // shader can be, for a geometry stage that only streams out.
    SStageBindings bindings{{}, owner_.GetRecord().Stage(stage).shader, *program};
    uint32_t result = AllocateBindingTable(stage, entryCount, bindings.table);
    if (Succeeded(result))
        result = WriteTableEntries(bindings);
    // The pointer is set only once each entry has been written, so after a failure the stage
    // doesn't name a half-filled table.
    if (Succeeded(result))
        owner_.SetBindingTablePointer(stage, bindings.table.offset);
    return result;
}

uint32_t CVorn6StateProcessorStream::GetTableSize(
    EShaderStage stage, const CVorn6KernelProgram& program) const {
    const uint32_t textureCount =
        stage == EShaderStage::Vertex ? CountVertexTextures(owner_.GetRecord().Stage(stage)) : 0;
    // The vertex table may need to be larger than its own program asks for. If the program has 4
    // entries, but 6 textures are counted and slot 5 maps to entry 9, the table gets 10. The test
    // for 0 keeps textureCount - 1 from wrapping around.
    return std::max(program.GetBindingTableEntryCount(),
        textureCount ? program.GetResourceBindingIndex(textureCount - 1) + 1 : 0);
}

uint32_t CVorn6StateProcessorStream::WriteTableEntries(const SStageBindings& bindings) {
    const EShaderStage stage = bindings.table.stage;
    // The vertex stage fills its slots by count, whether or not the shader declares them; the
    // other stages bind just what their shader declares.
    if (stage == EShaderStage::Vertex) {
        const uint32_t result =
            BindTextures(bindings, CountVertexTextures(owner_.GetRecord().Stage(stage)));
        return Succeeded(result) ? BindConstantBuffers(bindings, kStageConstantBufferCount)
                                 : result;
    }

    // A geometry stage that only streams out has no shader.
    uint32_t result = bindings.shader ? BindDeclaredTextures(bindings) : kSuccess;
    if (Succeeded(result) && bindings.shader)
        result = BindDeclaredConstantBuffers(bindings);
    if (!Succeeded(result))
        return result;
    if (stage == EShaderStage::Geometry)
        return BindStreamOutput(bindings);
    // A stage that is neither vertex nor geometry is treated as the pixel stage from here on. It
    // must have a shader, which both calls dereference.
    NoteMultisampledTextures(*bindings.shader);
    return BindRenderTargets(bindings);
}

void CVorn6StateProcessorStream::NoteMultisampledTextures(const CShader& shader) {
    if (!owner_.GetAdapter().IsSet(EAdapterFlag::MultisampledTextureRegister))
        return;
    const auto& textures = owner_.GetRecord().Stage(EShaderStage::Pixel).textures;
    // An empty slot, a view without a resource and a resource that is not a 2D surface all count
    // as not multisampled. The type is tested first because the cast relies on it.
    const auto isMultisampled = [&](uint32_t slot) {
        const CResource* resource = textures[slot] ? textures[slot]->resource : nullptr;
        return resource && resource->type == EResourceType::Surface2D &&
               static_cast<const CSurface2DResource*>(resource)->sampleCount > 1;
    };
    // Only declared slots are looked at, so a multisampled texture that is bound but not read
    // doesn't count. A false answer is passed on as well, which takes back an earlier true.
    owner_.SetSamplesMultisampledTexture(
        std::ranges::any_of(shader.GetSharedData().resources.GetDeclaredIndices(), isMultisampled));
}

uint32_t CVorn6StateProcessorStream::BindTextures(const SStageBindings& bindings, uint32_t count) {
    uint32_t result = kSuccess;
    for (uint32_t slot = 0; slot < count && Succeeded(result); ++slot)
        result = BindTexture(bindings, slot);
    return result;
}

uint32_t CVorn6StateProcessorStream::BindDeclaredTextures(const SStageBindings& bindings) {
    for (const uint32_t slot : bindings.shader->GetSharedData().resources.GetDeclaredIndices()) {
        if (const uint32_t result = BindTexture(bindings, slot); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CVorn6StateProcessorStream::BindTexture(const SStageBindings& bindings, uint32_t slot) {
    const auto& textures = owner_.GetRecord().Stage(bindings.table.stage).textures;
    // A slot past the end of the record's array is treated like one with nothing bound.
    CSurfaceState* view = slot < textures.size() ? textures[slot] : nullptr;
    const SShaderData& shader = bindings.shader->GetSharedData();
    // The sampler answers zeros for the null surface, but loads from raw memory do not.
    if (!view && shader.loadsRawMemory) {
        view = owner_.GetDefaultView();
        if (!view)
            return kOutOfMemory;
    }
    return BindView(bindings.table, bindings.program.GetResourceBindingIndex(slot), view,
        IsArray(shader.resources.GetRecord(slot).dimension) ? EUse::SampledAsArray : EUse::Sampled);
}

uint32_t CVorn6StateProcessorStream::BindConstantBuffers(
    const SStageBindings& bindings, uint32_t count) {
    uint32_t result = kSuccess;
    for (uint32_t slot = 0; slot < count && Succeeded(result); ++slot)
        result = BindConstantBuffer(bindings, slot);
    return result;
}

uint32_t CVorn6StateProcessorStream::BindDeclaredConstantBuffers(const SStageBindings& bindings) {
    const CShaderFiniteDecl& declared = bindings.shader->GetSharedData().constantBuffers;
    for (const uint32_t slot : declared.GetDeclaredIndices()) {
        if (const uint32_t result = BindConstantBuffer(bindings, slot); !Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CVorn6StateProcessorStream::BindConstantBuffer(
    const SStageBindings& bindings, uint32_t slot) {
    const auto& buffers = owner_.GetRecord().Stage(bindings.table.stage).constantBuffers;
    return BindView(bindings.table, bindings.program.GetConstantBufferBindingIndex(slot),
        slot < buffers.size() ? buffers[slot] : nullptr, EUse::Constants);
}

// Both casts rely on the caller having ruled out the other stages.
uint32_t CVorn6StateProcessorStream::BindRenderTargets(const SStageBindings& bindings) {
    const auto& shader = static_cast<const CPixelShader&>(*bindings.shader);
    const auto& program = static_cast<const CVorn6PixelShaderKernelProgram&>(bindings.program);
    const SPixelShaderInfo& info = shader.GetInfo();
    // A kernel without colours still ends with a write to a target.
    if (info.renderTargetCount == 0)
        return BindNullTarget(bindings.table, program.GetRenderTargetBindingIndex(0));

    uint32_t result = kSuccess;
    // The position picks the table entry, and the shader's info maps it to a slot of the record.
    // If position 0 has target 2, renderTargets[2] goes into the entry of position 0. A position
    // that isn't written gets a null target, so its entry is still filled.
    for (uint32_t position = 0; position < info.renderTargetCount && Succeeded(result);
         ++position) {
        const uint32_t entry = program.GetRenderTargetBindingIndex(position);
        if (owner_.IsRenderTargetWritten(shader, position)) {
            CSurfaceState* view =
                owner_.GetRecord().renderTargets[info.renderTargets[position].target];
            result = BindView(bindings.table, entry, view, EUse::Rendered);
        } else {
            result = BindNullTarget(bindings.table, entry);
        }
    }
    return result;
}

// Fills an entry whose writes go nowhere. When a depth view is bound, the null surface takes its
// size from that view; without one the plain null surface will do. A depth view on a buffer has no
// such size and is refused.
uint32_t CVorn6StateProcessorStream::BindNullTarget(
    const SBindingTableSpace& table, uint32_t entry) {
    const CSurfaceState* depth = owner_.GetRecord().depthView;
    if (!depth)
        return BindNullSurface(table, entry);
    if (depth->IsBuffer())
        return kInvalidRequest;
    // A copy, so that the shared null surface isn't changed by the size of this depth view.
    EncodedSurface surface = nullSurface_;
    SizeLikeDepthBuffer(surface.state, static_cast<const CSurface1DState&>(*depth));
    return BindSurface(table, entry, surface, writtenNullTarget_);
}

uint32_t CVorn6StateProcessorStream::BindView(
    const SBindingTableSpace& table, uint32_t entry, CSurfaceState* view, EUse use) {
    if (!view || !view->resource)
        return BindNullSurface(table, entry);

    const bool isTarget = use == EUse::Rendered;
    // Only targets are built for the record's draw mode; every other use asks for the ordinary
    // one.
    const EncodedSurface* built = owner_.GetSurfaceState(
        *view, isTarget, isTarget ? owner_.GetRecord().drawMode : EDrawMode::Ordinary);
    if (!built)
        return kOutOfMemory;
    // The built state is kept in the view and serves other stages and draws, so the changes below
    // must go into a copy.
    EncodedSurface surface = *built;

    // Constants are streamed: their view moves on with every upload.
    uint32_t offset = view->offset;
    if (use == EUse::Constants && view->type == EResourceType::ConstantBuffer) {
        const auto& buffer = static_cast<const CConstantBufferState&>(*view);
        const auto stage = static_cast<uint32_t>(table.stage);
        // Each stage has its own window into the buffer, counted in constants, while the offset is
        // in bytes. A stage offset of 4 moves the start on by 4 times kConstantSize from the
        // view's own offset.
        offset += buffer.stageOffset[stage] * CConstantBufferState::kConstantSize;
        surface.header.Set(StagedSurface::kOffsetInAllocation, offset);
        // The field holds the last index, not the count: 16 constants give 15. An empty window is
        // taken as one constant, because 0 - 1 would wrap to the largest number.
        SetLastElement(surface.state, std::max(buffer.stageSize[stage], 1u) - 1);
    }

    CResource& resource = *view->resource;
    const bool isWritten = isTarget || use == EUse::ShaderWritten;
    // The access must tell writes from reads, so targets and surfaces that shaders write are both
    // resolved for writing. An answer of 0 means that the batch can't take the resource.
    const uint32_t allocation = owner_.GetContext().GetResourceManager()->ResolveResource(
        resource, isWritten ? EAccess::Write : EAccess::Read);
    if (allocation == 0)
        return kOutOfBatchSpace;
    if (isTarget)
        resource.bindingKind = EBindingKind::Rendered;
    // With relocations the surface names its allocation by the number just resolved, instead of
    // carrying an address.
    if (usesRelocations_)
        surface.header.Set(StagedSurface::kAllocation, allocation);
    else if (!isTarget)
        surface.state.Set(
            SurfaceState::kAddress, static_cast<uint32_t>(resource.gpuAddress + offset));

    // Completion comes after the other changes and before binding, so BindSurface gets the final
    // contents.
    const uint32_t result = CompleteSurface(*view, use, surface);
    return Succeeded(result) ? BindSurface(table, entry, surface, view->written) : result;
}

uint32_t CVorn6StateProcessorStream::CompleteSurface(
    const CSurfaceState&, EUse use, EncodedSurface& surface) {
    // Surfaces that are sampled or read as constants keep the memory control that their built
    // state has.
    if (use == EUse::Rendered)
        surface.state.Set(V6HDL::Vorn6::SurfaceFields::kMemoryControl, kCachingOfWrittenTargets);
    return kSuccess;
}

void CVorn6StateProcessorStream::SetLastElement(SurfaceState& surface, uint32_t last) const {
    V6HDL::Vorn6::SetLastElement(surface, last);
}

void CVorn6StateProcessorStream::SizeLikeDepthBuffer(
    SurfaceState& surface, const CSurface1DState& depth) const {
    SizeLike<V6HDL::Vorn6::SurfaceFields>(surface, depth);
}

} // namespace Dovr3D
