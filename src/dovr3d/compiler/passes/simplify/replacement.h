// What a rewrite puts in the place of an instruction: another one that writes the same, and before
// it up to two moves that bring its operands into shape.
//
// Owns the instructions until they are in the block.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/passes/graph/basic_block.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"

namespace Dovr3D {

class CVorn4ShaderSymbolTable;
class CVorn6CommonFlowControlInstruction;

class CReplacement {
public:
    CReplacement(CVorn4LIRBasicBlock& block, CVorn4ShaderSymbolTable& symbols)
        : block_(block), symbols_(symbols) {}
    ~CReplacement();
    CReplacement(const CReplacement&) = delete;

    const CVorn4SSAMappingTable& GetSSAMappingTable() const { return block_.GetSSAMappingTable(); }
    bool IsEmpty() const { return !successor_; }

    // Makes the instruction that stands in for the replaced one. It takes over the result, old
    // values, channels and flags; its sources are still to be set. For instructions without a
    // predicate.
    uint32_t Create(const CVorn4LIRInstruction& replaced, const SCommonOperation& operation);
    CVorn4LIRInstruction& GetSuccessor() const { return *successor_; }
    // Makes the branch that stands in for the replaced one, whose sources have this many registers
    // each.
    uint32_t CreateBranch(const CVorn6CommonFlowControlInstruction& replaced, ECommonOpcode opcode,
        uint32_t registerCount, CVorn6CommonFlowControlInstruction*& out);

    // Gives the successor, a mathematical function, a source of another instruction, seen through
    // the swizzle. What functions can't read themselves goes through a move.
    uint32_t SetFunctionSource(
        uint32_t source, const CVorn4LIRInstruction& from, uint32_t fromSource, uint8_t swizzle);

    // Puts all instructions into the block; the position then is that of the successor.
    uint32_t Install(CVorn4LIRBasicBlock::CPosition& position);

private:
    uint32_t CreateMove(
        uint32_t source, const CVorn4LIRInstruction& from, uint32_t fromSource, uint8_t swizzle);
    uint32_t CreateArithmetic(const SCommonOperation& operation, bool isVector, uint32_t simdWidth,
        uint32_t registerCount, CVorn4LIRInstruction*& out);

    static constexpr uint32_t kMostMoves = 2;

    CVorn4LIRBasicBlock& block_;
    CVorn4ShaderSymbolTable& symbols_;
    CVorn4LIRInstruction* successor_ = nullptr;
    CVorn4LIRInstruction* moves_[kMostMoves] = {};
    uint32_t moveCount_ = 0;
};

} // namespace Dovr3D
