/*
 * Emits the instructions for thread barriers and memory fences. Each barrier takes the same path:
 * a header with the barrier's number in element 2 is built from source 0, a message to the gateway
 * reports the thread, and a wait on the notification register holds it. The generation 6 class
 * chooses between barrier and fence by opcode. In the later class EmitSync combines them according
 * to its flags, while EmitThreadBarrier serves SYNC_BARRIER and also puts a thread count into the
 * header.
 */
#include "dovr3d/compiler/lir/common/sync_instruction.h"

#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"
#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kBarrierMessage = 4; // one of the gateway's functions

// The number of the thread group's barrier, in element 2 of the thread's header.
constexpr uint32_t kBarrierElement = 2;
// Keeps bits 24 to 27, so the number lies between 0 and 15.
constexpr uint32_t kBarrierMask = 0x0F000000;

// Has to follow the barrier message. The gateway notifies only threads that have reported to it,
// so a wait without the message would not end.
void WaitForNotification(CNativeEmitter& emitter) {
    constexpr SNativeOperand kNotification = ArchitectureRegister(EURegister::kNotification);
    emitter.Emit(EUOpcode::Wait, kOnce, kNotification, kNotification);
}

} // namespace

// ---- Generation 6

uint32_t CVorn6CommonSyncInstruction::SetUpOperands() {
    if (!Is(ECommonOpcode::SYNC_VORN6) && !Is(ECommonOpcode::MEMORY_FENCE))
        return kInvalidRequest;
    const uint32_t result =
        AllocateOperandTables({.sources = 1, .destinations = 1, .immediates = 1});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(0, 1);
    // The barrier builds its header in the first register and receives the answer in the second;
    // the fence needs a register for its answer only. The payload lengths below have to agree with
    // the message lengths in EmitBarrier and EmitFence.
    SetDestinationRegisterCount(0, Is(ECommonOpcode::SYNC_VORN6) ? 2 : 1);
    passState.payloadLength = Is(ECommonOpcode::SYNC_VORN6) ? 1 : 3;
    return AllocateRegisterArrays();
}

uint32_t CVorn6CommonSyncInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return Is(ECommonOpcode::SYNC_VORN6) ? EmitBarrier(context) : EmitFence(context);
}

uint32_t CVorn6CommonSyncInstruction::EmitBarrier(CVorn4CodeGeneratorContext& context) const {
    // The message's header has the number of its own register in the bits that this mask leaves
    // out.
    constexpr uint32_t kOtherBits = 0xFF00FFFF;
    constexpr uint32_t kRegisterShift = 16;

    CNativeEmitter emitter(context, *this);
    const SNativeOperand header = emitter.GetDestination(0, 0);
    const SNativeOperand element = header.Skip(kBarrierElement);
    const uint32_t message = context.GetRegisterNumber(GetPayloadRegister());
    // The header is changed in a copy, which leaves source 0 intact for later readers. With the
    // copy in register 5, an element 2 of 0x0312ABCD becomes 0x0300ABCD and then 0x0305ABCD; the
    // barrier's number in the top byte survives.
    emitter.Move(kWholeRegister, header, emitter.GetSource(0));
    emitter.Emit(EUOpcode::And, kOnce, element, element, Immediate(kOtherBits));
    emitter.Emit(EUOpcode::Or, kOnce, element, element, Immediate(header.number << kRegisterShift));
    emitter.Move(kWholeRegister, emitter.GetPayload(message), header);
    emitter.Send(kWholeRegister, EUSharedFunction::Gateway,
        {.payload = message,
            .response = emitter.GetDestination(0, 1),
            .descriptor = Immediate(
                context.GetMessageDescriptors().BuildGatewayDescriptor({.messageLength = 1,
                    .responseLength = 1,
                    .bit14 = true,
                    .subFunction = kBarrierMessage}))});
    WaitForNotification(emitter);
    return emitter.GetResult();
}

uint32_t CVorn6CommonSyncInstruction::EmitFence(CVorn4CodeGeneratorContext& context) const {
    constexpr uint32_t kNoBindingTableIndex = 255;
    constexpr uint32_t kEightDWords = 2;

    // The fence is a write to nowhere that answers only after all writes before it are done.
    CNativeEmitter emitter(context, *this);
    const SNativeOperand response = emitter.GetDestination(0);
    const uint32_t message = context.GetRegisterNumber(GetPayloadRegister());
    emitter.Move(kWholeRegister, emitter.GetPayload(message), emitter.GetSource(0));
    // An offset of -1 in each channel is what makes the write go nowhere. The third register of
    // the message, the data, is left unset, since none of it is stored.
    emitter.Move(kWholeRegister, emitter.GetPayload(message + 1, EUType::D), Immediate(~0u));
    emitter.Send(kWholeRegister, EUSharedFunction::RenderCache,
        {.payload = message,
            .response = response,
            .descriptor = Immediate(
                context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = 3,
                    .responseLength = 1,
                    .header = true,
                    .commit = true,
                    .kind = EUDataPortWrite::DWordScattered,
                    .control = kEightDWords,
                    .bindingTableIndex = kNoBindingTableIndex}))});
    // Reading the fence's answer makes the thread wait for it.
    emitter.Move(kWholeRegister, response, response);
    return emitter.GetResult();
}

// ---- From generation 7 on

uint32_t CVorn7CommonSyncInstruction::SetUpOperands() {
    if (!Is(ECommonOpcode::SYNC) && !Is(ECommonOpcode::SYNC_BARRIER))
        return kInvalidRequest;
    // Only a SYNC heeds the request for a second destination; a SYNC_BARRIER ignores it.
    const bool hasSecond = Is(ECommonOpcode::SYNC) && hasSecondDestination_;
    const uint32_t result =
        AllocateOperandTables({.sources = 1, .destinations = hasSecond ? 2u : 1u, .immediates = 1});
    if (!Succeeded(result))
        return result;
    // A header fills a hardware register; at width 4 the compiler's registers are half as large.
    const bool isHalf = Is(ECommonOpcode::SYNC) ? GetSimdWidth() == 4 : GetSimdWidth() != 8;
    // A SYNC thus has two registers on either side at width 4 and one at other widths, whereas a
    // SYNC_BARRIER has one at width 8 alone.
    SetSourceRegisterCount(0, isHalf ? 2 : 1);
    SetDestinationRegisterCount(0, isHalf ? 2 : 1);
    if (hasSecond)
        SetDestinationRegisterCount(1, 1);
    return AllocateRegisterArrays();
}

uint32_t CVorn7CommonSyncInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return Is(ECommonOpcode::SYNC) ? EmitSync(context) : EmitThreadBarrier(context);
}

namespace {

// Completes the "send" that the encoder has begun, with the message that the thread has come to the
// barrier.
uint32_t AddBarrierMessage(
    CVorn4CodeGeneratorContext& context, CVorn6EUInstructionEncoder& encoder, uint32_t header) {
    // The caller has already begun the instruction and set its destination. The message asks for
    // no response, because the gateway answers through the notification register. Mask control
    // lets it go out even if no channel is active.
    encoder.SetMaskControl(true);
    encoder.SetSharedFunctionId(EUSharedFunction::Gateway);
    encoder.SetMessageSource(header, EUType::UD);
    encoder.SetImmediateSource(1,
        context.GetMessageDescriptors().BuildGatewayDescriptorWithEnd(
            {.messageLength = 1, .bits15To16 = 1, .subFunction = kBarrierMessage}, false),
        EUType::UD);
    return context.AddInstruction(encoder.GetNativeInstruction());
}

} // namespace

// The order matters: the barrier message leaves first, because a fence's answer may overwrite its
// header, and the wait comes last, so that the fences are issued before the thread stops. Without
// any flag nothing is emitted.
uint32_t CVorn7CommonSyncInstruction::EmitSync(CVorn4CodeGeneratorContext& context) const {
    CNativeEmitter emitter(context, *this);
    const SNativeOperand header = emitter.GetDestination(0);
    if (hasBarrier_) {
        // Every element of the header receives the masked element 2 of the source: 0x85000003
        // gives 0x05000000 in all of them.
        emitter.Emit(EUOpcode::And, kWholeRegister, header,
            emitter.GetSource(0).Skip(kBarrierElement).ForAllChannels(), Immediate(kBarrierMask));
        // The encoder is driven directly from here on, so an earlier failure has to be caught by
        // hand.
        if (emitter.HasFailed())
            return emitter.GetResult();
        CVorn6EUInstructionEncoder_Align1& encoder = context.GetAlign1Encoder();
        encoder.Begin(EUOpcode::Send, 8);
        encoder.SetDestination(EURegisterFile::Architecture, EURegister::kNull, 0, EUType::F);
        emitter.Follow(AddBarrierMessage(context, encoder, header.number));
    }

    // A fence ignores the content of its header, so its answer may go there.
    constexpr uint32_t kAnswers = 32;
    // One description serves both caches. Response register, response length and control depend on
    // the same flag and have to change together. Without a barrier the header was never filled,
    // which does no harm here.
    const CNativeEmitter::SMessage fence = {.payload = header.number,
        .response = hasFenceCommit_ ? header : NullRegister(),
        .descriptor = Immediate(
            context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = 1,
                .responseLength = hasFenceCommit_,
                .header = true,
                .kind = EUDataPortWrite::MemoryFence,
                .control = hasFenceCommit_ ? kAnswers : 0}))};
    if (hasDataCacheFence_)
        emitter.Send(kWholeRegister, EUSharedFunction::DataCache, fence);
    if (hasRenderCacheFence_)
        emitter.Send(kWholeRegister, EUSharedFunction::RenderCache, fence);

    if (hasBarrier_)
        WaitForNotification(emitter);
    return emitter.GetResult();
}

uint32_t CVorn7CommonSyncInstruction::EmitThreadBarrier(CVorn4CodeGeneratorContext& context) const {
    // Element 2 of the barrier message's header tells which barrier it is, the register that is
    // notified and how many threads come.
    constexpr uint32_t kRegisterShift = 16;
    constexpr uint32_t kSetsCount = 0x8000;
    constexpr uint32_t kCountShift = 9;
    constexpr uint32_t kCountMask = 63;
    // How far the barrier's number must be shifted from its place in the thread's header to that in
    // the message's.
    const uint32_t generation = context.GetPlatformDescriptor().renderCoreGeneration;
    // The number has to arrive in bits 24 to 27, where kBarrierMask expects it. A shift of 12
    // brings it there from bits 12 to 15 and one of 11 from bits 13 to 16; with 0 it is in place
    // already.
    const uint32_t shift = generation == kGeneration7 ? 12 : generation == kGeneration7_5 ? 11 : 0;

    CNativeEmitter emitter(context, *this);
    const uint32_t header = emitter.GetDestination(0).number;
    // Header register 5 and 8 threads give 0x00050000 | 0x8000 | 0x1000 = 0x00059000. The count
    // keeps six bits, at most 63, and so cannot reach the bit of kSetsCount.
    const uint32_t notified = (header & 0xFF) << kRegisterShift | kSetsCount |
                              (GetImmediate(0) & kCountMask) << kCountShift;

    CVorn6EUInstructionEncoder_Align16& encoder = context.GetAlign16Encoder();
    // Writes element 2 of the header and no other. After a failure it does nothing, so the three
    // calls below need no checks between them.
    const auto emit = [&](EUOpcode opcode, uint32_t from, uint32_t immediate) {
        if (emitter.HasFailed())
            return;
        encoder.Begin(opcode, 4);
        encoder.SetMaskControl(true);
        encoder.SetDestinationAlign16(EURegisterFile::General, header, 0, EUType::UD);
        encoder.SetDestinationChannelEnables(1u << kBarrierElement);
        encoder.SetSourceAlign16(0, EURegisterFile::General, from, 0, EUType::UD);
        encoder.SetImmediateSource(1, immediate, EUType::UD);
        emitter.Follow(context.AddInstruction(encoder.GetNativeInstruction()));
    };
    // The first step also carries the element from source 0 to the header, so it is needed even
    // when the shift is 0. The mask has to come before the Or, or it would clear the register
    // number and the count again.
    emit(EUOpcode::Shl, emitter.GetSource(0).number, shift);
    emit(EUOpcode::And, header, kBarrierMask);
    emit(EUOpcode::Or, header, notified);
    if (emitter.HasFailed())
        return emitter.GetResult();

    // The send starts a fresh instruction in the same encoder, so nothing set by the steps above
    // may be counted on.
    encoder.Begin(EUOpcode::Send, 8);
    encoder.SetDestinationAlign16(EURegisterFile::Architecture, EURegister::kNull, 0, EUType::UD);
    encoder.SetDestinationChannelEnables(1u << kBarrierElement);
    emitter.Follow(AddBarrierMessage(context, encoder, header));
    WaitForNotification(emitter);
    return emitter.GetResult();
}

} // namespace Dovr3D
