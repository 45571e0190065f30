/*
 * Walks every function once from front to back and replaces short runs of adjacent instructions
 * with a single one. At each position Combine chooses one rule by the opcode found there. The rule
 * matches the old list, appends its result to the new one and answers how many old instructions
 * that result stands for. The walk copies an instruction that no rule took and otherwise jumps
 * behind the replaced run. Rules see the old list only, so a merged instruction is not offered to
 * another rule in the same walk.
 */
#include "dovr3d/compiler/kernels/il_passes/instruction_combining.h"

#include <algorithm>
#include <bit>

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

constexpr uint32_t kX = 1;

// Each rule answers how many instructions from `first` on it has replaced, 0 when it does not
// apply.

bool IsPredicated(const CShaderInstruction& instruction) {
    return instruction.GetOpcodeToken().IsPredicated();
}

// Whether each written component is read from its own place in the same temporary.
bool ReadsInPlace(SSourceToken source, SDestinationToken destination) {
    // Selectors of components outside the write mask do not matter here, so they may hold
    // anything.
    for (uint32_t component = 0; component < kComponentCount; ++component) {
        if (HasComponent(destination.GetWriteMask(), component) &&
            source.GetSelector(component) != component)
            return false;
    }
    return IsTemporary(source) && IsTemporary(destination) && source.number == destination.number;
}

// Turns mul t, a, b; add t, t, c into mad t, a, b, c. The sum has to overwrite exactly what the
// product wrote, since the merged instruction no longer leaves the bare product for later readers.
uint32_t CombineMultiplyAdd(CListRewrite& list, uint32_t first) {
    if (list.GetOpcode(first + 1) != Add)
        return 0;
    CShaderInstruction product = list.Read(first);
    const CShaderInstruction sum = list.Read(first + 1);
    const SDestinationToken between = product.GetDestinationOperand(0);
    SDestinationToken result = sum.GetDestinationOperand(0);
    // Only the comparison ignores the sum's saturation; the mad gets it back with the copied
    // destination. A product that saturates itself still differs here and is refused, because a
    // mad cannot clamp between its two steps.
    result.SetSaturated(false);
    if (IsPredicated(product) || IsPredicated(sum) || !IsPlainTemporary(between) ||
        result != between)
        return 0;

    // The product may stand on either side of the sum. The other addend must not read the
    // product's register: the mad would see the value from before the multiplication.
    for (const uint32_t slot : {0u, 1u}) {
        const SSourceToken source = sum.GetSourceOperand(slot);
        if (!ReadsInPlace(source, between) ||
            ReadsFrom(sum, 1 - slot, between.GetWriteMask(), between))
            continue;
        product.GetWritableOpcodeToken().SetOpcode(MultiplyAdd);
        product.CopyDestinationOperand(sum, 0, 0);
        product.CopySourceOperand(sum, 1 - slot, 2);
        // Modifiers on the product move to its factors: |a * b| is |a| * |b|, but the sign goes to
        // one factor only, as two would cancel out.
        if (source.IsAbsolute()) {
            product.SetSourceAbsolute(0);
            product.SetSourceAbsolute(1);
        }
        if (source.IsNegated())
            product.SetSourceNegate(0);
        list.Append(product);
        return 2;
    }
    return 0;
}

// A predicated move may leave its destination as it was, which neither arm of a select can
// express.
bool MovesValue(const CShaderInstruction& move) {
    const ERegisterType file = move.GetSourceOperand(0).GetType();
    return !IsPredicated(move) && IsTemporary(move.GetDestinationOperand(0)) &&
           file != ERegisterType::Pointer && file != ERegisterType::DebugValue;
}

// cmp r.x, a, b, 1, 0; if r.x; mov d, e; else; mov d, f; endif becomes a single select. The cmp
// stays for other readers.
uint32_t FoldSelect(CListRewrite& list, uint32_t first) {
    constexpr EShaderOpcode kPattern[] = {CompareSelect, If, Move, Else, Move, EndIf};
    // Starts at 1 because Combine has already seen the CompareSelect. Near the end of the list
    // GetOpcode answers None, so a cut-off pattern does not match.
    for (uint32_t i = 1; i < std::size(kPattern); ++i) {
        if (list.GetOpcode(first + i) != kPattern[i])
            return 0;
    }
    CShaderInstruction select = list.Read(first);
    const CShaderInstruction branch = list.Read(first + 1);
    const CShaderInstruction moves[] = {list.Read(first + 2), list.Read(first + 4)};
    const SDestinationToken condition = select.GetDestinationOperand(0);
    // With exactly 1.0 and 0 as results, testing r.x is the same as testing the comparison. The
    // comparands must not read r.x, because the select evaluates them again after the kept cmp has
    // overwritten it.
    const bool makesCondition =
        !IsPredicated(select) && IsTemporary(condition) && condition.GetWriteMask() == kX &&
        GetImmediate(select, 2) == std::bit_cast<uint32_t>(1.0f) && GetImmediate(select, 3) == 0u &&
        !ReadsFrom(select, 0, kX, condition) && !ReadsFrom(select, 1, kX, condition);
    // Both arms must write the same components of the same register, or one select could not stand
    // for either.
    if (!makesCondition || IsPredicated(branch) ||
        !IsComponentOf(branch.GetSourceOperand(0), condition.number, 0) || !MovesValue(moves[0]) ||
        !MovesValue(moves[1]) ||
        moves[0].GetDestinationOperand(0) != moves[1].GetDestinationOperand(0))
        return 0;

    list.Copy(first);
    // An if that tests for zero runs its first move when the comparison fails, so the moves trade
    // places: isTurned is 1 and the passing slot gets moves[1], the one from the else.
    const bool isTurned = branch.GetOpcodeToken().GetTestSelector() == ETestSelector::Zero;
    select.CopyDestinationOperand(moves[0], 0, 0);
    // The cmp compared x alone, while d may have more components. Without replication each
    // component of d would be chosen by a comparison of its own.
    ReplicateX(select, 0);
    ReplicateX(select, 1);
    select.CopySourceOperand(moves[isTurned], 0, 2);
    select.CopySourceOperand(moves[!isTurned], 0, 3);
    list.Append(select);
    return std::size(kPattern);
}

// A select with an immediate condition becomes a move if all written components choose the same
// side.
uint32_t FoldConstantSelect(CListRewrite& list, uint32_t first) {
    CShaderInstruction select = list.Read(first);
    const SDestinationToken destination = select.GetDestinationOperand(0);
    if (!GetImmediate(select, 0) || destination.GetType() != ERegisterType::Temporary)
        return 0;
    SOpcodeToken& token = select.GetWritableOpcodeToken();
    // One bit for each component that takes the first value. With the condition (1, 1, 0, 0) and a
    // nonzero test this is 0b0011: a write to xy takes the first value, one to zw the second, and
    // one to xyz needs both and is left alone.
    uint32_t passing = 0;
    for (uint32_t component = 0; component < kComponentCount; ++component) {
        const bool isZero = GetImmediate(select, 0, component) == 0u;
        passing |= (isZero == (token.GetTestSelector() == ETestSelector::Zero)) << component;
    }
    passing &= destination.GetWriteMask();
    if (passing && passing != destination.GetWriteMask())
        return 0;

    const uint32_t chosen = passing ? 1 : 2;
    const SSourceToken source = select.GetSourceOperand(chosen);
    // The select would move a register onto itself. Nothing is appended, yet one instruction
    // counts as replaced, and so it disappears.
    if (IsPlainTemporary(source) && IsPlainTemporary(destination) &&
        ReadsInPlace(source, destination))
        return 1;
    token.SetOpcode(Move);
    token.SetTestSelector(ETestSelector::None);
    select.CopySourceOperand(select, chosen, 0);
    list.Append(select);
    return 1;
}

// Merges loads of an element's first doublewords into x, y, z and w.
uint32_t MergeStructuredLoads(CListRewrite& list, uint32_t first) {
    enum { kElement, kOffset, kBuffer };
    if (list.GetOpcode(first + 1) != LoadStructured)
        return 0;
    CShaderInstruction load = list.Read(first);
    const SDestinationToken destination = load.GetDestinationOperand(0);
    const SSourceToken element = load.GetSourceOperand(kElement);
    const SSourceToken buffer = load.GetSourceOperand(kBuffer);
    // The run has to begin with x, loaded from offset 0 through a buffer swizzle of zero, because
    // the loop below only sets bits in the mask and the swizzle.
    if (destination != SDestinationToken(destination.GetType(), destination.number, kX) ||
        GetImmediate(load, kOffset) != 0u || buffer.GetSwizzle() || IsPredicated(load) ||
        element.HasIndexOrOffsets() || buffer.HasIndexOrOffsets())
        return 0;

    uint32_t count = 1;
    SDestinationToken& merged = load.GetWritableDestinationOperand(0);
    // Load number `count` must write component `count` from byte 4 * count, so the third one
    // writes z from offset 8. Immediate elements are compared by value besides their tokens. An
    // element that reads a component loaded earlier in the run ends it, as the merged load would
    // read the old value.
    for (; count < kComponentCount && list.GetOpcode(first + count) == LoadStructured; ++count) {
        const CShaderInstruction next = list.Read(first + count);
        if (next.GetOpcodeToken() != load.GetOpcodeToken() ||
            next.GetDestinationOperand(0) !=
                SDestinationToken(destination.GetType(), destination.number, 1 << count) ||
            next.GetSourceOperand(kElement) != element ||
            GetImmediate(next, kElement) != GetImmediate(load, kElement) ||
            GetImmediate(next, kOffset) != count * sizeof(uint32_t) ||
            next.GetSourceOperand(kBuffer) != buffer || ReadsFrom(next, kElement, kX, merged))
            break;
        merged.SetWriteMask(merged.GetWriteMask() | 1 << count);
        SSourceToken& components = load.GetWritableSourceOperand(kBuffer);
        // Two bits for each component: the swizzle grows from 0 over 4 and 36 to 228, which is
        // xyzw.
        components.SetSwizzle(components.GetSwizzle() | count << 2 * count);
    }
    if (count == 1)
        return 0;
    list.Append(load);
    return count;
}

// Merges neighbours that compute the same function of other components of the same register.
uint32_t MergeComponentRun(CListRewrite& list, uint32_t first) {
    const EShaderOpcode opcode = list.GetOpcode(first);
    if (list.GetOpcode(first + 1) != opcode)
        return 0;
    CShaderInstruction run = list.Read(first);
    SDestinationToken& destination = run.GetWritableDestinationOperand(0);
    SSourceToken& source = run.GetWritableSourceOperand(0);
    // The values of immediates and index offsets are fetched through the instruction, not the
    // token, so the token comparisons below would not tell them apart.
    if (IsPredicated(run) || destination.HasRelativeIndex() || destination.HasIndexOffset() ||
        source.GetType() == ERegisterType::Immediate || source.HasIndexOrOffsets())
        return 0;

    uint32_t count = 1;
    for (; list.GetOpcode(first + count) == opcode; ++count) {
        const CShaderInstruction next = list.Read(first + count);
        const uint32_t mask = next.GetDestinationOperand(0).GetWriteMask();
        const uint32_t swizzle = next.GetSourceOperand(0).GetSwizzle();
        // The run's tokens with the neighbour's mask and swizzle: if these equal the neighbour's
        // own, the two differ in nothing but components.
        SDestinationToken otherDestination = destination;
        otherDestination.SetWriteMask(mask);
        SSourceToken otherSource = source;
        otherSource.SetSwizzle(swizzle);
        // In log r0.x, r0.y; log r0.y, r0.x the second reads what the first wrote. A merged
        // instruction would read the old r0.x, so such a neighbour ends the run, as does one that
        // writes a component again.
        if (next.GetOpcodeToken() != run.GetOpcodeToken() ||
            next.GetDestinationOperand(0) != otherDestination ||
            next.GetSourceOperand(0) != otherSource || (mask & destination.GetWriteMask()) ||
            ReadsFrom(next, 0, mask, destination))
            break;
        // Takes the neighbour's selectors for just the components it writes. For y the field is 3
        // << 2, so xxxx joined with yyyy gives 4, which reads x into x and y into y.
        uint32_t selectors = 0;
        for (uint32_t component = 0; component < kComponentCount; ++component)
            selectors |= HasComponent(mask, component) * 3u << 2 * component;
        source.SetSwizzle((source.GetSwizzle() & ~selectors) | (swizzle & selectors));
        destination.SetWriteMask(destination.GetWriteMask() | mask);
    }
    if (count == 1)
        return 0;
    list.Append(run);
    return count;
}

uint32_t Combine(CListRewrite& list, uint32_t first) {
    switch (list.GetOpcode(first)) {
    case Multiply:
        return CombineMultiplyAdd(list, first);
    case CompareSelect:
        return FoldSelect(list, first);
    case ConditionalSelect:
        return FoldConstantSelect(list, first);
    case LoadStructured:
        return MergeStructuredLoads(list, first);
    case Exponent2:
    case Logarithm2:
        return MergeComponentRun(list, first);
    default:
        return 0;
    }
}

} // namespace

uint32_t CombineILInstructions(CShader& shader) {
    return RewriteFunctions(shader, [](CListRewrite& list) {
        // The count is asked for again on each turn, since it drops to 0 after a failure and so
        // ends the walk.
        for (uint32_t i = 0; i < list.GetCount();) {
            const uint32_t replaced = Combine(list, i);
            if (!replaced)
                list.Copy(i);
            i += std::max(replaced, 1u);
        }
    });
}

} // namespace Dovr3D
