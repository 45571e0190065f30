#include "media/vp/process/pipeline_commands.h"

#include "commands/sampler_tables.h"
#include "media/hw/common/measurement_registers.h"
#include "media/hw/common/pipeline_commands.h"
#include "media/vp/process/frame_statistics.h"
#include "media/vp/process/slot_state.h"
#include "services/adapter_flag.h"

namespace Media {

using namespace V6HDL;

namespace {

constexpr uint32_t kCacheLine = 64;
// Surface states lie behind the binding table. Their places are counted in units of 32 bytes.
constexpr uint32_t kFirstStateUnit = 4;
constexpr uint32_t kUnit = StagedTable::kOffsetUnit;

constexpr uint32_t kMeasurementRegistersOfVorn5 = 0x14000;

bool IsSet(const CCommandBuffer& commands, EAdapterFlag flag) {
    return commands.GetDevice().IsSet(flag);
}

bool IsVorn5(const CCommandBuffer& commands) {
    return commands.GetDevice().GetGeneration() < Dovr3D::kGeneration6;
}

uint32_t GetConstantsOffset(const SPipelineSetup& setup) {
    return kSlotConstantsOffset + setup.constantBlock * sizeof(VpKernelConstants);
}

void SelectPipeline(CCommandBuffer& commands, const SPipelineSetup& setup) {
    commands.Write(SelectMediaPipeline());
    if (IsSet(commands, EAdapterFlag::MediaNeedsPipelinedState))
        commands.Write(Vorn5::PointToFixedStates(setup.slotBuffer.width - kCacheLine));
}

void WritePalette(CCommandBuffer& commands, const VpPalette& palette) {
    commands.Write(
        PipelineCommand<LoadPalette0::kHeader / 0x10000, 1 + VpPalette().size(), 1>(), palette);
}

// ---- Before generation 6

void StageSurfacesOfVorn5(CCommandBuffer& commands, const VpBindingBlock& surfaces) {
    // The kernel-mode driver wants this table in the command's first word, unlike the tables of
    // other renderers.
    Vorn5::StagedTable table;
    table.Set(table.kEntryCount, surfaces.kEntryCount);
    std::swap(table.words[1], table.words[table.kEntryCount.word]);
    commands.Write(table);
    for (uint32_t entry = 0; entry < surfaces.kEntryCount; ++entry) {
        const SBoundPlane* plane = surfaces.Find(entry);
        StagedBinding binding;
        binding.Set(binding.kOffsetInUnits, kFirstStateUnit + entry);
        binding.Set(binding.kValid, plane);
        binding.Set(binding.kHasState, plane);
        binding.Set(binding.kMediaForm, plane && plane->isMediaForm);
        commands.Write(binding);
    }
    for (uint32_t entry = 0; entry < surfaces.kEntryCount; ++entry) {
        if (const SBoundPlane* plane = surfaces.Find(entry))
            StagePlaneOfVorn5(commands, *plane);
    }
}

void WriteSetupOfVorn5(
    CCommandBuffer& commands, const MediaHwCaps& caps, const SPipelineSetup& setup) {
    constexpr uint32_t kUrbFences = 0x10038000;
    const uint32_t index = commands.AddResource(setup.slotBuffer, false);
    if (caps.IsVorn5_75())
        commands.Write(Vorn5::SetHeapBases<8>(index, false));
    else
        commands.Write(Vorn5::SetHeapBases<6>(index, false));
    SelectPipeline(commands, setup);
    commands.Write(Vorn5::FlushStateCache());

    // PartitionUrb must not cross a cache line.
    Vorn5::PartitionUrb partition;
    partition.words[2] = kUrbFences;
    if (const uint32_t left = kCacheLine - commands.GetOffset() % kCacheLine;
        left < sizeof partition)
        commands.WriteZeros(left);
    commands.Write(partition);

    StageSurfacesOfVorn5(commands, setup.surfaces);
    Vorn5::PointToFrontEnd frontEnd;
    frontEnd.Set(frontEnd.kState, setup.descriptorSet * sizeof(VpSlotStateBuffer::SFrontEnd));
    constexpr Vorn5::ReserveConstantUrb kConstantUrb(1, 16);
    commands.Write(frontEnd, kConstantUrb);
    if (IsSet(commands, EAdapterFlag::RepeatConstantUrbState))
        commands.Write(kConstantUrb);
    WritePalette(commands, setup.palette);
    commands.Write(Vorn5::LoadConstants(GetConstantsOffset(setup), sizeof(VpKernelConstants)));
}

// ---- From generation 6 on

FlushAndWrite MakeFlush() {
    FlushAndWrite flush;
    flush.Set(flush.kRenderTargetCache, true);
    flush.Set(flush.kVorn6GlobalAddress, true);
    return flush;
}

void WriteStall(CCommandBuffer& commands, bool invalidatesCaches) {
    FlushAndWrite flush = MakeFlush();
    flush.Set(flush.kStall, true);
    if (invalidatesCaches)
        InvalidateReadCaches(flush);
    commands.Write(AddressRecord::For<FlushAndWrite>(), flush);
}

void StageSurfaces(CCommandBuffer& commands, const VpBindingBlock& surfaces) {
    StageTableOfStates(commands, 0, surfaces.kEntryCount, kFirstStateUnit * kUnit);
    for (uint32_t entry = 0; entry < surfaces.kEntryCount; ++entry) {
        if (const SBoundPlane* plane = surfaces.Find(entry))
            StagePlane(commands, *plane, (kFirstStateUnit + entry) * kUnit);
    }
}

void WriteSetupOfVorn6(
    CCommandBuffer& commands, const MediaHwCaps& caps, const SPipelineSetup& setup) {
    const bool stalls = IsSet(commands, EAdapterFlag::StallOnUnpipelinedState);
    if (stalls)
        WriteStall(commands, false);
    const MediaOsResource& slot = setup.slotBuffer;
    const SMediaHeaps heaps{.general = &slot, .dynamic = &slot, .kernels = &slot};
    if (caps.IsVorn7_5())
        PatchHeapBases(commands, heaps, {EHeapForm::Video, caps.patchIds.render.plain});
    else
        WriteHeapBases(commands, heaps);
    SelectPipeline(commands, setup);
    WriteStall(commands, true);
    StageSurfaces(commands, setup.surfaces);

    ConfigureMediaFrontEnd frontEnd;
    frontEnd.Set(frontEnd.kLastThread, setup.lastThread);
    frontEnd.Set(frontEnd.kUrbEntryCount, 64);
    frontEnd.Set(frontEnd.kUrbEntrySize, 2);
    frontEnd.Set(frontEnd.kConstantSpace, 16);
    frontEnd.Set(frontEnd.kScoreboard, IsSet(commands, EAdapterFlag::AlwaysUseScoreboard));
    commands.Write(frontEnd,
        LoadMediaConstants(GetConstantsOffset(setup), sizeof(VpKernelConstants)),
        LoadMediaDescriptors(
            kSlotDescriptorsOffset + setup.descriptorSet * sizeof(VpSlotStateBuffer::Descriptor),
            caps.interfaceDescriptorSize));
    if (stalls)
        WriteStall(commands, false);
    WritePalette(commands, setup.palette);
}

void SaveRegisters(
    CCommandBuffer& commands, uint32_t index, uint32_t offset, uint32_t first, uint32_t count) {
    for (uint32_t step = 0; step < count * sizeof(uint32_t); step += sizeof(uint32_t)) {
        commands.Write(AddressRecord::For<SaveMediaRegister>(index, offset + step),
            SaveMediaRegister(first + step, 0));
    }
}

} // namespace

void VpWritePipelineSetup(
    CCommandBuffer& commands, const MediaHwCaps& caps, const SPipelineSetup& setup) {
    if (caps.IsAtLeastVorn6())
        WriteSetupOfVorn6(commands, caps, setup);
    else
        WriteSetupOfVorn5(commands, caps, setup);
}

void VpWriteBatchBufferStart(CCommandBuffer& commands, const MediaOsResource& batch) {
    const uint32_t index = commands.AddResource(batch, true);
    JumpToMediaBatch jump;
    if (IsVorn5(commands))
        jump.Set(jump.kAllocation, index);
    else
        commands.Write(AddressRecord::For<JumpToBatch>(index));
    commands.Write(jump);
}

void VpWriteStatisticsReadback(CCommandBuffer& commands, const MediaOsResource& target,
    uint32_t offset, uint32_t index, uint32_t sampleCount) {
    constexpr uint32_t kCount = Measurement::kCount;
    const uint32_t registers = offset + offsetof(SStoredStatistics, registers);
    if (IsVorn5(commands)) {
        for (uint32_t number = 0; number < kCount; ++number)
            WriteRegisterStore(commands, target, kMeasurementRegistersOfVorn5 + 16 * number,
                registers + 4 * number);
        return;
    }
    const uint32_t allocation = commands.AddResource(target, true);
    SaveRegisters(commands, allocation, registers, kMeasurementRegisters, kCount);
    FlushAndWrite flush = MakeFlush();
    flush.Set(flush.kPostSync, EPostSync::Data);
    flush.Set(flush.kLow, index);
    flush.Set(flush.kHigh, sampleCount);
    commands.Write(MakeAddressRecord<FlushAndWrite>(allocation, offset, true), flush);
}

void VpWriteHistogramReadback(CCommandBuffer& commands, const MediaOsResource& target) {
    const uint32_t allocation = commands.AddResource(target, true);
    SaveRegisters(commands, allocation, 0, kHistogramSumRegisters, kHistogramSumCount);
    SaveRegisters(commands, allocation, kHistogramSumCount * sizeof(uint32_t),
        kHistogramBinRegisters, LumaHistogram().size() - kHistogramSumCount);
}

} // namespace Media
