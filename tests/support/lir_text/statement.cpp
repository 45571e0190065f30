/*
 * Takes the text form apart into functions, statements and operands, without knowing which opcodes
 * exist. ParseText cuts the text into lines, drops comments and blank lines, and lets a heading
 * begin a new function; other lines go to a CLineParser, whose methods move one shared position
 * forward through the line. Mistakes in the form throw CSyntaxError. The functions at the end turn
 * component letters into the bits of swizzles and masks and back, for the translator and the
 * printer alike.
 */
#include "support/lir_text/statement.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <sstream>

namespace lir_text {

namespace {

constexpr std::string_view kComponents = "xyzw";

// Reads one line from left to right and never steps back, so a choice has to be made by looking
// ahead. It keeps a view of the line, while the statement gets its own copy of the text.
class CLineParser {
public:
    explicit CLineParser(std::string_view line) : line_(line) {}

    SStatement Parse() {
        SStatement statement;
        statement.text = line_;
        if (Take('(')) {
            statement.predicate = ParseOperand();
            Expect(')');
        }
        // The start of a line can't tell a destination from an opcode, so the whole line is
        // searched: without the sign, "r10" would be read as the word.
        if (line_.find('=') != std::string_view::npos) {
            statement.destinations = ParseOperands();
            Expect('=');
        }
        ParseWord(statement);
        // A magnitude begins at its bar, the old values stand apart from theirs.
        const bool hasSources = !IsAtEnd() && (Peek() != '|' || Peek(1) != ' ');
        if (hasSources)
            statement.sources = ParseOperands();
        if (Take('|'))
            statement.oldValues = ParseOperands();
        if (!IsAtEnd())
            Fail("unexpected text");
        return statement;
    }

private:
    [[noreturn]] void Fail(std::string_view mistake) const {
        std::ostringstream text;
        text << mistake << " at column " << position_ + 1 << " of: " << line_;
        throw CSyntaxError(text.str());
    }

    void SkipSpace() {
        while (
            position_ < line_.size() && std::isspace(static_cast<unsigned char>(line_[position_])))
            ++position_;
    }
    // Gives a zero character past the end, so looking ahead needs no check and TakeWhile stops
    // there.
    char Peek(size_t ahead = 0) const {
        return position_ + ahead < line_.size() ? line_[position_ + ahead] : '\0';
    }
    bool IsAtEnd() {
        SkipSpace();
        return position_ == line_.size();
    }
    // Skips spaces even if it then returns false. Peek and TakeWhile skip none, so a number must
    // follow its letter directly.
    bool Take(char wanted) {
        SkipSpace();
        if (Peek() != wanted)
            return false;
        ++position_;
        return true;
    }
    void Expect(char wanted) {
        if (!Take(wanted))
            Fail(std::string("missing ") + wanted);
    }
    template <class Belongs>
    std::string TakeWhile(Belongs belongs) {
        std::string taken;
        while (Peek() && belongs(static_cast<unsigned char>(Peek())))
            taken += line_[position_++];
        return taken;
    }

    void ParseWord(SStatement& statement) {
        SkipSpace();
        std::string word =
            TakeWhile([](int letter) { return std::isalnum(letter) || letter == '_'; });
        if (word.empty())
            Fail("missing opcode");
        // Opcodes are written large; what modifies them follows in small letters.
        for (size_t end = word.size(), i = word.size(); i-- > 1;) {
            // Goes from the back: "MAD_sat_w8" loses "w8", then "sat", and leaves "MAD". An
            // underscore before a capital or a digit stays, which keeps "BREAK_F" whole. Putting
            // each suffix in front restores the written order.
            if (word[i] == '_' && i + 1 < end &&
                std::islower(static_cast<unsigned char>(word[i + 1]))) {
                statement.suffixes.insert(
                    statement.suffixes.begin(), word.substr(i + 1, end - i - 1));
                word.resize(end = i);
            }
        }
        statement.word = word;
    }

    std::vector<SOperand> ParseOperands() {
        std::vector<SOperand> operands;
        do
            operands.push_back(ParseOperand());
        while (Take(','));
        return operands;
    }

    SOperand ParseOperand() {
        SOperand operand;
        if (Take('_'))
            return operand;
        // Registers in braces stand without commas. If the closing brace is missing, ParseRegister
        // fails at the end of the line, which ends the loop.
        if (Take('{')) {
            while (!Take('}'))
                operand.registers.push_back(ParseRegister(operand.kind));
            operand.namesAll = true;
            return operand;
        }
        SkipSpace();
        // A minus belongs to the number only if a digit follows; otherwise it negates a register.
        const bool isNumber = std::isdigit(static_cast<unsigned char>(Peek())) ||
                              (Peek() == '-' && std::isdigit(static_cast<unsigned char>(Peek(1))));
        if (isNumber) {
            operand.kind = SOperand::EKind::Immediate;
            operand.value = ParseImmediate();
            return operand;
        }
        // Buffers and resources are tried before registers, because "res" begins with the letter
        // of a register.
        if (Peek() == 'c' && Peek(1) == 'b') {
            position_ += 2;
            operand.kind = SOperand::EKind::ConstantBuffer;
            operand.value = ParseNumber();
        } else if (Peek() == 'r' && Peek(1) == 'e' && Peek(2) == 's') {
            position_ += 3;
            operand.kind = SOperand::EKind::Resource;
            operand.value = ParseNumber();
        } else {
            operand.isNegated = Take('-') || Take('!');
            operand.isAbsolute = Take('|');
            ParseRegisters(operand);
        }
        if (Take('['))
            operand.element = ParseNumber(), Expect(']');
        if (Take('.'))
            operand.components = TakeWhile([](int letter) { return std::isalpha(letter); });
        if (operand.isAbsolute)
            Expect('|');
        return operand;
    }
    void ParseRegisters(SOperand& operand) {
        const uint32_t first = ParseRegister(operand.kind);
        operand.registers = {first};
        // The dash must touch the number. "r10-r12" names 10, 11 and 12, and namesAll then makes
        // the translator check that the slot takes exactly three.
        if (Peek() != '-')
            return;
        ++position_;
        const uint32_t last = ParseRegister(operand.kind);
        if (last < first)
            Fail("a run that ends before it begins");
        for (uint32_t reg = first + 1; reg <= last; ++reg)
            operand.registers.push_back(reg);
        operand.namesAll = true;
    }
    uint32_t ParseRegister(SOperand::EKind& kind) {
        if (Take('r'))
            kind = SOperand::EKind::Register;
        else if (Take('f'))
            kind = SOperand::EKind::Flag;
        else
            Fail("neither register nor number");
        return ParseNumber();
    }
    uint32_t ParseNumber() {
        const std::string digits = TakeWhile([](int letter) { return std::isdigit(letter); });
        if (digits.empty())
            Fail("missing number");
        return static_cast<uint32_t>(std::stoul(digits));
    }
    uint32_t ParseImmediate() {
        const std::string digits = TakeWhile(
            [](int letter) { return std::isalnum(letter) || letter == '.' || letter == '-'; });
        if (digits.find('.') != std::string::npos)
            return std::bit_cast<uint32_t>(std::stof(digits));
        // Base 0 accepts hex as well as decimal. The wider type holds both -1 and 0xffffffff,
        // which end up as the same 32 bits.
        return static_cast<uint32_t>(std::stoll(digits, nullptr, 0));
    }

    std::string_view line_;
    size_t position_ = 0;
};

// Cuts at the first semicolon, then at both ends. The result is a view into the same text.
std::string_view Trim(std::string_view line) {
    line = {line.begin(), std::ranges::find(line, ';')};
    const auto isSpace = [](char letter) {
        return std::isspace(static_cast<unsigned char>(letter));
    };
    while (!line.empty() && isSpace(line.front()))
        line.remove_prefix(1);
    while (!line.empty() && isSpace(line.back()))
        line.remove_suffix(1);
    return line;
}

// "function 3:" or "body 3:".
bool ParseHeading(std::string_view line, SFunction& function) {
    // False means an ordinary statement. A line that ends in a colon but isn't a proper heading
    // throws, so it can't slip through as an opcode.
    if (!line.ends_with(':'))
        return false;
    std::istringstream words{std::string(line)};
    std::string kind;
    words >> kind >> function.number;
    if (!words || (kind != "function" && kind != "body"))
        throw CSyntaxError("unknown heading: " + std::string(line));
    function.kind = kind == "body" ? SFunction::EKind::InterfaceBody : SFunction::EKind::Subroutine;
    return true;
}

} // namespace

void Fail(const SStatement& statement, const std::string& mistake) {
    throw CSyntaxError(mistake + ": " + statement.text);
}

std::vector<SFunction> ParseText(std::string_view text) {
    // The main program exists even for an empty text. Statements go to the last function begun, so
    // nothing after a heading can return to the main program.
    std::vector<SFunction> functions(1);
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        const std::string_view line = Trim(text.substr(0, end));
        // Takes the line end along; the last line may have none, hence the limit.
        text.remove_prefix(std::min(end + 1, text.size()));
        SFunction function;
        if (line.empty())
            continue;
        if (ParseHeading(line, function))
            functions.push_back(function);
        else
            functions.back().statements.push_back(CLineParser(line).Parse());
    }
    return functions;
}

// The letters mustn't be empty, which callers test first. "xy" is read as x, y, y, y: 0 + (1 << 2)
// + (1 << 4) + (1 << 6) = 0x54.
uint8_t GetSwizzle(std::string_view components) {
    uint8_t swizzle = 0;
    for (size_t i = 0; i < 4; ++i) {
        const char letter = components[std::min(i, components.size() - 1)];
        swizzle |= kComponents.find(letter) << (2 * i);
    }
    return swizzle;
}

// One bit a component, in whatever order the letters come: "xz" and "zx" both give 1 + 4 = 5,
// which PrintMask writes as "xz".
uint8_t GetMask(std::string_view components) {
    uint8_t mask = 0;
    for (const char letter : components)
        mask |= 1 << kComponents.find(letter);
    return mask;
}

// Writes four letters even where fewer would do: 0x54 becomes "xyyy", which GetSwizzle reads as
// 0x54 again.
std::string PrintSwizzle(uint8_t swizzle) {
    std::string text;
    for (uint32_t i = 0; i < 4; ++i)
        text += kComponents[swizzle >> (2 * i) & 3];
    return text;
}

std::string PrintMask(uint8_t mask) {
    std::string text;
    for (uint32_t i = 0; i < 4; ++i) {
        if (mask >> i & 1)
            text += kComponents[i];
    }
    return text;
}

} // namespace lir_text
