// Computes what only compute shaders ask for: the numbers of their threads, where a thread's memory
// begins, and the value of one channel among those that run.
//
// Sources, in this order. What is the same for all channels is one element of a register:
//
//     THREAD_ID                        number of the group, its size, place in the group
//     THREAD_ID_IN_GROUP               place in the group
//     THREAD_ID_IN_GROUP_FLATTENED     places along x, y and z, sizes along x and y
//     COMPUTE_TGSM_START_OFFSET        the number of the group's memory, in the highest byte
//     GET_ACTIVE_CHANNEL               none
//     INDEX_WITH_ACTIVE_CHANNEL        values, the answer of GET_ACTIVE_CHANNEL:
//                                      the result is that channel's value
//     UPDATE_ACTIVE_CHANNEL_MASK       values, an element: channels with an equal one are left out
//     COMPUTE_SCRATCH_THREAD_ID        the thread's number in a header
//     COMPUTE_SURFACE_SCRATCH_BASE     the thread's number, the element that takes the answer
//
// In the forms …_I the sizes are immediates 0 and 1. Places are words, one for each channel.
//
// GET_ACTIVE_CHANNEL has a flag as fixed source, UPDATE_ACTIVE_CHANNEL_MASK one as fixed
// destination. What is found out about one channel goes to element 0 of the destination. Opcodes
// that change an element of their destination keep the others.
//
// compute_alu_vorn7.h has the thread numbers of the later generations. The opcodes around active
// channels serve them, too.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn6ComputeShaderALUInstruction : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, EComputeOpcode opcode, uint32_t simdWidth,
        CVorn6ComputeShaderALUInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth);
    }
    CVorn6ComputeShaderALUInstruction(
        CMultiPoolAllocator& pool, EComputeOpcode opcode, uint32_t simdWidth)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::ComputeAlu, static_cast<uint32_t>(opcode), simdWidth) {}

    EComputeOpcode GetComputeOpcode() const { return static_cast<EComputeOpcode>(GetOpcode()); }

    bool HasSideEffects() const override;
    bool HasFixedRegisters() const override { return Is(EComputeOpcode::ZERO_GLOBAL_OFFSET); }
    bool IsPredicated() const override;
    bool HasSourceDestinationConflict() const override;
    // A result that the thread has once is written whichever channels run.
    bool WritesAllChannels(uint32_t destination) const override {
        return FindOperands()->result == EResult::Register ||
               CVorn4LIRInstruction::WritesAllChannels(destination);
    }
    uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    enum class EResult : uint8_t { None, Register, Value, Flag };
    struct SOperands {
        EComputeOpcode opcode;
        uint8_t sources;
        // A bit for each source that has the registers of a value; the others have one.
        uint8_t valueSources;
        EResult result;
        bool readsFlag = false;
    };
    // Answers null for an opcode that the class doesn't have.
    virtual const SOperands* FindOperands() const;
    uint32_t SetUpOperands() override;
};

} // namespace Dovr3D
