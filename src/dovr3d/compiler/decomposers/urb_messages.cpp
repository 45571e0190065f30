/*
 * Builds the messages with which a kernel reads and writes URB entries. A header is never changed
 * in place: each method whose name begins with With writes a new register and returns it, so calls
 * can be nested and the header passed in stays usable. The finished header then goes to
 * ReadVector, WriteVector or one of the methods that write rows. WriteCopies sits on top of these:
 * it cuts a long run of values into messages and sends each through WriteRows.
 */
#include "dovr3d/compiler/decomposers/urb_messages.h"

#include <array>

namespace Dovr3D {

using enum EVorn7ParallelOpcode;

SLirOperand CUrbMessages::WithField(Operand header, const SUrbHeaderField& field) const {
    const SLirOperand changed = t_.WholeRegister();
    t_.Add<CVorn7CPURBMessageHeaderInstruction>(
        {changed}, {header}, URB_MESSAGE_HEADER_SET_IMM_VALUE, GetWidth(), field);
    return changed;
}

SLirOperand CUrbMessages::WithValue(
    Operand header, Operand value, const SUrbHeaderField& field) const {
    const SLirOperand changed = t_.WholeRegister();
    t_.Add<CVorn7CPURBMessageHeaderInstruction>(
        {changed}, {header, value}, URB_MESSAGE_HEADER_SET_DYN_VALUE, GetWidth(), field);
    return changed;
}

// The mask fills its element from kFirstChannelBit up to bit 31, hence a width of 32 less the
// first bit.
SLirOperand CUrbMessages::WithChannels(Operand header, uint32_t channels) const {
    return WithField(header, {.element = kChannels,
                                 .firstBit = kFirstChannelBit,
                                 .bitCount = 32 - kFirstChannelBit,
                                 .value = channels});
}

// Sets a field for each of two objects from one value. The second instruction is needed only where
// a whole value takes a single register, and it builds on the header that the first one returned.
// `second` is passed by value, so marking it leaves the caller's field alone.
SLirOperand CUrbMessages::WithValues(
    Operand header, Operand value, const SUrbHeaderField& first, SUrbHeaderField second) const {
    second.isOfSecondObject = true;
    const SLirOperand changed = WithValue(header, value, first);
    return t_.GetWholeCount() == 1 ? WithValue(changed, value, second) : changed;
}

SLirOperand CUrbMessages::WithOffsets(Operand header, Operand offset) const {
    return WithValues(header, offset, {.element = kFirstOffset}, {.element = kSecondOffset});
}

SLirOperand CUrbMessages::WithHandle(Operand header, Operand handle) const {
    // The inner call sets the first handle and the outer one the second, so both objects get the
    // same handle.
    return WithValue(
        WithValue(header, handle, {.element = kFirstHandle}), handle, {.element = kSecondHandle});
}

SLirOperand CUrbMessages::WithInputHandle(
    Operand header, Operand handles, Operand index, const SInputHandleOptions& options) const {
    const bool isIndexed = !index.IsNone();
    const SLirOperand changed = t_.WholeRegister();
    // The index stands last so that it can be left off by the count: 2 sources without it, 3 with
    // it.
    const SLirOperand sources[] = {header, handles, index};
    t_.Add<CVorn7CPICPHandleInstruction>({changed}, {sources, 2u + isIndexed},
        isIndexed ? SET_ICP_HANDLE_DYN : SET_ICP_HANDLE, GetWidth(), options);
    return changed;
}

SLirOperand CUrbMessages::ReadVector(
    Operand header, uint32_t offset, Operand index, bool releasesEntry) const {
    const bool isIndexed = !index.IsNone();
    // Without an index the header goes out as it came, and the message relies on the global offset
    // alone.
    const SLirOperand source = isIndexed ? WithOffsets(header, index) : header;
    const SLirOperand answer = t_.WholeRegister();
    t_.Add<CVorn7CPURBAccessInstruction>({answer}, {source}, URB_READ_OWORD, GetWidth(),
        SUrbAccessOptions{
            .globalOffset = offset, .hasObjectOffsets = isIndexed, .releasesEntry = releasesEntry});
    return answer;
}

void CUrbMessages::WriteVector(
    Operand header, Operand vector, const SUrbAccessOptions& options) const {
    t_.Add<CVorn7CPURBAccessInstruction>(
        {}, {header, vector}, URB_WRITE_OWORD, GetWidth(), options);
}

void CUrbMessages::WriteRows(
    Operand header, std::span<const SLirOperand> values, SUrbAccessOptions options) const {
    // There is room for the header and 2 * kRegistersPerMessage values, and the caller must not
    // pass more. WriteCopies keeps to this by cutting its values first.
    std::array<SLirOperand, 1 + 2 * kRegistersPerMessage> sources = {header};
    std::ranges::copy(values, sources.begin() + 1);
    options.valueCount = values.size();
    t_.Add<CVorn7CPURBAccessInstruction>(
        {}, {sources.data(), 1 + values.size()}, URB_WRITE_HWORD, GetWidth(), options);
}

// Writes copies of the values, which may take their places in the message.
void CUrbMessages::WriteCopies(
    Operand header, std::span<const SLirOperand> values, SUrbAccessOptions options) const {
    // An empty run sends no message, so endsThread has no effect then.
    if (values.empty())
        return;
    // The global offset counts rows. A part that begins at value 8 moves it by 8 for one object,
    // and by 8 / kVectorsPerRow otherwise.
    const uint32_t perRow = options.isForOneObject ? 1 : kVectorsPerRow;
    CutIntoMessages(values, GetCapacity(), [&](auto part, uint32_t first, bool isLast) {
        std::array<SLirOperand, 2 * kRegistersPerMessage> copies;
        for (uint32_t i = 0; i < part.size(); ++i)
            t_.Copy(copies[i] = t_.Temporary(), part[i]);
        SUrbAccessOptions own = options;
        // The offset starts from the caller's options for each part, as `first` already counts
        // from the beginning of all values. Only the last message may end the thread, or the ones
        // behind it would not be sent.
        own.globalOffset += first / perRow;
        own.endsThread = options.endsThread && isLast;
        WriteRows(header, std::span(copies).first(part.size()), own);
    });
}

} // namespace Dovr3D
