// Reads a doubleword for each channel from a buffer in pixel and compute shaders of generation 6.
//
// Source 0 is the byte offset, source 1 the message's header; destination 0 is what was read.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn6CSLdInstruction final : public CVorn4LIRInstruction {
public:
    // The opcodes are LD_RAW_SRV_VORN6 and LD_STRUCTURED_SRV_VORN6, which differ in name alone.
    static uint32_t Create(CMultiPoolAllocator& pool, EAluOpcode opcode, uint32_t simdWidth,
        CVorn6CSLdInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth);
    }
    CVorn6CSLdInstruction(CMultiPoolAllocator& pool, EAluOpcode opcode, uint32_t simdWidth)
        : CVorn4LIRInstruction(pool, EInstructionKind::ChannelSerialLoadVorn6,
              static_cast<uint32_t>(opcode), simdWidth) {}

    // Sets which buffer is read. Ignores a number that the shader cannot have.
    void SetResourceIndex(uint32_t resource) {
        constexpr uint32_t kResources = 128;
        if (resource < kResources)
            resourceIndex_ = resource;
    }

    bool HasMessageHeader() const override { return true; }
    bool HasSourceDestinationConflict() const override { return true; }
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    // One instruction reads at most sixteen channels, however wide the dispatch is.
    uint32_t GetChannels() const { return GetSimdWidth() == 8 ? 8 : 16; }
    uint32_t GetRegisterCount() const { return GetChannels() / 8; }

    uint32_t resourceIndex_ = 0;
};

} // namespace Dovr3D
