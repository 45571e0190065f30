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
    Counter,     // the counter that goes with a writable resource
    GroupMemory, // the memory that a thread group shares
};

struct SMemoryOperation {
    EMemoryAction action;
    EMemoryKind memory;
    // Whether the shader gets back what was read, or what an atomic operation found.
    bool hasAnswer = false;
    // Typed operations access texels at up to three coordinates; others access doublewords at a
    // byte address, or at an element's index and the offset in that element.
    bool isTyped = false;
    uint8_t addressCount = 1;
    // Tells which atomic operation it is; other actions leave it alone.
    EAtomicOperation operation{};
    uint8_t valueCount = 0;
};

// Answers nothing for opcodes that are no load, store or atomic operation.
std::optional<SMemoryOperation> GetMemoryOperation(EAluOpcode opcode);

} // namespace Dovr3D
