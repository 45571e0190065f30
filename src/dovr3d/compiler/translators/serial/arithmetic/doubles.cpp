// Doubles, from generation 7 on.
//
// A shader keeps two in a register, the low word of each first; values of 32 bits that belong to
// them stand in x and y. The hardware wants both words of a channel side by side, and computes on
// eight channels at a time.

#include "dovr3d/compiler/translators/double_division.h"
#include "dovr3d/compiler/translators/serial/serial_handlers.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using Operand = const SLirOperand&;

constexpr uint32_t kDoubles = 2;
// Eight channels of 8 bytes take 64 bytes, which is two registers of 32.
constexpr uint32_t kRegistersOfDouble = 2;

// Computes doubles for eight channels, half a row.
class CDoubleArithmetic final : public IDoubleArithmetic {
public:
    explicit CDoubleArithmetic(CSerialEmitter& e) : e_(e) {}

    // Puts the result into new registers: one for the conversions from a double to 32 bits, two
    // for everything else. The range test relies on DTOF, DTOU and DTOI being neighbours in the
    // enumeration. DMOVC names a flag ahead of its result; for the others the empty operand drops
    // out of the list.
    SLirOperand Alu(EAluOpcode opcode, CLirOperands sources, bool saturates = false) {
        const bool isSingle = IsBetween(opcode, DTOF, DTOI);
        const SLirOperand result = e_.NewRegisters(isSingle ? 1 : kRegistersOfDouble);
        COperandList destinations = {opcode == DMOVC ? GetSpareFlag() : kNoOperand};
        destinations.Add(result.Saturated(saturates));
        e_.GetBuilder().Compute(opcode, destinations, sources);
        return result;
    }
    // The modifiers of the low word are taken as those of the double.
    SLirOperand Join(Operand low, Operand high) {
        // Plain takes the modifiers off first, because negating a 32-bit word by itself would not
        // negate the double. They are put on the joined value instead, absolute before negated, so
        // that both together mean -|x|.
        const auto joined = Alu(JOIN_DP, {GetWord(low.Plain()), GetWord(high.Plain())});
        return joined.AbsoluteIf(low.isAbsolute).NegatedIf(low.isNegated);
    }
    // Gives the low word at 0 and the high word at 1. GetHighWord, WithHighWord and WriteDoubles
    // index the list in that order.
    COperandList Split(Operand value) {
        const COperandList words = {e_.NewValue(), e_.NewValue()};
        e_.GetBuilder().Compute(SPLIT_DP, words, {value});
        return words;
    }
    SLirOperand GetWord(Operand word) { return e_.InRegisters(word, false); }

    // The bits are those of the double itself. 1.0 is 0x3FF0000000000000, so its low word is 0 and
    // its high word 0x3FF00000.
    SLirOperand Constant(uint64_t bits) override {
        return Join(Bits(static_cast<uint32_t>(bits)), Bits(static_cast<uint32_t>(bits >> 32)));
    }
    SLirOperand Multiply(Operand first, Operand second) override {
        return Alu(DMUL, {first, second});
    }
    SLirOperand MultiplyAdd(Operand first, Operand second, Operand addend) override {
        return Alu(DMAD, {first, second, addend});
    }
    // Goes through a float and back, so the estimate has at most the 24 significant bits of a
    // float and is useful only while the value fits a float's range. A precise quotient needs
    // further refinement.
    SLirOperand EstimateReciprocal(Operand value) override {
        return Alu(FTOD, {e_.Alu(FRCP, Alu(DTOF, {value}))});
    }
    SLirOperand Compare(EComparison comparison, Operand first, Operand second) override {
        const SLirOperand mask = e_.NewValue();
        e_.GetBuilder().Compare(DCMP, comparison, GetSpareFlag(), first, second, mask);
        return mask;
    }
    SLirOperand Select(Operand condition, Operand ifTrue, Operand ifFalse) override {
        return Alu(DMOVC, {condition, ifTrue, ifFalse});
    }
    SLirOperand GetHighWord(Operand value) override { return Split(value)[1]; }
    // Without a value the low word is 0, so the word 0x3FF00000 alone makes 1.0.
    SLirOperand WithHighWord(Operand value, Operand word) override {
        return Join(value.IsNone() ? Int(0) : Split(value)[0], word);
    }
    SLirOperand Compute(EWordOperation operation, Operand first, Operand second) override {
        // Indexed by the number of the operation, so the order must be that of EWordOperation.
        constexpr EAluOpcode kOpcodes[] = {AND, OR, IADD, IMIN, IMAX, SHL, SHR};
        return e_.Alu(kOpcodes[static_cast<uint32_t>(operation)], first, second);
    }

private:
    // DCMP and DMOVC name this flag as a destination, so nothing that is still needed may be kept
    // in it across them.
    SLirOperand GetSpareFlag() const { return Reg(e_.GetSymbols().flags.Get(0, e_.GetRow())); }

    CSerialEmitter& e_;
};

// Runs `compute` on double number `index` of each source, half by half. A first source of 32 bits
// is taken from the component of that number.
template <class Compute>
COperandList ComputeOnSources(
    CSerialEmitter& e, uint32_t index, bool isFirstSingle, Compute compute) {
    // Collects the words of all sources in one flat list. For double 1 of a DMOVC these are y of
    // the condition, then z and w of each of the two values: five words. The empty operand added
    // behind a 32-bit source takes no place, which the indices further down depend on.
    COperandList words;
    for (uint32_t i = 0; i < e.GetInstruction().GetSourceOperandCount(); ++i) {
        const bool isSingle = isFirstSingle && i == 0;
        words.Add(e.Source(i, isSingle ? index : 2 * index));
        words.Add(isSingle ? kNoOperand : e.Source(i, 2 * index + 1));
    }
    return e.InHalves(words, [&](const COperandList& half) {
        CDoubleArithmetic d(e);
        COperandList sources = {isFirstSingle ? d.GetWord(half[0]) : kNoOperand};
        // Starts at 1 behind a 32-bit source, otherwise at 0, and then takes low and high word in
        // pairs.
        for (uint32_t i = isFirstSingle; i < half.size(); i += 2)
            sources.Add(d.Join(half[i], half[i + 1]));
        return compute(d, sources);
    });
}

// Runs `compute` for each double of which the destination has both words.
template <class Compute>
void WriteDoubles(CSerialEmitter& e, bool isFirstSingle, Compute compute) {
    for (uint32_t index = 0; index < kDoubles; ++index) {
        // Double 0 has the mask 0011, which is x and y, and double 1 has 1100, which is z and w.
        // Where only one of the two bits is written, the double is skipped.
        const uint32_t mask = 0b11u << 2 * index;
        if ((e.GetWriteMask(0) & mask) != mask)
            continue;
        const COperandList words = ComputeOnSources(
            e, index, isFirstSingle, [&](CDoubleArithmetic& d, const COperandList& sources) {
                return d.Split(compute(d, sources));
            });
        // Components x and z get the low word, y and w the high one.
        e.ForEachComponent(mask, [&](uint32_t c) { e.WriteBits(words[c % 2]); });
    }
}

// Writes one value each to the first two components that the destination has.
template <class Compute>
void WriteSingles(CSerialEmitter& e, Compute compute) {
    // Counts results, not components: with a write mask of yw, y gets the result of double 0 and w
    // that of double 1. Further components stay unwritten, as there is no third double to read.
    uint32_t index = 0;
    e.ForEachWritten([&](uint32_t) {
        if (index == kDoubles)
            return;
        e.WriteBits(ComputeOnSources(
            e, index++, false, [&](CDoubleArithmetic& d, const COperandList& sources) {
                return COperandList{compute(d, sources)};
            })[0]);
    });
}

template <EAluOpcode kOpcode>
void TranslateDoubleAlu(CSerialEmitter& e) {
    // The condition of DMOVC and the sources of FTOD, UTOD and ITOD have 32 bits. The range test
    // needs these three to be neighbours in the enumeration.
    constexpr bool kIsFirstSingle = kOpcode == DMOVC || IsBetween(kOpcode, FTOD, ITOD);
    WriteDoubles(e, kIsFirstSingle, [&](CDoubleArithmetic& d, const COperandList& sources) {
        return d.Alu(kOpcode, sources, e.IsSaturated(0));
    });
}

void TranslateDoubleDivide(CSerialEmitter& e) {
    WriteDoubles(e, false, [&](CDoubleArithmetic& d, const COperandList& sources) {
        // Serves the reciprocal too: with a single source the dividend is left empty and the
        // source is the divisor.
        const auto quotient = sources.size() == 1 ? DivideDoubles(d, kNoOperand, sources[0])
                                                  : DivideDoubles(d, sources[0], sources[1]);
        // The quotient comes out of a sequence of instructions, so saturation is added by a move
        // at the end instead of being set on one of the steps.
        return e.IsSaturated(0) ? d.Alu(DMOV, {quotient}, true) : quotient;
    });
}

template <EAluOpcode kOpcode>
void TranslateConvertFromDouble(CSerialEmitter& e) {
    WriteSingles(e, [&](CDoubleArithmetic& d, const COperandList& sources) {
        const auto converted = d.Alu(kOpcode, sources);
        // Saturation is applied only to a float result, by a move after the conversion; for DTOU
        // and DTOI it is ignored.
        return kOpcode == DTOF && e.IsSaturated(0) ? e.Saturated(FMOV, converted) : converted;
    });
}

void TranslateDoubleCompare(CSerialEmitter& e) {
    const EComparison comparison = e.GetInstruction().GetOpcodeToken().GetComparison();
    // The comparison comes from the opcode token, so anything outside the range from Equal to
    // NotEqual is refused before code is emitted.
    e.Require(comparison >= EComparison::Equal && comparison <= EComparison::NotEqual);
    WriteSingles(e, [&](CDoubleArithmetic& d, const COperandList& sources) {
        return d.Compare(comparison, sources[0], sources[1]);
    });
}

} // namespace

CSerialHandler FindDoubleHandler(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    // These handlers work on whole rows, not on single components, because each double spans two
    // components of its register.
    static constexpr SSerialHandler kHandlers[] = {
        {DoubleMove, EachRow<TranslateDoubleAlu<DMOV>>},
        {DoubleConditionalSelect, EachRow<TranslateDoubleAlu<DMOVC>>},
        {DoubleAdd, EachRow<TranslateDoubleAlu<DADD>>},
        {DoubleMultiply, EachRow<TranslateDoubleAlu<DMUL>>},
        {DoubleMultiplyAdd, EachRow<TranslateDoubleAlu<DMAD>>},
        {DoubleMinimum, EachRow<TranslateDoubleAlu<DMIN>>},
        {DoubleMaximum, EachRow<TranslateDoubleAlu<DMAX>>},
        {DoubleDivide, EachRow<TranslateDoubleDivide>},
        {DoubleReciprocal, EachRow<TranslateDoubleDivide>},
        {FloatToDouble, EachRow<TranslateDoubleAlu<FTOD>>},
        {UnsignedToDouble, EachRow<TranslateDoubleAlu<UTOD>>},
        {SignedToDouble, EachRow<TranslateDoubleAlu<ITOD>>},
        {DoubleToFloat, EachRow<TranslateConvertFromDouble<DTOF>>},
        {DoubleToUnsigned, EachRow<TranslateConvertFromDouble<DTOU>>},
        {DoubleToSigned, EachRow<TranslateConvertFromDouble<DTOI>>},
        {SetDoubleCompare, EachRow<TranslateDoubleCompare>},
    };
    return FindIn(kHandlers, opcode);
}

} // namespace Dovr3D
