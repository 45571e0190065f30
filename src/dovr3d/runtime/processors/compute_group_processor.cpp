/*
 * Writes the commands that start a grid of thread groups, either with counts given directly or
 * with counts that the hardware loads from a buffer. BeginDispatch must come first: it takes the
 * kernel's thread layout and the group's channel count, which WriteGroups turns into the dispatch
 * packet. Both kinds of dispatch go through WriteGroups and end in Finish; the indirect one first
 * loads registers and, on some adapters, tests for empty grids. The argument buffer that was set
 * last also decides how much space GetDispatchSize asks for.
 */
#include "dovr3d/runtime/processors/compute_group_processor.h"

#include <bit>

#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/cache/vorn7_state_processor_cache.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/runtime/state/streams/vorn7_state_stream.h"
#include "dovr3d/shaders/compute_shader.h"
#include "services/adapter_flag.h"
#include "services/metrics/instrumentation_hook.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn7;
using V6HDL::kLeftPredicateRegister;
using V6HDL::kPredicateRegister;
using V6HDL::kRightPredicateRegister;

constexpr uint32_t kAxisCount = 3;
// The count for x; those for y and z follow at 0x2504 and 0x2508.
constexpr uint32_t kFirstGroupCountRegister = 0x2500;

// A buffer, listed in the batch, from which words are loaded into registers and into which they are
// saved.
class CRegisterMemory {
public:
    // Construction already lists the buffer in the batch, so IsListed has to be asked before the
    // first Load or Save.
    CRegisterMemory(const CContext& context, CResource& resource, EAccess access)
        : commands_(*context.GetCommandProcessor()), usesRelocations_(context.UsesRelocations()),
          address_(resource.gpuAddress),
          allocation_(context.GetResourceManager()->ResolveResource(resource, access)) {}

    bool IsListed() const { return allocation_ != 0; }

    void Load(uint8_t*& cursor, uint32_t offset, uint32_t reg) const {
        if (usesRelocations_)
            commands_.WriteMemoryToRegisterRelocated(cursor, allocation_, offset, reg);
        else
            commands_.WriteMemoryToRegister(cursor, address_ + offset, reg);
    }
    void Save(uint8_t*& cursor, uint32_t reg) const {
        if (usesRelocations_)
            commands_.WriteRegisterToMemoryRelocated(cursor, allocation_, 0, reg);
        else
            commands_.WriteRegisterToMemory(cursor, address_, reg);
    }

private:
    const CCommandProcessor& commands_;
    const bool usesRelocations_;
    const uint64_t address_;
    const uint32_t allocation_;
};

// Makes the predicate true when none of the three group counts is 0.
void WriteGroupTest(uint8_t*& cursor, const CCommandProcessor& commands,
    const CRegisterMemory& arguments, uint32_t offset) {
    using V6HDL::EPredicateLoad;
    // The predicate starts at 0 because each step ORs "this count equals 0" into it, and the last
    // step stores the inverse. For counts 4, 0, 2 it goes 0, 1, then not (1 or 0) = 0, so the
    // dispatch is skipped.
    commands.WriteLoadRegisterImmediate(cursor, kPredicateRegister, 0);
    for (uint32_t axis = 0; axis < kAxisCount; ++axis) {
        arguments.Load(cursor, offset + axis * sizeof(uint32_t), kLeftPredicateRegister);
        // The right side stays 0 for the whole loop, so one load is enough.
        if (axis == 0)
            commands.WriteLoadRegisterImmediate(cursor, kRightPredicateRegister, 0);
        commands.WritePredicate(cursor,
            axis + 1 < kAxisCount ? EPredicateLoad::Load : EPredicateLoad::LoadInverted,
            V6HDL::EPredicateCombination::Or, V6HDL::EPredicateComparison::SourcesEqual);
    }
}

} // namespace

uint32_t CPublicComputeGroupProcessor::Create(
    CContext& context, CPublicComputeGroupProcessor*& out) {
    out = nullptr;
    const uint32_t generation = context.GetGeneration();
    // This test comes before the check of the generation, so a context that neither computes nor
    // is instrumented succeeds with null even on a generation that is refused below.
    if ((!IsHookActive() && context.GetOptions().kind != EContextKind::Compute) ||
        generation == kGeneration6)
        return kSuccess;
    if (generation != kGeneration7 && generation != kGeneration7_5)
        return kInvalidRequest;
    return CreateObject(out, context);
}

CPublicComputeGroupProcessor::~CPublicComputeGroupProcessor() {
    SafeRelease(savedPredicate_);
}

// One word is enough, as DispatchIndirect saves a single register at offset 0.
uint32_t CPublicComputeGroupProcessor::Initialize() {
    return CPrivateResource::Create(context_.GetOwner(), EPrivateBufferKind::ReadBack,
        sizeof(uint32_t), ResourceUsage::kReadBack, savedPredicate_);
}

// Dropping the buffer makes GetDispatchSize count a direct dispatch again, and DispatchIndirect
// refuses to run until a new buffer is set.
void CPublicComputeGroupProcessor::SetThreadGroupCount(uint32_t x, uint32_t y, uint32_t z) {
    groupCounts_ = {x, y, z};
    arguments_ = nullptr;
}

void CPublicComputeGroupProcessor::SetIndirectArguments(CResource& arguments, uint32_t offset) {
    arguments_ = &arguments;
    argumentsOffset_ = offset;
}

uint32_t CPublicComputeGroupProcessor::BeginDispatch() {
    const CVorn7StateProcessor& state = CVorn7StateProcessor::Of(context_);
    const CComputeKernelProgram* program = state.GetVorn7Cache().GetComputeProgram();
    const auto* shader =
        static_cast<const CComputeShader*>(state.GetRecord().Stage(EShaderStage::Compute).shader);
    // Cleared before the checks, so that a failed call doesn't leave the layout of the previous
    // kernel behind.
    kernel_ = {};
    if (!program || !shader)
        return kInvalidRequest;
    kernel_ = program->GetDispatch();
    const auto [width, height, depth] = shader->GetInfo().threadGroupSize;
    channelsPerGroup_ = width * height * depth;
    return kSuccess;
}

// An upper bound: the load of constants is counted even if there are none, and the commands of the
// group test even if the adapter needs no test. One of the two flushes is for WriteGroups, the
// other for Finish.
uint32_t CPublicComputeGroupProcessor::GetDispatchSize(uint32_t available) const {
    const CCommandProcessor& commands = *context_.GetCommandProcessor();
    uint32_t size = LoadComputeConstants::kBytes + DispatchThreadGroups::kBytes +
                    FlushComputeState::kBytes + V6HDL::YieldPoint::kBytes +
                    2 * commands.GetFlushSize();
    if (arguments_) {
        // The seven loads are three for the group test, three for the counts and one that restores
        // the predicate. The extra flush follows that restore.
        size += commands.GetRegisterToMemorySize() +
                (2 * kAxisCount + 1) * commands.GetMemoryToRegisterSize() +
                2 * CCommandProcessor::kLoadRegisterImmediateSize +
                kAxisCount * commands.GetPredicateSize() + commands.GetFlushSize();
    }
    return size <= available ? size : 0;
}

uint32_t CPublicComputeGroupProcessor::Dispatch(uint8_t*& cursor) {
    if (!cursor)
        return kSuccess;
    const uint32_t result = WriteGroups(cursor, false, isPredicated_);
    Finish(cursor, Succeeded(result));
    return result;
}

uint32_t CPublicComputeGroupProcessor::DispatchIndirect(uint8_t*& cursor) {
    if (!cursor)
        return kSuccess;
    // The sum is made in 64 bits because a large offset would wrap in 32: 0xFFFFFFFC + 12 would
    // become 8 and pass the test.
    if (!arguments_ ||
        uint64_t{argumentsOffset_} + kAxisCount * sizeof(uint32_t) > arguments_->size)
        return kInvalidRequest;
    const CRegisterMemory saved(context_, *savedPredicate_, EAccess::Write);
    const CRegisterMemory arguments(context_, *arguments_, EAccess::Read);
    // Both buffers are listed before anything is written, so a failure here leaves no half-written
    // dispatch, only the closing commands of Finish.
    if (!saved.IsListed() || !arguments.IsListed()) {
        Finish(cursor, false);
        return kOutOfBatchSpace;
    }

    CCommandProcessor& commands = *context_.GetCommandProcessor();
    const bool testsCounts =
        context_.GetAdapterFlags().IsSet(EAdapterFlag::PredicateEmptyDispatches);
    if (testsCounts) {
        // The save must precede the group test, which overwrites the register.
        saved.Save(cursor, kPredicateRegister);
        WriteGroupTest(cursor, commands, arguments, argumentsOffset_);
    }
    // One offset steps through memory and registers alike: with arguments at 16, the words at 16,
    // 20 and 24 go to 0x2500, 0x2504 and 0x2508.
    for (uint32_t offset = 0; offset < kAxisCount * sizeof(uint32_t); offset += sizeof(uint32_t))
        arguments.Load(cursor, argumentsOffset_ + offset, kFirstGroupCountRegister + offset);
    const uint32_t result = WriteGroups(cursor, true, testsCounts || isPredicated_);
    Finish(cursor, Succeeded(result));
    // The restore waits until the dispatch packet is written, since that packet depends on the
    // test's result. It also runs when WriteGroups failed, because the test has changed the
    // register by then.
    if (testsCounts) {
        saved.Load(cursor, 0, kPredicateRegister);
        commands.WriteFlushDefault(cursor, FlushFlags::kStall);
    }
    return result;
}

uint32_t CPublicComputeGroupProcessor::WriteGroups(
    uint8_t*& cursor, bool isIndirect, bool isPredicated) {
    uint32_t offset = 0, length = 0;
    const uint32_t result =
        CVorn7StateProcessor::Of(context_).GetVorn7Stream().GetComputeThreadPayload(offset, length);
    // A width of 0 means that BeginDispatch found no kernel. It must not go on, as the execution
    // mask is computed modulo the width.
    if (!Succeeded(result) || kernel_.simdWidth == 0)
        return kInvalidRequest;
    if (length != 0) {
        LoadComputeConstants load;
        load.Set(LoadComputeConstants::kLength, length);
        load.Set(LoadComputeConstants::kOffset, offset);
        cursor = V6HDL::Emit(cursor, load);
    }
    context_.GetCommandProcessor()->WriteFlushDefault(cursor, FlushFlags::kEverything);

    // The kernel lines its threads up along z, but the hardware masks the last ones along y. So the
    // threads go there: else every thread would be cut like the last.
    const auto [x, y, z] = kernel_.threadCounterMaximums;
    // Maximums of 0, 0, 3 thus reach the packet as 0, 3, 0.
    const std::array lastThreads{x, z, y};
    DispatchThreadGroups dispatch;
    dispatch.Set(DispatchThreadGroups::kIndirect, isIndirect);
    dispatch.Set(DispatchThreadGroups::kPredicated, isPredicated);
    // The code is the power of two above 8: width 8 gives 0, 16 gives 1 and 32 gives 2.
    dispatch.Set(DispatchThreadGroups::kWidthCode, std::countr_zero(kernel_.simdWidth / 8));
    for (uint32_t axis = 0; axis < kAxisCount; ++axis) {
        dispatch.Set(DispatchThreadGroups::LastThread(axis), lastThreads[axis]);
        dispatch.Set(DispatchThreadGroups::GroupCount(axis), groupCounts_[axis]);
    }
    // Nothing is cut along x; only the bottom mask shortens the last thread.
    dispatch.Set(DispatchThreadGroups::kRightMask, ~0u);
    dispatch.Set(DispatchThreadGroups::kBottomMask, GetLastThreadExecutionMask());
    cursor = V6HDL::Emit(cursor, dispatch);
    return kSuccess;
}

// Enables the channels that the last thread of a group really has. With 20 channels at width 16
// the rest is 4 and the mask 0xF. With 64 the rest is 0 and the last thread is full, 0xFFFF; using
// the 0 itself would shift by 32, which is undefined.
uint32_t CPublicComputeGroupProcessor::GetLastThreadExecutionMask() const {
    const uint32_t rest = channelsPerGroup_ % kernel_.simdWidth;
    return ~0u >> (32 - (rest ? rest : kernel_.simdWidth));
}

// The state flush and the yield point are written after a failure too. Only a dispatch that was
// written advances the sequence and counts as a draw.
void CPublicComputeGroupProcessor::Finish(uint8_t*& cursor, bool hasDispatched) {
    cursor = V6HDL::Emit(V6HDL::Emit(cursor, FlushComputeState{}), V6HDL::YieldPoint{});
    if (!hasDispatched)
        return;
    CPrivateResourceManager& resources = *context_.GetResourceManager();
    resources.AdvanceSequence();
    resources.OnDraw();
    resources.WriteEmissionSequenceFlush(cursor, 0);
}

} // namespace Dovr3D
