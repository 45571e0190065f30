#include "media/hw/renderer/pipeline_record.h"

#include <bit>

#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

CCommandBuffer OpenRendererCommands(CMediaDevice& device) {
    return {device, D3d::kMainSlot, D3d::ECommandBufferClient::VideoProcessing};
}

void MediaHw_WriteVpCommandBufferHeader(
    CCommandBuffer& commands, uint32_t surfaceAreaSize, bool isLargeFrame) {
    MediaCommandBufferHeader header;
    header.Set(header.kTailKiB, surfaceAreaSize >> 10);
    header.Set(header.kLargePicture, isLargeFrame);
    header.Set(header.kWorkloadTag, std::bit_cast<uint32_t>(commands.GetDevice().workloadTag));
    commands.Write(header);
    commands.ReserveTail(surfaceAreaSize);
}

HRESULT MediaPipelineRecord::Create(CMediaDevice& device, const MediaStateHeapParams& heapParams,
    MediaBindingTableSet::SSizes tableSizes) {
    device_ = &device;
    const bool isVorn5 = device.GetGeneration() == Dovr3D::kGeneration5;
    constantUrbEntries = isVorn5 ? 3 : 1;
    constantUrbEntrySize = isVorn5 ? 2 : 3;
    return bindingTables.Create(tableSizes.Clamped()) ? heap.Create(device, heapParams)
                                                      : E_OUTOFMEMORY;
}

bool MediaPipelineRecord::BeginPass() {
    bindingTables.Reset();
    samplerTables.Reset();
    return heap.Lock();
}

int32_t MediaPipelineRecord::LoadPalette(
    const SPaletteData& data, EColourConversion mode, int32_t palette) {
    const bool lacksMode =
        device_->GetGeneration() == Dovr3D::kGeneration5 && mode > EColourConversion::Bt709ToRgb;
    if (data.entries.size() > kPaletteEntryCount ||
        (lacksMode && palette != CSamplerTables::kReservePalette) ||
        (palette >= 0 && !samplerTables.IsPaletteTaken(palette)))
        return -1;
    const int32_t loaded = samplerTables.LoadPalette(data, mode, palette);
    if (loaded >= 0 && palette != CSamplerTables::kReservePalette)
        samplerTables.SetPaletteEntryCount(loaded, data.entries.size());
    return loaded;
}

void MediaPipelineRecord::WritePipelineCommands(CCommandBuffer& commands) const {
    if (!heap.HasMediaState())
        return commands.Fail();
    const uint32_t generation = device_->GetGeneration();
    if (commands.IsEmpty()) {
        const uint32_t slotBytes = generation == Dovr3D::kGeneration5_75 ? 64 : 32;
        MediaHw_WriteVpCommandBufferHeader(commands,
            bindingTables.GetAreaSize(bindingTables.GetSlotsUsed(), slotBytes), isLargeFrame);
    }
    if (generation >= Dovr3D::kGeneration6)
        return WriteVorn6Commands(commands);
    WriteVorn5Pipeline(
        commands, heap, bindingTables, samplerTables, {constantUrbEntries, constantUrbEntrySize});
}

void MediaPipelineRecord::WriteVorn6Commands(CCommandBuffer& commands) const {
    constexpr uint32_t kUrbEntries = 32;
    constexpr uint32_t kUrbEntrySize = 8;
    const uint32_t index = commands.AddResource(heap.GetResource(), true);
    FlushAndWrite flush;
    InvalidateReadCaches(flush);
    flush.Set(flush.kRenderTargetCache, true);
    flush.Set(flush.kStall, true);
    flush.Set(flush.kPostSync, EPostSync::Data);
    flush.Set(flush.kAddress, index * 8);
    flush.Set(flush.kLow, heap.GetCurrentTag());
    commands.Write(MakeAddressRecord<FlushAndWrite>(index, 0, true), flush, SelectMediaPipeline());
    WriteHeapBases(commands, heap);
    bindingTables.Stage(commands);

    ConfigureMediaFrontEnd frontEnd;
    frontEnd.Set(frontEnd.kUrbEntryCount, kUrbEntries);
    frontEnd.Set(frontEnd.kUrbEntrySize, kUrbEntrySize);
    frontEnd.Set(frontEnd.kLastThread, heap.GetThreadCount() - 1);
    frontEnd.Set(frontEnd.kConstantSpace, heap.GetConstantBytesUsed() / 32);
    frontEnd.Set(frontEnd.kScoreboard, device_->IsSet(EAdapterFlag::AlwaysUseScoreboard));
    commands.Write(frontEnd,
        LoadMediaConstants(heap.GetConstantsOffset(), heap.GetConstantBytesUsed()),
        LoadMediaDescriptors(heap.GetDescriptorsOffset(), heap.GetDescriptorsSize()));
    samplerTables.EmitChromaKeys(commands);
    samplerTables.EmitPaletteLoads(commands);
}

void MediaPipelineRecord::WriteMediaObject(
    CCommandWriter& writer, uint32_t descriptor, uint32_t bytes) const {
    WriteMediaObjectHeader(writer, device_->GetGeneration(), descriptor, bytes);
}

uint32_t MediaPipelineRecord::GetMediaObjectHeaderSize() const {
    return Media::GetMediaObjectHeaderSize(device_->GetGeneration());
}

HRESULT MediaPipelineRecord::SubmitBatch(CBatchBuffer& batch) {
    CCommandBuffer commands = OpenRendererCommands(*device_);
    WritePipelineCommands(commands);
    WriteJump(commands, batch.GetResource());
    const HRESULT result = commands.Submit();
    if (result >= 0)
        batch.MarkSubmitted(heap.MarkSubmitted());
    return result;
}

} // namespace Media
