// Messages to the data port that read, write and change the memory of buffers and of resources that
// a shader may write: how their descriptors say which channels and what to do. From generation 7
// on.
//
// Untyped messages reach doublewords by their address, for eight or sixteen channels or for
// vectors. Typed ones reach texels by their coordinates, for eight channels.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/eu/instruction_encoder.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

enum class EAtomicOperation : uint32_t {
    And = 1,
    Or = 2,
    Xor = 3,
    Exchange = 4,
    Increment = 5,
    Add = 7,
    Subtract = 8,
    SignedMaximum = 10,
    SignedMinimum = 11,
    UnsignedMaximum = 12,
    UnsignedMinimum = 13,
    CompareExchange = 14,
    Decrement = 15, // answers the new value
};

// Answers which unit serves the message.
constexpr EUDataPort GetSurfacePort(uint32_t generation, bool isTyped) {
    if (generation >= kGeneration7_5)
        return EUDataPort::DataCache1;
    return isTyped ? EUDataPort::RenderCache : EUDataPort::DataCache;
}

// ---- The control bits of the descriptor. Reads and writes move the components in the mask; a
// width of 0 stands for vectors. Typed messages are for the upper or the lower eight of sixteen
// channels.

constexpr uint32_t GetUntypedControl(uint32_t componentMask, uint32_t simdWidth) {
    return (~componentMask & 0xF) | (simdWidth == 8 ? 0x20 : simdWidth == 16 ? 0x10 : 0);
}
constexpr uint32_t GetTypedControl(uint32_t componentMask, bool isUpperHalf) {
    return (~componentMask & 0xF) | (isUpperHalf ? 0x20 : 0);
}

constexpr uint32_t GetAtomicControl(EAtomicOperation operation, bool answersOldValue) {
    return static_cast<uint32_t>(operation) | (answersOldValue ? 0x20 : 0);
}
constexpr uint32_t GetUntypedAtomicControl(
    EAtomicOperation operation, bool answersOldValue, uint32_t simdWidth) {
    return GetAtomicControl(operation, answersOldValue) | (simdWidth == 8 ? 0x10 : 0);
}
constexpr uint32_t GetTypedAtomicControl(
    EAtomicOperation operation, bool answersOldValue, bool isUpperHalf) {
    return GetAtomicControl(operation, answersOldValue) | (isUpperHalf ? 0x10 : 0);
}

} // namespace Dovr3D
