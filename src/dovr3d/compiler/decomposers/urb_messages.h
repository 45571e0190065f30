// Messages to the URB from generation 7 on, and their headers.
//
// A header is made anew for each message, from the thread's own: one that is kept would be handed
// to a subroutine in the running channels alone. Value numbering leaves few of them.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/compiler/lir/urb/urb_access.h"
#include "dovr3d/compiler/lir/urb/urb_message_header.h"

namespace Dovr3D {

class CVorn4ShaderSymbolTable;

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
    // There: a bit for each component that is written, of two objects or of two vectors in a row.
    static constexpr uint32_t kFirstChannelBit = 8;
    static constexpr uint32_t kBothVectors = 0xFF;
    static constexpr uint32_t kVectorsPerRow = 2;

    // Both outlive it.
    CUrbMessages(const CLirBuilder& b, CVorn4ShaderSymbolTable& symbols)
        : b_(b), symbols_(symbols) {}

    // ---- Each answers a changed copy of the header

    SLirOperand WithField(Operand header, const SUrbHeaderField& field) const;
    SLirOperand WithValue(Operand header, Operand value, const SUrbHeaderField& field) const;
    SLirOperand WithChannels(Operand header, uint32_t channels = kBothVectors) const;
    // Of each object that the thread has; that of the second goes into `second`.
    SLirOperand WithValues(
        Operand header, Operand value, const SUrbHeaderField& first, SUrbHeaderField second) const;
    SLirOperand WithOffsets(Operand header, Operand offset) const;
    // One for all of them.
    SLirOperand WithHandle(Operand header, Operand handle) const;

    // ---- Messages

    // Answers a whole register. `index` may be none; both count vectors.
    SLirOperand ReadVector(
        Operand header, uint32_t offset, Operand index, bool releasesEntry = false) const;
    void WriteVector(Operand header, Operand vector, uint32_t offset) const;
    // In as many messages as it takes, of which only the last may end the thread.
    void WriteRows(
        Operand header, std::span<const SLirOperand> values, SUrbAccessOptions options) const;

private:
    static constexpr uint32_t kRegistersPerMessage = 14;

    SLirOperand NewWhole() const;
    uint32_t GetWidth() const { return b_.GetForm().width; }
    bool HasTwoObjects() const;

    const CLirBuilder& b_;
    CVorn4ShaderSymbolTable& symbols_;
};

} // namespace Dovr3D
