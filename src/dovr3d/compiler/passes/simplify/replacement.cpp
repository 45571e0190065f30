/*
 * Builds the instruction that takes the place of another, together with moves for operands that it
 * cannot read directly. Create or CreateBranch comes first, as the methods that fill in sources
 * work on the successor_ set there. SetFunctionSource then handles one source per call, and
 * Install puts the moves and the successor into the block and removes the old instruction. Until
 * then the block's instruction list is untouched and the replacement owns what it made, so a rule
 * can give up halfway.
 */
#include "dovr3d/compiler/passes/simplify/replacement.h"

#include <utility>

#include "containers/release.h"
#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/channel_parallel/double_alu.h"
#include "dovr3d/compiler/lir/channel_serial/double_alu.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

// Create hands out a pointer to the exact class, and a reference to a base class pointer cannot
// take that. A local one receives it and is then converted.
template <class Instruction, class... Arguments>
uint32_t CreateAs(CVorn4LIRInstruction*& out, Arguments&&... arguments) {
    Instruction* instruction;
    const uint32_t result = Instruction::Create(arguments..., instruction);
    out = instruction;
    return result;
}

} // namespace

// Install sets a pointer to null when it hands the instruction over, so what is released here was
// not installed.
CReplacement::~CReplacement() {
    SafeRelease(successor_);
    for (CVorn4LIRInstruction*& move : moves_)
        SafeRelease(move);
}

// Copies everything but the operands: width, precision, masks, saturation, pass state, written
// registers and added sources such as the old value of a partial write. Readers need no change, as
// the result stays in the same registers. The operands are left to the caller.
uint32_t CReplacement::Create(
    const CVorn4LIRInstruction& replaced, const SCommonOperation& operation) {
    CMultiPoolAllocator& pool = block_.GetPool();
    const SPlatformDescriptor& descriptor = block_.GetKernel().descriptor;
    const bool isVector = IsVectorInstruction(replaced);
    const uint32_t width = replaced.GetSimdWidth();
    const SWrittenSlot& destination = replaced.Destination(0);
    uint32_t result;
    if (!replaced.IsDoublePrecision())
        result = CreateArithmetic(operation, isVector, width, destination.count, successor_);
    else if (isVector)
        result = CreateAs<CVorn7CPALUDPInstruction>(
            successor_, pool, descriptor, operation.parallel, width, destination.count);
    else
        result = CreateAs<CVorn7CSALUDPInstruction>(
            successor_, pool, descriptor, operation.serial, width, destination.count);
    if (!Succeeded(result))
        return result;

    // The new numbers come first, as those of destination 0 are replaced below by the registers of
    // the old instruction. In the opposite order its readers would lose their value.
    successor_->NumberWrittenRegisters(symbols_);
    successor_->Destination(0).writeMask = destination.writeMask;
    successor_->Destination(0).liveMask = destination.liveMask;
    successor_->SetDestinationSaturate(0, replaced.IsDestinationSaturated(0));
    CopyPassState(replaced, *successor_);
    result = successor_->CopyWrittenRegisters(replaced, 0, 0);
    return Succeeded(result) ? successor_->CopyAddedSources(replaced) : result;
}

uint32_t CReplacement::CreateBranch(const CVorn6CommonFlowControlInstruction& replaced,
    ECommonOpcode opcode, uint32_t registerCount, CVorn6CommonFlowControlInstruction*& out) {
    using CBranch = CVorn6CommonFlowControlInstruction;
    CMultiPoolAllocator& pool = block_.GetPool();
    const SPlatformDescriptor& descriptor = block_.GetKernel().descriptor;
    const uint32_t width = replaced.GetSimdWidth();
    const uint32_t result =
        replaced.IsAlign16() ? CBranch::CreateAlign16(pool, descriptor, opcode, width, out)
                             : CBranch::Create(pool, descriptor, opcode, width, registerCount, out);
    // The replacement owns the branch; the caller uses its typed pointer just to fill in the rest.
    successor_ = out;
    if (Succeeded(result))
        CopyPassState(replaced, *out);
    return result;
}

uint32_t CReplacement::CreateArithmetic(const SCommonOperation& operation, bool isVector,
    uint32_t simdWidth, uint32_t registerCount, CVorn4LIRInstruction*& out) {
    CMultiPoolAllocator& pool = block_.GetPool();
    const SPlatformDescriptor& descriptor = block_.GetKernel().descriptor;
    if (isVector) {
        return CreateAs<CVorn4CPALUInstruction>(
            out, pool, descriptor, operation.parallel, simdWidth, registerCount, false);
    }
    return CreateAs<CVorn4CSALUInstruction>(
        out, pool, descriptor, operation.serial, simdWidth, registerCount, false);
}

uint32_t CReplacement::SetFunctionSource(
    uint32_t source, const CVorn4LIRInstruction& from, uint32_t fromSource, uint8_t swizzle) {
    const SReadSlot& slot = from.Source(fromSource);
    const bool isReplicated = slot.isScalar || slot.isReplicatedVector;
    const bool isGeneration6 = block_.GetKernel().descriptor.renderCoreGeneration == kGeneration6;
    // A move is needed for an immediate, which has no registers, for a modified operand, for a
    // scalar or replicated one that the successor does not accept, and for a swizzle on generation
    // 6. The move then applies the swizzle, and the successor reads the result component by
    // component.
    const bool needsMove = !slot.count || !IsUnmodified(from, fromSource) ||
                           (isReplicated && !successor_->AcceptsCopyPropagation()) ||
                           (isGeneration6 && swizzle != kIdentitySwizzle);
    if (needsMove)
        return CreateMove(source, from, fromSource, swizzle);
    successor_->Source(source).swizzle = swizzle;
    return successor_->CopySource(from, fromSource, source);
}

uint32_t CReplacement::CreateMove(
    uint32_t source, const CVorn4LIRInstruction& from, uint32_t fromSource, uint8_t swizzle) {
    if (moveCount_ == kMostMoves)
        return kInvalidRequest;
    const bool isImmediate = !from.Source(fromSource).count;
    const bool isVector = IsVectorInstruction(*successor_);
    // A single element for all channels needs one register only, but must be there whichever
    // channels run.
    const bool isScalar = from.Source(fromSource).isScalar && successor_->AcceptsCopyPropagation();
    const uint32_t width = isScalar ? 8 : successor_->GetSimdWidth();
    const uint32_t count = isScalar ? 1 : successor_->Source(source).count;
    CVorn4LIRInstruction*& move = moves_[moveCount_];
    const uint32_t result =
        CreateArithmetic(isImmediate ? kMoveImmediate : kMove, isVector, width, count, move);
    if (!Succeeded(result))
        return result;
    // Counted only once it exists, as Install inserts this many moves.
    ++moveCount_;

    // Must come before the scalar case below, which sets a uniformMark of its own that the copy
    // would overwrite.
    CopyPassState(*successor_, *move);
    // The move has to supply just those components that the successor computes.
    move->Destination(0).writeMask = successor_->Destination(0).GetEffectiveMask();
    uint32_t reg = symbols_.TakeVirtualRegisters(count);
    const uint32_t firstRegister = reg;
    // The registers are consecutive: if two are taken and the first is 40, the move writes 40 and
    // 41.
    for (uint32_t& written : move->DestinationRegisters(0))
        written = reg++;
    if (isScalar) {
        move->SetFlags(move->GetFlags() | kNoMask);
        move->passState.uniformMark = SPassState::kScalarForm;
        successor_->SetScalarSource(source, firstRegister, 0);
    } else {
        CVorn4LIRInstruction::CopyRegisters(
            move->DestinationRegisters(0), successor_->SourceRegisters(source));
    }
    // An immediate has no register operand, so there is no swizzle to set either.
    if (isImmediate) {
        move->SetImmediate(0, from.GetImmediate(fromSource));
        return kSuccess;
    }
    const uint32_t copied = CopyOperand(from, fromSource, *move, 0);
    // Set after the copy, so that the composed swizzle holds and not the one the operand had in
    // its old place.
    move->Source(0).swizzle = swizzle;
    return copied;
}

// Needs a successor, so the replacement must not be empty. The moves go in before it, as it reads
// their results.
uint32_t CReplacement::Install(CVorn4LIRBasicBlock::CPosition& position) {
    // If a later insertion fails, the instructions in front of the old one do no harm.
    const auto insert = [&](CVorn4LIRInstruction*& instruction) {
        // The pointer is null before the block gets the instruction, so the destructor does not
        // release it a second time, even if the insertion fails.
        return block_.InsertNewInstruction(position, std::exchange(instruction, nullptr));
    };
    for (uint32_t i = 0; i < moveCount_; ++i) {
        if (const uint32_t result = insert(moves_[i]); !Succeeded(result))
            return result;
    }
    const uint32_t result = insert(successor_);
    if (!Succeeded(result))
        return result;
    // Keeps the old entry for removal and steps the caller's position back onto the successor,
    // which was inserted right in front. The caller's position thus stays valid, and its next
    // increment reaches the instruction behind the old one.
    CVorn4LIRBasicBlock::CPosition replaced = position--;
    block_.RemoveInstruction(replaced);
    return kSuccess;
}

} // namespace Dovr3D
