// The hardware interface's writers. Generation 5.75 names an allocation in the command itself, 6
// and 7 in a record before it, and 7.5 in a patch entry.
#include <algorithm>

#include "commands/vorn5_media.h"
#include "media/hw/common/hw_caps.h"
#include "media/hw/common/pipeline_commands.h"
#include "media/hw/interface/hw_interface.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;
using Dovr3D::kGeneration5_75, Dovr3D::kGeneration6, Dovr3D::kGeneration7, Dovr3D::kGeneration7_5;

namespace {

constexpr uint32_t kSlotBytes = sizeof(StagedSurface) + sizeof(SurfaceState);
constexpr uint32_t kRegisterBytes = 32;
constexpr SCacheConfig kVideoCacheConfig = {0x01730000, 0x00080040, 0};

enum ECacheRegister : uint32_t {
    kQueueRegister = 0xB010,
    kFirstPartitionRegister = 0xB020,
    kSecondPartitionRegister = 0xB024,
};

constexpr Flag kFlushesOnWrite{1, 7};
constexpr Flag kInvalidatesTranslations{1, 18};

uint32_t CountRegisters(uint32_t bytes) {
    return (bytes + kRegisterBytes - 1) / kRegisterBytes;
}

// Adds a patch entry for a word of the command that is written next.
void Patch(
    CCommandBuffer& commands, uint32_t word, uint32_t index, uint32_t offset, uint32_t kind) {
    commands.AddPatchLocation(index, offset, commands.GetOffset() + 4 * word, kind);
}

} // namespace

bool MediaHwInterface::UsesPatchEntries() const {
    return GetGeneration() == kGeneration7_5;
}

bool MediaHwInterface::RequireGeneration(
    CCommandWriter& commands, uint32_t first, uint32_t last) const {
    if (GetGeneration() < first || GetGeneration() > last)
        commands.Fail();
    return commands.Fits();
}

void MediaHwInterface::EmitMediaStateCommands(CCommandBuffer& commands) {
    if (!heap_.HasMediaState())
        return commands.Fail();
    AddStateHeapHeader(commands);
    if (GetGeneration() == kGeneration5_75) {
        return WriteVorn5Pipeline(commands, heap_, surfaces_, samplerTables_,
            {constantUrbEntries_, constantUrbEntrySize_});
    }
    AddSyncTagWrite(commands);
    AddPipelineSelect(commands);
    ProgramCacheConfig(commands, kVideoCacheConfig);
    AddStateBaseAddress(commands);
    AddSurfaceStates(commands);
    EmitVfeState(commands);
    EmitCurbeLoad(commands);
    EmitInterfaceDescriptorLoad(commands);
    samplerTables_.EmitChromaKeys(commands);
    samplerTables_.EmitPaletteLoads(commands);
}

void MediaHwInterface::AddStateHeapHeader(CCommandBuffer& commands) const {
    if (commands.IsEmpty()) {
        commands.WriteHeader(surfaces_.GetAreaSize(surfaces_.GetSizes().slots, kSlotBytes),
            {.isLargePicture = isLargeFrame_});
    }
}

void MediaHwInterface::AddSyncTagWrite(CCommandBuffer& commands) const {
    if (GetGeneration() == kGeneration5_75)
        return WriteVorn5Tag(commands, heap_);
    AddPipeControl(commands, heap_.GetResource(), 0, EPostSync::None, EFlushMode::WriteCaches);
    AddPipeControl(commands, heap_.GetResource(), 0, EPostSync::Data, EFlushMode::ReadCaches,
        heap_.GetCurrentTag());
}

void MediaHwInterface::AddPipelineSelect(CCommandBuffer& commands) const {
    commands.Write(groups_ ? SelectGroupPipeline::kHeader : SelectMediaPipeline::kHeader);
}

void MediaHwInterface::ProgramCacheConfig(
    CCommandBuffer& commands, const SCacheConfig& config) const {
    if (!configuresCaches_ || GetGeneration() < kGeneration7)
        return;
    AddLoadRegisterImm(commands, kFirstPartitionRegister, config.firstPartition);
    AddLoadRegisterImm(commands, kSecondPartitionRegister, config.secondPartition);
    AddLoadRegisterImm(commands, kQueueRegister, config.queue);
}

void MediaHwInterface::AddStateBaseAddress(CCommandBuffer& commands) const {
    if (!UsesPatchEntries())
        return WriteHeapBases(commands, heap_);
    const MediaOsResource& heap = heap_.GetResource();
    PatchHeapBases(commands, {&heap, &heap, &heap, &heap, true}, {EHeapForm::StateHeap});
}

void MediaHwInterface::AddSurfaceStates(CCommandBuffer& commands) const {
    if (UsesPatchEntries())
        surfaces_.WriteIntoTail(commands, 0);
    else
        surfaces_.Stage(commands);
}

void MediaHwInterface::EmitVfeState(CCommandBuffer& commands) const {
    constexpr int32_t kMostEntries = 32;
    constexpr int32_t kRoomOfDescriptors = 32;
    if (!RequireGeneration(commands, kGeneration6, kGeneration7_5))
        return;
    const int32_t constants =
        CountRegisters(std::max(frontEnd_.constantBytes, heap_.GetConstantBytesUsed()));
    const int32_t entrySize = std::max(CountRegisters(frontEnd_.entryBytes), 1u);
    const int32_t room = int32_t(limits_.urbSize) - constants - kRoomOfDescriptors;

    ConfigureMediaFrontEnd command;
    if (const uint32_t scratch = heap_.GetSettings().scratchBytesPerThread) {
        command.Set(command.kScratchSize, (scratch / 1024 - 1) & ~1u);
        command.Set(command.kScratch, heap_.GetScratchOffset());
    }
    command.Set(command.kMode, frontEnd_.mode);
    command.Set(command.kGroupMode, groups_.has_value());
    command.Set(command.kBypassGateway, groups_.has_value());
    command.Set(command.kUrbEntryCount, std::clamp(room / entrySize, 1, kMostEntries));
    command.Set(command.kLastThread, frontEnd_.threads - 1);
    command.Set(command.kConstantSpace, constants);
    command.Set(command.kUrbEntrySize, entrySize);
    command.Set(command.kScoreboard,
        scoreboard_.isEnabled || GetDevice().IsSet(EAdapterFlag::AlwaysUseScoreboard));
    if (scoreboard_.isEnabled) {
        command.Set(command.kScoreboardMask, scoreboard_.mask);
        command.Set(command.kScoreboardDoesNotStall, scoreboard_.doesNotStall);
        command.Set(command.kFirstDeltas, scoreboard_.deltas[0]);
        command.Set(command.kLastDeltas, scoreboard_.deltas[1]);
    }
    commands.Write(command);
}

void MediaHwInterface::EmitCurbeLoad(CCommandBuffer& commands) const {
    // Only the constants in use are loaded, as the front end may have no room for more. Without any
    // there is no command.
    const uint32_t bytes = heap_.GetConstantBytesUsed();
    if (RequireGeneration(commands, kGeneration6, kGeneration7_5) && bytes)
        commands.Write(LoadMediaConstants(heap_.GetConstantsOffset(), bytes));
}

void MediaHwInterface::EmitInterfaceDescriptorLoad(CCommandBuffer& commands) const {
    if (RequireGeneration(commands, kGeneration6, kGeneration7_5))
        commands.Write(
            LoadMediaDescriptors(heap_.GetDescriptorsOffset(), heap_.GetDescriptorsSize()));
}

void MediaHwInterface::EmitMediaObjectWalker(
    CCommandBuffer& commands, uint32_t descriptor, const WalkerLoops& loops) const {
    using enum EAdapterFlag;
    if (!RequireGeneration(commands, kGeneration6, kGeneration7))
        return;
    const CMediaDevice& device = GetDevice();
    WalkBlocks walker;
    walker.Set(walker.kDescriptor, descriptor);
    walker.Set(walker.kUsesScoreboard, scoreboard_.isEnabled);
    walker.Set(walker.kScoreboardMask, scoreboard_.mask);
    if (device.IsSet(HalfConfiguration) || device.IsSet(OneSlice))
        walker.Set(walker.kOneSlice, true);
    else if (device.IsSet(FullConfiguration) || device.IsSet(TwoSlices))
        walker.Set(walker.kTwoSlices, true);
    else
        walker.Set(walker.kFourSlices, device.IsSet(FourSlices));
    std::ranges::copy(loops, walker.words + walker.kFirstLoopWord);
    // The walker command is followed by one more word, which the GPU runs as an idle command.
    commands.Write(walker, loops[6] & 0xFFFF);
}

void MediaHwInterface::EmitGpgpuWalker(CCommandBuffer& commands, uint32_t descriptor) const {
    if (!groups_ || !RequireGeneration(commands, kGeneration7, kGeneration7))
        return commands.Fail();
    WalkGroups walker;
    walker.Set(walker.kDescriptor, descriptor);
    walker.Set(walker.kWidthCode, 1);
    walker.Set(walker.LastThread(0), groups_->width * groups_->height - 1);
    walker.Set(walker.GroupCount(0), groups_->across);
    walker.Set(walker.GroupCount(1), groups_->down);
    walker.Set(walker.GroupCount(2), 1);
    walker.Set(walker.kRightMask, ~0u);
    walker.Set(walker.kBottomMask, ~0u);
    commands.Write(walker);
}

void MediaHwInterface::EmitMediaStateFlush(
    CCommandBuffer& commands, bool noPreemption, bool watermark, uint32_t descriptor) const {
    FlushMediaState flush;
    flush.Set(flush.kNoPreemption, noPreemption);
    flush.Set(flush.kWatermark, watermark);
    flush.Set(flush.kDescriptor, descriptor);
    if (RequireGeneration(commands, kGeneration7, kGeneration7))
        commands.Write(flush);
}

void MediaHwInterface::AddPipeControl(CCommandBuffer& commands, const MediaOsResource& target,
    uint32_t offset, EPostSync postSync, EFlushMode mode, uint32_t value) const {
    if (!RequireGeneration(commands, kGeneration6, kGeneration7_5))
        return;
    const bool writes = postSync != EPostSync::None;
    const uint32_t index = commands.AddResource(target, writes);
    FlushAndWrite flush;
    if (mode == EFlushMode::WriteCaches) {
        flush.Set(flush.kRenderTargetCache, true);
        flush.Set(flush.kDataPortCache, GetGeneration() == kGeneration7);
    } else if (mode == EFlushMode::ReadCaches) {
        InvalidateReadCaches(flush);
    }
    flush.Set(flush.kStall, writes || mode == EFlushMode::WriteCaches || UsesPatchEntries());
    flush.Set(flush.kPostSync, postSync);
    flush.Set(flush.kLow, value);
    if (UsesPatchEntries()) {
        flush.Set(flush.kVorn7GlobalAddress, patchKinds_.flush & SPatchIds::kGlobalTable);
        Patch(commands, flush.kAddress.word, index, offset, patchKinds_.flush);
    } else {
        flush.words[flush.kAddress.word] = index << (GetGeneration() == kGeneration7 ? 2 : 3);
        commands.Write(MakeAddressRecord<FlushAndWrite>(index, offset, writes));
    }
    commands.Write(flush);
}

void MediaHwInterface::AddBatchBufferStart(
    CCommandBuffer& commands, const CBatchBuffer& batch) const {
    if (!UsesPatchEntries())
        return WriteJump(commands, batch.GetResource());
    JumpToMediaBatch jump;
    jump.Set(jump.kProcessAddress, !(patchKinds_.jump & SPatchIds::kGlobalTable));
    Patch(commands, jump.kAddress.word, commands.AddResource(batch.GetResource(), false), 0,
        patchKinds_.jump);
    commands.Write(jump);
}

void MediaHwInterface::AddStoreRegisterMem(
    CCommandBuffer& commands, const MediaOsResource& target, uint32_t reg, uint32_t offset) const {
    if (!UsesPatchEntries())
        return WriteRegisterStore(commands, target, reg, offset);
    const SaveMediaRegister store(reg, 0);
    Patch(commands, store.kAddress.word, commands.AddResource(target, true), offset,
        patchKinds_.registerStore);
    commands.Write(store);
}

void MediaHwInterface::AddStoreDataImm(
    CCommandBuffer& commands, const MediaOsResource& target, uint32_t value) const {
    if (!RequireGeneration(commands, kGeneration6, kGeneration7))
        return;
    WriteMemoryWord store;
    store.Set(store.kAllocation, commands.AddResource(target, true));
    store.Set(store.kValue, value);
    commands.Write(store);
}

void MediaHwInterface::AddLoadRegisterImm(
    CCommandBuffer& commands, uint32_t reg, uint32_t value) const {
    if (RequireGeneration(commands, kGeneration6, kGeneration7_5))
        commands.Write(SetRegister(reg, value));
}

void MediaHwInterface::AddPrivateStateCommand(CCommandBuffer& commands, const CBatchBuffer& batch,
    uint32_t offsetInBatch, const MediaOsResource& target, uint32_t offset, bool isForFlush) const {
    static_assert(FlushAndWrite::kAddress.word == WriteMemoryWord::kAddress.word);
    BatchPatchRecord record;
    record.Set(record.kBatch, commands.AddResource(batch.GetResource(), true));
    record.Set(record.kOffsetInBatch, offsetInBatch + 4 * FlushAndWrite::kAddress.word);
    record.Set(record.kAllocation, commands.AddResource(target, true));
    record.Set(record.kOffset, offset);
    record.Set(record.kForFlush, isForFlush);
    record.Set(record.kGlobalAddress, isForFlush);
    commands.Write(record);
    AddStoreDataImm(commands, batch.GetResource(), 0);
}

uint32_t MediaHwInterface::GetMediaObjectHeaderSize() const {
    return Media::GetMediaObjectHeaderSize(GetGeneration());
}

void MediaHwInterface::WriteMediaObject(
    CCommandWriter& batch, uint32_t descriptor, uint32_t bytes) const {
    WriteMediaObjectHeader(batch, GetGeneration(), descriptor, bytes);
}

uint32_t MediaHwInterface::GetMediaObjectSize(bool hasExtraData) const {
    return GetMediaObjectHeaderSize() + (hasExtraData ? 96 : 64);
}

void MediaHwInterface::WritePipeControl(CCommandWriter& batch, const SBatchFlush& request) const {
    FlushAndWrite flush;
    flush.Set(flush.kStateCache, request.stateCache);
    flush.Set(flush.kConstantCache, request.constantCache);
    flush.Set(flush.kVertexCache, request.vertexCache);
    flush.Set(flush.kInstructionCache, request.instructionCache);
    flush.Set(flush.kRenderTargetCache, request.renderTargetCache);
    flush.Set(flush.kStall, request.stalls);
    flush.Set(kInvalidatesTranslations, request.translations);
    flush.Set(flush.kPostSync, request.postSync);
    flush.Set(flush.kLow, request.value);
    const bool isVorn7 = GetGeneration() == kGeneration7;
    flush.Set(flush.kDataPortCache, isVorn7);
    flush.Set(kFlushesOnWrite, isVorn7);
    flush.Set(flush.kVorn6GlobalAddress, !isVorn7);
    if (RequireGeneration(batch, kGeneration6, kGeneration7))
        batch.Write(flush);
}

void MediaHwInterface::WriteStoreData(CCommandWriter& batch, uint32_t value) const {
    WriteMemoryWord store;
    store.Set(store.kValue, value);
    if (RequireGeneration(batch, kGeneration6, kGeneration7))
        batch.Write(store);
}

void MediaHwInterface::WriteStoreDataSequence(CCommandBuffer& commands, CBatchBuffer& batch) const {
    constexpr uint32_t kFirstOffset = 16;
    for (uint32_t index = 0; index < kStoreDataSequenceBytes / sizeof(WriteMemoryWord); ++index) {
        AddPrivateStateCommand(commands, batch, batch.GetOffset(), heap_.GetResource(),
            kFirstOffset + 4 * index, false);
        WriteStoreData(batch, index + 1);
    }
}

} // namespace Media
