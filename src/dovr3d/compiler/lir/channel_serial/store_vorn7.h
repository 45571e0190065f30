// Writes memory in pixel and compute shaders from generation 7 on, and changes it where the shader
// does not want to know what was there: the opcodes STORE_… and ATOMIC_…. The sources stand in
// memory_access.h; there is no answer.
#pragma once

#include "dovr3d/compiler/lir/channel_serial/memory_access.h"

namespace Dovr3D {

class CVorn7CSStoreInstruction final : public CVorn7CSMemoryInstruction {
public:
    static constexpr bool kHasAnswer = false;

    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, const SMemoryOptions& options,
        CVorn7CSStoreInstruction*& out) {
        return CreateAs(pool, descriptor, opcode, simdWidth, options, out);
    }
    CVorn7CSStoreInstruction(CMultiPoolAllocator& pool, EAluOpcode opcode,
        const SMemoryOperation& operation, uint32_t simdWidth, const SMemoryOptions& options)
        : CVorn7CSMemoryInstruction(pool, EInstructionKind::ChannelSerialStoreVorn7, opcode,
              operation, simdWidth, options) {}
};

} // namespace Dovr3D
