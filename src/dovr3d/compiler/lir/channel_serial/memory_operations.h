// What each opcode of the memory instructions of generation 7 does: loads and stores, and atomic
// operations with and without an answer.
#pragma once

#include <cstdint>
#include <optional>

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/messages/surface_message.h"

namespace Dovr3D {

enum class EMemoryAction : uint8_t { Load, Store, Atomic };
enum class EMemoryKind : uint8_t {
    Resource,
    WritableResource,
    Counter,     // that goes with a writable resource
    GroupMemory, // shared by the thread group
};

struct SMemoryOperation {
    EMemoryAction action;
    EMemoryKind memory;
    // What was read, or what an atomic operation found.
    bool hasAnswer = false;
    // Texels at up to three coordinates. Otherwise doublewords at a byte address, or at an offset
    // in the element of an index.
    bool isTyped = false;
    uint8_t addressCount = 1;
    // Of an atomic operation.
    EAtomicOperation operation{};
    uint8_t valueCount = 0;
};

// None for opcodes of other classes.
std::optional<SMemoryOperation> GetMemoryOperation(EAluOpcode opcode);

} // namespace Dovr3D
