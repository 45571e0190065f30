// The commands of the render engine's media pipeline, from generation 6 on. It is the compute
// pipeline under another name, so most are those of vorn7_compute.h with the fields and first
// values that media kernels need.
#pragma once

#include "commands/memory_commands.h"
#include "commands/pipeline_setup.h"
#include "commands/relocation_records.h"
#include "commands/vorn7_compute.h"

namespace V6HDL {

using SelectMediaPipeline = Command<SelectPipeline::kHeader | 1, 1>;
using SelectGroupPipeline = Command<SelectPipeline::kHeader | 2, 1>;

// Says where the heaps of the media pipeline begin. The driver sets every base, but an upper bound
// only for the objects' indirect data. The command has ten words where a HeapRecord stands before
// it, and twelve where patch entries name the addresses.
template <size_t WordCount>
struct SetMediaHeapBases : PipelineCommand<0x6101, WordCount> {
    static constexpr uint32_t kGeneralWord = 1;
    static constexpr uint32_t kSurfaceWord = 2;
    static constexpr uint32_t kDynamicWord = 3;
    static constexpr uint32_t kIndirectWord = 4;
    static constexpr uint32_t kKernelWord = 5;

    constexpr SetMediaHeapBases() {
        for (uint32_t word = 1; word < SetHeapBases::kWordCount; ++word)
            this->words[word] = 1;
        this->words[8] = 0xFFFFF001;
    }
};

// A flag of an AddressRecord: the command writes to that address.
inline constexpr Flag kAddressIsWritten{1, 31};

struct JumpToMediaBatch : JumpToBatch {
    static constexpr Flag kProcessAddress{0, 8};
    // Stands in the address word until the kernel-mode driver has put the address there.
    static constexpr Field<> kAllocation{1, 31, 20};

    // Unlike in most commands, the low byte of the first word is no length.
    constexpr JumpToMediaBatch() { words[0] |= 0x680; }
};

struct SaveMediaRegister : MoveRegister<0x12400000> {
    using MoveRegister::MoveRegister;
    // The entry of the allocation list with the memory. It is used before generation 6, which has
    // no address records.
    static constexpr Field<> kAllocation{1, 31, 19};
};

// WriteMemory with a value of one word.
struct WriteMemoryWord : Command<0x10400000, 4> {
    static constexpr Offset kAddress{2, 31, 2};
    static constexpr Field<> kAllocation{2, 31, 2}; // where no AddressRecord stands before it
    static constexpr Word<> kValue{3};
};

// Has the kernel-mode driver turn the WriteMemoryWord behind it into one that puts an address into
// a second-level batch, which has no records of its own.
struct BatchPatchRecord : Command<0x90000000, 6> {
    static constexpr Field<> kBatch{1, 15, 0};
    static constexpr Word<> kOffsetInBatch{2};
    static constexpr Field<> kAllocation{3, 15, 0};
    static constexpr Word<> kOffset{4};
    static constexpr Flag kForFlush{5, 1};
    static constexpr Flag kGlobalAddress{5, 4};
};

// A StagedTable as the media side writes it: its length says 3, yet it has two words.
struct StagedMediaTable : StagedTable {
    constexpr StagedMediaTable() { words[0] |= 1; }
};

struct StagedBinding : Record<1> {
    static constexpr Flag kValid{0, 0};
    static constexpr Flag kHasState{0, 1};
    static constexpr Flag kMediaForm{0, 2};
    static constexpr Field<> kOffsetInUnits{0, 31, 5};
};

struct StagedMediaSurface : StagedSurface {
    static constexpr Flag kMediaForm{3, 3};
};

struct ConfigureMediaFrontEnd : Vorn7::ConfigureComputeFrontEnd {
    static constexpr Field<> kMode{2, 1, 0};
    static constexpr Flag kGroupMode{2, 2};
    static constexpr Flag kBypassGateway{2, 6};
    // Where the constants begin, counted in registers.
    static constexpr Field<> kConstantSpace{4, 15, 0};
    static constexpr Field<> kScoreboardMask{5, 7, 0};
    static constexpr Flag kScoreboardDoesNotStall{5, 30};
    static constexpr Flag kScoreboard{5, 31};
    // One byte for each of the eight neighbours that a thread may wait for: its distance along x in
    // the low half, along y in the high one, both signed.
    static constexpr Word<> kFirstDeltas{6};
    static constexpr Word<> kLastDeltas{7};

    constexpr ConfigureMediaFrontEnd() {
        words[2] = 0;
        Set(kScoreboardMask, 0xFF);
        Set(kFirstDeltas, 0xFFF1F00F);
        Set(kLastDeltas, 0xEFE1E01F);
    }
};

template <class Load>
struct LoadMediaState : Load {
    constexpr LoadMediaState(uint32_t offset, uint32_t length) {
        this->Set(Load::kOffset, offset);
        this->Set(Load::kLength, length);
    }
};
using LoadMediaConstants = LoadMediaState<Vorn7::LoadComputeConstants>;
using LoadMediaDescriptors = LoadMediaState<Vorn7::LoadComputeDescriptors>;

struct FlushMediaState : Vorn7::FlushComputeState {
    static constexpr Field<> kDescriptor{1, 5, 0};
    static constexpr Flag kWatermark{1, 6};
    static constexpr Flag kNoPreemption{1, 8};
};

// Starts one thread. The thread's inline data follows the command and counts in its length.
struct RunMediaObject : PipelineCommand<0x7100, 6> {
    static constexpr Field<> kLength{0, 15, 0};
    static constexpr Field<> kDescriptor{1, 5, 0};
    static constexpr Field<> kIndirectLength{2, 16, 0};
    static constexpr Flag kUsesScoreboard{2, 21};
    static constexpr Word<> kIndirectOffset{3};
    static constexpr Field<> kScoreboardX{4, 8, 0};
    static constexpr Field<> kScoreboardY{4, 24, 16};
    static constexpr Field<> kScoreboardMask{5, 7, 0};

    constexpr RunMediaObject() = default;
    constexpr RunMediaObject(uint32_t descriptor, uint32_t totalBytes) {
        Set(kLength, totalBytes / 4 - 2);
        Set(kDescriptor, descriptor);
    }
};

// Starts a thread for each block that two nested loops visit.
struct WalkBlocks : PipelineCommand<0x7103, 18> {
    static constexpr uint32_t kFirstLoopWord = 7;
    static constexpr uint32_t kLoopWordCount = 10;

    static constexpr Field<> kDescriptor{1, 4, 0};
    static constexpr Flag kUsesScoreboard{2, 21};
    static constexpr Field<> kScoreboardMask{5, 7, 0};
    // How the walk is shared among the slices of the chip.
    static constexpr Flag kFourSlices{6, 29};
    static constexpr Flag kOneSlice{6, 30};
    static constexpr Flag kTwoSlices{6, 31};
};

struct WalkGroups : Vorn7::DispatchThreadGroups {
    static constexpr Field<> kDescriptor{1, 4, 0};
};

static_assert(SelectMediaPipeline::kHeader == 0x69040001);
static_assert(SetMediaHeapBases<12>::kHeader == 0x6101000A);
static_assert(JumpToMediaBatch().words[0] == 0x18800680 && sizeof(JumpToMediaBatch) == 8);
static_assert(SaveMediaRegister::kHeader == 0x12400001 && WriteMemoryWord::kHeader == 0x10400002);
static_assert(AddressRecord::MarkerOf(SaveMediaRegister::kHeader) == 0x92000001);
static_assert(StagedMediaTable().words[0] == 0xF8FE0001 && sizeof(StagedMediaTable) == 8);
static_assert(sizeof(ConfigureMediaFrontEnd) == 32 && sizeof(RunMediaObject) == 24);
static_assert(WalkBlocks::kHeader == 0x71030010 && WalkGroups::kHeader == 0x71050009);

} // namespace V6HDL
