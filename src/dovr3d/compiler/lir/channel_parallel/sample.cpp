/*
 * Assembles a sampler message from vectors whose components may end up scattered over several
 * registers. Create looks up the opcode's operation and picks the class for the generation.
 * SetUpOperands then sizes the message and stores parameterRegisterCount_, which LocateInPayload
 * and EmitCode rely on. All of them ask FindOrigin what belongs in a component, so that the size,
 * the decision to compute coordinates in place and the moves agree. EmitCode writes the
 * parameters, then the header, and sends the message with a fixed or a computed descriptor.
 */
#include "dovr3d/compiler/lir/channel_parallel/sample.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/channel_parallel/sample_operations.h"
#include "dovr3d/compiler/lir/channel_parallel/sample_vorn7.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"
#include "dovr3d/compiler/lir/messages/computed_descriptor.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kComponents = CVectorEmitter::kComponents;

} // namespace

uint32_t CVorn4CPSampleInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EParallelOpcode opcode, uint32_t simdWidth,
    const SParallelSampleOptions& options, CVorn4CPSampleInstruction*& out) {
    // Both early returns below leave the caller with null.
    out = nullptr;
    const uint32_t generation = descriptor.renderCoreGeneration;
    if (!IsCompilerGeneration(generation))
        return kOutOfMemory;
    const SParallelSampleOperation* operation = FindParallelSampleOperation(opcode, generation);
    if (!operation)
        return kInvalidRequest;
    return CreateInstructionFor<CVorn4CPSampleInstruction, CVorn7CPSampleInstruction>(
        descriptor, out, pool, *operation, simdWidth, options);
}

// Keeps a reference to the operation but a copy of the options, so the operation must outlive the
// instruction.
CVorn4CPSampleInstruction::CVorn4CPSampleInstruction(CMultiPoolAllocator& pool,
    const SParallelSampleOperation& operation, uint32_t simdWidth,
    const SParallelSampleOptions& options)
    : CSamplerInstruction(pool, EInstructionKind::ChannelParallelSample,
          static_cast<uint32_t>(operation.opcode), simdWidth),
      operation_(operation), options_(options) {
    SetParameterCount(operation.sourceCount);
}

// ---- Operands

uint32_t CVorn4CPSampleInstruction::SetUpOperands() {
    constexpr uint32_t kMostGradients = 3;
    const bool hasPayloadDestination = GetPayloadDestination() != kNoDestination;
    // Gradients exist for coordinates but not for an array's layer: three coordinates with a layer
    // leave 2. A count of 0 with isArray wraps to a huge number, which the check below rejects for
    // operations with gradients.
    const uint32_t gradients = options_.coordinateCount - options_.isArray;
    if (!CVectorEmitter::HasWidth(GetSimdWidth()) ||
        (operation_.hasGradients && (!gradients || gradients > kMostGradients)) ||
        ((HasDynamicSurfaceIndex() || options_.gatherChannel) && !hasPayloadDestination))
        return kInvalidRequest;

    // The last component that comes from a source decides the length: place 5 needs 5 / 4 + 1 = 2
    // registers. Registers behind it that would hold nothing but zeros are not sent.
    for (uint32_t place = 0; GetParameter(place) != ESampleParameter::None; ++place) {
        if (FindOrigin(place).kind == SOrigin::EKind::Source)
            parameterRegisterCount_ = place / kComponents + 1;
    }
    // Counts the sources before the header, which is also the header's own number. EmitCode steps
    // through the optional indices in this same order.
    const uint32_t header =
        operation_.sourceCount + options_.hasResourceIndex + options_.hasSamplerIndex;
    const uint32_t result = AllocateOperandTables({.sources = header + 1,
        .destinations = hasPayloadDestination ? 2u : 1u,
        .immediates = header + 1});
    if (!Succeeded(result))
        return result;
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    for (uint32_t i = 0; i < header; ++i)
        SetSourceRegisterCount(i, 1);
    SetSourceRegisterCount(header, whole);
    SetDestinationRegisterCount(0, whole);
    passState.payloadLength = (1 + parameterRegisterCount_) * whole;
    if (hasPayloadDestination)
        SetDestinationRegisterCount(GetPayloadDestination(), passState.payloadLength);
    return AllocateRegisterArrays();
}

uint32_t CVorn4CPSampleInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    // Offsets and gather channel are packed just as EmitCode packs them for the header, so two
    // samples that differ in either get different keys.
    const uint32_t word = PackSampleHeader(options_.offsets, options_.gatherChannel.value_or(0));
    // The lowest bit tells whether there is a layer: three coordinates with a layer give 3 << 1 |
    // 1 = 7. Negation and absolute value join the key too, since they change what is read from the
    // same sources.
    const uint32_t coordinates = options_.coordinateCount << 1 | options_.isArray;
    return FillVectorKey<SVorn4CPSampleValueNumberingHashKey>(header, *this,
        {GetResourceIndex(), GetSamplerIndex(), word, coordinates, GetNegatedSources(),
            GetAbsoluteSources()});
}

// ---- The message

ESampleParameter CVorn4CPSampleInstruction::GetParameter(uint32_t place) const {
    const CSampleParameters& parameters =
        GetSampleParameters(operation_.message, ESampleOrder::CoordinatesFirst);
    // Places behind the list give None, which ends the loop in SetUpOperands and lets
    // WriteParameters ask for complete registers.
    return place < parameters.size() ? parameters[place] : ESampleParameter::None;
}

// Tries the operation's own values first, then gradients, then the coordinates in source 0; the
// order matters, because a value such as a level may take a place among the first four that would
// otherwise come from source 0.
CVorn4CPSampleInstruction::SOrigin CVorn4CPSampleInstruction::FindOrigin(uint32_t place) const {
    const ESampleParameter parameter = GetParameter(place);
    const auto read = [&](uint32_t source, uint32_t component) {
        const bool isModified = IsSourceNegated(source) || IsSourceAbsolute(source);
        const bool isLevelAmongCoordinates = parameter == ESampleParameter::Level && !source;
        return SOrigin{SOrigin::EKind::Source, static_cast<uint8_t>(source),
            static_cast<uint8_t>(component), isModified && !isLevelAmongCoordinates};
    };
    if (parameter != ESampleParameter::None) {
        for (const SSampleValue& value : operation_.values) {
            if (value.parameter == parameter)
                return read(value.source, value.component);
        }
    }
    if (operation_.hasGradients && parameter >= ESampleParameter::UAlongX) {
        // Gradients alternate between the two directions: distance 0 from UAlongX is x of source
        // 1, distance 1 is x of source 2, distance 2 is y of source 1. Those beyond the number of
        // coordinates are not read from the gradient sources.
        const uint32_t gradient =
            static_cast<uint32_t>(parameter) - static_cast<uint32_t>(ESampleParameter::UAlongX);
        if (gradient / 2 < options_.coordinateCount - options_.isArray)
            return read(1 + gradient % 2, gradient / 2);
    }
    // Applies even where the message has no parameter at this place, so that a first register
    // without other values is one plain copy of source 0, as LocateInPayload needs.
    if (place < kComponents && operation_.sourceCount)
        return read(0, place);
    return {parameter == ESampleParameter::None ? SOrigin::EKind::Nothing : SOrigin::EKind::Zero};
}

CVorn4LIRInstruction::SPayloadElement CVorn4CPSampleInstruction::LocateInPayload(
    uint32_t position) const {
    // The coordinates can be computed right in the message when no other value stands among them.
    bool isFound = position == GetWholeRegisterCount(GetSimdWidth()) && parameterRegisterCount_;
    // Components that are not read from a source also have source 0 and pass; one that comes from
    // another source rules the place out.
    for (uint32_t i = 0; i < kComponents; ++i)
        isFound &= !FindOrigin(i).source;
    // A texture level that comes in the coordinates' w would have to be read again from the
    // message, which message registers do not allow.
    const bool hasMessageRegisters = GetPayloadDestination() == kNoDestination;
    for (uint32_t i = kComponents; hasMessageRegisters && i < parameterRegisterCount_ * kComponents;
         ++i)
        isFound &= FindOrigin(i).kind != SOrigin::EKind::Source || FindOrigin(i).source;
    return {.isFound = isFound, .readSlot = GetFixedSourceCount()};
}

// Gives zero for places without a source. With modifiers the parameter's type stays, since
// negation depends on it; without them the bits are copied as UD, unchanged.
SNativeOperand CVorn4CPSampleInstruction::GetValue(
    const CVectorEmitter& emitter, uint32_t place) const {
    const SOrigin origin = FindOrigin(place);
    if (origin.kind != SOrigin::EKind::Source)
        return Immediate(0);
    SNativeOperand value = emitter.GetVector(
        origin.source, GetSampleParameterType(operation_.message, GetParameter(place)));
    if (origin.hasModifiers)
        return value;
    value.isNegated = value.isAbsolute = false;
    return value.As(EUType::UD);
}

void CVorn4CPSampleInstruction::WriteParameters(
    CVectorEmitter& emitter, const SNativeOperand& reg, uint32_t first) const {
    uint32_t written = 0;
    for (uint32_t i = 0; i < kComponents; ++i) {
        const SOrigin origin = FindOrigin(first + i);
        if (origin.kind == SOrigin::EKind::Nothing || written >> i & 1)
            continue;
        // One instruction writes all components that come from the same source.
        const SNativeOperand value = GetValue(emitter, first + i);
        // Collects which components this move writes and where each comes from. With coordinates
        // in x, y and z of source 0 and a level in x of source 1 for w, the first move has mask
        // 0111 and, for an unswizzled source, swizzle 0x24; the second has mask 1000. Differing
        // modifiers also split a move, since they hold for a whole operand.
        uint32_t mask = 0;
        uint32_t swizzle = 0;
        for (uint32_t k = i; k < kComponents; ++k) {
            const SOrigin other = FindOrigin(first + k);
            if (!other.IsBesides(origin))
                continue;
            mask |= 1u << k;
            swizzle |= GetSelector(value.swizzle, other.component) << 2 * k;
        }
        written |= mask;
        emitter.EmitVector(EUOpcode::Mov, emitter.GetWhole(), reg.As(value.type).Masked(mask),
            value.Swizzled(swizzle));
    }
}

uint32_t CVorn4CPSampleInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CVectorEmitter emitter(context, *this);
    const uint32_t payload = context.GetRegisterNumber(GetPayloadRegister());
    for (uint32_t i = 0; i < parameterRegisterCount_; ++i) {
        // Only the first register can have been computed right in the message, so only there may
        // the copy be left out.
        if (i || NeedsPayloadCopy(GetWholeRegisterCount(GetSimdWidth()), 1))
            WriteParameters(emitter, emitter.GetPayload(payload + 1 + i), i * kComponents);
    }

    uint32_t next = operation_.sourceCount;
    SComputedIndices indices = {.largestSurface = context.GetResourceCount()};
    if (options_.hasResourceIndex)
        indices.surface = emitter.GetElement(next++);
    if (options_.hasSamplerIndex)
        indices.sampler = emitter.GetElement(next++);
    const SNativeOperand header = emitter.GetPayload(payload);
    emitter.Move(kWholeRegister, header, emitter.GetSource(next));
    // Must follow the header's copy, which would overwrite this element. Without offsets and
    // gather channel the element stays as the header source brought it.
    if (!options_.offsets.AreZero() || options_.gatherChannel) {
        emitter.Move(kOnce, header.Skip(kSampleHeaderElement),
            Immediate(PackSampleHeader(options_.offsets, options_.gatherChannel.value_or(0))));
    }

    const uint32_t descriptor = context.GetMessageDescriptors().BuildSamplerDescriptor(
        {.messageLength = 1 + parameterRegisterCount_,
            .responseLength = 1,
            .header = true,
            .simdMode = static_cast<uint32_t>(ESamplerWidth::Vectors),
            .messageType = static_cast<uint32_t>(operation_.message),
            .samplerIndex = GetSamplerIndex(),
            .bindingTableIndex = context.GetResourceBindingTableIndex(GetResourceIndex())});
    // Loads the address register that the send below names as its descriptor, so it has to come
    // first.
    if (HasDynamicSurfaceIndex())
        LoadComputedDescriptor(emitter, descriptor, indices);
    emitter.SendForVectors({}, EUSharedFunction::Sampler,
        {.payload = payload,
            .response = emitter.GetDestination(0),
            .descriptor = HasDynamicSurfaceIndex() ? ArchitectureRegister(EURegister::kAddress)
                                                   : Immediate(descriptor)});
    return emitter.GetResult();
}

} // namespace Dovr3D
