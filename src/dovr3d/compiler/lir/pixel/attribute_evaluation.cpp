#include "dovr3d/compiler/lir/pixel/attribute_evaluation.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/messages/payload_writer.h"

namespace Dovr3D {

using enum EPixelOpcode;

uint32_t CVorn7PSEvalInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EPixelOpcode opcode, uint32_t simdWidth,
    const SEvaluationOptions& options, CVorn7PSEvalInstruction*& out) {
    return CreateInstructionFor<void, CVorn7PSEvalInstruction>(
        descriptor, out, pool, opcode, simdWidth, options);
}

uint32_t CVorn7PSEvalInstruction::SetUpOperands() {
    if (!IsBetween(static_cast<EPixelOpcode>(GetOpcode()), EVAL_SLOT_OFFSET, EVAL_CENTROID) ||
        (GetSimdWidth() != 8 && GetSimdWidth() != 16))
        return kInvalidRequest;
    const uint32_t offsets = Is(EVAL_SLOT_OFFSET) ? 2 : 0;
    const uint32_t result = AllocateOperandTables(
        {.sources = offsets, .destinations = offsets ? 2u : 1u, .immediates = offsets});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < offsets; ++i)
        SetSourceRegisterCount(i, GetRegisterCount());
    for (uint32_t i = 0; i < GetDestinationCount(); ++i)
        SetDestinationRegisterCount(i, 2 * GetRegisterCount());
    return AllocateRegisterArrays();
}

CVorn4LIRInstruction::SPayloadElement CVorn7PSEvalInstruction::LocateInPayload(
    uint32_t position) const {
    const uint32_t source = position / GetRegisterCount();
    return {.isFound = source < GetSourceCount(),
        .readSlot = GetFixedSourceCount() + source,
        .index = position % GetRegisterCount()};
}

uint32_t CVorn7PSEvalInstruction::BuildDescriptor(
    const CVorn4CodeGeneratorContext& context, uint32_t length) const {
    const CVorn6MessageDescriptorKernelLibrary& descriptors = context.GetMessageDescriptors();
    SEvalMessage message = {.messageLength = length,
        .responseLength = Destination(0).count,
        .channelGroup = (options_.channelGroup & 1) != 0,
        .simd16 = GetSimdWidth() == 16};
    switch (static_cast<EPixelOpcode>(GetOpcode())) {
    case EVAL_MESSAGE_OFFSET:
        message.place = EUEvalPlace::Offset;
        return descriptors.BuildEvalOffsetDescriptor(message,
            static_cast<uint32_t>(options_.offsetX), static_cast<uint32_t>(options_.offsetY));
    case EVAL_SAMPLEINDEX:
        message.place = EUEvalPlace::Sample;
        return descriptors.BuildEvalSampleIndexDescriptor(message, options_.sampleIndex);
    case EVAL_CENTROID:
        message.place = EUEvalPlace::Centroid;
        return descriptors.BuildEvalDescriptor(message);
    default:
        message.place = EUEvalPlace::OffsetOfEachPixel;
        return descriptors.BuildEvalDescriptor(message);
    }
}

uint32_t CVorn7PSEvalInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CNativeEmitter emitter(context, *this);
    const CNativeEmitter::SExecution execution = {.channels = GetSimdWidth()};
    // The hardware ignores the payload of a message without offsets, so any register does.
    uint32_t payloadRegister = 0;
    uint32_t length = 1;
    if (GetSourceCount()) {
        CPayloadWriter payload(context, emitter, *this);
        for (uint32_t i = 0; i < GetSourceCount(); ++i)
            payload.AddSource(execution, i);
        payloadRegister = payload.GetFirstRegister();
        length = payload.GetLength();
    }
    emitter.Send(execution, EUSharedFunction::PixelInterpolator,
        {.payload = payloadRegister,
            .response = emitter.GetDestination(0).As(CNativeEmitter::GetMessageType(execution)),
            .descriptor = Immediate(BuildDescriptor(context, length))});
    return emitter.GetResult();
}

} // namespace Dovr3D
