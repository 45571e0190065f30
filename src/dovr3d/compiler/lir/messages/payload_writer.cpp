/*
 * Moves an instruction's sources, or zeros, into consecutive registers of the payload. Each
 * addition is written behind the length reached so far and then extends it, so the order of calls
 * is the order of values in the message. Where a value is in place already the move is left out,
 * but its registers still count.
 */
#include "dovr3d/compiler/lir/messages/payload_writer.h"

namespace Dovr3D {

SNativeOperand CPayloadWriter::GetOperand(
    const SExecution& execution, uint32_t source, uint32_t index, EUType type) const {
    const bool isNegated = instruction_.IsSourceNegated(source);
    const bool isAbsolute = instruction_.IsSourceAbsolute(source);
    SNativeOperand operand = emitter_.GetSource(source, index);
    // Saturation clamps according to the type, so the operand needs the right one even without
    // modifiers.
    if (execution.saturates)
        operand = operand.As(type);
    // Immediates have their modifiers applied already. What has no modifiers is moved as it is.
    if (operand.IsImmediate() || !(isNegated || isAbsolute))
        return operand;
    operand = operand.As(type);
    operand.isNegated = isNegated;
    operand.isAbsolute = isAbsolute;
    return operand;
}

void CPayloadWriter::AddSource(const SExecution& execution, uint32_t source, EUType type) {
    const uint32_t registers = CountRegisters(execution);
    const uint32_t preloaded = instruction_.Source(source).preloaded;
    const auto move = [&](const SExecution& where, uint32_t place, uint32_t index) {
        const SNativeOperand operand = GetOperand(where, source, index, type);
        emitter_.Move(where, emitter_.GetPayload(first_ + length_ + place, operand.type), operand);
    };
    if (!preloaded) {
        if (instruction_.NeedsPayloadCopy(length_, registers))
            move(execution, 0, 0);
    } else {
        // If the halves of a value come from two producers, only one of them may be in place
        // already.
        SExecution part = execution;
        part.channels = execution.channels / registers;
        // The index counts only the registers that the source itself still brings. For sixteen
        // channels with preloaded 1, place 0 is passed over and place 1 is filled from index 0.
        for (uint32_t place = 0, index = 0; place < registers; ++place) {
            if (preloaded >> place & 1)
                continue;
            // A place after the first belongs to the later channels; the first keeps the half that
            // the caller chose.
            part.isSecondPart = place ? true : execution.isSecondPart;
            move(part, place, index++);
        }
    }
    Skip(registers);
}

void CPayloadWriter::AddZero(const SExecution& execution) {
    emitter_.Move(execution, GetNext(), Immediate(0));
    Skip(CountRegisters(execution));
}

} // namespace Dovr3D
