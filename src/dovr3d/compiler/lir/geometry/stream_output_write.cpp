#include "dovr3d/compiler/lir/geometry/stream_output_write.h"

#include <algorithm>

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

uint32_t CVorn4GSSvbWriteInstruction::SetUpOperands() {
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    if (!Is(EUrbWriteOpcode::STREAMED_VERTEX_BUFFER_WRITE_WITH_BTP) && !HasCommit())
        return kInvalidRequest;
    const uint32_t sources = 2 * declarationCount_;
    const uint32_t result = AllocateOperandTables(
        {.sources = sources, .destinations = HasCommit(), .immediates = sources});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, 1);
    if (HasCommit())
        SetDestinationRegisterCount(0, whole);
    passState.payloadLength = std::max(declarationCount_, 1u) * whole;
    return AllocateRegisterArrays();
}

uint32_t CVorn4GSSvbWriteInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    using EMask = CNativeEmitter::EMask;
    constexpr uint32_t kComponents = CVectorEmitter::kComponents;
    // Without declarations the message writes nothing: this value in this element of its header
    // says so.
    constexpr uint32_t kNowhereElement = 5;
    constexpr uint32_t kNowhere = 0x07FFFFFF;

    CVectorEmitter emitter(context, *this);
    const uint32_t payload = context.GetRegisterNumber(GetPayloadRegister());
    const auto send = [&](uint32_t declaration, uint32_t messageRegister) {
        const bool isAnswered = HasCommit() && declaration + 1 >= declarationCount_;
        const uint32_t descriptor =
            context.GetMessageDescriptors().BuildDataPortWriteDescriptor({.messageLength = 1,
                .responseLength = isAnswered,
                .header = true,
                .commit = isAnswered,
                .kind = EUDataPortWrite::StreamedVertexBuffer,
                .control = declaration ? 0 : firstControl_,
                .bindingTableIndex = context.GetSvbBindingTableIndex(declaration)});
        emitter.Send({.mask = EMask::Active}, EUSharedFunction::RenderCache,
            {.payload = messageRegister,
                .response = isAnswered ? emitter.GetDestination(0) : NullRegister(),
                .descriptor = Immediate(descriptor)});
    };

    if (!declarationCount_) {
        emitter.Move(kOnce, emitter.GetPayload(payload).Skip(kNowhereElement), Immediate(kNowhere));
        send(0, payload);
    }
    // Each round sends as many declarations as there are message registers.
    const uint32_t room = std::max(context.GetKernelCaps().messageRegisterCount, payload + 1);
    for (uint32_t first = 0; first < declarationCount_;) {
        const uint32_t end = std::min(declarationCount_, first + room - payload);
        for (uint32_t i = first; i < end; ++i) {
            const SNativeOperand place = emitter.GetPayload(payload + i - first);
            emitter.EmitVector(
                EUOpcode::Mov, emitter.GetWhole(), place, emitter.GetVector(2 * i + 1, EUType::UD));
            emitter.EmitVector(EUOpcode::Mov, {.channels = kComponents, .mask = EMask::All},
                place.Skip(kComponents), emitter.GetVector(2 * i, EUType::UD));
        }
        for (uint32_t i = first; i < end; ++i)
            send(i, payload + i - first);
        first = end;
    }
    // Reading the answer makes the thread wait for it.
    if (HasCommit()) {
        const SNativeOperand answer = emitter.GetDestination(0);
        emitter.Move({.channels = kComponents, .mask = EMask::All}, answer, answer);
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
