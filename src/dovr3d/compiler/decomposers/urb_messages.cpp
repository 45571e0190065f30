#include "dovr3d/compiler/decomposers/urb_messages.h"

#include <algorithm>
#include <array>

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"

namespace Dovr3D {

using enum EVorn7ParallelOpcode;

SLirOperand CUrbMessages::NewWhole() const {
    return Reg(symbols_.TakeVirtualRegisters(symbols_.GetRegistersPerValue()));
}

bool CUrbMessages::HasTwoObjects() const {
    return symbols_.GetRegistersPerValue() == 1;
}

SLirOperand CUrbMessages::WithField(Operand header, const SUrbHeaderField& field) const {
    const SLirOperand changed = NewWhole();
    b_.Add<CVorn7CPURBMessageHeaderInstruction>(
        {changed}, {header}, URB_MESSAGE_HEADER_SET_IMM_VALUE, GetWidth(), field);
    return changed;
}

SLirOperand CUrbMessages::WithValue(
    Operand header, Operand value, const SUrbHeaderField& field) const {
    const SLirOperand changed = NewWhole();
    b_.Add<CVorn7CPURBMessageHeaderInstruction>(
        {changed}, {header, value}, URB_MESSAGE_HEADER_SET_DYN_VALUE, GetWidth(), field);
    return changed;
}

SLirOperand CUrbMessages::WithChannels(Operand header, uint32_t channels) const {
    return WithField(header, {.element = kChannels,
                                 .firstBit = kFirstChannelBit,
                                 .bitCount = 32 - kFirstChannelBit,
                                 .value = channels});
}

SLirOperand CUrbMessages::WithValues(
    Operand header, Operand value, const SUrbHeaderField& first, SUrbHeaderField second) const {
    second.isOfSecondObject = true;
    const SLirOperand changed = WithValue(header, value, first);
    return HasTwoObjects() ? WithValue(changed, value, second) : changed;
}

SLirOperand CUrbMessages::WithOffsets(Operand header, Operand offset) const {
    return WithValues(header, offset, {.element = kFirstOffset}, {.element = kSecondOffset});
}

SLirOperand CUrbMessages::WithHandle(Operand header, Operand handle) const {
    return WithValue(
        WithValue(header, handle, {.element = kFirstHandle}), handle, {.element = kSecondHandle});
}

SLirOperand CUrbMessages::ReadVector(
    Operand header, uint32_t offset, Operand index, bool releasesEntry) const {
    const bool isIndexed = !index.IsNone();
    const SLirOperand source = isIndexed ? WithOffsets(header, index) : header;
    const SLirOperand answer = NewWhole();
    b_.Add<CVorn7CPURBAccessInstruction>({answer}, {source}, URB_READ_OWORD, GetWidth(),
        SUrbAccessOptions{
            .globalOffset = offset, .hasObjectOffsets = isIndexed, .releasesEntry = releasesEntry});
    return answer;
}

void CUrbMessages::WriteVector(Operand header, Operand vector, uint32_t offset) const {
    b_.Add<CVorn7CPURBAccessInstruction>({}, {header, vector}, URB_WRITE_OWORD, GetWidth(),
        SUrbAccessOptions{.globalOffset = offset});
}

void CUrbMessages::WriteRows(
    Operand header, std::span<const SLirOperand> values, SUrbAccessOptions options) const {
    const uint32_t perMessage = kRegistersPerMessage * symbols_.GetRegistersPerValue();
    const bool endsThread = options.endsThread;
    while (!values.empty()) {
        std::array<SLirOperand, 1 + 2 * kRegistersPerMessage> sources = {header};
        options.valueCount = std::min<uint32_t>(values.size(), perMessage);
        // Copies, which may take their places in the message.
        for (uint32_t i = 0; i < options.valueCount; ++i)
            b_.Copy(sources[1 + i] = Reg(symbols_.TakeVirtualRegisters()), values[i]);
        values = values.subspan(options.valueCount);
        options.endsThread = endsThread && values.empty();
        b_.Add<CVorn7CPURBAccessInstruction>(
            {}, {sources.data(), 1 + options.valueCount}, URB_WRITE_HWORD, GetWidth(), options);
        options.globalOffset += options.valueCount / (options.isForOneObject ? 1 : kVectorsPerRow);
    }
}

} // namespace Dovr3D
