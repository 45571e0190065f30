// What the low-level instructions do. Each family numbers its opcodes from 0, and families share
// numbers and even names, so an opcode means something only with its family: creators take the
// enumeration, not a number.
#pragma once

#include <cstdint>

namespace Dovr3D {

#define OPCODE(name) name,
#define OPCODE_PRINTED(name, printed) name,

enum class EAluOpcode : uint32_t {
#include "dovr3d/compiler/lir/opcodes/alu.inc"
};
enum class ECommonOpcode : uint32_t {
#include "dovr3d/compiler/lir/opcodes/common.inc"
};
enum class EPixelOpcode : uint32_t {
#include "dovr3d/compiler/lir/opcodes/pixel.inc"
};
enum class EParallelOpcode : uint32_t {
#include "dovr3d/compiler/lir/opcodes/channel_parallel.inc"
};
enum class EUrbWriteOpcode : uint32_t {
#include "dovr3d/compiler/lir/opcodes/urb_write.inc"
};
enum class EComputeOpcode : uint32_t {
#include "dovr3d/compiler/lir/opcodes/compute.inc"
};
enum class EHullOpcode : uint32_t {
#include "dovr3d/compiler/lir/opcodes/hull.inc"
};
enum class EVorn7ParallelOpcode : uint32_t {
#include "dovr3d/compiler/lir/opcodes/vorn7_parallel.inc"
};
enum class EVorn7GeometryOpcode : uint32_t {
#include "dovr3d/compiler/lir/opcodes/vorn7_geometry.inc"
};

#undef OPCODE
#undef OPCODE_PRINTED

// Gives opcodes a name for listings; answers null for a number outside the family.
// No caller reaches this.
const char* GetOpcodeName(EAluOpcode opcode);
const char* GetOpcodeName(ECommonOpcode opcode);
const char* GetOpcodeName(EPixelOpcode opcode);
const char* GetOpcodeName(EParallelOpcode opcode);
const char* GetOpcodeName(EUrbWriteOpcode opcode);
const char* GetOpcodeName(EComputeOpcode opcode);
const char* GetOpcodeName(EHullOpcode opcode);
const char* GetOpcodeName(EVorn7ParallelOpcode opcode);
const char* GetOpcodeName(EVorn7GeometryOpcode opcode);

// Whether the opcode is one of those from `first` to `last`.
template <class Opcode>
constexpr bool IsBetween(Opcode opcode, Opcode first, Opcode last) {
    return opcode >= first && opcode <= last;
}

} // namespace Dovr3D
