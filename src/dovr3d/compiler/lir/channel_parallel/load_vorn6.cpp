/*
 * Builds a data port read in two steps. SetUpOperands takes one address vector, a whole header
 * register and a whole result register, and sets the payload's length; EmitCode then copies the
 * header into the payload, writes the scaled addresses behind it and sends both to the render
 * cache's port. The resource index goes into the value numbering key as well as the descriptor,
 * because two reads at equal addresses differ when their buffers do.
 */
#include "dovr3d/compiler/lir/channel_parallel/load_vorn6.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"

namespace Dovr3D {

namespace {

enum ESource : uint32_t { kAddress, kHeader, kSources };

} // namespace

uint32_t CVorn6CPLdInstruction::SetUpOperands() {
    if ((!Is(EParallelOpcode::LD_RAW_SRV) && !Is(EParallelOpcode::LD_STRUCTURED_SRV)) ||
        !CVectorEmitter::HasWidth(GetSimdWidth()))
        return kInvalidRequest;
    const uint32_t result =
        AllocateOperandTables({.sources = kSources, .destinations = 1, .immediates = kSources});
    if (!Succeeded(result))
        return result;
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    SetSourceRegisterCount(kAddress, 1);
    SetSourceRegisterCount(kHeader, whole);
    SetDestinationRegisterCount(0, whole);
    // Two whole registers, header and addresses. EmitCode's messageLength of 2 and its use of
    // payload + 1 depend on this.
    passState.payloadLength = 2 * whole;
    return AllocateRegisterArrays();
}

uint32_t CVorn6CPLdInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    return FillVectorKey<SVorn6CPLdValueNumberingHashKey>(header, *this, {resourceIndex_});
}

uint32_t CVorn6CPLdInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    using EMask = CNativeEmitter::EMask;
    constexpr uint32_t kBytesShift = 2;
    constexpr uint32_t kEightChannels = 2; // the message's code for its size

    CVectorEmitter emitter(context, *this);
    const uint32_t payload = context.GetRegisterNumber(GetPayloadRegister());
    emitter.Move(kWholeRegister, emitter.GetPayload(payload), emitter.GetSource(kHeader));
    // The message wants doubleword numbers, so byte address 20 becomes 20 >> 2 = 5; the two lowest
    // bits are lost. EMask::All writes the addresses of switched-off channels too.
    emitter.EmitVector(EUOpcode::Shr, {.channels = GetSimdWidth(), .mask = EMask::All},
        emitter.GetPayload(payload + 1), emitter.GetVector(kAddress, EUType::UD),
        Immediate(kBytesShift));

    const uint32_t descriptor =
        context.GetMessageDescriptors().BuildDataPortReadDescriptor({.messageLength = 2,
            .responseLength = 1,
            .header = true,
            .kind = EUDataPortRead::DWordScattered,
            .control = kEightChannels,
            .target = EUDataPort::RenderCache,
            .bindingTableIndex = context.GetResourceBindingTableIndex(resourceIndex_)});
    emitter.SendToDataPort(emitter.GetWhole(), EUDataPort::RenderCache,
        {.payload = payload,
            .response = emitter.GetDestination(0),
            .descriptor = Immediate(descriptor)});
    return emitter.GetResult();
}

} // namespace Dovr3D
