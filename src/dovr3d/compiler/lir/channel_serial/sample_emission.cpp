// Emits the message of a sample: a header perhaps, the parameters in the message's order, then the
// send.

#include <algorithm>

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/channel_serial/sample.h"
#include "dovr3d/compiler/lir/channel_serial/sample_operations.h"
#include "dovr3d/compiler/lir/messages/computed_descriptor.h"
#include "dovr3d/compiler/lir/messages/payload_writer.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

using SExecution = CNativeEmitter::SExecution;
using EMask = CNativeEmitter::EMask;

} // namespace

// Zeros at the end of a message need not be sent: the sampler takes missing parameters as 0.
uint32_t CVorn6CSSampleInstruction::CountSentParameters() const {
    // The count ends one past the highest message place whose source is not an immediate 0, so a
    // zero that stands before a later parameter is still sent. If places 0 and 1 hold registers
    // and place 2 an immediate 0, the count is 2; if place 2 holds a register and place 1 the
    // zero, it is 3.
    uint32_t count = 0;
    for (uint32_t i = 0; i < GetParameterCount(); ++i) {
        if (!IsImmediate(i) || GetImmediate(i) != 0)
            count = std::max(count, GetMessagePlace(i) + 1);
    }
    // When each parameter is an immediate 0 the loop finds nothing to send, and the full number
    // goes out instead of an empty message. An instruction without parameters still gets 0 here.
    return count ? count : GetParameterCount();
}

uint32_t CVorn6CSSampleInstruction::GetSurface(const CVorn4CodeGeneratorContext& context) const {
    // SAMPLEINFO_RAST_UINT asks about the samples of the render target.
    if (Is(SAMPLEINFO_RAST_UINT))
        return context.GetRenderTargetBindingTableIndex(0);
    return isWritableResource_ ? context.GetUavBindingTableIndex(GetResourceIndex())
                               : context.GetResourceBindingTableIndex(GetResourceIndex());
}

void CVorn6CSSampleInstruction::WriteHeader(
    CNativeEmitter& emitter, const SNativeOperand& header) const {
    // The whole register has to be copied first, because the copy would otherwise overwrite the
    // word that is written below. The header is the last source, behind the parameters and the
    // indices.
    emitter.Move(kWholeRegister, header, emitter.GetSource(GetSourceCount() - 1));
    // The header names the components to leave out, so the mask is inverted: a channel mask of 0x3
    // becomes 0xC. Without a gather channel the first component, 0, is packed.
    const uint32_t word = PackSampleHeader(
        options_.offsets, options_.gatherChannel.value_or(0), ~channelMask_ & kAllChannels);
    emitter.Move(kOnce, header.Skip(kSampleHeaderElement), Immediate(word));
}

uint32_t CVorn6CSSampleInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    if (Is(SCALAR_RESINFO_UINT))
        return EmitScalarQuery(context);
    CNativeEmitter emitter(context, *this);
    CPayloadWriter payload(context, emitter, *this);
    const SExecution execution = {
        .channels = 8 * options_.registerCount, .isSecondPart = IsUpperHalf()};

    // The sampler compares the coordinates of neighbouring pixels, also of those that a branch has
    // turned off, so they are copied in every channel.
    SExecution copy = execution;
    if (DependsOnNeighbours())
        copy.mask = EMask::All;

    // The first payload register is set aside for the header here and filled only after the
    // parameters. Without a header Skip moves on by 0, and the first parameter takes this
    // register.
    const SNativeOperand header = payload.GetNext();
    payload.Skip(hasHeader_);
    const CSampleParameters& parameters = GetMessageParameters();
    const uint32_t count = CountSentParameters();
    // The loop runs over places in the message, not over source numbers, because the two orders
    // can differ. FindSource leads back to the source; a place that the message has but no source
    // fills gets a zero, so that the parameters behind it keep their positions.
    for (uint32_t i = 0; i < count && parameters[i] != ESampleParameter::None; ++i) {
        const uint32_t source = FindSource(i);
        if (source < GetParameterCount())
            payload.AddSource(copy, source, GetSourceType(source));
        else
            payload.AddZero(copy);
    }
    if (hasHeader_)
        WriteHeader(emitter, header);

    const bool isWide = execution.channels == 16;
    // A query without parameters and header has an empty payload, yet the length is stated as at
    // least 1.
    const uint32_t descriptor = context.GetMessageDescriptors().BuildSamplerDescriptor(
        {.messageLength = std::max(payload.GetLength(), 1u),
            .responseLength = Destination(0).count,
            .header = hasHeader_,
            .simdMode = static_cast<uint32_t>(
                isWide ? ESamplerWidth::SixteenChannels : ESamplerWidth::EightChannels),
            .messageType = static_cast<uint32_t>(operation_.message),
            .samplerIndex = GetSamplerIndex(),
            .bindingTableIndex = GetSurface(context)});
    if (HasDynamicSurfaceIndex()) {
        SComputedIndices indices = {.largestSurface = context.GetResourceCount()};
        // The index sources follow the parameters, the resource before the sampler. With three
        // parameters the resource index is source 3 and the sampler index source 4, or source 3 if
        // there is no resource index.
        if (options_.hasResourceIndex)
            indices.surface = emitter.GetSource(GetParameterCount());
        if (options_.hasSamplerIndex)
            indices.sampler = emitter.GetSource(GetParameterCount() + options_.hasResourceIndex);
        // This has to come before the send, which then takes its descriptor from the address
        // register instead of an immediate.
        LoadComputedDescriptor(emitter, descriptor, indices);
    }
    emitter.Send(execution, EUSharedFunction::Sampler,
        {.payload = payload.GetFirstRegister(),
            .response = emitter.GetDestination(0).As(CNativeEmitter::GetMessageType(execution)),
            .descriptor = HasDynamicSurfaceIndex() ? ArchitectureRegister(EURegister::kAddress)
                                                   : Immediate(descriptor),
            .isUninterrupted = IsUninterrupted()});
    return emitter.GetResult();
}

// Asks once for all channels, with the sampler's message for vectors: the answer is one register.
uint32_t CVorn6CSSampleInstruction::EmitScalarQuery(CVorn4CodeGeneratorContext& context) const {
    CNativeEmitter emitter(context, *this);
    CPayloadWriter payload(context, emitter, *this);
    if (hasHeader_)
        WriteHeader(emitter, payload.GetNext());
    payload.Skip(hasHeader_);
    // RESINFO_UINT32 sends the same message with a level, but this opcode brings no such source,
    // so a register of zeros goes in its stead. It also keeps the payload from being empty, so the
    // length needs no lower bound as in EmitCode.
    payload.AddZero(kWholeRegister);
    emitter.SendForVectors(kWholeRegister, EUSharedFunction::Sampler,
        {.payload = payload.GetFirstRegister(),
            .response = emitter.GetDestination(0),
            .descriptor = Immediate(context.GetMessageDescriptors().BuildSamplerDescriptor(
                {.messageLength = payload.GetLength(),
                    .responseLength = 1,
                    .header = hasHeader_,
                    .simdMode = static_cast<uint32_t>(ESamplerWidth::Vectors),
                    .messageType = static_cast<uint32_t>(operation_.message),
                    .bindingTableIndex = GetSurface(context)}))});
    return emitter.GetResult();
}

} // namespace Dovr3D
