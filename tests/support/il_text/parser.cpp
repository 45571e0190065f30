/*
 * Turns lines of text into declarations and instructions of a shader. ParseProgram cuts the text
 * into lines and wraps each in a CLine, a cursor that the Read functions share by reference and
 * that moves only forwards, so they must be called in the order of the text. Once an instruction
 * has its opcode, the operand counts tell how many destinations and then sources to read, slot by
 * slot. A mistake within a line ends the whole parse with the exception of CLine::Fail.
 */
#include "support/il_text/parser.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <map>
#include <optional>
#include <string>

#include "support/il_text/names.h"
#include "support/il_text/opcode_names.h"
#include "support/il_text/printer.h"

namespace il_text {

using namespace Dovr3D;

namespace {

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}
bool IsLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

// Reads one line from left to right.
class CLine {
public:
    CLine(std::string_view text, uint32_t number) : text_(text), number_(number) {}

    [[noreturn]] void Fail(const std::string& mistake) const {
        throw CSyntaxError("line " + std::to_string(number_) + ": " + mistake + " at '" +
                           std::string(text_.substr(std::min(position_, text_.size()))) + "' in '" +
                           std::string(text_) + "'");
    }

    bool IsAtEnd() {
        SkipSpaces();
        return position_ == text_.size();
    }
    // A failed try skips blanks but nothing else, so callers can try one symbol after another at
    // the same place.
    bool Accept(std::string_view symbol) {
        SkipSpaces();
        if (!text_.substr(position_).starts_with(symbol))
            return false;
        position_ += symbol.size();
        return true;
    }
    void Expect(std::string_view symbol) {
        if (!Accept(symbol))
            Fail("expected '" + std::string(symbol) + "'");
    }
    // Letters and underscores; with `digits` also those, but not first.
    std::string_view ReadWord(bool digits = false) {
        SkipSpaces();
        const size_t start = position_;
        while (position_ < text_.size() &&
               (IsLetter(text_[position_]) || (digits && IsDigit(text_[position_]))))
            ++position_;
        return text_.substr(start, position_ - start);
    }
    // What stands next, without reading it.
    char Peek() {
        SkipSpaces();
        return position_ < text_.size() ? text_[position_] : '\0';
    }
    bool IsAtNumber() { return IsDigit(Peek()); }
    // A number that may have a sign.
    bool IsAtValue() {
        // The minus must touch the digit: `-1` is a value, `-r1` a negated register. IsAtNumber
        // has already skipped the blanks, so position_ is at the minus.
        return IsAtNumber() ||
               (Peek() == '-' && position_ + 1 < text_.size() && IsDigit(text_[position_ + 1]));
    }
    // For what must follow without a space.
    bool AcceptHere(char symbol) {
        // Blanks are not skipped, which tells two uses of `(` apart: right behind the opcode it
        // opens a dimension, after a space an immediate vector.
        if (position_ == text_.size() || text_[position_] != symbol)
            return false;
        ++position_;
        return true;
    }
    uint32_t CountAhead(char symbol) const {
        const std::string_view rest = text_.substr(position_);
        return static_cast<uint32_t>(std::count(rest.begin(), rest.end(), symbol));
    }

    // The digits behind a register's file; a point after them begins its components.
    uint32_t ReadRegisterNumber() {
        const size_t start = position_;
        while (position_ < text_.size() && IsDigit(text_[position_]))
            ++position_;
        return Convert<uint32_t>(text_.substr(start, position_ - start));
    }
    // An integer, or the bits of a float.
    uint32_t ReadValue() {
        // The sign is taken off here and put back on the bits below: `-1` becomes 0xFFFFFFFF,
        // `-1.0` turns 0x3F800000 into 0xBF800000, and `-0.0` keeps its sign as 0x80000000.
        const bool isNegative = Accept("-");
        if (!IsAtNumber())
            Fail("expected a number");
        const size_t start = position_;
        const bool isHexadecimal = text_.substr(position_).starts_with("0x");
        while (position_ < text_.size() && IsPartOfNumber(isHexadecimal))
            ++position_;
        const std::string_view digits = text_.substr(start, position_ - start);
        // Hexadecimal is ruled out first because `0x1e` also holds an `e`. Without a point or
        // exponent the number is an integer: `1` gives the bits 1, `1.0` gives 0x3F800000.
        if (!isHexadecimal && digits.find_first_of(".e") != digits.npos) {
            const auto bits = std::bit_cast<uint32_t>(Convert<float>(digits));
            return isNegative ? bits ^ 0x80000000 : bits;
        }
        const auto value =
            isHexadecimal ? Convert<uint32_t>(digits.substr(2), 16) : Convert<uint32_t>(digits, 10);
        return isNegative ? 0 - value : value;
    }

private:
    void SkipSpaces() {
        while (position_ < text_.size() && (text_[position_] == ' ' || text_[position_] == '\t'))
            ++position_;
    }
    bool IsPartOfNumber(bool isHexadecimal) const {
        const char c = text_[position_];
        if (isHexadecimal)
            return IsDigit(c) || IsLetter(c);
        // A sign belongs to the number only behind an `e`, as in `1e-3`. ReadValue has checked
        // that the first character is a digit, so there is one before the sign.
        const bool isExponentSign = (c == '-' || c == '+') && text_[position_ - 1] == 'e';
        return IsDigit(c) || c == '.' || c == 'e' || isExponentSign;
    }
    template <class Value, class... Base>
    Value Convert(std::string_view digits, Base... base) const {
        Value value{};
        const char* end = digits.data() + digits.size();
        // The digits must be used up and the value must fit: `1.2.3` stops early and `4294967296`
        // overflows, so both fail. Only integers pass a base.
        const auto [stop, error] = std::from_chars(digits.data(), end, value, base...);
        if (stop != end || error != std::errc())
            Fail("'" + std::string(digits) + "' is no number of 32 bits");
        return value;
    }

    std::string_view text_;
    uint32_t number_;
    size_t position_ = 0;
};

template <class Value>
Value ReadName(CLine& line, std::span<const SName<Value>> names, std::string_view what) {
    const std::string_view word = line.ReadWord(true);
    const Value* value = FindValue(names, word);
    if (!value)
        line.Fail("'" + std::string(word) + "' is no " + std::string(what));
    return *value;
}

struct SRegister {
    ERegisterType type;
    uint32_t number;
};

// ReadWord stops at the digit, so `cb3` gives the word `cb` and the number 3. Without digits the
// number is 0, as for `null`.
SRegister ReadRegister(CLine& line) {
    const std::string_view word = line.ReadWord();
    const ERegisterType* type = FindValue(kRegisterTypes, word);
    if (!type)
        line.Fail("'" + std::string(word) + "' is no register file");
    return {*type, line.IsAtNumber() ? line.ReadRegisterNumber() : 0};
}

uint32_t ReadComponent(CLine& line, char letter) {
    const size_t component = kComponents.find(letter);
    if (component == kComponents.npos)
        line.Fail("'" + std::string(1, letter) + "' is no component");
    return static_cast<uint32_t>(component);
}

// Two bits for each of four components, the first one lowest. The last letter fills up the rest:
// `.xy` means xyyy, which is 0 | 1 << 2 | 1 << 4 | 1 << 6 = 0x54.
uint32_t ReadSwizzle(CLine& line) {
    if (!line.Accept("."))
        return SSourceToken::kIdentitySwizzle;
    const std::string_view letters = line.ReadWord();
    if (letters.empty() || letters.size() > 4)
        line.Fail("a swizzle has one to four components");
    uint32_t swizzle = 0;
    for (size_t i = 0; i < 4; ++i)
        swizzle |= ReadComponent(line, letters[std::min(i, letters.size() - 1)]) << 2 * i;
    return swizzle;
}

// One bit for each component, so order and repetition don't matter: `.xz` and `.zx` both give 1 |
// 4 = 5. Without a point all components are written.
uint32_t ReadWriteMask(CLine& line) {
    if (!line.Accept("."))
        return SDestinationToken::kAllComponents;
    const std::string_view letters = line.ReadWord();
    uint32_t mask = 0;
    // `._` says that no component is written, which leaving out the mask can't express.
    if (letters == "_")
        return mask;
    for (char letter : letters)
        mask |= 1 << ReadComponent(line, letter);
    return mask;
}

// What stands between the brackets of an index.
struct SIndex {
    // `[r2[3].x+5]` gives relative r2.x, relativeOffset 3 and offset 5. The optionals tell a
    // missing part from a zero, as the tokens have flags for what is present.
    std::optional<SSourceToken> relative;
    uint32_t relativeOffset = 0;
    std::optional<uint32_t> offset;
};

SIndex ReadIndex(CLine& line, std::string_view open, std::string_view close) {
    SIndex index;
    if (!line.Accept(open))
        return index;
    if (!line.IsAtValue()) {
        const SRegister where = ReadRegister(line);
        SSourceToken token(where.type, where.number);
        if (line.Accept("[")) {
            token.SetHasIndexOffset(true);
            index.relativeOffset = line.ReadValue();
            line.Expect("]");
        }
        token.SetSwizzle(ReadSwizzle(line));
        index.relative = token;
    }
    // A number alone needs no plus, but behind a register it does, so a negative offset is written
    // `+-4`. Empty brackets fail in ReadValue.
    if (!index.relative || line.Accept("+"))
        index.offset = line.ReadValue();
    line.Expect(close);
    return index;
}

// Sets flags and values for absent parts too, to false and zero. The slot gets a whole new token,
// so saturation has to be set afterwards.
void ReadDestination(CLine& line, CShaderInstruction& instruction, uint32_t slot) {
    const SRegister where = ReadRegister(line);
    const SIndex index = ReadIndex(line, "[", "]");
    SDestinationToken token(where.type, where.number, ReadWriteMask(line));
    token.SetHasRelativeIndex(index.relative.has_value());
    token.SetHasIndexOffset(index.offset.has_value());
    instruction.SetDestinationOperand(slot, token);
    instruction.SetDestinationRelativeIndex(slot, index.relative.value_or(SSourceToken{}));
    instruction.SetDestinationRelativeIndexOffset(slot, index.relativeOffset);
    instruction.SetDestinationIndexOffset(slot, index.offset.value_or(0));
}

void ReadImmediates(CLine& line, CShaderInstruction& instruction, uint32_t slot) {
    const bool isVector = line.Accept("(");
    const uint32_t count = isVector ? 4 : 1;
    for (uint32_t component = 0; component < count; ++component) {
        if (component)
            line.Expect(",");
        instruction.SetSourceImmediate(slot, component, line.ReadValue());
    }
    if (isVector)
        line.Expect(")");
    // Where other tokens have the number of their register, an immediate has the count of its
    // values: 1, or 4 for a vector in brackets.
    instruction.SetSourceOperand(slot, {ERegisterType::Immediate, count});
}

void ReadTexelOffsets(CLine& line, CShaderInstruction& instruction) {
    int32_t offsets[3];
    for (int32_t& offset : offsets) {
        if (&offset != offsets)
            line.Expect(",");
        // ReadValue hands back `-1` as 0xFFFFFFFF; the cast makes it -1 again.
        offset = static_cast<int32_t>(line.ReadValue());
    }
    line.Expect(")");
    instruction.SetTexelOffsets(offsets[0], offsets[1], offsets[2]);
}

// The opcode must be set before this call, since it decides whether a source begins with a number
// and a colon, as in `2:r1`.
void ReadSource(CLine& line, CShaderInstruction& instruction, uint32_t slot) {
    if (HasSourceCount(instruction.GetOpcode())) {
        instruction.SetSourceParameter(slot, line.ReadValue());
        line.Expect(":");
    }
    // Asked before the minus is accepted: the sign of `-1.0` goes into its bits, that of `-r1`
    // into the token. An immediate ends here and takes no index, swizzle or texel offsets.
    if (line.IsAtValue() || line.Peek() == '(') {
        ReadImmediates(line, instruction, slot);
        return;
    }
    const bool isNegated = line.Accept("-");
    const bool isAbsolute = line.Accept("|");
    const SRegister where = ReadRegister(line);
    const SIndex first = ReadIndex(line, "[", "]");
    const SIndex second = ReadIndex(line, "{", "}");
    SSourceToken token(where.type, where.number, ReadSwizzle(line));
    if (isAbsolute)
        line.Expect("|");
    token.SetNegated(isNegated);
    token.SetAbsolute(isAbsolute);
    token.SetHasRelativeIndex(first.relative.has_value());
    token.SetHasIndexOffset(first.offset.has_value());
    token.SetHasSecondRelativeIndex(second.relative.has_value());
    token.SetHasSecondIndexOffset(second.offset.has_value());
    instruction.SetSourceOperand(slot, token);
    instruction.SetSourceRelativeIndex(slot, first.relative.value_or(SSourceToken{}));
    instruction.SetSourceRelativeIndexOffset(slot, first.relativeOffset);
    instruction.SetSourceIndexOffset(slot, first.offset.value_or(0));
    instruction.SetSourceSecondRelativeIndex(slot, second.relative.value_or(SSourceToken{}));
    instruction.SetSourceSecondRelativeIndexOffset(slot, second.relativeOffset);
    instruction.SetSourceSecondIndexOffset(slot, second.offset.value_or(0));
    // The instruction has one set of them and marks it in its first source.
    if (slot == 0 && line.Accept("+("))
        ReadTexelOffsets(line, instruction);
}

// The opcode of the longest mnemonic that the word begins with. What follows it is left in the
// word.
EShaderOpcode TakeOpcode(CLine& line, std::string_view& word) {
    // Built once, on the first call. Opcodes without a mnemonic share the empty key, which the
    // search below can't reach because it stops at length 0.
    static const std::map<std::string_view, EShaderOpcode> kOpcodes = [] {
        std::map<std::string_view, EShaderOpcode> opcodes;
        for (uint32_t number = 0; number < kShaderOpcodeCount; ++number)
            opcodes[GetOpcodeName(EShaderOpcode{number})] = EShaderOpcode{number};
        return opcodes;
    }();
    // Cuts the word at its last underscore until a mnemonic fits: `a_b_gt` is tried whole, then as
    // `a_b`, then as `a`. Starting at length - 1 steps over the underscore that was just used.
    for (size_t length = word.size(); length != word.npos && length != 0;
         length = word.rfind('_', length - 1)) {
        if (const auto found = kOpcodes.find(word.substr(0, length)); found != kOpcodes.end()) {
            word.remove_prefix(length);
            return found->second;
        }
    }
    line.Fail("'" + std::string(word) + "' is no opcode");
}

// `_gt`, `_pp` and the like. Saturation waits for the destinations.
void ApplySuffix(CLine& line, std::string_view suffix, CShaderInstruction& instruction,
    uint32_t& saturatedDestinations) {
    SOpcodeToken& token = instruction.GetWritableOpcodeToken();
    const std::string_view name = suffix.substr(0, suffix.find_first_of("0123456789"));
    const std::string_view digits = suffix.substr(name.size());
    uint32_t number = 0;
    // Without digits from_chars leaves number at 0, so `sat` means the first destination and
    // `sat1` the second.
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (const EComparison* comparison = FindValue(kComparisons, suffix))
        token.SetComparison(*comparison);
    else if (const ETestSelector* selector = FindValue(kTestSelectors, suffix))
        token.SetTestSelector(*selector);
    else if (suffix == "pp")
        token.SetPartialPrecision(true);
    else if (suffix == "flag")
        instruction.SetLoopFlag(true);
    else if (name == "sat")
        saturatedDestinations |= 1 << number;
    else if (name == "sub")
        token.SetSubCode(number);
    else
        line.Fail("'_" + std::string(suffix) + "' is no suffix of an opcode");
}

CShaderInstruction ReadInstruction(CLine& line) {
    CShaderInstruction instruction;
    // Comes before the opcode in the text but waits here, because the predicated flag goes into
    // the token that SetOpcodeToken sets. `(!p0.x)` is kept as a negated source.
    std::optional<SSourceToken> predicate;
    if (line.Accept("(")) {
        const bool isInverted = line.Accept("!");
        const SRegister where = ReadRegister(line);
        predicate = SSourceToken(where.type, where.number, ReadSwizzle(line));
        predicate->SetNegated(isInverted);
        line.Expect(")");
    }

    std::string_view word = line.ReadWord(true);
    const EShaderOpcode opcode = TakeOpcode(line, word);
    instruction.SetOpcodeToken(opcode);
    if (predicate) {
        instruction.GetWritableOpcodeToken().SetPredicated(true);
        instruction.SetPredicateOperand(*predicate);
    }
    uint32_t saturatedDestinations = 0;
    while (!word.empty()) {
        // TakeOpcode leaves an underscore before each suffix: `_gt_sat1` yields `gt`, then `sat1`.
        // Two underscores in a row yield an empty suffix, which ApplySuffix refuses.
        word.remove_prefix(1);
        const size_t length = std::min(word.find('_'), word.size());
        ApplySuffix(line, word.substr(0, length), instruction, saturatedDestinations);
        word.remove_prefix(length);
    }
    if (line.AcceptHere('(')) {
        instruction.SetResourceDimension(ReadName(line, kDimensions, "resource dimension"));
        line.Expect(")");
    }

    const uint32_t destinationCount = instruction.GetDestinationOperandCount();
    // Such an opcode doesn't fix its number of sources. Each has one colon, so the colons still
    // ahead are the count, and the slots must be allocated before GetSourceOperandCount is asked.
    if (HasSourceCount(opcode))
        instruction.AllocateOperandSlots(destinationCount, line.CountAhead(':'));
    const uint32_t sourceCount = instruction.GetSourceOperandCount();

    bool isFirst = true;
    // Runs before each operand, label and stream included; the first has no comma in front.
    // Surplus operands are left unread and make ParseProgram fail.
    const auto beginOperand = [&] {
        if (line.IsAtEnd() || (!isFirst && !line.Accept(",")))
            line.Fail("'" + std::string(GetOpcodeName(opcode)) + "' has " +
                      std::to_string(destinationCount) + " destinations and " +
                      std::to_string(sourceCount) + " sources; one is missing");
        isFirst = false;
    };
    if (HasLabelIndex(opcode)) {
        beginOperand();
        line.Expect("l");
        instruction.SetLabelIndex(line.ReadValue());
    }
    if (HasStreamIndex(opcode)) {
        beginOperand();
        line.Expect("m");
        instruction.SetStreamIndex(line.ReadValue());
    }
    for (uint32_t slot = 0; slot < destinationCount; ++slot) {
        beginOperand();
        ReadDestination(line, instruction, slot);
        // Has to follow ReadDestination, which replaces the token. With `sat1` the bits are 2:
        // slot 0 gets 2 >> 0 & 1 = 0, slot 1 gets 2 >> 1 & 1 = 1.
        instruction.GetWritableDestinationOperand(slot).SetSaturated(
            saturatedDestinations >> slot & 1);
    }
    for (uint32_t slot = 0; slot < sourceCount; ++slot) {
        beginOperand();
        ReadSource(line, instruction, slot);
    }
    return instruction;
}

void ReadAttribute(CLine& line, SDeclaration& declaration) {
    const std::string_view word = line.ReadWord(true);
    // In `texcoord3` the last character that is no digit is at 7, so the name has 8 characters. In
    // `16` there is none, and npos + 1 wraps to 0: the name is empty and the number is a stride.
    const std::string_view name = word.substr(0, word.find_last_not_of("0123456789") + 1);
    const std::string_view digits = word.substr(name.size());
    uint32_t number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (const EResourceDimension* dimension = FindValue(kDimensions, word))
        declaration.dimension = *dimension;
    else if (const EResourceReturnKind* kind = FindValue(kReturnKinds, word))
        declaration.returnKind = *kind;
    else if (const EInterpolationMode* mode = FindValue(kInterpolationModes, word))
        declaration.interpolation = *mode;
    else if (const EShaderUsage* usage = FindValue(kUsages, name)) {
        declaration.usage = *usage;
        declaration.usageIndex = number;
    } else if (name.empty() && !digits.empty())
        declaration.stride = number;
    else
        line.Fail("'" + std::string(word) + "' says nothing about a register");
}

// The parts have a fixed order: range, array size, mask, attributes, as in `v0-v2.xy, texcoord1,
// linear`. Both ends of a range are included, and a single register has first equal to last.
SDeclaration ReadDeclaration(CLine& line) {
    SDeclaration declaration;
    const SRegister first = ReadRegister(line);
    declaration.file = first.type;
    declaration.first = declaration.last = first.number;
    if (line.Accept("-")) {
        const SRegister last = ReadRegister(line);
        if (last.type != first.type || last.number < first.number)
            line.Fail("a range goes upwards in one register file");
        declaration.last = last.number;
    }
    if (line.Accept("[")) {
        declaration.arraySize = line.ReadValue();
        line.Expect("]");
    }
    declaration.mask = ReadWriteMask(line);
    while (line.Accept(","))
        ReadAttribute(line, declaration);
    return declaration;
}

} // namespace

SProgram ParseProgram(std::string_view text) {
    SProgram program;
    for (uint32_t number = 1; !text.empty(); ++number) {
        const std::string_view row = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(row.size() + 1, text.size()));
        // A semicolon starts a comment. Blank lines are skipped but counted, so the number in a
        // message matches the text.
        CLine line(row.substr(0, row.find(';')), number);
        if (line.IsAtEnd())
            continue;
        if (line.Accept("dcl "))
            program.declarations.push_back(ReadDeclaration(line));
        else
            program.instructions.push_back(ReadInstruction(line));
        if (!line.IsAtEnd())
            line.Fail("the line should end");
    }
    return program;
}

CShaderInstruction ParseInstruction(std::string_view line) {
    SProgram program = ParseProgram(line);
    if (program.instructions.size() != 1)
        throw CSyntaxError("expected one instruction in '" + std::string(line) + "'");
    // A return moves only a whole local object by itself; without std::move this element would be
    // copied.
    return std::move(program.instructions.front());
}

// The text is parsed to its end before the first Append, so a syntax error leaves the list as it
// was, while a refused instruction leaves those before it in the list. Declarations are ignored.
void AppendText(CShaderInstructionList& list, std::string_view text) {
    for (CShaderInstruction& instruction : ParseProgram(text).instructions) {
        if (!Succeeded(list.Append(instruction)))
            throw std::runtime_error("refused: " + Print(instruction));
    }
    if (!Succeeded(list.BuildIndex()))
        throw std::runtime_error("the list can't be indexed");
}

} // namespace il_text
