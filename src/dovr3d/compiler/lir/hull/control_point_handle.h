// Puts the URB handle of one input vertex or control point into the header of the message that will
// read it. From generation 7 on.
//
// Source 0 is the header, a whole register, and destination 0 the changed one. Source 1 are the
// registers with the handles of all inputs. SET_ICP_HANDLE_DYN adds the component of source 2 that
// its swizzle picks first to the number of the input; destination 1 is a temporary.
//
// Eight channels work on two objects, which read one handle each.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVectorEmitter;

struct SInputHandleOptions {
    // The size of source 1, which has the handles.
    uint32_t registerCount = 1;
    uint32_t input = 0;
    // Each input has a handle for either object: the registers alternate between four of the first
    // and four of the second. Otherwise they share the inputs.
    bool hasOneForEachObject = false;
};

class CVorn7CPICPHandleInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, EVorn7ParallelOpcode opcode,
        uint32_t simdWidth, const SInputHandleOptions& options,
        CVorn7CPICPHandleInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth, options);
    }
    CVorn7CPICPHandleInstruction(CMultiPoolAllocator& pool, EVorn7ParallelOpcode opcode,
        uint32_t simdWidth, const SInputHandleOptions& options)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::ControlPointHandle, static_cast<uint32_t>(opcode), simdWidth),
          options_(options) {
        SetFlags(kNoMask);
    }

    bool HasSourceDestinationConflict() const override { return true; }
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override {
        return destination == 1;
    }
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    bool IsComputed() const { return Is(EVorn7ParallelOpcode::SET_ICP_HANDLE_DYN); }
    // The distance of the input's handle from the first register of source 1, in bytes.
    uint32_t GetOffset(uint32_t input) const;
    void LoadAddresses(CVectorEmitter& emitter) const;

    const SInputHandleOptions options_;
};

} // namespace Dovr3D
