/*
 * Turns shader text into the token stream of Direct3D 9. Assemble splits the text into lines,
 * reads the version from the first and gives the others to AddInstruction, which appends the
 * instruction token and then its operands or literals. The parsing helpers share one convention:
 * they cut what they recognise off the front of a string_view, so the order in which they are
 * tried is part of the grammar.
 */
#include "support/shader_model/assembler.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

#include "support/shader_model/program.h"

namespace shader_model {
namespace {

using Tokens = std::vector<uint32_t>;

// `number` is added to the digits after a name, so that names such as oPos and oFog can share a
// register type and differ in the register number.
struct SName {
    std::string_view text;
    uint32_t value;
    uint32_t number = 0;
};

// A name stands before those that it begins with.
constexpr SName kRegisters[] = {{"oPos", D3DSPR_RASTOUT, D3DSRO_POSITION},
    {"oFog", D3DSPR_RASTOUT, D3DSRO_FOG}, {"oPts", D3DSPR_RASTOUT, D3DSRO_POINT_SIZE},
    {"oDepth", D3DSPR_DEPTHOUT}, {"oD", D3DSPR_ATTROUT}, {"oT", D3DSPR_TEXCRDOUT},
    {"oC", D3DSPR_COLOROUT}, {"o", D3DSPR_OUTPUT}, {"vPos", D3DSPR_MISCTYPE, D3DSMO_POSITION},
    {"vFace", D3DSPR_MISCTYPE, D3DSMO_FACE}, {"v", D3DSPR_INPUT}, {"aL", D3DSPR_LOOP},
    {"a", D3DSPR_ADDR}, {"r", D3DSPR_TEMP}, {"c", D3DSPR_CONST}, {"t", D3DSPR_TEXTURE},
    {"i", D3DSPR_CONSTINT}, {"b", D3DSPR_CONSTBOOL}, {"s", D3DSPR_SAMPLER}, {"l", D3DSPR_LABEL},
    {"p", D3DSPR_PREDICATE}};
// The negated form of each is the next number.
constexpr SName kSourceModifiers[] = {{"_bias", D3DSPSM_BIAS}, {"_bx2", D3DSPSM_SIGN},
    {"_x2", D3DSPSM_X2}, {"_dz", D3DSPSM_DZ}, {"_dw", D3DSPSM_DW}, {"_abs", D3DSPSM_ABS}};
// Already shifted to where they stand in a destination token. The scale is a four-bit signed
// exponent, hence 15 for -1, a division by two.
constexpr SName kResultModifiers[] = {{"sat", D3DSPDM_SATURATE << 20},
    {"pp", D3DSPDM_PARTIALPRECISION << 20}, {"centroid", D3DSPDM_MSAMPCENTROID << 20},
    {"x2", 1 << 24}, {"x4", 2 << 24}, {"x8", 3 << 24}, {"d2", 15 << 24}, {"d4", 14 << 24},
    {"d8", 13 << 24}};
constexpr SName kSamplerTypes[] = {
    {"2d", D3DSTT_2D << 27}, {"cube", D3DSTT_CUBE << 27}, {"volume", D3DSTT_VOLUME << 27}};

bool Take(std::string_view& text, std::string_view start) {
    if (!text.starts_with(start))
        return false;
    text.remove_prefix(start.size());
    return true;
}

// The search itself consumes the text: a name that fails to match leaves it alone, and the first
// that matches is cut off. The first match wins, not the longest.
const SName* Take(std::string_view& text, std::span<const SName> names) {
    const auto found =
        std::ranges::find_if(names, [&](const SName& name) { return Take(text, name.text); });
    return found == names.end() ? nullptr : &*found;
}

// Without digits the answer is 0 and nothing is consumed, which suits registers written without a
// number, such as aL.
uint32_t TakeNumber(std::string_view& text) {
    uint32_t number = 0;
    for (; !text.empty() && text[0] >= '0' && text[0] <= '9'; text.remove_prefix(1))
        number = 10 * number + (text[0] - '0');
    return number;
}

uint32_t TakeRegister(std::string_view& text) {
    const SName* name = Take(text, kRegisters);
    if (!name)
        throw std::runtime_error("no register: " + std::string(text));
    // The type's five bits are stored in two places: the low three from bit 28, the upper two from
    // bit 11. Type 10 becomes 2 << 28 and 0x800.
    return kParameterBit | (name->value & 7) << 28 | (name->value & 0x18) << 8 |
           (name->number + TakeNumber(text));
}

uint32_t ComponentOf(char letter) {
    // Both spellings share the positions: g is found at 5, and 5 % 4 is 1, like y.
    return std::string_view("xyzwrgba").find(letter) % 4;
}

// `result` holds the modifiers of a destination; a source has none.
void AddOperand(
    Tokens& tokens, std::string_view text, uint32_t version, std::optional<uint32_t> result = {}) {
    // Only the minus sign combines with a suffix. It counts 1, so adding the suffix below gives
    // the negated form: -c3_abs is the number after that of _abs.
    uint32_t modifier = Take(text, "1-")  ? D3DSPSM_COMP
                        : Take(text, "!") ? D3DSPSM_NOT
                        : Take(text, "-") ? D3DSPSM_NEG
                                          : D3DSPSM_NONE;
    uint32_t token = TakeRegister(text);
    if (const SName* name = Take(text, kSourceModifiers))
        modifier += name->value;
    std::string_view index;
    if (Take(text, "[")) {
        index = text.substr(0, text.find(']'));
        text.remove_prefix(index.size() + 1);
        token |= kRelativeBit;
    }
    if (!Take(text, ".") && !text.empty())
        throw std::runtime_error("after a register: " + std::string(text));
    if (text.empty())
        text = "xyzw";
    // The last letter is repeated: a source .xy reads x, y, y, y. In a destination the repetition
    // only sets the same mask bit again.
    for (size_t i = 0; i < 4; ++i) {
        const uint32_t component = ComponentOf(text[std::min(i, text.size() - 1)]);
        token |= result ? 1 << (16 + component) : component << (16 + 2 * i);
    }
    tokens.push_back(token | result.value_or(modifier << 24));
    // From 2.0 on, the index register has a token of its own right behind the register it belongs
    // to. Before that only the relative bit tells of it.
    if (!index.empty() && version >= 0x200)
        AddOperand(tokens, index, version);
}

// What the words behind a mnemonic say.
struct SSuffixes {
    uint32_t comparison = 0;
    uint32_t result = 0;
    uint32_t declaration = kParameterBit;

    void Add(std::string_view word) {
        if (const auto* found = std::ranges::find(kComparisons, word);
            found != std::end(kComparisons)) {
            // The position in the table is the code of the comparison; 0 counts as no comparison
            // in AddInstruction.
            comparison = found - kComparisons;
        } else if (const SName* modifier = Take(word, kResultModifiers)) {
            result |= modifier->value;
        } else if (const SName* type = Take(word, kSamplerTypes)) {
            declaration |= type->value;
        } else {
            // Splits a usage from its index: texcoord3 becomes the usage's number with 3 << 16.
            const std::string_view name = word.substr(0, word.find_first_of("0123456789"));
            const auto* usage = std::ranges::find(kUsages, name);
            if (usage == std::end(kUsages))
                throw std::runtime_error("no modifier: " + std::string(word));
            word.remove_prefix(name.size());
            declaration |= (usage - kUsages) | TakeNumber(word) << 16;
        }
    }
};

uint32_t LiteralOf(uint32_t code, const std::string& text) {
    // A def literal is stored as the bits of its float, 1.0 as 0x3F800000. A defb literal is 1 for
    // "true" and 0 for any other word.
    return code == D3DSIO_DEF    ? std::bit_cast<uint32_t>(std::stof(text))
           : code == D3DSIO_DEFI ? std::stoi(text)
                                 : text == "true";
}

void AddInstruction(Tokens& tokens, std::string_view line, uint32_t version) {
    uint32_t token = Take(line, "+") ? kCoissueBit : 0;
    std::vector<std::string> words = Split(line, " ,()");
    std::string predicate;
    // The parentheses are separators to Split, so "(p0.x) add" has p0.x as its first word. It must
    // go before the mnemonic is taken from words[0].
    if (line.starts_with("(")) {
        token |= kPredicatedBit;
        predicate = words[0];
        words.erase(words.begin());
    }
    const std::vector<std::string> mnemonic = Split(words[0], "_");
    const auto opcode = std::ranges::find(Opcodes(), mnemonic[0], &SOpcode::name);
    if (opcode == Opcodes().end())
        throw std::runtime_error("no instruction: " + std::string(line));
    SSuffixes suffixes;
    for (size_t i = 1; i < mnemonic.size(); ++i)
        suffixes.Add(mnemonic[i]);
    uint32_t code = opcode->code;
    // With a comparison, if and break are other opcodes; setp keeps its own.
    if (suffixes.comparison && code != D3DSIO_SETP)
        code = code == D3DSIO_IF ? D3DSIO_IFC : D3DSIO_BREAKC;
    const uint32_t control = opcode->name == "texldp"   ? D3DSI_TEXLD_PROJECT
                             : opcode->name == "texldb" ? D3DSI_TEXLD_BIAS
                                                        : suffixes.comparison;

    // An index, since the pushes below may move the tokens. The length is only known at the end.
    const size_t start = tokens.size();
    tokens.push_back(token | control << 16 | code);
    if (code == D3DSIO_DCL)
        tokens.push_back(suffixes.declaration);
    if (opcode->hasDestination)
        AddOperand(tokens, words.at(1), version, suffixes.result);
    // The predicate's token stands between the destination and the sources, though the text has it
    // in front.
    if (!predicate.empty())
        AddOperand(tokens, predicate, version);
    for (size_t i = 1 + opcode->hasDestination; i < words.size(); ++i) {
        if (opcode->name.starts_with("def"))
            tokens.push_back(LiteralOf(code, words[i]));
        else
            AddOperand(tokens, words[i], version);
    }
    // The length leaves out the instruction token: three for add r0, r1, r2, four if one source is
    // indexed.
    if (version >= 0x200)
        tokens[start] |= (tokens.size() - start - 1) << 24;
}

} // namespace

std::vector<std::string> Split(std::string_view text, std::string_view separators) {
    std::vector<std::string> parts;
    while (!text.empty()) {
        const std::string_view part = text.substr(0, text.find_first_of(separators));
        // The separator goes with its part; min covers the last part, which has none behind it.
        text.remove_prefix(std::min(part.size() + 1, text.size()));
        if (const size_t first = part.find_first_not_of(' '); first != part.npos)
            parts.emplace_back(part.substr(first, part.find_last_not_of(' ') + 1 - first));
    }
    return parts;
}

std::vector<uint32_t> Assemble(std::string_view text) {
    const std::vector<std::string> lines = Split(text, ";\n");
    const std::string& model = lines.at(0);
    // Read by position, as in ps_2_0, so both numbers have one digit. ps_2_x counts as 2.1.
    const uint32_t major = model.at(3) - '0', minor = model.at(5) == 'x' ? 1 : model[5] - '0';
    Tokens tokens = {model[0] == 'p' ? D3DPS_VERSION(major, minor) : D3DVS_VERSION(major, minor)};
    for (size_t i = 1; i < lines.size(); ++i)
        AddInstruction(tokens, lines[i], tokens[0] & 0xFFFF);
    tokens.push_back(D3DSIO_END);
    return tokens;
}

} // namespace shader_model
