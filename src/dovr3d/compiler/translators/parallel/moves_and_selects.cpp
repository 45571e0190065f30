/*
 * Emits moves, selections, clamps and comparisons, which work on each component by itself. Most
 * selections set a flag with a test and let it choose between two operands, by SelectResult when
 * the choice is the instruction's result and by Choose when it is a step on the way. Where there
 * are two results, both are ready before the first is delivered.
 */
#include "dovr3d/compiler/translators/parallel/handlers.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"

namespace Dovr3D::VectorHandlers {

using enum EParallelOpcode;
using enum EComparison;

namespace {

void SelectResult(CVectorTranslation& t, EParallelOpcode select, const SLirOperand& flag,
    const SLirOperand& first, const SLirOperand& second) {
    // The select has its own flag to obey, so it is written unpredicated, to the place that
    // WriteUnpredicated supplies.
    t.WriteUnpredicated([&](const CLirBuilder& b, const SLirOperand& place) {
        b.Select(select, place, flag, first, second);
    });
}

} // namespace

void TranslateMove(CVectorTranslation& t, EParallelOpcode) {
    t.Deliver(t.Source(0));
}

// Takes component x from source 0, y from source 1, z from source 2 and w from source 3.
void TranslateComponentMove(CVectorTranslation& t, EParallelOpcode) {
    SLirOperand gathered;
    for (const uint32_t component : {kX, kY, kZ, kW}) {
        // Sources of components outside the mask are not even read.
        if (!(t.GetMask() & MaskOf(component)))
            continue;
        const SLirOperand source = t.Source(component);
        // The first source is copied whole to get a temporary, and later ones overwrite their
        // component. For the mask yw, source 1 is copied and w then comes from source 3.
        if (gathered.IsNone())
            gathered = t.Value(FMOV, source);
        else
            t.Alu(FMOV, gathered.Masked(MaskOf(component)), source);
    }
    t.Deliver(gathered);
}

void TranslateSign(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand x = t.Source(0);
    // Starts at 0, which stays for both zeros and for NaN, as these fail both tests.
    const SLirOperand sign = t.Value(MOV_I, Float(0));
    t.If(t.Test(FCMP, Greater, x, Float(0))).Alu(MOV_I, sign, Float(1));
    t.If(t.Test(FCMP, Less, x, Float(0))).Alu(MOV_I, sign, Float(-1));
    t.Deliver(sign);
}

void TranslateClamp(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand x = t.Source(0), lowest = t.Source(1), highest = t.Source(2);
    // A NaN fails this test and becomes the lowest value. When the bounds are crossed, the highest
    // wins: clamping 5 to between 3 and 1 keeps 5 here, and the next test turns it into 1.
    const SLirOperand raised = t.Choose(FSEL, t.Test(FCMP, GreaterEqual, x, lowest), x, lowest);
    SelectResult(t, FSEL, t.Test(FCMP, Less, raised, highest), raised, highest);
}

void TranslateConditionalSelect(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand tested = t.Source(0), first = t.Source(1), second = t.Source(2);
    const ETestSelector test = t.GetInstruction().GetOpcodeToken().GetTestSelector();
    t.Require(test == ETestSelector::Zero || test == ETestSelector::NonZero);
    // The bits are tested as an integer, so -0.0 counts as not zero.
    const SLirOperand isNotZero = t.Test(ICMP, NotEqual, tested, Int(0));
    SelectResult(t, FSEL, isNotZero.NegatedIf(test == ETestSelector::Zero), first, second);
}

void TranslateCompareSelect(CVectorTranslation& t, EParallelOpcode compare) {
    const SLirOperand a = t.Source(0), b = t.Source(1), first = t.Source(2), second = t.Source(3);
    // The select is of the same type as the comparison: FSEL for floats, ISEL for signed and USEL
    // for unsigned integers.
    const EParallelOpcode select = compare == FCMP ? FSEL : compare == ICMP ? ISEL : USEL;
    SelectResult(t, select, t.Test(compare, t.GetComparison(), a, b), first, second);
}

void TranslateConditionalSwap(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand tested = t.Source(0), a = t.Source(1), b = t.Source(2);
    const SLirOperand swaps = t.Test(ICMP, NotEqual, tested, Int(0));
    // When the tested value is not zero, the first result is b and the second a. Delivering the
    // first before choosing the second could overwrite a source that is still needed.
    const SLirOperand first = t.Choose(USEL, swaps, b, a);
    const SLirOperand second = t.Choose(USEL, swaps, a, b);
    t.Deliver(first, 0);
    t.Deliver(second, 1);
}

// A comparison that writes the predicate register is not predicated itself.
void TranslateComparison(CVectorTranslation& t, EParallelOpcode compare) {
    const SLirOperand a = t.Source(0), b = t.Source(1);
    const EComparison comparison = t.GetComparison();
    t.Require(comparison != kDeferredComparison);
    const SDestinationToken destination = t.GetInstruction().GetDestinationOperand(0);
    if (destination.GetType() == ERegisterType::Predicate) {
        // Here the flag itself is the destination, so the comparison writes to it directly and no
        // register gets an answer. With an empty mask nothing is emitted.
        const SLirOperand flag = t.ReadPredicate({ERegisterType::Predicate, destination.number});
        if (t.GetMask())
            t.Compare(compare, comparison, flag.Masked(t.GetMask()), a, b);
        return;
    }
    t.WriteUnpredicated([&](const CLirBuilder&, const SLirOperand& place) {
        // The answer goes to the place, and the flag that the comparison also sets is a temporary
        // that nobody reads.
        t.Compare(compare, comparison, t.Temporary(), a, b, place);
    });
}

} // namespace Dovr3D::VectorHandlers
