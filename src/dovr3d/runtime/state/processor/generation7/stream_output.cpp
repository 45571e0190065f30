// Stream output: its buffers, what is written into them, and how far each is filled.
//
// How far a buffer is filled is counted in a register for each slot. The register is saved into the
// buffer's counter storage when the buffer leaves the slot, and loaded from there when a client
// appends to the buffer.
#include <bit>

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/generation7/stream_output_list.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn7;

// A change of either means that the buffers are built anew. The offsets are looked at for these
// changes and also for those in kOffsets.
constexpr CChangeSet kBindings{EChange::StreamOutputDeclaration, EChange::StreamOutputTargets};
constexpr CChangeSet kOffsets =
    CChangeSet::Range(EChange::StreamOutputOffset, kStreamOutputBufferCount);

// Marking the block dirty is not enough: SendStreamOutputOffsets takes the offset operations out
// of the active blocks once they are sent, and a block is due only if it is both.
void AskFor(SStateRecord& record, EBlock first, uint32_t buffer) {
    record.dirty.Add(Nth(first, buffer));
    record.activeBlocks.Add(Nth(first, buffer));
}

// The pitch is in bytes. An element with mask 0b0111 has three components and gives 3 * 4 = 12.
// The first element for the buffer decides, and a buffer without one gets 0, which
// BuildStreamOutputState takes as unbound.
uint32_t GetPitch(const CStreamOutput& declaration, uint32_t buffer) {
    if (declaration.IsSingleBuffer(true))
        return declaration.GetBufferStride(buffer);
    // With several buffers, each takes one element of the declaration.
    for (const SStreamOutputDeclaration& element : declaration.GetDeclarations()) {
        if (element.buffer == buffer)
            return std::popcount(element.componentMask) * sizeof(uint32_t);
    }
    return 0;
}

} // namespace

// The order is fixed. The state reads the pitches that the buffers were given, and the declaration
// list completes the state command. The first failure ends the work and is returned.
uint32_t CVorn7StateProcessor::BuildStreamOutput() {
    const CChangeSet& changes = record_->changes;
    uint32_t result = kSuccess;
    if (changes.HasAny(kBindings | kOffsets))
        result = BuildStreamOutputOffsets();
    if (Succeeded(result) && changes.HasAny(kBindings))
        result = BuildStreamOutputBuffers();
    if (Succeeded(result))
        BuildStreamOutputState();
    return Succeeded(result) ? BuildStreamOutputDeclarationList() : result;
}

// For each slot the offset of the buffer that leaves is saved before that of the new one is
// loaded.
uint32_t CVorn7StateProcessor::BuildStreamOutputOffsets() {
    const SStreamOutputState& output = record_->streamOutput;
    uint32_t result = kSuccess;
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount && Succeeded(result); ++buffer) {
        if (CBufferResource* previous = GetViewedBuffer(output.previousTargets[buffer]))
            result = SaveStreamOutputOffset(buffer, *previous);
        // An offset that a client gave before there was a declaration is still waiting to be
        // loaded.
        const bool isNew = record_->changes.Has(Nth(EChange::StreamOutputOffset, buffer)) ||
                           output.offsets[buffer] != kAppend;
        // An offset for a slot without a target, or one the declaration does not use, is left
        // alone: it stays in offsets and is loaded by a later build.
        if (Succeeded(result) && isNew && output.targets[buffer] && output.declaration &&
            output.declaration->IsBufferUsed(buffer)) {
            CBufferResource* target = GetViewedBuffer(output.targets[buffer]);
            result = target ? LoadStreamOutputOffset(buffer, *target) : kInvalidRequest;
        }
    }
    return result;
}

// Serves the save as well as the restore. A target without counter storage is an invalid request,
// and the move is then left unchanged.
template <typename Command>
uint32_t CVorn7StateProcessor::NameCounter(
    V6HDL::Addressed<Command>& move, const CBufferResource& target) {
    const CSurfaceState* storage = GetCounterStorage(target);
    if (!storage || !storage->resource)
        return kInvalidRequest;
    move.command.Set(Command::kAddress, static_cast<uint32_t>(storage->resource->gpuAddress));
    return ListWritten(*storage->resource, move.record);
}

// Nothing is asked for until the counter has been named, so a failure leaves no half-finished save
// behind.
uint32_t CVorn7StateProcessor::SaveStreamOutputOffset(uint32_t buffer, CBufferResource& target) {
    SStreamOutputOffsetCommands& commands = Image().streamOutputOffsets[buffer];
    const uint32_t result = NameCounter(commands.save, target);
    if (!Succeeded(result))
        return result;
    RequestStall();
    // If the counter was not written, the offset known here is put into the register first. With
    // an offset of 256, the reset writes 256 and the save then stores 256.
    if (!target.streamOutput.isCounterWritten) {
        commands.reset.Set(V6HDL::SetRegister::kValue, target.streamOutput.offset);
        AskFor(*record_, EBlock::StreamOutputOffsetReset, buffer);
    }
    AskFor(*record_, EBlock::StreamOutputOffsetSave, buffer);
    if (buffer == 0)
        record_->streamOutput.pendingCounter = GetCounterStorage(target);
    return kSuccess;
}

// The sources are tried from the cheapest on: an offset known to the CPU, then the register as it
// stands, and last the counter in memory, which can mean waiting for the GPU.
uint32_t CVorn7StateProcessor::LoadStreamOutputOffset(uint32_t buffer, CBufferResource& target) {
    SStreamOutputOffsetCommands& commands = Image().streamOutputOffsets[buffer];
    const uint32_t offset = record_->streamOutput.offsets[buffer];
    // A client's offset wins over the one kept with the buffer: 128 is loaded as 128, while
    // kAppend on a filled buffer with offset 512 loads 512.
    if (offset != kAppend || target.streamOutput.isFilled) {
        commands.set.Set(
            V6HDL::SetRegister::kValue, offset != kAppend ? offset : target.streamOutput.offset);
        RequestStall();
        AskFor(*record_, EBlock::StreamOutputOffsetSet, buffer);
        return kSuccess;
    }
    // The register holds the offset already.
    if (target.streamOutput.isCounterWritten)
        return kSuccess;

    // The GPU must have run the last command that saved the offset.
    const CSurfaceState* storage = GetCounterStorage(target);
    if (!storage || !storage->resource)
        return kInvalidRequest;
    const uint64_t saved = storage->resource->GetLastUse(EAccess::Write);
    // Waiting for commands that have not been submitted would never end, so the method returns
    // before the wait.
    if (!GetResourceManager().IsSubmitted(saved))
        return kOutOfBatchSpace;
    GetResourceManager().WaitForSequence(saved);
    const uint32_t result = NameCounter(commands.restore, target);
    if (Succeeded(result)) {
        RequestStall();
        AskFor(*record_, EBlock::StreamOutputOffsetRestore, buffer);
    }
    return result;
}

uint32_t CVorn7StateProcessor::BuildStreamOutputBuffers() {
    const SStreamOutputState& output = record_->streamOutput;
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer) {
        // Each slot is cleared first, so one that is no longer used keeps neither its old address
        // nor its pitch. It still gets its number, as the command has to say which slot it
        // empties.
        auto& [relocation, command] = record_->Edit(
            Nth(EBlock::StreamOutputBuffer, buffer), Image().streamOutputBuffers[buffer]) = {};
        command.Set(BindStreamOutputBuffer::kBuffer, buffer);
        if (!output.declaration || !output.targets[buffer])
            continue;
        CBufferResource* target = GetViewedBuffer(output.targets[buffer]);
        if (!target)
            return kInvalidRequest;
        const uint32_t allocation = GetResourceManager().ResolveResource(*target, EAccess::Write);
        if (allocation == 0)
            return kOutOfBatchSpace;
        relocation.Set(StreamOutputRecord::kAllocation, allocation);
        relocation.Set(StreamOutputRecord::kSize, target->size);
        const auto start = static_cast<uint32_t>(target->gpuAddress);
        command.Set(BindStreamOutputBuffer::kPitch, GetPitch(*output.declaration, buffer));
        command.Set(BindStreamOutputBuffer::kStart, start);
        // The end is exclusive: a start of 0x1000 and a size of 0x400 give 0x1400.
        command.Set(BindStreamOutputBuffer::kEnd, start + target->size);
    }
    return kSuccess;
}

void CVorn7StateProcessor::BuildStreamOutputState() {
    using State = ConfigureStreamOutput;
    const CStreamOutput* declaration = record_->streamOutput.declaration;
    uint32_t buffers = 0;
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer) {
        const BindStreamOutputBuffer& bound = Image().streamOutputBuffers[buffer].command;
        // The mask is derived from the pitches and not from the targets. Pitches of 16, 0, 12 and
        // 0 give the bits 1 and 4, so the mask is 5.
        buffers |= uint32_t{bound.Get(BindStreamOutputBuffer::kPitch) != 0} << buffer;
    }
    State& state = record_->Edit(EBlock::StreamOutput, Image().streamOutput);
    state.Set(State::kRenderingOff, !IsRasterizationNeeded());
    state.Set(State::kEnable, declaration && !declaration->GetDeclarations().empty());
    state.Set(State::kRasterizedStream, declaration ? declaration->GetRasterizedStream() : 0);
    state.Set(State::kBuffers, buffers);
    // The read fields start from zero on each build. BuildStreamOutputDeclarationList fills them
    // in if there is a declaration.
    state.Set(State::kUrbReads, 0);
}

uint32_t CVorn7StateProcessor::BuildStreamOutputDeclarationList() {
    const CStreamOutput* declaration = record_->streamOutput.declaration;
    if (!declaration)
        return kSuccess;
    const CShader* shader = record_->GetLastVertexShader();
    // With a hull shader bound, the vertex shader cannot be the last to write vertices. Finding it
    // there means that no later stage supplies the outputs that the list would be built from.
    if (!shader ||
        (shader->GetStage() == EShaderStage::Vertex && record_->Stage(EShaderStage::Hull).shader))
        return kInvalidRequest;

    const bool isRasterized = IsRasterizationNeeded();
    auto& list = record_->Edit(EBlock::StreamOutputDeclarations, Image().streamOutputDeclarations);
    const auto lastRows =
        BuildStreamOutputList(declaration->GetDeclarations(), shader->GetData().outputs,
            {.isRasterized = isRasterized,
                .isByComponent = adapter_.IsSet(EAdapterFlag::StreamOutputByComponent),
                .hasFullLength = adapter_.IsSet(EAdapterFlag::FullStreamOutputList)},
            list);
    // Only a geometry kernel that draws nothing writes vertices without header and position.
    const bool skipsHeader = isRasterized || shader->GetStage() != EShaderStage::Geometry;
    // The command is changed in place, without Edit, as BuildStreamOutputState has just edited the
    // same block.
    ConfigureStreamOutput& state = Image().streamOutput;
    for (uint32_t stream = 0; stream < kStreamCount; ++stream) {
        // Rows are read in pairs and the field holds the number of pairs less one. A last row of 5
        // gives 2, which means three pairs, rows 0 to 5.
        state.Set(ConfigureStreamOutput::UrbReadLengthLess1(stream), lastRows[stream] / 2);
        // A stream that writes to no buffer does not skip the pair, whatever the shader.
        state.Set(ConfigureStreamOutput::SkipsFirstPair(stream),
            skipsHeader && list.command.Get(DeclareStreamOutputs::Buffers(stream)) != 0);
    }
    return kSuccess;
}

} // namespace Dovr3D
