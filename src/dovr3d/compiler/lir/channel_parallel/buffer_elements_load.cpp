#include "dovr3d/compiler/lir/channel_parallel/buffer_elements_load.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/lir_operand.h"
#include "dovr3d/compiler/lir/messages/sampler_message.h"

namespace Dovr3D {

namespace {

// The message has a header and the addresses. The sampler takes the other parameters as 0.
constexpr uint32_t kMessageLength = 2;

} // namespace

uint32_t CVorn4CPBufferElementsLoadInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, const SBufferElements& elements,
    CVorn4CPBufferElementsLoadInstruction*& out) {
    return CreateInstructionFor<CVorn4CPBufferElementsLoadInstruction>(
        descriptor, out, pool, elements, descriptor.renderCoreGeneration == kGeneration6);
}

CVorn4CPBufferElementsLoadInstruction::CVorn4CPBufferElementsLoadInstruction(
    CMultiPoolAllocator& pool, const SBufferElements& elements, bool hasMessageRegisters)
    : CVorn4LIRInstruction(pool, EInstructionKind::ChannelParallelSample,
          static_cast<uint32_t>(EParallelOpcode::LOAD_L_SIMD8), kWidth),
      elements_(elements), hasMessageRegisters_(hasMessageRegisters) {}

uint32_t CVorn4CPBufferElementsLoadInstruction::SetUpOperands() {
    const uint32_t result = AllocateOperandTables(
        {.sources = 2, .destinations = hasMessageRegisters_ ? 1u : 2u, .immediates = 2});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(0, 1);
    SetSourceRegisterCount(1, 1);
    SetDestinationRegisterCount(0, CVectorEmitter::kComponents);
    passState.payloadLength = kMessageLength;
    if (!hasMessageRegisters_)
        SetDestinationRegisterCount(GetPayloadDestination(), kMessageLength);
    return AllocateRegisterArrays();
}

uint32_t CVorn4CPBufferElementsLoadInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CVectorEmitter emitter(context, *this);
    const uint32_t payload = context.GetRegisterNumber(GetPayloadRegister());
    const SNativeOperand vector = emitter.GetVector(0, EUType::D);
    const SNativeOperand address =
        vector.Swizzled(ReplicateComponent(GetSelector(vector.swizzle, 0)));
    for (uint32_t i = 0; i < SBufferElements::kCount; ++i) {
        emitter.EmitVector(EUOpcode::Add, emitter.GetWhole(),
            emitter.GetPayload(payload + 1, EUType::D).Masked(1u << i), address,
            Immediate(elements_.offsets[i], EUType::D));
    }
    emitter.Move(
        {.mask = CNativeEmitter::EMask::All}, emitter.GetPayload(payload), emitter.GetSource(1));

    const uint32_t descriptor =
        context.GetMessageDescriptors().BuildSamplerDescriptor({.messageLength = kMessageLength,
            .responseLength = CVectorEmitter::kComponents,
            .header = true,
            .simdMode = static_cast<uint32_t>(ESamplerWidth::EightChannels),
            .messageType = static_cast<uint32_t>(ESamplerMessage::Load),
            .bindingTableIndex = context.GetResourceBindingTableIndex(elements_.resource)});
    emitter.Send({}, EUSharedFunction::Sampler,
        {.payload = payload,
            .response = emitter.GetDestination(0),
            .descriptor = Immediate(descriptor)});
    return emitter.GetResult();
}

} // namespace Dovr3D
