// Reads memory in pixel and compute shaders from generation 7 on, and changes it where the shader
// wants to know what was there: the opcodes LD_… and IMM_ATOMIC_…. The sources stand in
// memory_access.h.
//
// Destination 0 is the answer: four components with the registers of a value each, or one value of
// an atomic operation. Components that nobody reads are taken out; the others close up.
#pragma once

#include "dovr3d/compiler/lir/channel_serial/memory_access.h"

namespace Dovr3D {

class CVorn7CSLdInstruction final : public CVorn7CSMemoryInstruction {
public:
    static constexpr bool kHasAnswer = true;

    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EAluOpcode opcode, uint32_t simdWidth, const SMemoryOptions& options,
        CVorn7CSLdInstruction*& out) {
        return CreateAs(pool, descriptor, opcode, simdWidth, options, out);
    }
    CVorn7CSLdInstruction(CMultiPoolAllocator& pool, EAluOpcode opcode,
        const SMemoryOperation& operation, uint32_t simdWidth, const SMemoryOptions& options)
        : CVorn7CSMemoryInstruction(pool, EInstructionKind::ChannelSerialLoadVorn7, opcode,
              operation, simdWidth, options) {}

    // Of two equal reads one can replace the other only in read-only memory: elsewhere the memory
    // may be written between them.
    bool IsValueNumberingCandidate() const override {
        return GetOperation().memory == EMemoryKind::Resource;
    }
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    bool CanMoveAcrossBarrier(const SBlockContents& contents) const override;
    bool AcceptsCopyPropagation() const override { return false; }
    uint32_t DropUnneededPartialWriteSources(const CRegisterSet& live,
        const CRegisterSet& liveFlags, CVorn4SSAMappingTable& table) override;

protected:
    uint32_t GetComponentMask() const override;

private:
    uint32_t componentMask_ = kAllChannels;
};

} // namespace Dovr3D
