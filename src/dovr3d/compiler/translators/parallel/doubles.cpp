// A vector holds two doubles, each with its low word first. Conditions and values of 32 bits that
// belong to them stand in x and y.

#include "dovr3d/compiler/translators/double_division.h"
#include "dovr3d/compiler/translators/parallel/handlers.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"

namespace Dovr3D::VectorHandlers {

using enum EParallelOpcode;

namespace {

// Lets DivideDoubles work on registers: its calls land here, and those that compute something emit
// instructions for both doubles of the vector at once.
class CDoubleVectors final : public IDoubleArithmetic {
public:
    explicit CDoubleVectors(CVectorTranslation& t) : t_(t) {}

    SLirOperand Constant(uint64_t bits) override {
        // Both doubles get the same constant: 1.0, which is 0x3FF0000000000000, becomes {0,
        // 0x3FF00000, 0, 0x3FF00000}.
        const auto low = static_cast<uint32_t>(bits), high = static_cast<uint32_t>(bits >> 32);
        return t_.Constant({low, high, low, high});
    }
    SLirOperand Multiply(Operand first, Operand second) override {
        return t_.Value(DMUL, first, second);
    }
    SLirOperand MultiplyAdd(Operand first, Operand second, Operand addend) override {
        return t_.Value(DMAD, first, second, addend);
    }
    SLirOperand EstimateReciprocal(Operand value) override {
        // Goes by way of a float, so the estimate has no more than single precision and a float's
        // range.
        return t_.Value(FTOD, t_.Value(FRCP, t_.Value(DTOF, value)));
    }
    SLirOperand Compare(EComparison comparison, Operand first, Operand second) override {
        // The comparison sets a flag as well, but the answer handed back is the register, which
        // Select can take as its condition.
        const SLirOperand flag = t_.Temporary(), answers = t_.Temporary();
        t_.Compare(DCMP, comparison, flag, first, second, answers);
        return answers;
    }
    SLirOperand Select(Operand condition, Operand ifTrue, Operand ifFalse) override {
        const SLirOperand flag = t_.Temporary(), chosen = t_.Temporary();
        t_.Compute(DMOVC, {flag, chosen}, {condition, ifTrue, ifFalse});
        return chosen;
    }

    SLirOperand GetHighWord(Operand value) override {
        // The high word fills both places of its double. This is the layout that WithHighWord
        // reads, as it takes y and w of the word.
        return value.Swizzled(MakeSwizzle(kY, kY, kW, kW));
    }
    SLirOperand WithHighWord(Operand value, Operand word) override {
        // The value is copied first, so that the caller's operand keeps its old high word. Without
        // a value the low words are 0.
        const SLirOperand joined = value.IsNone() ? Constant(0) : t_.Value(IMOV, value);
        t_.Alu(IMOV, joined.Masked(MaskOf(kY) | MaskOf(kW)), word);
        return joined;
    }
    SLirOperand Compute(EWordOperation operation, Operand first, Operand second) override {
        // Indexed by the operation, so the order here must be that of EWordOperation.
        constexpr EParallelOpcode kOpcodes[] = {AND, OR, IADD, IMIN, IMAX, SHL, SHR};
        return t_.Value(kOpcodes[static_cast<uint32_t>(operation)], first, second);
    }

private:
    CVectorTranslation& t_;
};

// Delivers x to the first component of the write mask and y to the others.
void DeliverInTurn(CVectorTranslation& t, const SLirOperand& values) {
    // The bit of w keeps the count at 3 or below when the mask is empty. For the mask yw, first is
    // 1 and the swizzle 0x55 becomes 0x51: y takes x, and w takes y.
    const uint32_t first = std::countr_zero(t.GetMask() | MaskOf(kW));
    t.Deliver(values.Swizzled(ReplicateComponent(kY) & ~(3u << 2 * first)));
}

} // namespace

void TranslateDoubleConditionalMove(CVectorTranslation& t, EParallelOpcode) {
    const SLirOperand condition = t.Source(0), ifTrue = t.Source(1), ifFalse = t.Source(2);
    t.WriteUnpredicated([&](const CLirBuilder& b, const SLirOperand& place) {
        // DMOVC has two results; the flag goes to a temporary that nobody reads.
        b.Compute(DMOVC, {t.Temporary(), place}, {condition, ifTrue, ifFalse});
    });
}

void TranslateDoubleToSingle(CVectorTranslation& t, EParallelOpcode conversion) {
    const SLirOperand source = t.Source(0);
    DeliverInTurn(t, t.ValueIn(t.TemporaryFor(0), conversion, {source}));
}

void TranslateDoubleCompare(CVectorTranslation& t, EParallelOpcode) {
    // Other comparisons are refused before any source is read.
    if (!t.Require(IsBetween(t.GetComparison(), EComparison::Equal, EComparison::NotEqual)))
        return;
    const SLirOperand a = t.Source(0), b = t.Source(1);
    // The result is a mask of bits: as it is marked saturated already, nobody clamps it.
    DeliverInTurn(t, Saturate(CDoubleVectors(t).Compare(t.GetComparison(), a, b)));
}

void TranslateDoubleDivideOrReciprocal(CVectorTranslation& t, EParallelOpcode operation) {
    const SLirOperand first = t.Source(0);
    CDoubleVectors doubles(t);
    // A reciprocal has one source, which is the divisor here; kNoOperand stands in the dividend's
    // place.
    t.Result(DMOV, operation == DDIV ? DivideDoubles(doubles, first, t.Source(1))
                                     : DivideDoubles(doubles, kNoOperand, first));
}

} // namespace Dovr3D::VectorHandlers
