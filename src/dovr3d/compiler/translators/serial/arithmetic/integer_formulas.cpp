// The operations on integers that have two results or take several instructions.

#include "dovr3d/compiler/translators/serial/serial_handlers.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;
using enum EComparison;
using Operand = const SLirOperand&;

constexpr uint32_t kBits = 32;

template <EAluOpcode kMove>
void TranslateNegate(CSerialEmitter& e) {
    // The negation is a modifier on the source of a move, and the type of the move decides the
    // width in which it is done.
    e.Write(kMove, -e.Source(0));
}

template <EAluOpcode kMultiply>
void TranslateWideMultiply(CSerialEmitter& e) {
    // The upper half of the 64-bit product goes to destination 0 and the lower half to destination
    // 1, each with its own saturation. Unsigned, 0x80000000 * 2 gives 1 and 0. Both sources are
    // read before either destination is written.
    const auto [high, low] = std::array{e.NewValue(), e.NewValue()};
    e.Compute(kMultiply, {high.Saturated(e.IsSaturated(0)), low.Saturated(e.IsSaturated(1))},
        {e.Source(0), e.Source(1)});
    e.WriteBits(high, 0);
    e.WriteBits(low, 1);
}

// The low-level instructions take the divisor first.
template <EAluOpcode kQuotient, EAluOpcode kRemainder>
void TranslateDivide(CSerialEmitter& e) {
    const auto [dividend, divisor] = std::array{e.Source(0), e.Source(1)};
    // Quotient and remainder are separate instructions: 7 divided by 2 writes 3 to destination 0
    // and 1 to destination 1.
    e.WriteTo(0, kQuotient, {divisor, dividend});
    e.WriteTo(1, kRemainder, {divisor, dividend});
}

// Divides in 32 bits and narrows the results. The widening conversion has to match the signedness:
// the byte 0xF8 divided by 2 gives -4 when widened as -8, but 124 when widened as 248. A division
// is emitted only for a destination that is written, as each would otherwise cost an instruction
// for nothing.
template <EAluOpcode kWiden, EAluOpcode kQuotient, EAluOpcode kRemainder, EAluOpcode kNarrow>
void TranslateNarrowDivide(CSerialEmitter& e) {
    const auto dividend = e.Alu(kWiden, e.Source(0));
    const auto divisor = e.Alu(kWiden, e.Source(1));
    if (e.IsWritten(0))
        e.WriteTo(0, kNarrow, {e.Alu(kQuotient, divisor, dividend)});
    if (e.IsWritten(1))
        e.WriteTo(1, kNarrow, {e.Alu(kRemainder, divisor, dividend)});
}

template <EAluOpcode kOperation>
void TranslateAddCarrySubtractBorrow(CSerialEmitter& e) {
    e.Require(!e.IsGeneration6());
    const auto [first, second] = std::array{e.Source(0), e.Source(1)};
    // If nobody reads the carry or borrow, a plain addition is enough, with the second source
    // negated for a subtraction. Wrapping gives the same low 32 bits: 1 - 2 is 0xFFFFFFFF either
    // way.
    if (!e.IsWritten(1))
        return e.WriteBits(e.Alu(IADD, first, second.NegatedIf(kOperation == USUBB)));
    // With the carry the row is computed in two halves. Adding 1 to 0xFFFFFFFF gives the sum 0 for
    // destination 0 and the carry 1 for destination 1.
    const COperandList results = e.InHalves({first, second}, [&](const COperandList& sources) {
        const COperandList halves = {e.NewValue(), e.NewValue()};
        e.Compute(kOperation, halves, sources);
        return halves;
    });
    e.WriteBits(results[0], 0);
    e.WriteBits(results[1], 1);
}

// ---- Bits

template <uint32_t kWidth>
void TranslateLeadingZeros(CSerialEmitter& e) {
    // Clears what lies above the narrow value, counts in 32 bits and takes off the zeros that the
    // wider register adds. For the 16-bit value 0x00FF, LZD finds 24, and 24 - 16 leaves 8.
    const auto zeros = e.Alu(LZD, e.Alu(AND, e.Source(0), Bits((1u << kWidth) - 1)));
    e.Write(IADD, zeros, -Int(kBits - kWidth));
}

// Hands the sources over in the shader's order, two values and a width and offset or whatever the
// opcode has, and copies the result as bits.
template <EAluOpcode kOperation>
void TranslateBitField(CSerialEmitter& e) {
    COperandList sources;
    for (uint32_t i = 0; i < e.GetInstruction().GetSourceOperandCount(); ++i)
        sources.Add(e.Source(i));
    const auto result = e.NewValue();
    e.Compute(kOperation, {result}, sources);
    e.WriteBits(result);
}

// The field is shifted up to the sign bit and down again. One that reaches that bit already is only
// shifted down.
void TranslateSignedBitFieldExtract(CSerialEmitter& e) {
    if (e.IsGeneration6() || !e.IsSet(EAdapterFlag::ExpandSignedBitFieldExtract))
        return TranslateBitField<IBFE>(e);
    const auto getCount = [&](uint32_t source) {
        // Keeps the low five bits, so width and offset are each between 0 and 31. The move applies
        // a modifier of the source as integer arithmetic before the bits are masked.
        return e.Alu(AND, e.Alu(IMOV, e.Source(source)), Int(kBits - 1));
    };
    const auto [width, offset] = std::array{getCount(0), getCount(1)};
    // How many bits lie above the field, and never less than 0. Width 8 at offset 4 leaves 20: the
    // value goes up by 20 and comes down by 24, which copies the field's top bit into the bits
    // above it. Width 8 at offset 28 gives 0, so the value only comes down by 28.
    const auto room = e.Alu(IMAX, e.Alu(IADD, -e.Alu(IADD, width, offset), Int(kBits)), Int(0));
    const auto raised = e.Alu(ISHL, e.Source(2), room);
    const auto field = e.Alu(ISHR, raised, e.Alu(IADD, room, offset));
    // A width of 0 needs its own answer: the shift down would be by 32, which a shift that looks
    // at five bits takes as 0.
    e.WriteBits(e.Select(USEL, e.Compare(UCMP, NotEqual, width, Int(0)), field, Int(0)));
}

SLirOperand GetByte(CSerialEmitter& e, Operand value, uint32_t index) {
    // Byte 0 needs no shift; byte 2 is moved down by 16 before the mask.
    return e.Alu(AND, index ? e.Alu(SHR, value, Int(8 * index)) : value, Int(0xFF));
}

// Adds up how far the bytes of the value are from those of the reference. Bytes of the reference
// that are 0 do not count.
void TranslateMaskedDifferenceSum(CSerialEmitter& e) {
    e.Require(!e.IsGeneration6());
    // The sum starts from source 2, so a shader can chain several of these instructions.
    auto sum = e.Source(2);
    for (uint32_t i = 0; i < sizeof(uint32_t); ++i) {
        const auto reference = GetByte(e, e.Source(0), i);
        const auto byte = GetByte(e, e.Source(1), i);
        // Where the reference byte is 0, the other byte is replaced by 0 as well, and the
        // difference becomes 0. A reference of 10 against 13 adds |10 - 13| = 3.
        const auto counted =
            e.Select(USEL, e.Compare(ICMP, NotEqual, reference, Int(0)), byte, Int(0));
        sum = e.Alu(IADD, sum, Abs(e.Alu(IADD, reference, -counted)));
    }
    e.WriteBits(sum);
}

} // namespace

CSerialHandler FindIntegerHandler(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    // The narrow divisions are given their conversions in pairs, out to 32 bits and back to the
    // same type, such as STOI with ITOS. A new entry has to keep widening, division and narrowing
    // of one signedness.
    static constexpr SSerialHandler kHandlers[] = {
        {SignedNegate, EachComponent<TranslateNegate<IMOV>>},
        {SignedShortNegate, EachComponent<TranslateNegate<SMOV>>},
        {SignedByteNegate, EachComponent<TranslateNegate<BMOV>>},
        {SignedMultiply, EachComponent<TranslateWideMultiply<IMUL>>},
        {UnsignedMultiply, EachComponent<TranslateWideMultiply<UMUL>>},
        {SignedDivide, EachComponent<TranslateDivide<IDIV_Q, IDIV_R>>},
        {UnsignedDivide, EachComponent<TranslateDivide<UDIV_Q, UDIV_R>>},
        {SignedShortDivide, EachComponent<TranslateNarrowDivide<STOI, IDIV_Q, IDIV_R, ITOS>>},
        {UnsignedShortDivide, EachComponent<TranslateNarrowDivide<USTOU, UDIV_Q, UDIV_R, UTOUS>>},
        {SignedByteDivide, EachComponent<TranslateNarrowDivide<BTOI, IDIV_Q, IDIV_R, ITOB>>},
        {UnsignedByteDivide, EachComponent<TranslateNarrowDivide<UBTOU, UDIV_Q, UDIV_R, UTOUB>>},
        {AddCarry, EachComponent<TranslateAddCarrySubtractBorrow<UADDC>>},
        {SubtractBorrow, EachComponent<TranslateAddCarrySubtractBorrow<USUBB>>},
        {ShortLeadingZeros, EachComponent<TranslateLeadingZeros<16>>},
        {ByteLeadingZeros, EachComponent<TranslateLeadingZeros<8>>},
        {UnsignedBitFieldExtract, EachComponent<TranslateBitField<UBFE>>},
        {SignedBitFieldExtract, EachComponent<TranslateSignedBitFieldExtract>},
        {BitFieldInsert, EachComponent<TranslateBitField<BFI>>},
        {MaskedDifferenceSum, EachComponent<TranslateMaskedDifferenceSum>},
    };
    return FindIn(kHandlers, opcode);
}

} // namespace Dovr3D
