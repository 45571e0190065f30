// Emits the messages of loads, stores and atomic operations.

#include <bit>

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/channel_serial/memory_access.h"
#include "dovr3d/compiler/lir/messages/computed_descriptor.h"
#include "dovr3d/compiler/lir/messages/payload_writer.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

// The header's element that has, in its low bits, the channels that may reach the memory.
constexpr uint32_t kMaskElement = 7;
constexpr uint32_t kChannels = 8;
constexpr uint32_t kAllChannelsOfMessage = 0xFF;

} // namespace

// Tells the binding table's entry for the memory that the opcode names. Group memory has a single
// entry, so resourceIndex_ plays no part there.
uint32_t CVorn7CSMemoryInstruction::GetSurface(const CVorn4CodeGeneratorContext& context) const {
    switch (operation_.memory) {
    case EMemoryKind::Resource:
        return context.GetResourceBindingTableIndex(resourceIndex_);
    case EMemoryKind::WritableResource:
        return context.GetUavBindingTableIndex(resourceIndex_);
    case EMemoryKind::Counter:
        return context.GetUavCounterBindingTableIndex(resourceIndex_);
    case EMemoryKind::GroupMemory:
        return context.GetSharedMemoryBindingTableIndex();
    }
    return 0;
}

// Lets those of the message's channels that are in the mask `channels` reach the memory, as far as
// their pixels are drawn. An operation that stands for all channels always does: its sum has left
// out the pixels that are not drawn.
void CVorn7CSMemoryInstruction::WriteHeader(
    CNativeEmitter& emitter, const SNativeOperand& header, uint32_t channels) const {
    // Compute shaders have no pixel mask, and an operation for all channels must not be cut down
    // by one. The header's mask is then `channels` itself, such as 0xFF for the whole message.
    if (!NeedsPixelMaskSource() || isAggregated_)
        return emitter.Move(kOnce, header.Skip(kMaskElement), Immediate(channels));

    const SNativeOperand pixels = emitter.GetSource(GetSourceCount() - 1);
    // A part of the channels is asked for just by typed stores that go out channel by channel.
    // Their descriptor names the half, so the bit keeps its place in the thread's mask: channel 2
    // of an upper half comes in as 1 << 2 = 0x4 and becomes 0x400.
    if (channels != kAllChannelsOfMessage) {
        emitter.Emit(EUOpcode::And, kWholeRegister, header, pixels,
            Immediate(IsForUpperHalf() ? channels << kChannels : channels));
    } else if (IsForUpperHalf() && !operation_.isTyped) {
        // Typed messages tell in their descriptor for which half of the mask they are; others must
        // have it in the low bits.
        emitter.Emit(EUOpcode::Shr, kWholeRegister, header, pixels, Immediate(kChannels));
    } else {
        emitter.Move(kWholeRegister, header, pixels);
    }
}

CVorn7CSMemoryInstruction::SMessage CVorn7CSMemoryInstruction::DescribeMessage(
    const CVorn4CodeGeneratorContext& context, uint32_t length) const {
    const bool isTyped = operation_.isTyped;
    // Only a header made from a pixel mask has an upper half to choose. Otherwise WriteHeader puts
    // the mask into the low bits, so the message names the lower half.
    const bool isUpperHalf = options_.isPixelShader && IsForUpperHalf() && !isAggregated_;
    const EUDataPort port =
        GetSurfacePort(context.GetPlatformDescriptor().renderCoreGeneration, isTyped);
    const CVorn6MessageDescriptorKernelLibrary& descriptors = context.GetMessageDescriptors();
    const bool hasAnswer = operation_.hasAnswer;

    if (IsAtomicOperation()) {
        const EAtomicOperation operation =
            isAggregated_ ? EAtomicOperation::Add : operation_.operation;
        // One operation for all channels is a message of eight channels even in an instruction of
        // 16, with 8 / 8 = 1 register of answer. Otherwise 16 channels get 16 / 8 = 2.
        const uint32_t width = isAggregated_ ? kChannels : GetSimdWidth();
        return {port,
            descriptors.BuildDataPortWriteDescriptor({.messageLength = length,
                .responseLength = hasAnswer ? width / kChannels : 0,
                .header = HasMessageHeader(),
                .kind = isTyped ? EUDataPortWrite::TypedAtomic : EUDataPortWrite::UntypedAtomic,
                .control = isTyped ? GetTypedAtomicControl(operation, hasAnswer, isUpperHalf)
                                   : GetUntypedAtomicControl(operation, hasAnswer, width),
                .bindingTableIndex = GetSurface(context)})};
    }

    const uint32_t mask = GetComponentMask();
    const uint32_t control =
        isTyped ? GetTypedControl(mask, isUpperHalf) : GetUntypedControl(mask, GetSimdWidth());
    if (operation_.action == EMemoryAction::Store) {
        return {port,
            descriptors.BuildDataPortWriteDescriptor({.messageLength = length,
                .header = HasMessageHeader(),
                .kind = isTyped ? EUDataPortWrite::TypedSurface : EUDataPortWrite::UntypedSurface,
                .control = control,
                .bindingTableIndex = GetSurface(context)})};
    }
    // Components that the mask leaves out take no registers in the answer: a mask of 0b1011 in 16
    // channels gives 3 * 2 = 6.
    return {
        port, descriptors.BuildDataPortReadDescriptor({.messageLength = length,
                  .responseLength = std::popcount(mask) * GetRegisterCount(),
                  .header = HasMessageHeader(),
                  .kind = isTyped ? EUDataPortRead::TypedSurface : EUDataPortRead::UntypedSurface,
                  .control = control,
                  .target = port,
                  .bindingTableIndex = GetSurface(context)})};
}

// Puts the payload together first, then describes it, then sends it, because the descriptor needs
// the final length. Header, address and values take their places in the order in which they are
// added; the header is filled in when a message goes out.
uint32_t CVorn7CSMemoryInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CNativeEmitter emitter(context, *this);
    CPayloadWriter payload(context, emitter, *this);
    // Even where an instruction runs in all channels, only those switched on may change memory.
    const SExecution execution = {.channels = isAggregated_ ? kChannels : GetSimdWidth(),
        .mask = HasSideEffects() && !isAggregated_ ? EMask::Active : EMask::Own};

    // The place must be taken before it is skipped. Without a header nothing is skipped, the
    // address begins right here, and `send` leaves `header` alone.
    const SNativeOperand header = payload.GetNext();
    payload.Skip(HasMessageHeader());
    const uint32_t firstValue = operation_.addressCount;
    for (uint32_t i = 0; i < firstValue; ++i)
        payload.AddSource(execution, i);
    if (isAggregated_) {
        // The last channel's sum includes the values of all others.
        emitter.Move(kOnce, payload.GetNext(),
            emitter.GetSource(firstValue, GetRegisterCount() - 1)
                .Skip(kChannels - 1)
                .ForAllChannels());
        // The move above does not advance the payload as AddSource does; without this step the
        // length given to DescribeMessage would lack the sum's register.
        payload.Skip(1);
    } else if (operation_.operation != EAtomicOperation::Increment) {
        for (uint32_t i = 0; i < GetValueCount(); ++i)
            payload.AddSource(execution, firstValue + i);
    }

    const SMessage message = DescribeMessage(context, payload.GetLength());
    // The index belongs to loads, which have no values, so it directly follows the address. The
    // finished descriptor goes to the address register, which `send` then names instead of an
    // immediate.
    if (HasDynamicSurfaceIndex()) {
        LoadComputedDescriptor(emitter, message.descriptor,
            {.surface = emitter.GetSource(firstValue),
                .largestSurface = context.GetResourceCount()});
    }
    const EUType type = CNativeEmitter::GetMessageType(execution);
    // The header is written anew before each message, because its mask differs from one to the
    // next when channels go out singly. The rest of the payload stays in place and is used again.
    const auto send = [&](uint32_t channels) {
        if (HasMessageHeader())
            WriteHeader(emitter, header, channels);
        emitter.SendToDataPort(isAggregated_ ? kOnce : execution, message.port,
            {.payload = payload.GetFirstRegister(),
                .response =
                    operation_.hasAnswer ? emitter.GetDestination(0).As(type) : NullRegister(type),
                .descriptor = HasDynamicSurfaceIndex() ? ArchitectureRegister(EURegister::kAddress)
                                                       : Immediate(message.descriptor)});
    };

    // Operations with an answer are left out, as their messages would share the same response
    // registers, and so is the aggregated one, which is a single message anyway.
    const bool isByChannel = operation_.isTyped && HasSideEffects() && !operation_.hasAnswer &&
                             !isAggregated_ &&
                             context.GetAdapterFlags().IsSet(EAdapterFlag::TypedWritesByChannel);
    if (!isByChannel)
        send(kAllChannelsOfMessage);
    for (uint32_t channel = 0; isByChannel && channel < kChannels; ++channel)
        send(1u << channel);
    return emitter.GetResult();
}

} // namespace Dovr3D
