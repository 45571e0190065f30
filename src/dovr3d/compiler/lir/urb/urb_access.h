// Reads and writes the URB, where shaders find their inputs and leave their outputs, from
// generation 7 on.
//
// Source 0 is the message's header, a whole register with the handle of the entry. What else there
// is depends on the opcode:
//
//     URB_WRITE_HWORD   writes the other sources, a vector each
//     URB_WRITE_OWORD   writes source 1, one vector
//     URB_READ_OWORD    destination 0 is the vector read, for each object; a whole register
//     URB_ATOMIC_INC    increments a doubleword. Source 1 says which: a component, added to the
//                       message's descriptor. Destination 0 is what it was
//     URB_ATOMIC_MOV    the same, but sets it and has no answer
//
// The last destination is the message's payload. Eight channels work on two objects, whose vectors
// lie side by side in each register.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

struct SUrbAccessOptions {
    // How many vectors URB_WRITE_HWORD writes.
    uint32_t valueCount = 0;
    // Where in the entry the access begins: in whole registers, or in vectors if it is for single
    // ones.
    uint32_t globalOffset = 0;
    // Whether the header has an offset for each object, which is added.
    bool hasObjectOffsets = false;
    bool endsThread = false;
    // Has a read free the entry, because nobody will read it again.
    bool releasesEntry = false;
    // For URB_WRITE_HWORD with eight channels: each value is a register of one object, not a vector
    // of both.
    bool isForOneObject = false;
};

class CVorn7CPURBAccessInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EVorn7ParallelOpcode opcode, uint32_t simdWidth, const SUrbAccessOptions& options,
        CVorn7CPURBAccessInstruction*& out) {
        return CreateInstructionFor<void, CVorn7CPURBAccessInstruction>(
            descriptor, out, pool, opcode, simdWidth, options);
    }
    CVorn7CPURBAccessInstruction(CMultiPoolAllocator& pool, EVorn7ParallelOpcode opcode,
        uint32_t simdWidth, const SUrbAccessOptions& options)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::UrbAccess, static_cast<uint32_t>(opcode), simdWidth),
          options_(options) {}

    bool HasSideEffects() const override {
        return !Is(EVorn7ParallelOpcode::URB_READ_OWORD) || options_.releasesEntry;
    }
    bool IsEndOfThread() const override { return options_.endsThread; }
    bool HasMessageHeader() const override { return true; }
    // Two reads may differ, because other threads write the same entries.
    bool IsValueNumberingCandidate() const override { return false; }
    bool AcceptsCopyPropagation() const override { return false; }
    bool HasSourceDestinationConflict() const override { return true; }
    uint32_t GetPayloadDestination() const override { return GetDestinationCount() - 1; }
    bool AssemblesPayload() const override { return true; }
    bool WritesAllChannels(uint32_t) const override;
    uint32_t GetMaskedPlacement(uint32_t destination) const override {
        return GetMessagePlacement(destination);
    }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
    SPayloadElement LocateInPayload(uint32_t position) const override;

private:
    bool IsAtomic() const;
    bool HasAnswer() const;
    uint32_t GetValueCount() const;
    bool ChangesHeader() const;
    uint32_t DescribeMessage(const CVorn4CodeGeneratorContext& context, uint32_t length) const;

    const SUrbAccessOptions options_;
};

} // namespace Dovr3D
