// What the opcodes of accesses through pointers do to memory.
#pragma once

#include <cstdint>
#include <optional>

#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

enum class EPointerAccess : uint8_t { BlockRead, Load, Store, Atomic };

// The kind of message that an access takes.
enum class EPointerMessage : uint8_t {
    None,       // the opcode is a macro
    DWords,     // addresses count doublewords
    Bytes,      // values of 1, 2 or 4 bytes
    Components, // several doublewords for each channel
};

struct SPointerOperation {
    EPointerAccess access;
    EPointerMessage message;
    bool isVorn7 = false;
    // The number of an atomic operation, counted from ATOMIC_…_IADD on.
    uint32_t atomic = 0;

    constexpr bool IsMacro() const { return message == EPointerMessage::None; }
    // Only the messages from generation 7 on do without a header.
    constexpr bool HasHeader() const { return !isVorn7 || access == EPointerAccess::BlockRead; }
    // Whether addresses must be aligned, as loads and stores of doublewords and all messages of
    // generation 6 demand. Of a macro's addresses nothing is known at first.
    constexpr bool NeedsAlignment() const {
        return !IsMacro() && message != EPointerMessage::Bytes &&
               !(isVorn7 && access == EPointerAccess::Atomic);
    }
    // Whether the operation exchanges a value only if the memory holds a certain other one.
    constexpr bool IsComparing() const {
        constexpr uint32_t kLast = static_cast<uint32_t>(EComputeOpcode::POINTER_ATOMIC_CMPXCHG) -
                                   static_cast<uint32_t>(EComputeOpcode::POINTER_ATOMIC_IADD);
        return access == EPointerAccess::Atomic && atomic == kLast;
    }
};

// Answers nothing for an opcode that accesses no memory.
std::optional<SPointerOperation> GetPointerOperation(EComputeOpcode opcode);

} // namespace Dovr3D
