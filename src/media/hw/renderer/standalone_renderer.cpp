#include "media/hw/renderer/standalone_renderer.h"

#include <algorithm>
#include <cstdio>

#include "media/hw/common/sampler_state.h"
#include "platform/results.h"

namespace Media {

namespace {

constexpr uint32_t kWorkload = 0xA00;
constexpr uint32_t kObjectBytes = 20;
constexpr uint32_t kOutputFlags = 0x00802000;

void Tell(std::span<char> message, const char* text) {
    std::snprintf(message.data(), message.size(), "%s", text);
}

ESamplerFilter ToFilter(uint8_t value) {
    if (value == 3)
        return ESamplerFilter::Monochrome;
    return ESamplerFilter{value < 3 ? value : 0u};
}

ESamplerAddressing ToAddressing(uint8_t value) {
    return ESamplerAddressing{value < 3 ? value : 0u};
}

} // namespace

HRESULT CStandaloneRenderer::Create(CMediaDevice& device) {
    const MediaStateHeapParams heap = {true, 4, 4, 1, 0, kMostThreads, 256, 64, 4, 65536, 16384};
    if (device.GetGeneration() != Dovr3D::kGeneration5_75 ||
        pipeline_.Create(device, heap, {1, 32, 40}) < 0)
        return E_FAIL;
    pipeline_.constantUrbEntrySize = 16;
    return S_OK;
}

EStandaloneResult CStandaloneRenderer::AddCfb(
    std::unique_ptr<IStandalonePackage> package, std::span<char> message) {
    if (package_) {
        Tell(message, "CFB already added");
        return EStandaloneResult::Failed;
    }
    int32_t number = 0;
    for (SStandaloneFilter& filter : package->GetFilters()) {
        for (SStandaloneKernel& kernel : filter.kernels) {
            if (kernel.threadCount > kMostThreads) {
                std::snprintf(message.data(), message.size(),
                    "Invalid Num Threads '%d'. Max = '%d'", int(kernel.threadCount),
                    int(kMostThreads));
                return EStandaloneResult::InvalidValue;
            }
            kernel.kernel.id = number++;
        }
    }
    package_ = std::move(package);
    return EStandaloneResult::Done;
}

IStandalonePackage* CStandaloneRenderer::GetCfbForFilters(std::span<char> message) const {
    if (!package_)
        Tell(message, "CFB is not Set");
    return package_.get();
}

IStandalonePackage* CStandaloneRenderer::GetCfbForArguments(std::span<char> message) const {
    if (!package_)
        Tell(message, "CFB is not set");
    return package_.get();
}

HRESULT CStandaloneRenderer::Execute(
    const VpSurface& sample, uint32_t filterFlags, VpSurface& output) {
    if (filterFlags || !package_)
        return E_FAIL;
    const std::span filters = package_->GetFilters();
    const auto filter = std::ranges::find_if(
        filters, [](const SStandaloneFilter& each) { return each.selector == 0 && each.isReady; });
    if (filter == filters.end())
        return E_FAIL;
    const auto kernel = std::ranges::find_if(filter->kernels, [&](const SStandaloneKernel& each) {
        return std::ranges::count(each.formats, sample.format);
    });
    if (kernel == filter->kernels.end())
        return E_FAIL;

    CMediaDevice& device = pipeline_.GetDevice();
    device.workloadTag.Set(V6HDL::EWorkload::HighDefinitionProcessing, kWorkload);
    device.workloadTag.submissionCount = 0;
    COwnedSurface& memory = outputs_[sample.format != EMediaFormat::YUY2];
    if (memory.Reallocate(device, sample.format, sample.width, sample.height, kOutputFlags) < 0)
        return E_FAIL;
    VpSurface target = memory;
    target.flags = VpSurface::kRenderTarget | VpSurface::kWidthInWords;
    if (Run(*filter, *kernel, sample, target) < 0)
        return E_FAIL;
    output = sample;
    output.SetMemory(memory);
    return S_OK;
}

HRESULT CStandaloneRenderer::Run(SStandaloneFilter& filter, SStandaloneKernel& kernel,
    const VpSurface& sample, const VpSurface& target) {
    MediaStateHeap& heap = pipeline_.heap;
    MediaBindingTableSet& tables = pipeline_.bindingTables;
    heap.SetThreadCount(kernel.threadCount);
    if (!pipeline_.BeginPass() || !heap.AssignMediaState())
        return E_FAIL;
    const SKernelParameters parameters = {
        .registerBlocks = kernel.registerCount > 16 ? (kernel.registerCount + 15) / 16 - 1 : 0,
        .samplerGroups = 1,
        .threadLimit = kernel.threadCount,
        .constantLength = uint32_t(kernel.constants.size() + 31) / 32};
    const int32_t table = tables.AllocateBindingTable();
    const int32_t descriptor = heap.AssignKernelDescriptor(
        heap.LoadKernel(parameters, kernel.kernel), -1, tables.GetTableOffset(table));
    const uint16_t size[] = {uint16_t(target.width), uint16_t(target.height)};
    if (descriptor < 0 || VpBindSurfacePlanes(tables, sample, table, kernel.sourceEntry) < 0 ||
        VpBindSurfacePlanes(tables, target, table, kernel.outputEntry) < 0 ||
        !BindBuffers(filter, table) || !WriteSamplers(kernel, descriptor) ||
        !heap.WriteConstants(0, kernel.constants) || !heap.WriteConstants(0, BytesOfRecord(size)))
        return E_FAIL;

    // The batch may hold the objects of the kernel for another format.
    if (filter.needsMediaObjects || batchKernel_ != &kernel) {
        batchKernel_ = nullptr;
        if (WriteMediaObjects(kernel, descriptor) < 0)
            return E_FAIL;
        batchKernel_ = &kernel;
        filter.needsMediaObjects = false;
    }
    return pipeline_.SubmitBatch(batch_);
}

bool CStandaloneRenderer::BindBuffers(const SStandaloneFilter& filter, uint32_t table) {
    MediaBindingTableSet& tables = pipeline_.bindingTables;
    return std::ranges::all_of(filter.buffers, [&](const SStandaloneBuffer& buffer) {
        const EMediaFormat format = MediaOs_ConvertFourccToFormat(buffer.type);
        if (!IsRgb32(format))
            return false;
        const SSurfaceDescription state = {
            .hardwareFormat = GetPlainPlanes(format, Dovr3D::kGeneration5_75)[0].hardwareFormat,
            .width = buffer.width,
            .height = std::max(buffer.rows, 1u),
            .pitch = buffer.pitch,
            .depth = std::max(buffer.depth, 1u)};
        const int32_t slot = tables.AllocateSurfaceStateSlot({
            .state = EncodeSurfaceState(Dovr3D::kGeneration5_75, state),
            .allocation = buffer.resource.GetAllocationHandle(),
            .isWritten = true,
        });
        return slot >= 0 &&
               (buffer.entry < 0 || tables.SetBindingTableEntry(table, buffer.entry, slot));
    });
}

// A package's filter for shrinking lands in the field for enlarging, and the other way round.
bool CStandaloneRenderer::WriteSamplers(const SStandaloneKernel& kernel, uint32_t descriptor) {
    return pipeline_.heap.InitSamplerStates(descriptor) &&
           std::ranges::all_of(kernel.samplers, [&](const SStandaloneSampler& sampler) {
               const SamplerState state = EncodeSampler(Dovr3D::kGeneration5_75,
                   {ToFilter(sampler.magFilter), ToFilter(sampler.minFilter),
                       ToAddressing(sampler.addressing[0]), ToAddressing(sampler.addressing[1]),
                       ToAddressing(sampler.addressing[2])});
               return pipeline_.heap.WriteSamplers(descriptor, sampler.index, BytesOfRecord(state));
           });
}

HRESULT CStandaloneRenderer::WriteMediaObjects(
    const SStandaloneKernel& kernel, uint32_t descriptor) {
    const uint64_t count = uint64_t{kernel.rows} * kernel.columns;
    if (count > INT32_MAX / kObjectBytes ||
        batch_.Reserve(pipeline_.GetDevice(), count * kObjectBytes + sizeof(V6HDL::EndBatch)) < 0 ||
        batch_.Lock() < 0)
        return E_FAIL;
    for (uint32_t number = 0; number < count; ++number) {
        pipeline_.WriteMediaObject(batch_, descriptor, kObjectBytes);
        batch_.Write((number % kernel.columns * kernel.stepX & 0xFFFF) |
                     number / kernel.columns * kernel.stepY << 16);
    }
    batch_.Write(V6HDL::EndBatch());
    return batch_.Unlock();
}

} // namespace Media
