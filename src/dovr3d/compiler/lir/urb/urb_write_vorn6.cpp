/*
 * Lays out, simplifies and emits a URB message whose header takes the first register and whose
 * values follow. SetUpOperands sizes the operand tables and the payload; among the sources, the
 * header comes behind the values, at valueCount_. LocateInPayload leads from a place in the
 * payload back to the value that belongs there. EmitCode has CVectorPayloadWriter move the values
 * that are not in place yet, then moves the header unless it is preloaded, and sends.
 */
#include "dovr3d/compiler/lir/urb/urb_write_vorn6.h"

#include <algorithm>

#include "dovr3d/compiler/lir/urb/vector_payload.h"

namespace Dovr3D {

namespace {

// In hardware registers, the header's included, which leaves 14 for values.
constexpr uint32_t kLongestMessage = 15;

} // namespace

uint32_t CVorn6UrbWriteInstruction::SetUpOperands() {
    const uint32_t whole = GetWholeRegisterCount(GetSimdWidth());
    if (valueCount_ > (kLongestMessage - 1) * whole)
        return kInvalidRequest;
    const uint32_t result = AllocateOperandTables({.sources = valueCount_ + 1,
        .destinations = message_.responseLength ? 1u : 0u,
        .immediates = valueCount_ + 1});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < valueCount_; ++i)
        SetSourceRegisterCount(i, 1);
    SetSourceRegisterCount(valueCount_, whole);
    if (message_.responseLength)
        SetDestinationRegisterCount(0, message_.responseLength * whole);
    // The values are rounded up to whole hardware registers: with `whole` at 2, five values take
    // six registers and the header two, so the length is 8.
    passState.payloadLength = whole + (valueCount_ + whole - 1) / whole * whole;
    return AllocateRegisterArrays();
}

CVorn4LIRInstruction::SPayloadElement CVorn6UrbWriteInstruction::LocateInPayload(
    uint32_t position) const {
    // Positions in the header wrap round to huge numbers, so the one comparison below turns down
    // both them and the padding behind the values. With `whole` at 2 and five values, position 1
    // wraps, position 2 is value 0, and position 7 gives 5, which is not found.
    const uint32_t source = position - GetWholeRegisterCount(GetSimdWidth());
    return {.isFound = source < valueCount_, .readSlot = GetFixedSourceCount() + source};
}

uint32_t CVorn6UrbWriteInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table, CVorn4RegImmedMap& known) {
    replacement = nullptr;
    // Answers a value only if all four components that the swizzle selects are known and equal,
    // since one immediate has to stand for the whole vector.
    const auto getConstant = [&](uint32_t source) {
        const auto get = [&](uint32_t component) {
            return GetSourceComponentImmediateValue(source,
                GetSelector(Source(source).swizzle, component), EUType::UD, false, false, known);
        };
        const auto first = get(0);
        return first && get(1) == first && get(2) == first && get(3) == first ? first
                                                                              : std::nullopt;
    };
    // Sources from kMostImmediateSources on cannot be immediates.
    for (uint32_t i = std::min(valueCount_, kMostImmediateSources); i-- > 0;) {
        const auto value = IsImmediate(i) ? std::nullopt : getConstant(i);
        const uint32_t result = value ? ReplaceSourceByImmediate(i, *value, table) : kSuccess;
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CVorn6UrbWriteInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    using EMask = CNativeEmitter::EMask;
    CVectorEmitter emitter(context, *this);
    const uint32_t payload = context.GetRegisterNumber(GetPayloadRegister());
    // The message of a vertex shader, its header and send included, is emitted with instructions on
    // vectors of floats.
    const bool isOfVertices = GetKind() == EInstructionKind::VertexUrbWrite;
    CVectorPayloadWriter values(emitter, *this, payload + 1, isOfVertices ? EUType::F : EUType::UD);
    values.Add(0, valueCount_);
    if (!Source(valueCount_).preloaded) {
        const SNativeOperand header = emitter.GetSource(valueCount_);
        if (isOfVertices) {
            emitter.EmitVector(EUOpcode::Mov, kWholeRegister,
                emitter.GetPayload(payload, EUType::F), header.As(EUType::F));
        } else {
            emitter.Move(kWholeRegister, emitter.GetPayload(payload), header);
        }
    }

    SVorn6UrbMessage message = message_;
    // Has to follow Add, which does the counting. A vertex shader's write of one output comes to 2
    // registers and is raised to 3.
    message.messageLength = std::max(1 + values.GetLength(), leastLength_);
    const CNativeEmitter::SMessage send = {.payload = payload,
        .response = message.responseLength ? emitter.GetDestination(0) : NullRegister(),
        .descriptor =
            Immediate(context.GetMessageDescriptors().BuildVorn6UrbWriteDescriptor(message))};
    if (isOfVertices)
        emitter.SendForVectors({.mask = EMask::Active}, EUSharedFunction::Urb, send);
    else
        emitter.Send({.mask = EMask::Active}, EUSharedFunction::Urb, send);
    return emitter.GetResult();
}

} // namespace Dovr3D
