/*
 * Builds the text of an instruction from its tokens. Print for one instruction joins the
 * predicate, the opcode with its suffixes, then label, stream, destinations and sources; the
 * helpers return pieces of text and keep nothing between calls. The overloads for a span and a
 * list call it in a loop and end each instruction with a newline. Normalize goes the other way
 * first: it parses a text and prints the result, so that two spellings of the same instruction can
 * be compared as strings.
 */
#include "support/il_text/printer.h"

#include <bit>
#include <charconv>
#include <cmath>

#include "support/il_text/names.h"
#include "support/il_text/opcode_names.h"
#include "support/il_text/parser.h"

namespace il_text {

using namespace Dovr3D;

namespace {

// For a float, to_chars without a format gives the shortest digits that read back as the same
// value, whatever the locale. It writes no terminating zero, so the string is made from the two
// pointers.
template <class Value>
std::string ToText(Value value) {
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), value).ptr};
}

std::string ToHexadecimal(uint32_t value) {
    char digits[16];
    return "0x" + std::string(digits, std::to_chars(digits, std::end(digits), value, 16).ptr);
}

// The type picks the notation, because the parser tells floats from integers by their spelling
// alone. The bits 0x3F800000 give 1.0 as Float but 1065353216 as Unsigned.
std::string PrintImmediate(uint32_t bits, ESourceDataType type) {
    switch (type) {
    case ESourceDataType::Float: {
        const auto value = std::bit_cast<float>(bits);
        // Integers and counters that are merely moved look like tiny floats.
        if (value != 0 && !std::isnormal(value))
            return ToHexadecimal(bits);
        // Infinities and NaNs have gone out as hexadecimal too, since they aren't normal either. A
        // whole number comes from to_chars as 1 and would be read back as an integer, hence the
        // added .0; 0.5 and 1e+20 stay as they are.
        const std::string text = ToText(value);
        return text.find_first_of(".e") == text.npos ? text + ".0" : text;
    }
    case ESourceDataType::Signed:
    case ESourceDataType::SignedShort:
    case ESourceDataType::SignedByte:
        return ToText(static_cast<int32_t>(bits));
    case ESourceDataType::Unsigned:
    case ESourceDataType::UnsignedShort:
    case ESourceDataType::UnsignedByte:
        return ToText(bits);
    default:
        return ToHexadecimal(bits);
    }
}

// A type that the table doesn't name still prints, as a question mark, the bits of the type, a
// colon and the number.
std::string PrintRegister(SOperandToken token) {
    const std::string_view file = FindText(kRegisterTypes, token.GetType());
    return file.empty()
               ? "?" + ToText(token.bits & SOperandToken::kTypeMask) + ":" + ToText(token.number)
               : std::string(file) + ToText(token.number);
}

std::string PrintSwizzle(SSourceToken token) {
    std::string text = ".";
    for (uint32_t component = 0; component < 4; ++component)
        text += kComponents[token.GetSelector(component)];
    return text;
}

// The offset here belongs to the array in which the index register itself lies, as the 2 in
// r1[2].x. A replicating swizzle is cut to the point and one letter, so .xxxx becomes .x.
std::string PrintIndexRegister(SSourceToken token, uint32_t offset) {
    std::string text = PrintRegister(token);
    if (token.HasIndexOffset())
        text += "[" + ToText(static_cast<int32_t>(offset)) + "]";
    return text + (token.IsReplicating() ? PrintSwizzle(token).substr(0, 2) : PrintSwizzle(token));
}

// `relative` is empty and `hasOffset` false for what isn't there.
std::string PrintIndex(
    char open, const std::string& relative, bool hasOffset, uint32_t offset, char close) {
    // With neither part there are no brackets, so callers can append the result without asking
    // first.
    if (relative.empty() && !hasOffset)
        return {};
    std::string text = open + relative;
    if (!relative.empty() && hasOffset)
        text += " + ";
    // An offset that is present is written even when it is 0, which keeps [r3.x + 0] apart from
    // [r3.x]. It is shown signed: 0xFFFFFFFF becomes -1.
    if (hasOffset)
        text += ToText(static_cast<int32_t>(offset));
    return text + close;
}

std::string PrintDestination(const CShaderInstruction& instruction, uint32_t slot) {
    const SDestinationToken token = instruction.GetDestinationOperand(slot);
    std::string index;
    if (token.HasRelativeIndex())
        index = PrintIndexRegister(instruction.GetDestinationRelativeIndex(slot),
            instruction.GetDestinationRelativeIndexOffset(slot));
    std::string text = PrintRegister(token) + PrintIndex('[', index, token.HasIndexOffset(),
                                                  instruction.GetDestinationIndexOffset(slot), ']');
    // A missing mask means all components, so an empty one needs a spelling of its own.
    text += token.GetWriteMask() ? "." : "._";
    for (uint32_t component = 0; component < 4; ++component) {
        // Bit 0 is the first component: a mask of 5 writes the first and the third.
        if (token.GetWriteMask() >> component & 1)
            text += kComponents[component];
    }
    return text;
}

std::string PrintImmediates(const CShaderInstruction& instruction, uint32_t slot) {
    const ESourceDataType type = instruction.GetSourceDataType(slot);
    // In an immediate operand the number is no register but tells how many values follow: 1 means
    // a single one, printed without parentheses.
    if (instruction.GetSourceOperand(slot).number == 1)
        return PrintImmediate(instruction.GetSourceImmediate(slot, 0), type);
    std::string text = "(";
    for (uint32_t component = 0; component < 4; ++component) {
        text += component ? ", " : "";
        text += PrintImmediate(instruction.GetSourceImmediate(slot, component), type);
    }
    return text + ")";
}

std::string PrintSource(const CShaderInstruction& instruction, uint32_t slot) {
    const SSourceToken token = instruction.GetSourceOperand(slot);
    std::string text;
    if (HasSourceCount(instruction.GetOpcode()))
        text = ToText(instruction.GetSourceParameter(slot)) + ":";
    // The parameter is already in the text, so it also stands before an immediate. Modifiers,
    // indices and swizzle are passed over.
    if (token.GetType() == ERegisterType::Immediate)
        return text + PrintImmediates(instruction, slot);

    text += token.IsNegated() ? "-" : "";
    text += token.IsAbsolute() ? "|" : "";
    text += PrintRegister(token);
    std::string first;
    if (token.HasRelativeIndex())
        first = PrintIndexRegister(instruction.GetSourceRelativeIndex(slot),
            instruction.GetSourceRelativeIndexOffset(slot));
    text +=
        PrintIndex('[', first, token.HasIndexOffset(), instruction.GetSourceIndexOffset(slot), ']');
    std::string second;
    if (token.HasSecondRelativeIndex())
        second = PrintIndexRegister(instruction.GetSourceSecondRelativeIndex(slot),
            instruction.GetSourceSecondRelativeIndexOffset(slot));
    text += PrintIndex('{', second, token.HasSecondIndexOffset(),
        instruction.GetSourceSecondIndexOffset(slot), '}');
    // Samplers are seldom swizzled.
    if (token.GetType() != ERegisterType::Sampler ||
        token.GetSwizzle() != SSourceToken::kIdentitySwizzle)
        text += PrintSwizzle(token);
    // The bar closes after indices and swizzle, so a negated absolute source reads -|r2.xyzw|.
    text += token.IsAbsolute() ? "|" : "";
    // The offsets are stored once for the instruction; the token only marks the source behind
    // which they are written.
    if (token.HasTexelOffsets())
        text += "+(" + ToText(instruction.GetTexelOffsetU()) + ", " +
                ToText(instruction.GetTexelOffsetV()) + ", " +
                ToText(instruction.GetTexelOffsetW()) + ")";
    return text;
}

// The parser takes suffixes in any order, but this one must stay fixed, or equal instructions
// would no longer give equal text. Empty suffixes are dropped by addSuffix, which lets the calls
// stand without conditions.
std::string PrintOpcode(const CShaderInstruction& instruction) {
    const SOpcodeToken token = instruction.GetOpcodeToken();
    std::string text = GetOpcodeName(token.GetOpcode());
    const auto addSuffix = [&text](std::string_view suffix) {
        if (!suffix.empty())
            (text += "_") += suffix;
    };
    addSuffix(FindText(kComparisons, token.GetComparison()));
    addSuffix(FindText(kTestSelectors, token.GetTestSelector()));
    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot) {
        if (instruction.GetDestinationOperand(slot).IsSaturated())
            addSuffix(slot ? "sat" + ToText(slot) : "sat");
    }
    addSuffix(token.IsPartialPrecision() ? "pp" : "");
    addSuffix(instruction.GetLoopFlag() ? "flag" : "");
    addSuffix(token.GetSubCode() ? "sub" + ToText(token.GetSubCode()) : "");
    if (token.HasResourceDimension())
        text += "(" + std::string(FindText(kDimensions, instruction.GetResourceDimension())) + ")";
    return text;
}

} // namespace

std::string Print(const CShaderInstruction& instruction) {
    std::string text;
    if (instruction.GetOpcodeToken().IsPredicated()) {
        const SSourceToken predicate = instruction.GetPredicateOperand();
        text = "(" + std::string(predicate.IsNegated() ? "!" : "") + PrintRegister(predicate) +
               PrintSwizzle(predicate) + ") ";
    }
    text += PrintOpcode(instruction);

    // Becomes a comma after the first operand, whichever kind that is. An instruction without
    // operands ends right after its opcode, with no trailing blank.
    std::string_view separator = " ";
    const auto addOperand = [&](const std::string& operand) {
        (text += separator) += operand;
        separator = ", ";
    };
    if (HasLabelIndex(instruction.GetOpcode()))
        addOperand("l" + ToText(instruction.GetLabelIndex()));
    if (HasStreamIndex(instruction.GetOpcode()))
        addOperand("m" + ToText(instruction.GetStreamIndex()));
    for (uint32_t slot = 0; slot < instruction.GetDestinationOperandCount(); ++slot)
        addOperand(PrintDestination(instruction, slot));
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot)
        addOperand(PrintSource(instruction, slot));
    return text;
}

std::string Print(std::span<const CShaderInstruction> instructions) {
    std::string text;
    for (const CShaderInstruction& instruction : instructions)
        text += Print(instruction) + "\n";
    return text;
}

std::string Print(const CShaderInstructionList& list) {
    std::string text;
    CShaderInstruction instruction;
    for (uint32_t number = 0; number < list.GetInstructionCount(); ++number) {
        list.GetInstruction(number, instruction);
        text += Print(instruction) + "\n";
    }
    return text;
}

// Declarations are parsed but don't appear in the result. A mistake in the text throws from
// ParseProgram.
std::string Normalize(std::string_view text) {
    return Print(ParseProgram(text).instructions);
}

} // namespace il_text
