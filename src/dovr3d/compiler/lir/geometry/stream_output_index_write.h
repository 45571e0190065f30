// Writes to a buffer of generation 6 how far the stream output has come: doublewords of source 1,
// from the element on that the source names. Source 0 is the header of the thread's payload, a
// whole register like source 1.
//
// With an answer, destination 0 and a whole register, the thread waits until they are written.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

struct SStreamOutputIndexOptions {
    // How many doublewords are written: 1, 4 or 8.
    uint32_t count = 1;
    // The number of the buffer among those of the stream output.
    uint32_t buffer = 0;
    // The thread's payload says how many indices come before this one.
    bool hasPlaceInPayload = false;
    bool hasAnswer = false;
    bool endsThread = false;
};

class CVorn4GSIndexWriteInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        const SStreamOutputIndexOptions& options, CVorn4GSIndexWriteInstruction*& out) {
        return CreateInstructionFor<CVorn4GSIndexWriteInstruction, void>(
            descriptor, out, pool, options);
    }
    CVorn4GSIndexWriteInstruction(
        CMultiPoolAllocator& pool, const SStreamOutputIndexOptions& options)
        : CVorn4LIRInstruction(pool, EInstructionKind::GeometryAlu,
              static_cast<uint32_t>(EUrbWriteOpcode::STREAMED_VERTEX_BUFFER_INDEX_WRITE), 4),
          options_(options) {}

    bool HasSideEffects() const override { return true; }
    bool HasMessageHeader() const override { return true; }
    bool WritesAllChannels(uint32_t) const override { return true; }
    bool IsEndOfThread() const override { return options_.endsThread; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    // Several doublewords go as a block, a single one with its address.
    bool IsBlock() const { return options_.count > 1; }

    const SStreamOutputIndexOptions options_;
};

} // namespace Dovr3D
