/*
 * Reads a buffer through an untyped surface message that has no header. EmitCode gathers the
 * address, and for structured buffers the offset, into the payload that is destination 1, then
 * sends it to the port that fits the generation. The descriptor is an immediate unless a resource
 * index comes as a source; then it is computed into the address register first.
 */
#include "dovr3d/compiler/lir/channel_parallel/load_vorn7.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"
#include "dovr3d/compiler/lir/messages/computed_descriptor.h"
#include "dovr3d/compiler/lir/messages/surface_message.h"

namespace Dovr3D {

uint32_t CVorn7CPLdInstruction::SetUpOperands() {
    if ((!Is(EVorn7ParallelOpcode::LD_RAW_SRV) && !Is(EVorn7ParallelOpcode::LD_STRUCTURED_SRV)) ||
        !CVectorEmitter::HasWidth(GetSimdWidth()))
        return kInvalidRequest;
    // The flag adds 0 or 1. The resource index thus stands behind the addresses, as source
    // GetAddressCount(), where EmitCode looks for it.
    const uint32_t sources = GetAddressCount() + hasResourceIndex_;
    const uint32_t result =
        AllocateOperandTables({.sources = sources, .destinations = 2, .immediates = sources});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, 1);
    for (uint32_t i = 0; i < 2; ++i)
        SetDestinationRegisterCount(i, GetWholeRegisterCount(GetSimdWidth()));
    return AllocateRegisterArrays();
}

uint32_t CVorn7CPLdInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    return FillVectorKey<SVorn7CPLdValueNumberingHashKey>(header, *this, {resourceIndex_});
}

uint32_t CVorn7CPLdInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    // Multiplying a two-bit selector by 0x55 copies it to all four places of a swizzle: selector 2
    // gives 0xAA, which picks z four times.
    constexpr uint32_t kReplicate = 0x55;
    CVectorEmitter emitter(context, *this);
    const SNativeOperand payload = emitter.GetDestination(GetPayloadDestination());
    emitter.KeepPreviousValue();
    // Source 0 goes to the payload's x and source 1 to its y. The payload's x is written before
    // source 1 is read, so the payload must not share a register with the sources;
    // HasSourceDestinationConflict reports that.
    for (uint32_t i = 0; i < GetAddressCount(); ++i) {
        const SNativeOperand part = emitter.GetVector(i, EUType::UD);
        emitter.EmitVector(EUOpcode::Mov,
            {.channels = GetSimdWidth(), .mask = CNativeEmitter::EMask::All},
            payload.Masked(1u << i), part.Swizzled(GetSelector(part.swizzle, 0) * kReplicate));
    }

    const EUDataPort port =
        GetSurfacePort(context.GetPlatformDescriptor().renderCoreGeneration, false);
    const uint32_t descriptor =
        context.GetMessageDescriptors().BuildDataPortReadDescriptor({.messageLength = 1,
            .responseLength = 1,
            .kind = EUDataPortRead::UntypedSurface,
            .control = GetUntypedControl(Destination(0).GetEffectiveMask(), 0),
            .target = port,
            .bindingTableIndex = context.GetResourceBindingTableIndex(resourceIndex_)});
    // This must come before the send, which then takes its descriptor from the address register.
    if (hasResourceIndex_) {
        LoadComputedDescriptor(emitter, descriptor,
            {.surface = emitter.GetElement(GetAddressCount()),
                .largestSurface = context.GetResourceCount()});
    }
    emitter.SendToDataPort(emitter.GetWhole(), port,
        {.payload = payload.number,
            .response = emitter.GetDestination(0),
            .descriptor = hasResourceIndex_ ? ArchitectureRegister(EURegister::kAddress)
                                            : Immediate(descriptor)});
    return emitter.GetResult();
}

} // namespace Dovr3D
