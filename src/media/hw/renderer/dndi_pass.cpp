#include "media/hw/renderer/dndi_pass.h"

#include <algorithm>

#include "platform/results.h"

namespace Media {

namespace {

constexpr uint32_t kBatchReserve = 128;
constexpr uint32_t kWorkload = 0x100;
// How large a command buffer is asked for when a frame doesn't fit into one.
constexpr uint32_t kLargerBuffer = 0x20000;

uint32_t CountBlocks(uint32_t pixels, uint32_t blockSize) {
    return (pixels + blockSize - 1) / blockSize;
}

} // namespace

HRESULT CDndiPass::Create(CMediaDevice& device, uint32_t largestKernel) {
    const uint32_t generation = device.GetGeneration();
    MediaStateHeapParams heap = MediaStateHeapParams::GetDefaults(generation);
    heap.isPersistent = true;
    heap.mediaStateCount = 10;
    heap.descriptorCount = 4;
    heap.constantBytes = 256;
    heap.kernelCount = 4;
    heap.kernelBytes = 20000;
    heap.kernelBlockBytes = 4096;
    MediaBindingTableSet::SSizes tables = {1, 32, 34};
    if (generation == Dovr3D::kGeneration5) {
        heap.tagAreaBytes = 2048;
        heap.kernelBytes = 65536;
        tables = {4, 32, 32};
    } else if (generation == Dovr3D::kGeneration5_75) {
        heap.threadCount = device.rendererKernelMode == 2 ? 48 : 72;
        tables = {1, 9, 21};
    }
    // The last submission keeps its kernel until another has followed, maybe with another kernel:
    // so there is room for two.
    heap.kernelBytes = std::max(heap.kernelBytes,
        2 * CountBlocks(largestKernel, heap.kernelBlockBytes) * heap.kernelBlockBytes);
    const HRESULT result = pipeline_.Create(device, heap, tables);
    pipeline_.constantUrbEntries = 1;
    pipeline_.constantUrbEntrySize = 16;
    return result;
}

bool CDndiPass::Begin(SMediaKernel& kernel, const SKernelParameters& parameters) {
    V6HDL::MediaWorkloadTag& tag = pipeline_.GetDevice().workloadTag;
    tag.Set(V6HDL::EWorkload::HighDefinitionProcessing, kWorkload);
    tag.submissionCount = 0;

    parameters_ = parameters;
    MediaStateHeap& heap = pipeline_.heap;
    if (parameters.threadLimit)
        heap.SetThreadCount(std::min(heap.GetThreadCount(), parameters.threadLimit));
    if (!pipeline_.BeginPass() || !heap.AssignMediaState())
        return false;
    table_ = pipeline_.bindingTables.AllocateBindingTable();
    descriptor_ = heap.AssignKernelDescriptor(
        heap.LoadKernel(parameters, kernel), -1, pipeline_.bindingTables.GetTableOffset(table_));
    return descriptor_ >= 0;
}

bool CDndiPass::BindMediaForm(const MediaOsSurface& surface, uint32_t entry) {
    return VpBindSurface(pipeline_.bindingTables, surface, table_, entry) >= 0;
}

bool CDndiPass::BindPlanes(const MediaOsSurface& surface, uint32_t entry, bool isWritten) {
    VpSurface frame = surface;
    frame.flags = VpSurface::kWidthInWords;
    if (isWritten)
        frame.flags |= VpSurface::kRenderTarget;
    return VpBindSurfacePlanes(pipeline_.bindingTables, frame, table_, entry) >= 0;
}

HRESULT CDndiPass::Run(const SObjects& objects, const VpSampleSet& samples) {
    if (samples.isStreamArray && FillBatch(objects, samples.keepsMediaObjects) >= 0)
        return pipeline_.SubmitBatch(batch_);
    return RunDirectly(objects);
}

uint32_t CDndiPass::CountObjects(const SObjects& objects) const {
    return CountBlocks(objects.width, parameters_.blockWidth) *
           CountBlocks(objects.height, parameters_.blockHeight);
}

void CDndiPass::WriteObject(
    V6HDL::CCommandWriter& writer, const SObjects& objects, uint32_t number) const {
    const uint32_t columns = CountBlocks(objects.width, parameters_.blockWidth);
    InlineData data = {number % columns * parameters_.blockWidth |
                       number / columns * parameters_.blockHeight << 16};
    objects.fill(data, number);
    pipeline_.WriteMediaObject(writer, descriptor_, objects.bytes);
    writer.WriteBytes(data.data(), objects.bytes - pipeline_.GetMediaObjectHeaderSize());
}

HRESULT CDndiPass::FillBatch(const SObjects& objects, bool mayKeep) {
    const SBatchKey key = {objects.width, objects.height, objects.bytes, parameters_.blockHeight,
        uint32_t(descriptor_)};
    if (mayKeep && key == batchKey_)
        return S_OK;
    batchKey_ = {};
    const uint32_t count = CountObjects(objects);
    if (batch_.Reserve(pipeline_.GetDevice(), count * objects.bytes + kBatchReserve) < 0 ||
        batch_.Lock() < 0)
        return E_FAIL;
    for (uint32_t number = 0; number < count; ++number)
        WriteObject(batch_, objects, number);
    batch_.Write(V6HDL::EndBatch());
    const HRESULT result = batch_.Unlock();
    if (result >= 0)
        batchKey_ = key;
    return result;
}

// All buffers of a pass carry the same tag.
HRESULT CDndiPass::RunDirectly(const SObjects& objects) {
    CCommandBuffer commands = OpenRendererCommands(pipeline_.GetDevice());
    const uint32_t count = CountObjects(objects);
    uint32_t submitted = 0;
    HRESULT result = S_OK;
    while (submitted < count && result >= 0) {
        pipeline_.WritePipelineCommands(commands);
        uint32_t number = submitted;
        do {
            WriteObject(commands, objects, number++);
        } while (number < count && commands.GetRemaining() >= objects.bytes);
        result = commands.Submit({.commandBuffer = number < count ? kLargerBuffer : 0});
        if (result >= 0)
            submitted = number;
    }
    if (submitted)
        pipeline_.heap.MarkSubmitted();
    return result;
}

} // namespace Media
