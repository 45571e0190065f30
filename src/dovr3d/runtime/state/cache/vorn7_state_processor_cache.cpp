/*
 * Keeps one program per hull, domain or compute shader in a single cache, and writes into the
 * state record what the generation 7 commands take from the current programs. A selection finds
 * the entry through the shader and leaves it as the stage's current program; the apply methods
 * then read that program, so they must run after the selection. They also run without a program
 * and then write idle values, so that nothing of an earlier program stays in the record. Scratch
 * space is settled separately, because its offsets and the compute thread count depend on sizes
 * per thread.
 */
#include "dovr3d/runtime/state/cache/vorn7_state_processor_cache.h"

#include "containers/linear_allocator.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/runtime/state/cache/stage_program_fields.h"
#include "dovr3d/runtime/state/processor/generation7/l3_configurations.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn7;
using CEntry = CVorn6KernelProgramCacheData;

// Hull, domain and compute programs share this one figure, since they live in the same cache.
constexpr uint32_t kProgramCapacity = 1024;

// Stands in a default dispatch for a missing program, so the apply methods can write their fields
// without testing for null each time.
template <class Dispatch>
Dispatch GetDispatch(const CStageKernelProgram<Dispatch>* program) {
    return program ? program->GetDispatch() : Dispatch{};
}

} // namespace

CVorn7StateProcessorCache::CVorn7StateProcessorCache(CVorn6PrivateStateProcessor& owner)
    : CVorn6StateProcessorCache(owner), programs_(kProgramCapacity, *this) {}

// The draw that needs the program tries again what fails here, and reports it.
void CVorn7StateProcessorCache::OnShaderCreated(CShader& shader) {
    CEntry* entry = nullptr;
    // The shader learns of its entry only after a successful insertion. Otherwise its entry stays
    // null, which sends SelectOnlyProgram to GetOrCreate.
    if (!IsDeferred() && !shader.GetCacheEntry() &&
        Succeeded(programs_.Insert({.shader = &shader}, entry)))
        shader.SetCacheEntry(entry);
}

void CVorn7StateProcessorCache::OnShaderDestroyed(CShader& shader) {
    // Also clears the shader's entry and, if a program was really removed, has the stage select
    // anew, so the current program does not outlive its entry.
    RemovePrograms(programs_, shader);
}

uint32_t CVorn7StateProcessorCache::RespecializePixelProgram(CPixelShader* shader,
    const SSamplerSpecialization& state, const SSamplerSpecialization* request) {
    auto* entry = shader ? static_cast<CEntry*>(shader->GetCacheEntry()) : nullptr;
    // A shadow sampler number of 16 or more is no slot of the stage, so there is no comparison to
    // change.
    if (!entry || shader->GetInfo().shadowSampler >= kStageSamplerCount)
        return kInvalidRequest;
    SSamplerSpecialization specialization{.isValid = 1,
        .sampler = shader->GetInfo().shadowSampler,
        .comparison = state.comparison,
        .filter = state.filter};
    // The request overrides only the comparison, and only for the shader's own shadow sampler.
    // With shadow sampler 2, a request for sampler 3 is ignored and the comparison of `state`
    // stands; the filter comes from `state` either way.
    if (request && request->isValid && request->sampler == specialization.sampler)
        specialization.comparison = request->comparison;

    auto& program = static_cast<CVorn6PixelShaderKernelProgram&>(entry->GetProgram());
    // A program that cannot be patched to the other comparison stays what it is, and a draw
    // compiles a new one.
    if (!program.CanBePatchedTo(specialization))
        return kSuccess;
    const uint32_t result = program.PatchSamplerComparison(specialization);
    // Under its old key the entry would be found for a comparison that it no longer makes.
    if (!Succeeded(result) || !pixelPrograms_.Rekey(*entry, program.GetKey())) {
        // The shader itself lives on. Only its programs are dropped, so that a later draw builds
        // one under the right key.
        OnPixelShaderDestroyed(*shader);
        // When the patch worked and only the rekeying failed, `result` still says success, so the
        // failure needs a code of its own.
        return Succeeded(result) ? kOutOfMemory : result;
    }
    // The code has changed since any upload, so a copy in the instruction heap would still make
    // the old comparison. Forgetting the program afterwards makes the next draw select it again
    // instead of keeping the current choice.
    entry->Evict();
    ForgetProgram(EShaderStage::Pixel);
    return kSuccess;
}

// ---- The programs of the next draw or dispatch

uint32_t CVorn7StateProcessorCache::SelectOnlyProgram(EShaderStage stage) {
    // Select calls this only for a stage that is present, which is why the shader is used without
    // a null test. On failure Select clears the current program.
    return Select(stage, [&](CEntry*& entry) {
        CShader* shader = owner_.GetRecord().Stage(stage).shader;
        entry = static_cast<CEntry*>(shader->GetCacheEntry());
        // The shader's own entry spares the search by key. It is taken before the trace flag is
        // looked at, so that flag counts only when the program is first made.
        if (entry)
            return programs_.Use(*entry);
        const bool writesTrace = stage == EShaderStage::Compute && WritesTrace(stage);
        const uint32_t result =
            programs_.GetOrCreate({.writesTrace = writesTrace, .shader = shader}, entry);
        // Noted whatever the result: a null entry sends the next selection back to GetOrCreate,
        // any other one to Use.
        shader->SetCacheEntry(entry);
        return result;
    });
}

uint32_t CVorn7StateProcessorCache::SelectHullProgram() {
    return SelectOnlyProgram(EShaderStage::Hull);
}

uint32_t CVorn7StateProcessorCache::SelectDomainProgram() {
    return SelectOnlyProgram(EShaderStage::Domain);
}

uint32_t CVorn7StateProcessorCache::SelectComputeProgram() {
    return SelectOnlyProgram(EShaderStage::Compute);
}

// ---- What the commands say of the programs

void CVorn7StateProcessorCache::ApplyHullProgramState() {
    SStateRecord& record = owner_.GetRecord();
    const SGenerationLimits& limits = owner_.GetLimits();
    const CHullKernelProgram* program = GetHullProgram();
    const SHullDispatch dispatch = GetDispatch(program);
    auto& stage = record.Edit(EBlock::HullStage, record.image.vorn7.hullStage);
    SetKernel(stage, GetKernelStartAddress(EShaderStage::Hull));
    SetProgramFields(stage, program, owner_);
    SetUrbRead(stage, program, limits.urbReadOffset, limits.urbReadLength);
    stage.Set(ConfigureHullStage::kFirstRegister, dispatch.firstPayloadRegister);
    // The field holds the last index, not the count: one instance is written as 0.
    stage.Set(ConfigureHullStage::kLastInstance, dispatch.instanceCount - 1);
    stage.Set(ConfigureHullStage::kPullsInputs, dispatch.pullsInputs);
    // This register depends on whether a hull program is current, so it must be written again
    // whenever the stage comes or goes.
    record.Update(EBlock::SamplerRegister, record.image.vorn7.samplerRegister,
        V6HDL::SetRegister::kValue,
        program ? SVorn7Image::kWithHullStage : SVorn7Image::kWithoutHullStage);
}

void CVorn7StateProcessorCache::ApplyDomainProgramState() {
    SStateRecord& record = owner_.GetRecord();
    const SGenerationLimits& limits = owner_.GetLimits();
    const CDomainKernelProgram* program = GetDomainProgram();
    auto& stage = record.Edit(EBlock::DomainStage, record.image.vorn7.domainStage);
    SetKernel(stage, GetKernelStartAddress(EShaderStage::Domain));
    SetProgramFields(stage, program, owner_);
    SetUrbRead(stage, program, limits.domainUrbReadOffset, limits.domainUrbReadLength);
    stage.Set(ConfigureDomainStage::kFirstRegister, GetDispatch(program).firstPayloadRegister);
    stage.Set(ConfigureDomainStage::kComputesW, program && program->GetDispatch().computesW);
}

uint32_t CVorn7StateProcessorCache::ApplyGeometryProgramState() {
    using Stage = ConfigureGeometryStage;
    constexpr uint32_t kCornersOfRectangles = 3;
    SStateRecord& record = owner_.GetRecord();
    const SGenerationLimits& limits = owner_.GetLimits();
    const CGeometryKernelProgram* program = GetGeometryProgram();
    const CGeometryShader* shader = program ? record.GetGeometryShader() : nullptr;
    // A geometry program can be current without a geometry shader in the record. That is refused
    // before the first edit, so the geometry stage's fields stay as they were.
    if (program && !shader)
        return kInvalidRequest;
    const SGeometryDispatch dispatch = GetDispatch(program);
    const SGeometryShaderInfo info = shader ? shader->GetInfo() : SGeometryShaderInfo{};
    // Picks both the kernel's entry point and the output vertex size below. The two must agree, or
    // the kernel would write vertices of another size than the stage expects.
    const bool isRasterized = owner_.IsRasterizationNeeded();

    auto& stage = record.Edit(EBlock::GeometryStage, record.image.vorn7.geometryStage);
    // The program has several entry points, so the chosen one's offset is added to the program's
    // place in the heap. Without a program there is no entry to ask for, and the address is 0.
    SetKernel(stage, program
                         ? GetKernelStartAddress(EShaderStage::Geometry) +
                               program->GetEntry(kCornersOfRectangles, isRasterized).kernelOffset
                         : 0);
    SetProgramFields(stage, program, owner_);
    SetUrbRead(stage, program, limits.urbReadOffset, limits.urbReadLength);
    stage.Set(Stage::kFirstRegister, dispatch.firstPayloadRegister);
    stage.Set(Stage::kReorder, dispatch.reordersVertices);
    stage.Set(Stage::kDropAdjacency, dispatch.dropsAdjacency);
    stage.Set(Stage::kPullsInputs, dispatch.pullsInputs);
    stage.Set(Stage::kDispatchMode, dispatch.dispatchMode);
    stage.Set(Stage::kControlsStreams, dispatch.controlsStreams);
    stage.Set(Stage::kControlDataSize, dispatch.controlDataSize);
    stage.Set(Stage::kVertexSizeLess1, dispatch.outputVertexSizes[isRasterized] - 1);
    stage.Set(Stage::kDefaultStream, record.streamOutput.declaration ? dispatch.defaultStream : 0);
    stage.Set(Stage::kNeedsPrimitiveId, shader && shader->GetData().readsPrimitiveId);
    // The shader's number is translated to the hardware's code: TriangleStrip, number 12, becomes
    // 0x05.
    stage.Set(Stage::kOutputTopology,
        GetHardwareTopology(static_cast<EPrimitiveTopology>(info.outputTopology)));
    // A count of 0 is taken as 1, as subtracting from 0 would wrap to the largest number. Four
    // instances give 3.
    stage.Set(Stage::kLastInstance, std::max(info.instanceCount, 1u) - 1);
    return kSuccess;
}

uint32_t CVorn7StateProcessorCache::ApplyPixelProgramState() {
    SStateRecord& record = owner_.GetRecord();
    const CVorn6PixelShaderKernelProgram* program = GetPixelProgram();
    // Comes before the kernel width is set below, so that the width holds whatever the common
    // settings left there.
    ApplyPixelSettings(program);
    record.Update(EBlock::PixelTests, record.image.vorn7.pixelTests,
        ConfigurePixelTests::kNeedsCoverage, program && program->HasPayloadPerHalf());
    // The hardware wants to be told a kernel width even when no kernel runs.
    if (!program)
        record.EditPixelStage().dispatches16 = true;
    return kSuccess;
}

uint32_t CVorn7StateProcessorCache::ApplyComputeProgramState() {
    using Descriptor = ComputeDescriptor;
    SStateRecord& record = owner_.GetRecord();
    Descriptor& descriptor = record.vorn7.computeDescriptor;
    const CComputeKernelProgram* program = GetComputeProgram();
    const SComputeDispatch dispatch = GetDispatch(program);

    const uint32_t granule = owner_.GetLimits().shaders.groupMemoryGranule;
    // Half of the row's figure, turned from kilobytes into bytes: 128 gives 64 * 1024 = 65536. The
    // L3 row must already be chosen in the image, since the limit follows from it. Too large a
    // program is refused before the descriptor changes.
    const uint32_t available =
        GetL3Configuration(record.image.vorn7.l3.row).sharedMemory / 2 * 1024;
    if (dispatch.sharedMemorySize > available)
        return kInvalidRequest;
    // Rounds up to whole granules. With a granule of 4096, 5000 bytes take 2 and 0 bytes take
    // none.
    descriptor.Set(Descriptor::kGroupMemory, (dispatch.sharedMemorySize + granule - 1) / granule);

    const bool waits = dispatch.needsGroupBarrier;
    descriptor.Set(Descriptor::kBarrier, waits);
    descriptor.Set(Descriptor::kBarrierRegister, waits ? dispatch.barrierRegister : 0);
    descriptor.Set(Descriptor::kThreadsAtBarrier, waits ? dispatch.threadsPerGroup : 0);
    // Three cases: 0xFF without a program, 0 for a program without a barrier, and otherwise the
    // byte that the program's dispatch names.
    descriptor.Set(Descriptor::kBarrierByte, !program ? 0xFF : waits ? dispatch.barrierByte : 0);
    descriptor.Set(Descriptor::kPrefetchedSurfaces,
        std::min(
            program ? program->GetBindingTableEntryCount() : 0, V6HDL::kMostPrefetchedSurfaces));
    descriptor.Set(Descriptor::kConstantLength, dispatch.payloadRegisterCount);
    descriptor.Set(Descriptor::kKernel, GetKernelStartAddress(EShaderStage::Compute));
    return kSuccess;
}

// ---- Scratch space

uint32_t CVorn7StateProcessorCache::UpdateScratchSpace() {
    SStateRecord& record = owner_.GetRecord();
    SVorn7Image& image = record.image.vorn7;
    uint32_t hull = 0, domain = 0;
    // The first failure skips the stages after it, yet both offsets are still written below. A
    // stage that was not reached gets 0, so no offset from an earlier update remains.
    uint32_t result = CVorn6StateProcessorCache::UpdateScratchSpace();
    if (Succeeded(result))
        result = GetScratchSpace(EShaderStage::Hull, hull);
    if (Succeeded(result))
        result = GetScratchSpace(EShaderStage::Domain, domain);
    record.Update(EBlock::HullStage, image.hullStage, ConfigureHullStage::kScratch, hull);
    record.Update(EBlock::DomainStage, image.domainStage, ConfigureDomainStage::kScratch, domain);
    return result;
}

// Overrides the base class's hook because the offset belongs in the generation 7 geometry command.
void CVorn7StateProcessorCache::SetGeometryScratchSpace(uint32_t offset) {
    SStateRecord& record = owner_.GetRecord();
    record.Update(EBlock::GeometryStage, record.image.vorn7.geometryStage,
        ConfigureGeometryStage::kScratch, offset);
}

uint32_t CVorn7StateProcessorCache::UpdateComputeScratchSpace() {
    using FrontEnd = ConfigureComputeFrontEnd;
    SStateRecord& record = owner_.GetRecord();
    const SShaderLimits& limits = owner_.GetLimits().shaders;
    const bool isPowerOfTwo = owner_.GetAdapter().IsSet(EAdapterFlag::RecalculateScratchBase);
    uint32_t size =
        Ktl::Align(GetScratchSizePerThread(EShaderStage::Compute), limits.scratchAlignment);
    // Some adapters take only powers of two. With an alignment of 1024, 3000 bytes are first
    // aligned to 3072 and then become 4096. The size limit below is tested against this final
    // size.
    if (isPowerOfTwo && size != 0)
        size = std::bit_ceil(size);
    if (size > owner_.GetLimits().largestLinearScratch)
        return kInvalidRequest;
    // As many threads as the budget can serve, within the adapter's range: a budget of 2 MB at 64
    // KB each allows 32. Without scratch space the range's greatest number applies. At least one
    // thread remains, so that the last thread's index below cannot wrap.
    const uint32_t threadCount =
        std::max(limits.computeThreads.Clamp(size ? limits.computeScratchBudget / size : ~0u), 1u);
    uint32_t offset = 0;
    // Passes the rounded size, so that the space reserved matches the size that the front end is
    // told.
    const uint32_t result = GetScratchSpace(EShaderStage::Compute, threadCount, size, offset);

    const uint32_t granules = std::max(size / limits.scratchAlignment, 1u);
    auto& frontEnd = record.Edit(EBlock::ComputeFrontEnd, record.image.vorn7.computeFrontEnd);
    frontEnd.Set(FrontEnd::kScratch, offset);
    // Two codings of the size. With an alignment of 1024, 4096 bytes are 4 granules: as a power of
    // two that is bit_width(4) - 1 = 2, otherwise 4 - 1 = 3. No scratch space counts as one
    // granule and gives 0 in both.
    frontEnd.Set(FrontEnd::kScratchSize, (isPowerOfTwo ? std::bit_width(granules) : granules) - 1);
    frontEnd.Set(FrontEnd::kLastThread, threadCount - 1);
    return result;
}

} // namespace Dovr3D
