/*
 * Walks each block in order and traces the sources of its instructions back to the moves that
 * wrote them, so that the reader can take the move's own source instead. Single-channel moves can
 * also hand their destination to the instruction that computed the value, and vector moves can be
 * replaced with the help of scalar forwarding. The mapping table ties these steps together: its
 * use counts tell when a move has lost its last reader, and so every rewrite has to keep it
 * current. Dead instructions are only marked during the walk and are taken out of the graph after
 * it.
 */
#include "dovr3d/compiler/passes/simplify/move_propagation.h"

#include <algorithm>

#include "dovr3d/compiler/lir/channel_parallel/alu.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/block_walk.h"
#include "dovr3d/compiler/passes/graph/dead_instructions.h"
#include "dovr3d/compiler/passes/simplify/replacement.h"
#include "dovr3d/compiler/passes/simplify/scalar_forwarding.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

class CMovePropagation {
public:
    CMovePropagation(CVorn4LIRBasicBlock& block, CVorn4ShaderSymbolTable& symbols, bool& changed)
        : block_(block), table_(block.GetSSAMappingTable()), symbols_(symbols), changed_(changed) {}

    uint32_t Run(bool isChannelParallel);

private:
    uint32_t PropagateSerialMoves(CVorn4LIRInstruction& instruction);
    uint32_t PropagateParallelMoves(CVorn4LIRInstruction& instruction);

    // The Read… functions have the reader read what was moved to its source.
    uint32_t ReadSerialMove(CVorn4LIRInstruction& reader, uint32_t source);
    uint32_t ReadParallelMove(CVorn4LIRInstruction& reader, uint32_t source);
    uint32_t KeepParallelMove(CVorn4LIRInstruction& reader, uint32_t source);
    uint32_t ReadMovedValue(
        CVorn4LIRInstruction& reader, uint32_t source, CVorn4LIRInstruction& move, uint8_t swizzle);
    uint32_t ReadRegisters(CVorn4LIRInstruction& reader, uint32_t source,
        CVorn4LIRInstruction& move, std::span<const uint32_t> registers);
    // ReplaceByProducer and ForwardScalar have the instruction that computes the moved value write
    // it where the move would.
    uint32_t ReplaceByProducer(CVorn4LIRInstruction& move);
    uint32_t ForwardScalar(CVorn4LIRBasicBlock::CPosition& position);

    // The move that writes exactly what the source reads.
    CVorn4LIRInstruction* FindMove(const CVorn4LIRInstruction& reader, uint32_t source) const;
    uint32_t MarkDead(CVorn4LIRInstruction& instruction);
    uint32_t MarkDeadIfUnread(CVorn4LIRInstruction& instruction);

    CVorn4LIRBasicBlock& block_;
    // The block's own table, not a copy: reads redirected for one instruction are seen at once
    // when the next one is looked at.
    CVorn4SSAMappingTable& table_;
    CVorn4ShaderSymbolTable& symbols_;
    bool& changed_;
};

uint32_t CMovePropagation::Run(bool isChannelParallel) {
    CInstructionList& instructions = block_.GetInstructions();
    uint32_t result = kSuccess;
    for (auto position = instructions.Begin(); position != instructions.End() && Succeeded(result);
         ++position) {
        CVorn4LIRInstruction& instruction = **position;
        // Marked instructions stay in the list until the walk is over, but have already left the
        // table, so they must not be handled again.
        if (instruction.passState.isDead)
            continue;
        if (instruction.GetKind() == EInstructionKind::ChannelSerialAlu && !isChannelParallel) {
            result = PropagateSerialMoves(instruction);
        } else if (instruction.GetKind() == EInstructionKind::ChannelParallelAlu) {
            result = PropagateParallelMoves(instruction);
            // Comes after the move's sources were redirected, so the search for the producer
            // starts from the shortened chain. A failure before this point must not be overwritten
            // by a later success.
            if (Succeeded(result) && Computes(&instruction, kMove))
                result = ForwardScalar(position);
        }
    }
    return result;
}

// ---- Common steps

CVorn4LIRInstruction* CMovePropagation::FindMove(
    const CVorn4LIRInstruction& reader, uint32_t source) const {
    // Only the writer of the first register is looked up; the comparison of the whole ranges below
    // makes up for that. If the reader takes r4 and r5 but the move writes r4 to r7, the ranges
    // differ and no move is found.
    const auto registers = reader.SourceRegisters(source);
    CVorn4LIRInstruction* const move =
        registers.empty() ? nullptr : table_.GetInstruction(registers[0]);
    const bool isMove = Computes(move, kMove) && move->GetKind() == reader.GetKind() &&
                        IsPlainResult(*move) && move->Source(0).count &&
                        std::ranges::equal(move->DestinationRegisters(0), registers);
    return isMove ? move : nullptr;
}

// Merges the move's modifiers into the reader's before the registers are exchanged. The caller has
// checked with AcceptsModifiers that the reader can hold them.
uint32_t CMovePropagation::ReadMovedValue(
    CVorn4LIRInstruction& reader, uint32_t source, CVorn4LIRInstruction& move, uint8_t swizzle) {
    // A reader that takes the magnitude has no use for the move's modifiers.
    if (!reader.IsSourceAbsolute(source)) {
        // The move's modifiers apply first, the reader's on top, so two negations cancel. For a
        // reader of -x where x = -|y|, the magnitude is taken over and the negation becomes true
        // != true, which is false: the reader gets |y|.
        reader.SetSourceAbsolute(source, move.IsSourceAbsolute(0));
        reader.SetSourceNegate(source, reader.IsSourceNegated(source) != move.IsSourceNegated(0));
    }
    reader.Source(source).swizzle = swizzle;
    return ReadRegisters(reader, source, move, move.SourceRegisters(0));
}

uint32_t CMovePropagation::ReadRegisters(CVorn4LIRInstruction& reader, uint32_t source,
    CVorn4LIRInstruction& move, std::span<const uint32_t> registers) {
    changed_ = true;
    // The reads must be replaced before the move is examined, or this reader's own use would still
    // keep the move alive.
    const uint32_t result = ReplaceReads(reader, reader.SourceRegisters(source), registers, table_);
    return Succeeded(result) ? MarkDeadIfUnread(move) : result;
}

// Takes the instruction out of the table but not out of the list, so references to it hold and its
// operands can still be asked for until the walk ends.
uint32_t CMovePropagation::MarkDead(CVorn4LIRInstruction& instruction) {
    instruction.passState.isDead = true;
    return instruction.RemoveFromSSAMappingTable(table_);
}

uint32_t CMovePropagation::MarkDeadIfUnread(CVorn4LIRInstruction& instruction) {
    // One register with a use left is enough to keep the whole instruction. One that is dead
    // already is left alone, so that it is not removed from the table twice.
    const bool isRead = std::ranges::any_of(
        instruction.WrittenRegisters(), [&](uint32_t reg) { return table_.GetUseCount(reg) != 0; });
    return isRead || instruction.passState.isDead ? kSuccess : MarkDead(instruction);
}

// Whether the source can take on the modifiers of the move.
bool AcceptsModifiers(
    const CVorn4LIRInstruction& reader, uint32_t source, const CVorn4LIRInstruction& move) {
    // A double's sign is not that of its halves, and old values are copied bit by bit.
    const bool isOldValue = source + reader.GetAddedSourceCount() >= reader.GetSourceCount();
    // Added sources stand last. With four sources of which one is added, source 3 gives 3 + 1 >= 4
    // and is an old value, while source 2 gives 3 >= 4 and is not. A move without modifiers passes
    // for any reader.
    return IsUnmodified(move, 0) ||
           (reader.IsFoldTargetOpcode() && !reader.IsDoublePrecision() && !isOldValue);
}

// ---- Single channels

uint32_t CMovePropagation::PropagateSerialMoves(CVorn4LIRInstruction& instruction) {
    // Sources come first, so that a move is joined with the producer of what it reads after its
    // own source was redirected. For anything but a plain move the second step does nothing.
    uint32_t result = kSuccess;
    for (uint32_t i = 0; i < instruction.GetSourceCount() && Succeeded(result); ++i)
        result = ReadSerialMove(instruction, i);
    return Succeeded(result) ? ReplaceByProducer(instruction) : result;
}

uint32_t CMovePropagation::ReadSerialMove(CVorn4LIRInstruction& reader, uint32_t source) {
    CVorn4LIRInstruction* const move = FindMove(reader, source);
    if (!move || !AcceptsModifiers(reader, source, *move))
        return kSuccess;
    const SReadSlot& moved = move->Source(0);
    const SReadSlot& slot = reader.Source(source);
    // The reader keeps its own description of the source and only the registers change under it.
    // That description must therefore fit the moved value as well: same scalar form, same
    // subregister, same count.
    const bool isSameElement = slot.isScalar == moved.isScalar &&
                               slot.subRegister == moved.subRegister && slot.count == moved.count;
    return isSameElement ? ReadMovedValue(reader, source, *move, slot.swizzle) : kSuccess;
}

// Works in the other direction: for t = a + b followed by d = t, the addition writes d and the
// move goes away.
uint32_t CMovePropagation::ReplaceByProducer(CVorn4LIRInstruction& move) {
    const bool isPlainMove = Computes(&move, kMove) && !move.IsPredicated() &&
                             IsPlainRegister(move, 0) && move.GetDestinationCount() == 1;
    if (!isPlainMove)
        return kSuccess;
    const auto registers = move.SourceRegisters(0);
    CVorn4LIRInstruction* const producer = table_.GetInstruction(registers[0]);
    // The producer's only result must be exactly the registers that the move reads, and the move
    // must be their only reader. A second use of even one register would be left without a writer
    // once the result is renamed.
    const bool isOwnValue =
        producer && producer->GetDestinationCount() == 1 && !producer->GetFixedDestinationCount() &&
        !producer->IsFixedRegisterWrittenSlot(0) &&
        std::ranges::equal(producer->DestinationRegisters(0), registers) &&
        std::ranges::all_of(registers, [&](uint32_t reg) { return table_.GetUseCount(reg) == 1; });
    // Instructions that define registers, call or return must write the register that they name.
    if (!isOwnValue || producer->IsInit() || producer->IsFunction() ||
        producer->HasFixedRegisters())
        return kSuccess;
    // A saturating move can only go if the producer can clamp the result itself; otherwise the
    // clamp would be lost.
    if (move.IsDestinationSaturated(0) && !CanSaturateResult(*producer))
        return kSuccess;

    changed_ = true;
    // The move has to give up its destination in the table before the producer takes it over,
    // because in SSA form a register has one writer. The move's registers and flags are still read
    // below, after it was marked.
    const uint32_t result = MarkDead(move);
    if (!Succeeded(result))
        return result;
    if (move.IsDestinationSaturated(0))
        producer->SetDestinationSaturate(0, true);
    return ReplaceResult(*producer, move.DestinationRegisters(0), table_);
}

// ---- Vectors

uint32_t CMovePropagation::PropagateParallelMoves(CVorn4LIRInstruction& instruction) {
    // Added sources follow the regular ones. With four sources and one added, 0 to 2 may take on
    // swizzle and modifiers, while 3 must be copied unchanged.
    const uint32_t regular = instruction.GetSourceCount() - instruction.GetAddedSourceCount();
    uint32_t result = kSuccess;
    for (uint32_t i = 0; i < instruction.GetSourceCount() && Succeeded(result); ++i) {
        result = i < regular ? ReadParallelMove(instruction, i) : KeepParallelMove(instruction, i);
    }
    return result;
}

uint32_t CMovePropagation::ReadParallelMove(CVorn4LIRInstruction& reader, uint32_t source) {
    CVorn4LIRInstruction* const move = FindMove(reader, source);
    const uint8_t components = GetReadComponents(reader, source);
    const SReadSlot& slot = reader.Source(source);
    if (!move || slot.isScalar || slot.isReplicatedVector || reader.IsDotProduct() ||
        !CoverSameChannels(*move, reader))
        return kSuccess;
    // The reader's swizzle and modifiers stay as they are here, since the source of the move has
    // no part in a kept value.
    if (const auto kept = GetKeptValue(*move, components); !kept.empty())
        return ReadRegisters(reader, source, *move, kept);

    // Every component that is read must come from the move. Reading 0x3 where the move writes 0x1
    // leaves 0x2, so the value is a mixture that no single source can supply.
    const bool isWritten = !(components & ~move->Destination(0).GetEffectiveMask());
    if (!isWritten || move->Source(0).isScalar || move->Source(0).isReplicatedVector ||
        !AcceptsModifiers(reader, source, *move))
        return kSuccess;
    // The reader selects from the move's result, which was itself selected from the source. If the
    // reader takes x and the move filled x from z, the reader now has to take z.
    const uint8_t swizzle =
        ComposeSwizzles(slot.swizzle, move->Source(0).swizzle, GetResultComponents(reader));
    // On generation 6 an extended math instruction is only given a source whose composed swizzle
    // is the identity.
    const bool needsIdentity = reader.IsExtendedMath() &&
                               block_.GetKernel().descriptor.renderCoreGeneration == kGeneration6;
    // A swizzle would have to move both components of a double.
    const bool canSwizzle = reader.IsDoublePrecision()
                                ? move->Source(0).swizzle == kIdentitySwizzle
                                : !needsIdentity || swizzle == kIdentitySwizzle;
    const bool isPossible = canSwizzle && move->Source(0).count == slot.count;
    return isPossible ? ReadMovedValue(reader, source, *move, swizzle) : kSuccess;
}

uint32_t CMovePropagation::KeepParallelMove(CVorn4LIRInstruction& reader, uint32_t source) {
    CVorn4LIRInstruction* const move = FindMove(reader, source);
    // Only the components that are needed from the old value count. A mask of zero means that
    // nothing depends on this source, so there is nothing to redirect.
    const uint8_t components = reader.Source(source).neededMask;
    if (!move || !components)
        return kSuccess;
    if (const auto kept = GetKeptValue(*move, components); !kept.empty())
        return ReadRegisters(reader, source, *move, kept);
    // An old value is copied as it is, without swizzle or modifiers.
    const bool isPlainCopy =
        !(components & ~move->Destination(0).GetEffectiveMask()) && IsPlainRegister(*move, 0) &&
        move->Source(0).count == reader.Source(source).count &&
        SimplifySwizzle(move->Source(0).swizzle, components) == kIdentitySwizzle;
    return isPlainCopy ? ReadRegisters(reader, source, *move, move->SourceRegisters(0)) : kSuccess;
}

uint32_t CMovePropagation::ForwardScalar(CVorn4LIRBasicBlock::CPosition& position) {
    CReplacement replacement(block_, symbols_);
    CVorn4LIRInstruction* producer;
    // The cast holds because Run comes here for channel-parallel ALU instructions only. An empty
    // replacement afterwards means that there was nothing to forward, and the producer is then not
    // looked at.
    uint32_t result = ForwardScalarIntoMove(
        static_cast<CVorn4CPALUInstruction&>(**position), replacement, producer);
    if (!Succeeded(result) || replacement.IsEmpty())
        return result;
    changed_ = true;
    result = replacement.Install(position);
    // The producer may have other readers, so it dies only if the installed replacement left it
    // without uses.
    return Succeeded(result) ? MarkDeadIfUnread(*producer) : result;
}

} // namespace

uint32_t PropagateMoves(CVorn4LIRControlFlowGraph& graph, CVorn4ShaderSymbolTable& symbols,
    bool isChannelParallel, bool& changed) {
    const uint32_t result = VisitBlocksInOrder(graph, [&](CVorn4LIRBasicBlock& block) {
        return CMovePropagation(block, symbols, changed).Run(isChannelParallel);
    });
    // Runs after a failure too, so that no instruction marked dead stays behind in the graph. The
    // result of the walk is returned unchanged.
    RemoveDeadInstructions(graph);
    return result;
}

} // namespace Dovr3D
