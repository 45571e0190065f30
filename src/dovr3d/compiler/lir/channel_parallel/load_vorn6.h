// Reads a doubleword for each component from a buffer, in vertex and geometry shaders of
// generation 6.
//
// Source 0 is the vector of byte addresses, source 1 the message's header, a whole register.
// Destination 0 is what was read, a whole register too: with four channels the vector is in its
// first half.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn6CPLdInstruction final : public CVorn4LIRInstruction {
public:
    // The opcodes are LD_RAW_SRV and LD_STRUCTURED_SRV, which differ in name alone.
    static uint32_t Create(CMultiPoolAllocator& pool, EParallelOpcode opcode, uint32_t simdWidth,
        CVorn6CPLdInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth);
    }
    CVorn6CPLdInstruction(CMultiPoolAllocator& pool, EParallelOpcode opcode, uint32_t simdWidth)
        : CVorn4LIRInstruction(pool, EInstructionKind::ChannelParallelLoadVorn6,
              static_cast<uint32_t>(opcode), simdWidth) {}

    // Sets which buffer is read. Ignores a number that the message has no room for.
    void SetResourceIndex(uint32_t resource) {
        constexpr uint32_t kResources = 256;
        if (resource < kResources)
            resourceIndex_ = resource;
    }

    bool HasMessageHeader() const override { return true; }
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    uint32_t resourceIndex_ = 0;
};

} // namespace Dovr3D
