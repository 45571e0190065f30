#include "media/encode/kernels/kernel_batch.h"

#include "media/hw/common/pipeline_commands.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using namespace V6HDL;

constexpr uint32_t kBegun = 1;
constexpr uint32_t kFinished = 255;

// Whether a driver id says that the address goes through the global table.
bool IsGlobalAddress(uint32_t patchId) {
    return patchId & SPatchIds::kGlobalTable;
}

class CBatchWriter {
public:
    CBatchWriter(CCommandBuffer& commands, const MediaHwCaps& caps)
        : commands_(commands), ids_(caps.patchIds), usesPatches_(caps.IsVorn7_5()) {}

    void WriteBegin(const SGpuPlace& progress) {
        FlushAndWrite flush;
        flush.Set(flush.kRenderTargetCache, true);
        flush.Set(flush.kVorn6GlobalAddress, true);
        flush.Set(flush.kVorn7GlobalAddress, IsGlobalAddress(ids_.render.pipeControl));
        flush.Set(flush.kStall, commands_.GetDevice().IsSet(EAdapterFlag::StallOnUnpipelinedState));
        if (progress.resource.IsLive()) {
            flush.Set(flush.kPostSync, EPostSync::Data);
            flush.Set(flush.kLow, kBegun);
        }
        WriteAddressed(flush, progress, true, ids_.render.pipeControl);
    }

    void WriteCacheLayout(ECacheLayout layout) {
        if (layout == ECacheLayout::Unchanged || usesPatches_)
            return;
        const bool isApart = layout == ECacheLayout::ThreeReadParts;
        commands_.Write(SetRegister(0xB020, isApart ? 56 : 0x80040),
            SetRegister(0xB024, isApart ? 0xE0408 : 0), SetRegister(0xB010, 0x1730000));
    }

    void WriteHeapBases(const SMediaHeaps& heaps) {
        if (usesPatches_)
            PatchHeapBases(commands_, heaps, {EHeapForm::Encoder, ids_.render.plain});
        else
            Media::WriteHeapBases(commands_, heaps);
    }

    void WriteSurfaces(const CSurfaceRecords& surfaces) {
        if (usesPatches_)
            surfaces.WriteIntoTail(commands_);
        else
            surfaces.Stage(commands_);
    }

    void WriteJump(const SGpuPlace& list) {
        JumpToBatch jump;
        jump.Set(JumpToMediaBatch::kProcessAddress, !IsGlobalAddress(ids_.render.batchStart));
        WriteAddressed(jump, list, false, ids_.render.batchStart);
    }

    void WriteEnd(const SGpuPlace& progress) {
        constexpr Flag kGlobalAddress{0, 22};
        WriteMemoryWord store;
        store.Set(kGlobalAddress, IsGlobalAddress(ids_.render.store));
        store.Set(store.kValue, kFinished);
        if (progress.resource.IsLive())
            WriteAddressed(store, progress, true, ids_.render.store);
    }

private:
    template <class Command>
    void WriteAddressed(
        const Command& command, const SGpuPlace& place, bool isWritten, uint32_t patchId) {
        const uint32_t index =
            place.resource.IsLive() ? commands_.AddResource(place.resource, isWritten) : 0;
        if (!usesPatches_) {
            commands_.Write(MakeAddressRecord<Command>(index, place.offset, index && isWritten));
        } else if (index) {
            commands_.AddPatchLocation(
                index, place.offset, commands_.GetOffset() + 4 * Command::kAddress.word, patchId);
        }
        commands_.Write(command);
    }

    CCommandBuffer& commands_;
    const SPatchIds& ids_;
    const bool usesPatches_;
};

} // namespace

void WriteKernelBatch(CCommandBuffer& commands, const MediaHwCaps& caps,
    const MediaOsResource& heap, const MediaOsResource& kernels, const SKernelLaunch& launch) {
    CBatchWriter writer(commands, caps);
    writer.WriteBegin(launch.progress);
    writer.WriteCacheLayout(launch.cacheLayout);
    commands.Write(SelectMediaPipeline());
    writer.WriteHeapBases({.dynamic = &heap,
        .indirect = launch.indirectData.IsLive() ? &launch.indirectData : nullptr,
        .kernels = &kernels});
    commands.Write(launch.frontEnd,
        LoadMediaConstants(launch.constants.offset, launch.constants.size),
        LoadMediaDescriptors(EncodeHeap::kDescriptors + launch.kernel * EncodeDescriptor::kBytes,
            launch.descriptorCount * EncodeDescriptor::kBytes));
    if (const SCompanionThreads* companions = launch.companions) {
        writer.WriteSurfaces(companions->surfaces);
        commands.WriteBytes(companions->objects.data(), companions->objects.size_bytes());
    }
    writer.WriteSurfaces(launch.surfaces);

    if (const auto* list = std::get_if<SGpuPlace>(&launch.threads)) {
        writer.WriteJump(*list);
    } else if (const auto* walker = std::get_if<WalkBlocks>(&launch.threads)) {
        commands.Write(*walker);
        writer.WriteEnd(launch.progress);
    } else {
        commands.Write(BlockObject());
    }
}

} // namespace Media
