// Runs kernels on the media pipeline, for a video processor's hardware context and for a kernel
// device, on generations 5.75 to 7.5. It owns a state heap, binding tables and sampler tables. A
// pass is
//
//   hw.AssignMediaState();                 // also empties tables, palettes and keys
//   table = hw.AllocBindingTable();        hw.BindSurface(surface, request, table, 0);
//   kernel = hw.GetStateHeap().LoadKernel(parameters, code);
//   constants = hw.GetStateHeap().AddCurbeData(bytes);
//   descriptor = hw.AddInterfaceDescriptor(kernel, table, constants, bytes.size());
//   hw.SetupSamplerStates(descriptor, samplers);
//   hw.SubmitMediaCommands(&batch);        // of media objects for that descriptor
//
// Nothing needs registering: each writer names its allocations in the batch that it writes to. A
// writer that fails, also for a command that the generation lacks, fails the command buffer.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "commands/media_pipeline.h"
#include "media/hw/common/batch_buffer.h"
#include "media/hw/common/binding_table_set.h"
#include "media/hw/common/sampler_tables.h"
#include "media/hw/common/state_heap.h"
#include "media/hw/interface/hw_limits.h"
#include "media/hw/interface/samplers.h"
#include "media/hw/interface/surface_planes.h"
#include "media/hw/interface/vebox_buffers.h"
#include "media/os/os_interface.h"

namespace Media {

struct SMediaHwSettings {
    // The sizes of the state heap. Its threads, auxiliary block and URB are set by the generation,
    // whatever stands here.
    SStateHeapSettings heap{};
    MediaBindingTableSet::SSizes surfaces{.tables = 1, .slots = 16, .entries = 40};
};

struct SScoreboard {
    bool isEnabled = false;
    bool doesNotStall = false;
    uint8_t mask = 0;
    std::array<uint32_t, 2> deltas{};
};

// The words of the walker command from the loops' counts to the global inner unit, with two 16-bit
// values in each.
using WalkerLoops = std::array<uint32_t, V6HDL::WalkBlocks::kLoopWordCount>;

struct SThreadGroups {
    uint32_t width = 1; // in threads
    uint32_t height = 1;
    uint32_t across = 1; // in groups
    uint32_t down = 1;
    uint32_t sharedMemory = 0; // in granules
};

enum class EFlushMode { None, WriteCaches, ReadCaches };

// Which caches a flush in a second-level batch writes back or empties, and whether it waits.
struct SBatchFlush {
    bool stateCache = false;
    bool constantCache = false;
    bool vertexCache = false;
    bool instructionCache = false;
    bool renderTargetCache = false;
    bool stalls = false;
    bool translations = false;
    V6HDL::EPostSync postSync = V6HDL::EPostSync::None;
    uint32_t value = 0;
};

struct SCacheConfig {
    uint32_t queue;
    uint32_t firstPartition;
    uint32_t secondPartition;
};

// What the kernel-mode driver leaves in a status slot behind a batch. Nobody here has seen it: the
// statistics are taken to lie where they do in the records that the GPU stores.
struct MediaStatusEntry {
    uint32_t isComplete;
    uint32_t unused4;
    std::array<uint32_t, 13> statistics;
    uint32_t unused60;
    std::array<uint32_t, 64> histogram;
};

class MediaHwInterface {
public:
    explicit MediaHwInterface(MediaOsInterface& os) : os_(os) {}

    // E_FAIL for an unknown generation or model.
    HRESULT Initialize(const SMediaHwSettings& settings = {});

    MediaOsInterface& GetOsInterface() const { return os_; }
    CMediaDevice& GetDevice() const { return os_.GetDevice(); }
    uint32_t GetGeneration() const { return GetDevice().GetGeneration(); }
    const SMediaLimits& GetLimits() const { return limits_; }
    CStateHeap& GetStateHeap() { return heap_; }
    CSamplerTables& GetSamplerTables() { return samplerTables_; }
    // The tables of the enhancement engine; null before generation 7.5.
    CVeboxStateBuffers* GetVebox() { return vebox_ ? &*vebox_ : nullptr; }

    // ---- A pass

    // Takes the next media state. False when the GPU holds on to it for a second.
    bool AssignMediaState();
    void ResetSurfaceStateHeap() { surfaces_.Reset(); }
    // Takes a new binding table, and answers its number, or -1 when there is none left.
    int32_t AllocBindingTable() { return surfaces_.AllocateBindingTable(); }
    HRESULT SetupSurfaceStates(
        const SMediaSurface& surface, const SSurfaceRequest& request, SSurfacePlanes& planes);
    // Makes a state for the buffer's first `size` bytes, and answers its slot, or -1.
    int32_t SetupBufferSurfaceState(
        const MediaOsResource& buffer, uint32_t size, bool isWritten, uint32_t memoryControl = 0);
    HRESULT SetBindingTableEntry(uint32_t table, uint32_t entry, uint32_t slot);
    // Makes a surface's states and enters them into the table at once; planes take the entries from
    // `entry` on.
    HRESULT BindSurface(const SMediaSurface& surface, const SSurfaceRequest& request,
        uint32_t table, uint32_t entry, SSurfacePlanes* planes = nullptr);
    // No caller reaches this.
    HRESULT BindBufferSurface(const MediaOsResource& buffer, uint32_t size, bool isWritten,
        uint32_t table, uint32_t entry);
    uint32_t GetDefaultMemoryControl() const;

    // Adds a kernel's interface descriptor, and answers its number or -1. The constants' offset and
    // length are in bytes, and lie among the constants added so far.
    int32_t AddInterfaceDescriptor(
        uint32_t kernelEntry, uint32_t table, int32_t constantOffset, uint32_t constantLength);
    // Resets the descriptor's samplers, then sets one for each element.
    HRESULT SetupSamplerStates(uint32_t descriptor, std::span<const SamplerParameters> samplers);
    HRESULT SetSamplerStateByKind(
        uint32_t descriptor, uint32_t sampler, const SamplerParameters& parameters);
    // Sets the table of the scaler's samplers 4, 8 and 12. To be called after the samplers are set.
    HRESULT SetSamplerIndirectState(uint32_t descriptor, uint32_t scaler, const AvsState& table);

    // Sets up the media front end. 0 threads mean as many as the hardware has. Sizes are in bytes.
    void SetVfeParameters(uint32_t mode, uint32_t threads, uint32_t constants, uint32_t entrySize);
    void SetUrbParameters(uint32_t entryCount, uint32_t entrySize); // No caller reaches this.
    // The scoreboard, the thread groups and the two switches below hold until they are set again.
    // With thread groups, descriptors and the front end are set up for groups.
    void SetScoreboard(const SScoreboard& scoreboard) { scoreboard_ = scoreboard; }
    void SetThreadGroups(const std::optional<SThreadGroups>& groups) { groups_ = groups; }
    void SetLargeFrame(bool isLarge) { isLargeFrame_ = isLarge; }
    void EnableCacheConfig(bool isEnabled) { configuresCaches_ = isEnabled; }

    // Writes the state commands and a jump to the batch, if there is one, and submits them.
    HRESULT SubmitMediaCommands(CBatchBuffer* batch);
    // Submits commands that the caller has written. The media state and the batch become busy.
    HRESULT Submit(CCommandBuffer& commands, CBatchBuffer* batch = nullptr);

    // ---- Writers into a command buffer

    // Writes all that media objects need before them. The writers below are its steps.
    void EmitMediaStateCommands(CCommandBuffer& commands);
    // The header goes only into an empty buffer.
    void AddStateHeapHeader(CCommandBuffer& commands) const;
    void AddSyncTagWrite(CCommandBuffer& commands) const;
    void AddPipelineSelect(CCommandBuffer& commands) const;
    void ProgramCacheConfig(CCommandBuffer& commands, const SCacheConfig& config) const;
    static constexpr SCacheConfig kDefaultCacheConfig = {0x00730000, 0x010000A1, 0x00040810};
    void AddStateBaseAddress(CCommandBuffer& commands) const;
    void AddSurfaceStates(CCommandBuffer& commands) const;
    void EmitVfeState(CCommandBuffer& commands) const;
    void EmitCurbeLoad(CCommandBuffer& commands) const;
    void EmitInterfaceDescriptorLoad(CCommandBuffer& commands) const;

    void EmitMediaObjectWalker(
        CCommandBuffer& commands, uint32_t descriptor, const WalkerLoops& loops) const;
    void EmitGpgpuWalker(CCommandBuffer& commands, uint32_t descriptor) const;
    // No caller reaches this.
    void EmitMediaStateFlush(
        CCommandBuffer& commands, bool noPreemption, bool watermark, uint32_t descriptor) const;
    void AddPipeControl(CCommandBuffer& commands, const MediaOsResource& target, uint32_t offset,
        V6HDL::EPostSync postSync, EFlushMode mode, uint32_t value = 0) const;
    void AddBatchBufferStart(CCommandBuffer& commands, const CBatchBuffer& batch) const;
    void AddStoreRegisterMem(CCommandBuffer& commands, const MediaOsResource& target, uint32_t reg,
        uint32_t offset) const;
    // Has the GPU store the value into the first word of the target.
    void AddStoreDataImm(
        CCommandBuffer& commands, const MediaOsResource& target, uint32_t value) const;
    void AddLoadRegisterImm(CCommandBuffer& commands, uint32_t reg, uint32_t value) const;
    // Puts the target's address into a command that a second-level batch has at `offsetInBatch`: a
    // flush or a store.
    void AddPrivateStateCommand(CCommandBuffer& commands, const CBatchBuffer& batch,
        uint32_t offsetInBatch, const MediaOsResource& target, uint32_t offset,
        bool isForFlush) const;

    // ---- Writers into a second-level batch. To step over a command that stands there already,
    // Skip its size.

    // A media object's header has 24 bytes, 16 on generation 5.75. The caller's inline data follows
    // and counts in `bytes`.
    uint32_t GetMediaObjectHeaderSize() const;
    void WriteMediaObject(V6HDL::CCommandWriter& batch, uint32_t descriptor, uint32_t bytes) const;
    // The size of a media object with 64 bytes of inline data, or with 32 more.
    uint32_t GetMediaObjectSize(bool hasExtraData) const; // No caller reaches this.
    void WritePipeControl(V6HDL::CCommandWriter& batch, const SBatchFlush& flush) const;
    void WriteStoreData(V6HDL::CCommandWriter& batch, uint32_t value) const;
    // Writes eight stores into the tag area, whose addresses come through the command buffer. No
    // caller reaches this.
    void WriteStoreDataSequence(CCommandBuffer& commands, CBatchBuffer& batch) const;
    static constexpr uint32_t kStoreDataSequenceBytes = 8 * sizeof(V6HDL::WriteMemoryWord);
    static uint32_t GetStoreDataSequenceSize(uint32_t count) { return 80 * count; }

    // ---- What else differs by generation

    // The mode in which the deinterlacer walks over the surface by itself; 0 when it may not.
    uint32_t GetVdiMode(
        const SMediaSurface& surface, bool needsEightRows, bool needsFourRows) const;
    bool HasStatusSlot() const;
    // Waits 300 ms at most for the slot's entry, and takes it. No caller reaches this: the GPU
    // stores what is wanted of it behind each batch.
    HRESULT GetStatusReport(MediaStatusEntry& report) const;
    static uint64_t ConvertTicksToTime(uint64_t ticks) { return 80 * ticks; }

private:
    // What patch entries tell of the command that they belong to.
    struct SPatchKinds {
        uint32_t flush = 0;
        uint32_t jump = 0;
        uint32_t registerStore = 0;
    };
    struct SFrontEnd {
        uint32_t mode = 0;
        uint32_t threads = 0;
        uint32_t constantBytes = 0;
        uint32_t entryBytes = 0;
    };

    bool UsesPatchEntries() const;
    bool RequireGeneration(V6HDL::CCommandWriter& commands, uint32_t first, uint32_t last) const;

    MediaOsInterface& os_;
    SMediaLimits limits_;
    CStateHeap heap_;
    MediaBindingTableSet surfaces_;
    CSamplerTables samplerTables_;
    std::optional<CVeboxStateBuffers> vebox_;
    SPatchKinds patchKinds_;
    SFrontEnd frontEnd_;
    uint32_t constantUrbEntries_ = 1;
    uint32_t constantUrbEntrySize_ = 16;
    SScoreboard scoreboard_;
    std::optional<SThreadGroups> groups_;
    uint32_t vdiMode_ = 0;
    bool isLargeFrame_ = false;
    bool configuresCaches_ = false;
};

} // namespace Media
