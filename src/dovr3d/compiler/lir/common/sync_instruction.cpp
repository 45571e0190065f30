#include "dovr3d/compiler/lir/common/sync_instruction.h"

#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"
#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/common/unmasked_sequence.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kBarrierMessage = 4; // of the gateway's functions

// The barrier of the thread's group, in element 2 of its payload's header.
constexpr uint32_t kBarrierElement = 2;
constexpr uint32_t kBarrierMask = 0x0F000000;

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
    SetDestinationRegisterCount(0, Is(ECommonOpcode::SYNC_VORN6) ? 2 : 1);
    passState.payloadLength = Is(ECommonOpcode::SYNC_VORN6) ? 1 : 3;
    return AllocateRegisterArrays();
}

uint32_t CVorn6CommonSyncInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return Is(ECommonOpcode::SYNC_VORN6) ? EmitBarrier(context) : EmitFence(context);
}

uint32_t CVorn6CommonSyncInstruction::EmitBarrier(CVorn4CodeGeneratorContext& context) const {
    // The header names its own register in place of the bits that are missing here.
    constexpr uint32_t kOtherBits = 0xFF00FFFF;
    constexpr uint32_t kRegisterShift = 16;

    const uint32_t header = context.GetRegisterNumber(DestinationRegisters(0)[0]);
    const uint32_t response = context.GetRegisterNumber(DestinationRegisters(0)[1]);
    const uint32_t payload = context.GetRegisterNumber(SourceRegisters(0)[0]);
    const uint32_t message = context.GetRegisterNumber(GetPayloadRegister());
    const SSequenceOperand element = General(header, kBarrierElement);

    CUnmaskedSequence sequence(context);
    sequence.Add(EUOpcode::Mov, 8, General(header), General(payload));
    sequence.Add(EUOpcode::And, 1, element, element, Immediate(kOtherBits));
    sequence.Add(EUOpcode::Or, 1, element, element, Immediate(header << kRegisterShift));
    sequence.Add(EUOpcode::Mov, 8, {EURegisterFile::Message, message}, General(header));
    sequence.Send(EUSharedFunction::Gateway, General(response), message,
        context.GetMessageDescriptors().BuildGatewayDescriptor({.messageLength = 1,
            .responseLength = 1,
            .bit14 = true,
            .subFunction = kBarrierMessage}));
    sequence.WaitForNotification();
    return sequence.GetResult();
}

uint32_t CVorn6CommonSyncInstruction::EmitFence(CVorn4CodeGeneratorContext& context) const {
    constexpr uint32_t kNoBindingTableIndex = 255;
    constexpr uint32_t kEightDWords = 2;

    const uint32_t message = context.GetRegisterNumber(GetPayloadRegister());
    const uint32_t source = SourceRegisters(0)[0];
    const SSequenceOperand response =
        General(context.GetRegisterNumber(DestinationRegisters(0)[0]));

    // A write to nowhere: its answer comes after all writes before it are done.
    CUnmaskedSequence sequence(context);
    sequence.Add(EUOpcode::Mov, 8, {EURegisterFile::Message, message},
        General(context.GetRegisterNumber(source),
            context.GetSubRegister(source) + Source(0).subRegister));
    sequence.Add(
        EUOpcode::Mov, 8, {EURegisterFile::Message, message + 1, 0, EUType::D}, Immediate(~0u));
    sequence.Send(EUSharedFunction::RenderCache, response, message,
        context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = 3,
            .responseLength = 1,
            .header = true,
            .commit = true,
            .kind = EUDataPortWrite::DWordScattered,
            .control = kEightDWords,
            .bindingTableIndex = kNoBindingTableIndex}));
    // Reading the answer waits for it.
    sequence.Add(EUOpcode::Mov, 8, response, response);
    return sequence.GetResult();
}

// ---- From generation 7 on

uint32_t CVorn7CommonSyncInstruction::SetUpOperands() {
    if (!Is(ECommonOpcode::SYNC) && !Is(ECommonOpcode::SYNC_BARRIER))
        return kInvalidRequest;
    const bool hasSecond = Is(ECommonOpcode::SYNC) && hasSecondDestination_;
    const uint32_t result =
        AllocateOperandTables({.sources = 1, .destinations = hasSecond ? 2u : 1u, .immediates = 1});
    if (!Succeeded(result))
        return result;
    // A header fills a register of the hardware; at width 4 those of the compiler are half as
    // large.
    const bool isHalf = Is(ECommonOpcode::SYNC) ? GetSimdWidth() == 4 : GetSimdWidth() != 8;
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

uint32_t BuildBarrierDescriptor(const CVorn4CodeGeneratorContext& context) {
    return context.GetMessageDescriptors().BuildGatewayDescriptorWithEnd(
        {.messageLength = 1, .bits15To16 = 1, .subFunction = kBarrierMessage}, false);
}

} // namespace

uint32_t CVorn7CommonSyncInstruction::EmitSync(CVorn4CodeGeneratorContext& context) const {
    const uint32_t header = context.GetRegisterNumber(GetPayloadRegister());
    CUnmaskedSequence sequence(context);
    if (hasBarrier_) {
        SSequenceOperand barrier =
            General(context.GetRegisterNumber(SourceRegisters(0)[0]), kBarrierElement);
        barrier.region = SEURegion::kScalar;
        sequence.Add(EUOpcode::And, 8, General(header), barrier, Immediate(kBarrierMask));
        sequence.Send(EUSharedFunction::Gateway, Architecture(EURegister::kNull, 0, EUType::F),
            header, BuildBarrierDescriptor(context));
    }

    // A fence takes no notice of its header's content, so the answer may go there.
    constexpr uint32_t kAnswers = 32;
    const SSequenceOperand response = hasFenceCommit_ ? General(header) : kNullOperand;
    const uint32_t descriptor =
        context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = 1,
            .responseLength = hasFenceCommit_,
            .header = true,
            .kind = EUDataPortWrite::MemoryFence,
            .control = hasFenceCommit_ ? kAnswers : 0});
    if (hasDataCacheFence_)
        sequence.Send(EUSharedFunction::DataCache, response, header, descriptor);
    if (hasRenderCacheFence_)
        sequence.Send(EUSharedFunction::RenderCache, response, header, descriptor);

    if (hasBarrier_)
        sequence.WaitForNotification();
    return sequence.GetResult();
}

uint32_t CVorn7CommonSyncInstruction::EmitThreadBarrier(CVorn4CodeGeneratorContext& context) const {
    // The header's element 2: which barrier it is, the register that is notified and how many
    // threads come.
    constexpr uint32_t kRegisterShift = 16;
    constexpr uint32_t kSetsCount = 0x8000;
    constexpr uint32_t kCountShift = 9;
    constexpr uint32_t kCountMask = 63;
    // How far the barrier's number lies below its place in the header.
    const uint32_t generation = context.GetPlatformDescriptor().renderCoreGeneration;
    const uint32_t shift = generation == kGeneration7 ? 12 : generation == kGeneration7_5 ? 11 : 0;

    const uint32_t header = context.GetRegisterNumber(GetPayloadRegister());
    const uint32_t payload = context.GetRegisterNumber(SourceRegisters(0)[0]);
    const uint32_t notified = (header & 0xFF) << kRegisterShift | kSetsCount |
                              (GetImmediate(0) & kCountMask) << kCountShift;

    CVorn6EUInstructionEncoder_Align16& encoder = context.GetAlign16Encoder();
    const auto begin = [&](EUOpcode opcode, uint32_t channels, const SSequenceOperand& to) {
        encoder.Begin(opcode, channels);
        encoder.SetMaskControl(true);
        encoder.SetDestinationAlign16(to.file, to.number, 0, EUType::UD);
        encoder.SetDestinationChannelEnables(1u << kBarrierElement);
    };
    const struct {
        EUOpcode opcode;
        uint32_t from;
        uint32_t immediate;
    } steps[] = {{EUOpcode::Shl, payload, shift}, {EUOpcode::And, header, kBarrierMask},
        {EUOpcode::Or, header, notified}};
    for (const auto& step : steps) {
        begin(step.opcode, 4, General(header));
        encoder.SetSourceAlign16(0, EURegisterFile::General, step.from, 0, EUType::UD);
        encoder.SetImmediateSource(1, step.immediate, EUType::UD);
        if (const uint32_t result = context.AddInstruction(encoder.GetNativeInstruction());
            !Succeeded(result))
            return result;
    }

    begin(EUOpcode::Send, 8, kNullOperand);
    encoder.SetSharedFunctionId(EUSharedFunction::Gateway);
    encoder.SetMessageSource(header, EUType::UD);
    encoder.SetImmediateSource(1, BuildBarrierDescriptor(context), EUType::UD);
    if (const uint32_t result = context.AddInstruction(encoder.GetNativeInstruction());
        !Succeeded(result))
        return result;

    CUnmaskedSequence sequence(context);
    sequence.WaitForNotification();
    return sequence.GetResult();
}

} // namespace Dovr3D
