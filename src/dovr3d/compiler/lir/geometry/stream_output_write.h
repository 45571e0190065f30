// Streams the outputs of a vertex to buffers in geometry shaders of generation 6: a message for
// each declaration, which tells what a buffer receives.
//
// The sources come in pairs, one for each declaration: where to write, and the output, whose
// swizzle brings its first component to the front. With a commit destination 0, a whole register,
// takes the answer of the last write, and the thread waits for it.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4GSSvbWriteInstruction final : public CVorn4LIRInstruction {
public:
    // The opcodes are STREAMED_VERTEX_BUFFER_WRITE_WITH_BTP and …_AND_WRITE_COMMIT. `firstControl`
    // are three bits that the first message carries.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EUrbWriteOpcode opcode, uint32_t declarationCount, uint32_t firstControl,
        CVorn4GSSvbWriteInstruction*& out) {
        return CreateInstructionFor<CVorn4GSSvbWriteInstruction, void>(
            descriptor, out, pool, opcode, declarationCount, firstControl);
    }
    CVorn4GSSvbWriteInstruction(CMultiPoolAllocator& pool, EUrbWriteOpcode opcode,
        uint32_t declarationCount, uint32_t firstControl)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::StreamOutputWrite, static_cast<uint32_t>(opcode), 4),
          declarationCount_(declarationCount), firstControl_(firstControl) {}

    bool HasSideEffects() const override { return true; }
    bool HasMessageHeader() const override { return true; }
    bool WritesAllChannels(uint32_t) const override { return true; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    bool HasCommit() const {
        return Is(EUrbWriteOpcode::STREAMED_VERTEX_BUFFER_WRITE_WITH_BTP_AND_WRITE_COMMIT);
    }

    const uint32_t declarationCount_;
    const uint32_t firstControl_;
};

} // namespace Dovr3D
