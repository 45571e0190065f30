#include "dovr3d/compiler/lir/lir_opcodes.h"

#include <iterator>

namespace Dovr3D {

namespace {

#define OPCODE(name) #name,
#define OPCODE_PRINTED(name, printed) printed,

constexpr const char* kAluNames[] = {
#include "dovr3d/compiler/lir/opcodes/alu.inc"
};
constexpr const char* kCommonNames[] = {
#include "dovr3d/compiler/lir/opcodes/common.inc"
};
constexpr const char* kPixelNames[] = {
#include "dovr3d/compiler/lir/opcodes/pixel.inc"
};
constexpr const char* kParallelNames[] = {
#include "dovr3d/compiler/lir/opcodes/channel_parallel.inc"
};
constexpr const char* kUrbWriteNames[] = {
#include "dovr3d/compiler/lir/opcodes/urb_write.inc"
};
constexpr const char* kComputeNames[] = {
#include "dovr3d/compiler/lir/opcodes/compute.inc"
};
constexpr const char* kHullNames[] = {
#include "dovr3d/compiler/lir/opcodes/hull.inc"
};
constexpr const char* kVorn7ParallelNames[] = {
#include "dovr3d/compiler/lir/opcodes/vorn7_parallel.inc"
};
constexpr const char* kVorn7GeometryNames[] = {
#include "dovr3d/compiler/lir/opcodes/vorn7_geometry.inc"
};

#undef OPCODE
#undef OPCODE_PRINTED

// The names are found by the opcode's number: one inserted or lost would shift all behind it.
static_assert(std::size(kAluNames) == 377);
static_assert(std::size(kCommonNames) == 102);
static_assert(std::size(kPixelNames) == 62);
static_assert(std::size(kParallelNames) == 138);
static_assert(std::size(kUrbWriteNames) == 11);
static_assert(std::size(kComputeNames) == 63);
static_assert(std::size(kHullNames) == 13);
static_assert(std::size(kVorn7ParallelNames) == 16);
static_assert(std::size(kVorn7GeometryNames) == 3);
static_assert(static_cast<uint32_t>(EAluOpcode::IMM_ATOMIC_IMAX_RAW_UAV) == 207);
static_assert(static_cast<uint32_t>(ECommonOpcode::COPYREG) == 21);
static_assert(static_cast<uint32_t>(EParallelOpcode::FDIV) == 137);

template <class Opcode, size_t Count>
const char* Find(const char* const (&names)[Count], Opcode opcode) {
    const auto number = static_cast<uint32_t>(opcode);
    return number < Count ? names[number] : nullptr;
}

} // namespace

const char* GetOpcodeName(EAluOpcode opcode) {
    return Find(kAluNames, opcode);
}
const char* GetOpcodeName(ECommonOpcode opcode) {
    return Find(kCommonNames, opcode);
}
const char* GetOpcodeName(EPixelOpcode opcode) {
    return Find(kPixelNames, opcode);
}
const char* GetOpcodeName(EParallelOpcode opcode) {
    return Find(kParallelNames, opcode);
}
const char* GetOpcodeName(EUrbWriteOpcode opcode) {
    return Find(kUrbWriteNames, opcode);
}
const char* GetOpcodeName(EComputeOpcode opcode) {
    return Find(kComputeNames, opcode);
}
const char* GetOpcodeName(EHullOpcode opcode) {
    return Find(kHullNames, opcode);
}
const char* GetOpcodeName(EVorn7ParallelOpcode opcode) {
    return Find(kVorn7ParallelNames, opcode);
}
const char* GetOpcodeName(EVorn7GeometryOpcode opcode) {
    return Find(kVorn7GeometryNames, opcode);
}

} // namespace Dovr3D
