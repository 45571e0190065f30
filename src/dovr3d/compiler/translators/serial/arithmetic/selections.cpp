// Moves, comparisons, and what chooses between values.

#include "dovr3d/compiler/translators/serial/serial_handlers.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum EComparison;
using Operand = const SLirOperand&;

// Each handler reads its sources, emits a comparison where it needs one, and writes either a
// value, a selection or the comparison's mask. Comparison and selection are separate instructions
// joined by a flag, and the opcodes for both come in as template arguments, so one function serves
// floats and integers of several widths. Handlers under EachComponent deal with the current
// component, while TranslateSetCompare sits under EachRow and goes through the write mask itself.
void TranslateMove(CSerialEmitter& e) {
    e.WriteFloat(e.Source(0));
}

void TranslateComponentMove(CSerialEmitter& e) {
    // The component chooses the source operand, and x is read from it: y of the result is x of
    // source 1.
    e.WriteFloat(e.Source(e.GetComponent(), kX));
}

// Selects source 2 where the comparison of sources 0 and 1 holds, else source 3. The comparison
// itself is part of the opcode token.
template <EAluOpcode kCompare, EAluOpcode kSelect>
void TranslateCompareSelect(CSerialEmitter& e) {
    const EComparison comparison = e.GetInstruction().GetOpcodeToken().GetComparison();
    // A list in braces is evaluated from left to right, which the arguments of a call are not, so
    // the sources are read in a fixed order.
    const CLirVector s = {e.Source(0), e.Source(1), e.Source(2), e.Source(3)};
    e.WriteSelected(kSelect, e.Compare(kCompare, comparison, s[0], s[1]), s[2], s[3]);
}

// Only a value without any bit is zero, and no modifier changes that.
SLirOperand TestNonZero(CSerialEmitter& e, Operand value) {
    // As an unsigned comparison this counts a float's negative zero, 0x80000000, as nonzero.
    return e.Compare(UCMP, NotEqual, value.Plain(), Int(0));
}

// The values may be integers unless something says that they are floats.
void TranslateConditionalSelect(CSerialEmitter& e) {
    const ETestSelector test = e.GetInstruction().GetOpcodeToken().GetTestSelector();
    e.Require(test == ETestSelector::Zero || test == ETestSelector::NonZero);
    const auto [tested, ifHolds, otherwise] = std::array{e.Source(0), e.Source(1), e.Source(2)};
    // A modifier on a chosen value or a saturated result has a meaning for floats, so either calls
    // for FSEL. Without them USEL passes the bits on as they are.
    const bool areFloats = ifHolds.HasModifiers() || otherwise.HasModifiers() || e.IsSaturated(0);
    // A test for zero uses the same comparison with its flag negated.
    const auto holds = TestNonZero(e, tested).NegatedIf(test == ETestSelector::Zero);
    e.WriteSelected(areFloats ? FSEL : USEL, holds, ifHolds, otherwise);
}

// Destination 0 gets the second value where the test holds and destination 1 the first. Both
// selections share one flag with their operands exchanged, so the results stay complementary.
void TranslateConditionalSwap(CSerialEmitter& e) {
    e.Require(!e.IsGeneration6());
    const auto [tested, first, second] = std::array{e.Source(0), e.Source(1), e.Source(2)};
    const auto swaps = TestNonZero(e, tested);
    e.WriteSelected(USEL, swaps, second, first, 0);
    e.WriteSelected(USEL, swaps, first, second, 1);
}

// The predicate register takes a comparison whatever the instruction's own predicate says.
template <EAluOpcode kCompare>
void TranslateSetCompare(CSerialEmitter& e) {
    const EComparison comparison = e.GetInstruction().GetOpcodeToken().GetComparison();
    const SDestinationToken destination = e.GetInstruction().GetDestinationOperand(0);
    const bool setsPredicate = destination.GetType() == ERegisterType::Predicate;
    e.ForEachComponent(destination.GetWriteMask(), [&](uint32_t c) {
        const auto [first, second] = std::array{e.Source(0), e.Source(1)};
        if (setsPredicate) {
            // Each component of the predicate register has a flag of its own, and the comparison
            // writes straight to it, leaving no mask.
            const auto flag = e.GetPredicateFlag({ERegisterType::Predicate, destination.number}, c);
            e.Compare(kCompare, comparison, first, second, flag);
        } else {
            const auto mask = e.NewValue();
            // No flag is named here, as the wanted result is the mask, which is written as bits
            // and not as a float.
            e.Compare(kCompare, comparison, first, second, kNoOperand, mask);
            e.WriteBits(mask);
        }
    });
}

} // namespace

CSerialHandler FindSelectionHandler(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    // The entries of a family differ in the type of comparison alone, so a new width needs just
    // one more line.
    static constexpr SSerialHandler kHandlers[] = {
        {Move, EachComponent<TranslateMove>},
        {ComponentMove, EachComponent<TranslateComponentMove>},
        {CompareSelect, EachComponent<TranslateCompareSelect<FCMP, FSEL>>},
        {SignedCompareSelect, EachComponent<TranslateCompareSelect<ICMP, ISEL>>},
        {UnsignedCompareSelect, EachComponent<TranslateCompareSelect<UCMP, USEL>>},
        {ConditionalSelect, EachComponent<TranslateConditionalSelect>},
        {ConditionalSwap, EachComponent<TranslateConditionalSwap>},
        {SetCompare, EachRow<TranslateSetCompare<FCMP>>},
        {SetSignedCompare, EachRow<TranslateSetCompare<ICMP>>},
        {SetSignedShortCompare, EachRow<TranslateSetCompare<SCMP>>},
        {SetSignedByteCompare, EachRow<TranslateSetCompare<BCMP>>},
        {SetUnsignedCompare, EachRow<TranslateSetCompare<UCMP>>},
        {SetUnsignedShortCompare, EachRow<TranslateSetCompare<USCMP>>},
        {SetUnsignedByteCompare, EachRow<TranslateSetCompare<UBCMP>>},
    };
    return FindIn(kHandlers, opcode);
}

} // namespace Dovr3D
