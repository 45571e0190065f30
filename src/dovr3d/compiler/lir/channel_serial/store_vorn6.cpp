/*
 * Emits the write of typed texels as one message to the render cache. SetUpOperands gives each of
 * the six sources one register, and EmitCode relies on that order: source 0 becomes the header,
 * the others follow it in the payload. The flag of the running channels ends up in the header, as
 * the mask of the texels to write.
 */
#include "dovr3d/compiler/lir/channel_serial/store_vorn6.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/messages/payload_writer.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kHeader = 0;
constexpr uint32_t kSources = 6;

} // namespace

uint32_t CVorn6CSStoreInstruction::SetUpOperands() {
    if (!Is(EAluOpcode::STORE_UAV_TYPED))
        return kInvalidRequest;
    const uint32_t result =
        AllocateOperandTables({.fixedSources = 1, .sources = kSources, .immediates = kSources});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < kSources; ++i)
        SetSourceRegisterCount(i, 1);
    // The payload takes one register for each source, header included, so its length equals the
    // number of sources.
    passState.payloadLength = kSources;
    return AllocateRegisterArrays();
}

uint32_t CVorn6CSStoreInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    using EMask = CNativeEmitter::EMask;
    constexpr uint32_t kHalf = 8;
    constexpr uint32_t kTexels = 5; // the code for texels in messages that write render targets

    CNativeEmitter emitter(context, *this);
    CPayloadWriter payload(context, emitter, *this);
    const bool isUpperHalf = IsUpperHalf();
    const CNativeEmitter::SExecution execution = {
        .isSecondPart = isUpperHalf, .mask = EMask::Active};
    // The header's register is set aside before the other sources are added, so that they start at
    // the second register.
    const SNativeOperand header = payload.GetNext();
    payload.Skip(1);
    for (uint32_t i = kHeader + 1; i < kSources; ++i)
        payload.AddSource(execution, i);
    // The copy has to precede the shift, which replaces the first word of the copied header. For
    // the upper half a flag of 0xA5C3 shifted by 8 gives 0xA5, so that channel 8 lands on bit 0.
    emitter.Move(kWholeRegister, header, emitter.GetSource(kHeader));
    // The header's first word has a bit for each texel to be written.
    emitter.Emit(EUOpcode::Shr, kOnce, header.As(EUType::UW),
        emitter.GetFlag(FixedSourceRegister(0)), Immediate(isUpperHalf ? kHalf : 0, EUType::UW));

    emitter.Send(execution, EUSharedFunction::RenderCache,
        {.payload = payload.GetFirstRegister(),
            .descriptor = Immediate(context.GetMessageDescriptors().BuildDataPortWriteDescriptor(
                {.messageLength = payload.GetLength(),
                    .header = true,
                    .kind = EUDataPortWrite::RenderTarget,
                    .control = kTexels,
                    .bindingTableIndex = context.GetUavBindingTableIndex(resourceIndex_)}))});
    return emitter.GetResult();
}

} // namespace Dovr3D
