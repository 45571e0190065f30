// Writes short blocks of instructions on eight channels of floats, for a generation.
//
//     CBlockWriter block(kGeneration7);
//     block.Add(EUOpcode::Add, 10, 12, 14); // r10 = r12 + r14
#pragma once

#include <vector>

#include "dovr3d/compiler/backend/eu/created.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/backend/isa_scheduler/random_block.h"

namespace Dovr3D {

// Send() shifts these into the message's descriptor without masking them. A responseLength of 32
// or a type of 64 would run into the next field up: 32 << 20 is 1 << 25, the lowest bit of length.
struct SMessageShape {
    uint32_t length = 1;
    uint32_t responseLength = 1;
    uint32_t type = 0; // of a data port's message
};

// One encoder serves all instructions: each method begins an instruction in it, sets its operands,
// and Append() then puts the result at the block's end. What has no method of its own is set
// afterwards through the returned reference.
class CBlockWriter {
public:
    explicit CBlockWriter(uint32_t generation) : generation_(generation), encoder_(generation) {}

    uint32_t GetGeneration() const { return generation_; }
    CBlock& Get() { return block_; }

    // The references hold until the next instruction is added.
    SEUInstruction& Add(EUOpcode opcode, uint32_t to, uint32_t a, uint32_t b) {
        Begin(opcode, to);
        encoder_->SetSource(0, EURegisterFile::General, a, 0, EUType::F);
        encoder_->SetSource(1, EURegisterFile::General, b, 0, EUType::F);
        return Append();
    }
    SEUInstruction& Add(EUOpcode opcode, uint32_t to, uint32_t from) {
        Begin(opcode, to);
        encoder_->SetSource(0, EURegisterFile::General, from, 0, EUType::F);
        return Append();
    }
    SEUInstruction& Move(uint32_t to, uint32_t from) { return Add(EUOpcode::Mov, to, from); }
    SEUInstruction& MoveFromArchitecture(uint32_t to, uint32_t from) {
        Begin(EUOpcode::Mov, to);
        encoder_->SetSource(0, EURegisterFile::Architecture, from, 0, EUType::F);
        return Append();
    }
    // Encoded as a move to r0 first; the destination is then changed in the instruction that
    // already stands in the block. Its type remains F and its size eight channels unless the
    // caller changes them.
    SEUInstruction& MoveToArchitecture(uint32_t to, uint32_t from) {
        SEUInstruction& move = Move(0, from);
        move.Set(EUField::kDestinationRegisterFile, EURegisterFile::Architecture);
        move.Set(EUField::kDestinationRegister, to);
        return move;
    }
    // The response and the payload are the first registers of their ranges; the shape tells how
    // many follow.
    SEUInstruction& Send(
        EUSharedFunction function, uint32_t response, uint32_t payload, SMessageShape shape = {}) {
        encoder_->Begin(EUOpcode::Send, 8);
        encoder_->SetSharedFunctionId(function);
        encoder_->SetDestination(EURegisterFile::General, response, 0, EUType::F);
        encoder_->SetMessageSource(payload, EUType::F);
        // The default shape gives 1 << 25 | 1 << 20, which is 0x02100000.
        encoder_->SetImmediateSource(
            1, shape.length << 25 | shape.responseLength << 20 | shape.type << 14, EUType::UD);
        return Append();
    }

private:
    void Begin(EUOpcode opcode, uint32_t to) {
        encoder_->Begin(opcode, 8);
        encoder_->SetDestination(EURegisterFile::General, to, 0, EUType::F);
    }
    SEUInstruction& Append() { return block_.emplace_back(encoder_->GetNativeInstruction()); }

    const uint32_t generation_;
    CCreated<CVorn6EUInstructionEncoder_Align1> encoder_;
    CBlock block_;
};

} // namespace Dovr3D
