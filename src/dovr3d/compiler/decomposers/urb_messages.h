// Messages to the URB from generation 7 on, and their headers.
//
// A header is made anew for each message, from the thread's own: one that is kept would be handed
// to a subroutine in the running channels alone. Value numbering leaves few of these headers.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "dovr3d/compiler/lir/hull/control_point_handle.h"
#include "dovr3d/compiler/lir/urb/urb_access.h"
#include "dovr3d/compiler/lir/urb/urb_message_header.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"

namespace Dovr3D {

// Cuts what is written to the URB, on every generation, into as many messages as it takes, and at
// least one. Calls `send(part, first, isLast)` for each; `first` counts the vectors before it.
template <class Send>
void CutIntoMessages(std::span<const SLirOperand> vectors, uint32_t vectorsPerMessage, Send send) {
    uint32_t first = 0;
    do {
        const auto part =
            vectors.subspan(first, std::min<size_t>(vectors.size() - first, vectorsPerMessage));
        send(part, first, first + part.size() == vectors.size());
        first += part.size();
    } while (first < vectors.size());
}

class CUrbMessages {
public:
    using Operand = const SLirOperand&;

    // The doublewords of a header.
    enum EElement : uint32_t {
        kFirstHandle,
        kSecondHandle,
        kCounts,
        kFirstOffset,
        kSecondOffset,
        kChannels
    };
    // kChannels has a bit for each component that is written, of two objects or of two vectors in a
    // row.
    static constexpr uint32_t kFirstChannelBit = 8;
    static constexpr uint32_t kBothVectors = 0xFF;
    static constexpr uint32_t kVectorsPerRow = 2;

    explicit CUrbMessages(CVectorTranslation& t) : t_(t) {}

    // ---- Each of these answers a changed copy of the header

    SLirOperand WithField(Operand header, const SUrbHeaderField& field) const;
    SLirOperand WithValue(Operand header, Operand value, const SUrbHeaderField& field) const;
    SLirOperand WithChannels(Operand header, uint32_t channels = kBothVectors) const;
    // Sets a value for each object that the thread has; that of the second one goes into `second`.
    SLirOperand WithValues(
        Operand header, Operand value, const SUrbHeaderField& first, SUrbHeaderField second) const;
    SLirOperand WithOffsets(Operand header, Operand offset) const;
    // Sets one handle for all objects.
    SLirOperand WithHandle(Operand header, Operand handle) const;
    // Sets the handle of an input vertex among those in `handles`. `index` picks it, and may be
    // none.
    SLirOperand WithInputHandle(
        Operand header, Operand handles, Operand index, const SInputHandleOptions& options) const;

    // ---- Messages

    // Answers a whole register. `index` may be none; both count vectors.
    SLirOperand ReadVector(
        Operand header, uint32_t offset, Operand index, bool releasesEntry = false) const;
    void WriteVector(Operand header, Operand vector, const SUrbAccessOptions& options) const;
    // Writes all values with one message. The options' count is set here.
    void WriteRows(
        Operand header, std::span<const SLirOperand> values, SUrbAccessOptions options) const;
    uint32_t GetCapacity() const { return kRegistersPerMessage * t_.GetWholeCount(); }
    // Writes as many messages as it takes, of which only the last may end the thread.
    void WriteCopies(
        Operand header, std::span<const SLirOperand> values, SUrbAccessOptions options) const;

private:
    static constexpr uint32_t kRegistersPerMessage = 14;

    uint32_t GetWidth() const { return t_.GetForm().width; }

    CVectorTranslation& t_;
};

} // namespace Dovr3D
