/*
 * Builds a message that reads scattered doublewords and sends it to the data port. The payload is
 * one register of header followed by the offsets, converted from bytes to doublewords; the answer
 * goes directly into destination 0. Operand setup must have run first, since emission uses the
 * payload length it stores. Channel and register counts both follow from the SIMD width, with 32
 * treated like 16.
 */
#include "dovr3d/compiler/lir/channel_serial/load_vorn6.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/native_emitter.h"
#include "dovr3d/compiler/lir/source_key.h"

namespace Dovr3D {

namespace {

// The first two are source numbers, the last is their count.
enum ESource : uint32_t { kOffset, kHeader, kSources };

} // namespace

uint32_t CVorn6CSLdInstruction::SetUpOperands() {
    const uint32_t width = GetSimdWidth();
    if ((!Is(EAluOpcode::LD_RAW_SRV_VORN6) && !Is(EAluOpcode::LD_STRUCTURED_SRV_VORN6)) ||
        (width != 8 && width != 16 && width != 32))
        return kInvalidRequest;
    const uint32_t result =
        AllocateOperandTables({.sources = kSources, .destinations = 1, .immediates = kSources});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(kOffset, GetRegisterCount());
    SetSourceRegisterCount(kHeader, 1);
    SetDestinationRegisterCount(0, GetRegisterCount());
    // One register of header and the offsets: 2 registers for eight channels, 3 for sixteen.
    passState.payloadLength = 1 + GetRegisterCount();
    return AllocateRegisterArrays();
}

uint32_t CVorn6CSLdInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    auto& key = static_cast<SVorn6CSLdValueNumberingHashKey&>(header);
    // The buffer is not among the sources. Without it in the key, reads of two buffers at the same
    // offset would count as equal.
    key.resource = resourceIndex_;
    return FillSourceKey(*this, key);
}

uint32_t CVorn6CSLdInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    using EMask = CNativeEmitter::EMask;
    constexpr uint32_t kBytesShift = 2;
    constexpr uint32_t kEightChannels = 2; // the message's codes for its sizes
    constexpr uint32_t kSixteenChannels = 3;

    CNativeEmitter emitter(context, *this);
    const uint32_t payload = context.GetRegisterNumber(GetPayloadRegister());
    // Offsets are prepared for all channels regardless of the mask; the send below uses the
    // ordinary execution and so respects it.
    const CNativeEmitter::SExecution all = {.channels = GetChannels(), .mask = EMask::All};
    emitter.Move(kWholeRegister, emitter.GetPayload(payload), emitter.GetSource(kHeader));
    const SNativeOperand offset = emitter.GetSource(kOffset);
    // A constant offset is shifted here at compile time: byte offset 20 becomes doubleword 5. The
    // shift drops the lowest two bits, so 22 gives 5 as well.
    if (offset.IsImmediate()) {
        emitter.Move(
            all, emitter.GetPayload(payload + 1), Immediate(offset.element >> kBytesShift));
    } else {
        emitter.Emit(
            EUOpcode::Shr, all, emitter.GetPayload(payload + 1), offset, Immediate(kBytesShift));
    }

    const uint32_t descriptor = context.GetMessageDescriptors().BuildDataPortReadDescriptor(
        {.messageLength = passState.payloadLength,
            .responseLength = GetRegisterCount(),
            .header = true,
            .kind = EUDataPortRead::DWordScattered,
            .control = GetChannels() == 8 ? kEightChannels : kSixteenChannels,
            .target = EUDataPort::RenderCache,
            .bindingTableIndex = context.GetResourceBindingTableIndex(resourceIndex_)});
    const CNativeEmitter::SExecution execution = {.channels = GetChannels()};
    emitter.SendToDataPort(execution, EUDataPort::RenderCache,
        {.payload = payload,
            .response = emitter.GetDestination(0).As(CNativeEmitter::GetMessageType(execution)),
            .descriptor = Immediate(descriptor)});
    return emitter.GetResult();
}

} // namespace Dovr3D
