#include "dovr3d/compiler/lir/geometry/stream_output_index_write.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

namespace {

enum ESource : uint32_t { kHeader, kValues, kSources };

} // namespace

uint32_t CVorn4GSIndexWriteInstruction::SetUpOperands() {
    if (options_.count != 1 && options_.count != 4 && options_.count != 8)
        return kInvalidRequest;
    const uint32_t result = AllocateOperandTables(
        {.sources = kSources, .destinations = options_.hasAnswer, .immediates = kSources});
    if (!Succeeded(result))
        return result;
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    for (uint32_t i = 0; i < kSources; ++i)
        SetSourceRegisterCount(i, whole);
    if (options_.hasAnswer)
        SetDestinationRegisterCount(0, whole);
    passState.payloadLength = (IsBlock() ? 2 : 3) * whole;
    return AllocateRegisterArrays();
}

uint32_t CVorn4GSIndexWriteInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    using EMask = CNativeEmitter::EMask;
    constexpr uint32_t kOffsetElement = 2; // of the header of a block message
    constexpr uint32_t kPlaceByte = 20;
    constexpr uint32_t kEightChannels = 2; // the messages' codes for their sizes
    constexpr uint32_t kOneVector = 0;
    constexpr uint32_t kTwoVectors = 2;

    CNativeEmitter emitter(context, *this);
    const uint32_t payload = context.GetRegisterNumber(GetPayloadRegister());
    const SNativeOperand header = emitter.GetPayload(payload);
    emitter.Move(kWholeRegister, header, emitter.GetSource(kHeader));

    const SNativeOperand place =
        emitter.GetSource(kHeader).As(EUType::UB).Skip(kPlaceByte).ForAllChannels();
    const SNativeOperand count = Immediate(options_.count, EUType::UW);
    uint32_t length = 1;
    if (IsBlock()) {
        if (options_.hasPlaceInPayload) {
            emitter.Emit(
                EUOpcode::Mul, kOnce, header.Skip(kOffsetElement).As(EUType::UW), place, count);
        }
    } else {
        const SNativeOperand addresses = emitter.GetPayload(payload + length++);
        if (options_.hasPlaceInPayload)
            emitter.Emit(EUOpcode::Mul, kWholeRegister, addresses, place, count);
        else
            emitter.Move(kWholeRegister, addresses, Immediate(0));
    }
    const SNativeOperand values = emitter.GetSource(kValues);
    emitter.Move(kWholeRegister, emitter.GetPayload(payload + length++),
        options_.count == 1 ? values.ForAllChannels() : values);

    const uint32_t descriptor =
        context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = length,
            .responseLength = options_.hasAnswer,
            .header = true,
            .commit = options_.hasAnswer,
            .endOfThread = options_.endsThread,
            .kind = IsBlock() ? EUDataPortWrite::OWordBlock : EUDataPortWrite::DWordScattered,
            .control = !IsBlock()            ? kEightChannels
                       : options_.count == 4 ? kOneVector
                                             : kTwoVectors,
            .bindingTableIndex = context.GetStreamOutputBufferBindingTableIndex(options_.buffer)});
    emitter.Send({.channels = options_.count, .mask = EMask::All}, EUSharedFunction::RenderCache,
        {.payload = payload,
            .response = options_.hasAnswer ? emitter.GetDestination(0) : NullRegister(),
            .descriptor = Immediate(descriptor)});
    // Reading the answer makes the thread wait for it.
    if (options_.hasAnswer)
        emitter.Move(kWholeRegister, emitter.GetDestination(0), emitter.GetDestination(0));
    return emitter.GetResult();
}

} // namespace Dovr3D
