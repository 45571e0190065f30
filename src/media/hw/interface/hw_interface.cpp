#include "media/hw/interface/hw_interface.h"

#include <algorithm>
#include <atomic>

#include "media/os/dxva_registry.h"
#include "platform/results.h"
#include "platform/timers.h"
#include "services/adapter_flag.h"
#include "services/time_limit.h"
#include "surface_layout/cache_policy.h"

namespace Media {

namespace {

constexpr uint32_t kRegisterBytes = 32;

// Bit 0 of a patch entry's driver id says whether the command reaches memory through the global
// table.
uint32_t GetPatchKind(uint32_t purpose, uint32_t bits) {
    constexpr uint32_t kRenderEngine = 1;
    SarqGetUseGlobalGtt(kRenderEngine, purpose, &bits);
    return bits;
}

HRESULT ToResult(bool succeeded) {
    return succeeded ? S_OK : E_FAIL;
}

} // namespace

HRESULT MediaHwInterface::Initialize(const SMediaHwSettings& settings) {
    const std::optional<SMediaLimits> limits = GetMediaLimits(GetDevice());
    if (!limits || os_.GetOsVersionClass() < 2)
        return E_FAIL;
    limits_ = *limits;
    frontEnd_.threads = limits_.threads;
    if (GetDevice().IsSet(EAdapterFlag::DeinterlaceWalker))
        vdiMode_ = MediaOs_ReadRegistryDword("VDI Mode", 1, kUserKey);
    patchKinds_ = {GetPatchKind(12, 0xBFFE), GetPatchKind(1, 0x6FFE), GetPatchKind(10, 0)};

    const uint32_t generation = GetGeneration();
    SStateHeapSettings heap = settings.heap;
    heap.threadCount = limits_.threads;
    heap.urbEntryCount = limits_.urbEntries;
    heap.urbEntrySize = limits_.urbEntrySize;
    const bool hasEnhancement =
        generation == Dovr3D::kGeneration6 || generation == Dovr3D::kGeneration7;
    heap.auxiliaryBytes = hasEnhancement ? EnhancementState().GetBytes(generation).size() : 0;
    if (generation == Dovr3D::kGeneration5_75)
        heap.scalerCount = std::min(heap.scalerCount, 1u);
    if (const HRESULT result = heap_.Create(GetDevice(), heap); result < 0)
        return result;
    if (!surfaces_.Create(settings.surfaces))
        return E_FAIL;
    return generation == Dovr3D::kGeneration7_5 ? vebox_.emplace().Create(GetDevice()) : S_OK;
}

bool MediaHwInterface::AssignMediaState() {
    surfaces_.Reset();
    samplerTables_.Reset();
    return heap_.AssignMediaState();
}

HRESULT MediaHwInterface::SetupSurfaceStates(
    const SMediaSurface& surface, const SSurfaceRequest& request, SSurfacePlanes& planes) {
    planes = MediaHw_SetupSurfacePlanes(GetDevice(), surface, request);
    const D3DKMT_HANDLE allocation = surface.GetAllocationHandle();
    if (planes.count == 0 || !allocation)
        return E_FAIL;
    for (SSurfacePlane& plane : std::span(planes.planes).first(planes.count)) {
        const int32_t slot = surfaces_.AllocateSurfaceStateSlot(
            {EncodeSurfaceState(GetGeneration(), plane.description), allocation, plane.offset,
                plane.kind, plane.description.isMediaForm, request.isWritten});
        if (slot < 0)
            return E_FAIL;
        plane.slot = slot;
    }
    return S_OK;
}

int32_t MediaHwInterface::SetupBufferSurfaceState(
    const MediaOsResource& buffer, uint32_t size, bool isWritten, uint32_t memoryControl) {
    const uint32_t generation = GetGeneration();
    if (generation < Dovr3D::kGeneration6 || size == 0 || size > buffer.GetSize())
        return -1;
    return surfaces_.AllocateSurfaceStateSlot({
        .state =
            EncodeBufferState(generation, size, GetMemoryControlBits(generation, memoryControl)),
        .allocation = buffer.GetAllocationHandle(),
        .isWritten = isWritten,
    });
}

HRESULT MediaHwInterface::SetBindingTableEntry(uint32_t table, uint32_t entry, uint32_t slot) {
    return ToResult(surfaces_.SetBindingTableEntry(table, entry, slot));
}

HRESULT MediaHwInterface::BindSurface(const SMediaSurface& surface, const SSurfaceRequest& request,
    uint32_t table, uint32_t entry, SSurfacePlanes* bound) {
    SSurfacePlanes planes;
    HRESULT result = SetupSurfaceStates(surface, request, planes);
    for (uint32_t index = 0; result >= 0 && index < planes.count; ++index)
        result = SetBindingTableEntry(table, entry + index, planes[index].slot);
    if (bound)
        *bound = planes;
    return result;
}

HRESULT MediaHwInterface::BindBufferSurface(
    const MediaOsResource& buffer, uint32_t size, bool isWritten, uint32_t table, uint32_t entry) {
    return SetBindingTableEntry(table, entry, SetupBufferSurfaceState(buffer, size, isWritten));
}

uint32_t MediaHwInterface::GetDefaultMemoryControl() const {
    if (GetGeneration() == Dovr3D::kGeneration7)
        return 7;
    return GetGeneration() == Dovr3D::kGeneration6 ? 2 : 0;
}

int32_t MediaHwInterface::AddInterfaceDescriptor(
    uint32_t kernelEntry, uint32_t table, int32_t constantOffset, uint32_t constantLength) {
    if (constantLength == 0)
        constantOffset = 0;
    const int32_t descriptor = heap_.FindDescriptor(kernelEntry);
    if (descriptor < 0 || constantOffset < 0 || constantOffset % kRegisterBytes ||
        uint64_t{constantLength} + constantOffset > heap_.GetConstantBytesUsed())
        return -1;
    const SKernelParameters& parameters = heap_.FindKernel(kernelEntry)->parameters;
    heap_.BindKernel(descriptor, kernelEntry,
        {.bindingTableOffset = surfaces_.GetTableOffset(table),
            .constantOffset = uint32_t(constantOffset),
            .constantLength = constantLength,
            .samplerGroups = parameters.samplerGroups,
            .groupThreads = groups_ ? groups_->width * groups_->height : 0,
            .groupMemory = groups_ ? groups_->sharedMemory : 0});
    if (GetGeneration() < Dovr3D::kGeneration6) {
        const uint32_t limit = parameters.threadLimit ? parameters.threadLimit : limits_.threads;
        heap_.SetLastThread(std::min(limit, limits_.threads) - 1);
    }
    return descriptor;
}

HRESULT MediaHwInterface::SetupSamplerStates(
    uint32_t descriptor, std::span<const SamplerParameters> samplers) {
    HRESULT result = ToResult(
        samplers.size() <= heap_.GetSettings().samplerCount && heap_.InitSamplerStates(descriptor));
    for (uint32_t sampler = 0; result >= 0 && sampler < samplers.size(); ++sampler)
        result = SetSamplerState(heap_, GetDevice(), descriptor, sampler, samplers[sampler]);
    return result;
}

HRESULT MediaHwInterface::SetSamplerStateByKind(
    uint32_t descriptor, uint32_t sampler, const SamplerParameters& parameters) {
    if (GetGeneration() == Dovr3D::kGeneration7_5)
        return E_FAIL;
    return SetSamplerState(heap_, GetDevice(), descriptor, sampler, parameters);
}

HRESULT MediaHwInterface::SetSamplerIndirectState(
    uint32_t descriptor, uint32_t scaler, const AvsState& table) {
    bool isSet = heap_.WriteScaler(scaler, BytesOfRecord(table));
    for (const uint32_t sampler : {4, 8, 12})
        isSet = isSet && heap_.PointSamplerToScaler(descriptor, sampler, scaler);
    return ToResult(isSet);
}

void MediaHwInterface::SetVfeParameters(
    uint32_t mode, uint32_t threads, uint32_t constants, uint32_t entrySize) {
    frontEnd_ = {
        mode, threads ? std::min(threads, limits_.threads) : limits_.threads, constants, entrySize};
}

void MediaHwInterface::SetUrbParameters(uint32_t entryCount, uint32_t entrySize) {
    constantUrbEntries_ = entryCount;
    constantUrbEntrySize_ = std::max(entrySize, 1u);
}

HRESULT MediaHwInterface::SubmitMediaCommands(CBatchBuffer* batch) {
    CCommandBuffer commands = os_.GetCommandBuffer();
    EmitMediaStateCommands(commands);
    if (batch)
        AddBatchBufferStart(commands, *batch);
    return Submit(commands, batch);
}

HRESULT MediaHwInterface::Submit(CCommandBuffer& commands, CBatchBuffer* batch) {
    if (const HRESULT result = commands.Submit(); result < 0)
        return result;
    const uint32_t tag = heap_.MarkSubmitted();
    if (batch)
        batch->MarkSubmitted(tag);
    return S_OK;
}

uint32_t MediaHwInterface::GetVdiMode(
    const SMediaSurface& surface, bool needsEightRows, bool needsFourRows) const {
    const SSurfaceSize size = MediaHw_GetSurfaceAlignment(surface, ESurfaceExtent::Padded);
    const bool hasWalker =
        GetGeneration() == Dovr3D::kGeneration6 || GetGeneration() == Dovr3D::kGeneration7;
    const bool isRagged = size.width % 16 && surface.tiling == ETiling::Linear &&
                          GetDevice().IsSet(EAdapterFlag::NoWalkerOnRaggedLinearSurfaces);
    const bool lacksRows =
        (needsFourRows && size.height % 4) || (needsEightRows && size.height % 8);
    return hasWalker && !isRagged && !lacksRows ? vdiMode_ : 0;
}

bool MediaHwInterface::HasStatusSlot() const {
    switch (GetGeneration()) {
    case Dovr3D::kGeneration7_5:
        return true;
    case Dovr3D::kGeneration7:
        return !GetDevice().encoderCount && os_.GetMediaSlot() >= 0;
    case Dovr3D::kGeneration6:
        return os_.GetMediaSlot() >= 0;
    default:
        return false;
    }
}

HRESULT MediaHwInterface::GetStatusReport(MediaStatusEntry& report) const {
    const int32_t slot = os_.GetMediaSlot();
    auto* entry =
        reinterpret_cast<MediaStatusEntry*>(slot < 0 ? 0 : GetDevice().statusSlots.addresses[slot]);
    if (!entry)
        return E_FAIL;
    const std::atomic_ref isComplete(entry->isComplete);
    for (const CTimeLimit limit(kLongestGpuWaitMilliseconds); !(isComplete.load() & 1); Sleep(1)) {
        if (limit.IsOver())
            return E_FAIL;
    }
    report = *entry;
    isComplete &= ~1u;
    return S_OK;
}

} // namespace Media
