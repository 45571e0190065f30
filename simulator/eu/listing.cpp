/*
 * Writes an instruction as one line of text, from the bits of its native words and not from the
 * decoded form, so that it also works before decoding or after a refusal. The opcode's shape
 * decides which operands are listed, and an unknown opcode is followed by the bare words. The
 * parts append to one stream in the order of the calls, so a part that changes the number format
 * has to restore it for those that follow.
 */
#include "simulator/eu/listing.h"

#include <iomanip>
#include <sstream>

#include "simulator/eu/instruction.h"

namespace eu {
namespace {

// Indexed by the 3-bit type code, in the order of EType. Immediates give codes 4 to 6 other
// meanings and have their own table.
constexpr const char* kTypeNames[] = {":ud", ":d", ":uw", ":w", ":ub", ":b", ":df", ":f"};
constexpr const char* kImmediateTypeNames[] = {":ud", ":d", ":uw", ":w", ":?", ":vf", ":v", ":f"};
// Instructions with three sources number their types differently, in 2 bits: 0 is ":f" here but
// ":ud" above.
constexpr const char* kThreeSourceTypeNames[] = {":f", ":d", ":ud", ":df"};
// The field has 4 bits, so 16 entries keep even codes without a name within the table.
constexpr const char* kConditionNames[] = {"", ".z", ".nz", ".g", ".ge", ".l", ".le", ".r", ".o",
    ".u", ".tmp", ".?", ".?", ".?", ".?", ".?"};
constexpr char kComponentNames[] = "xyzw";
// The names of predicates, by access mode and code.
constexpr const char* kPredicateNames[2][16] = {
    {"", "", ".anyv", ".allv", ".any2h", ".all2h", ".any4h", ".all4h", ".any8h", ".all8h",
        ".any16h", ".all16h", ".?", ".?", ".?", ".?"},
    {"", "", ".x", ".y", ".z", ".w", ".any4h", ".all4h", ".?", ".?", ".?", ".?", ".?", ".?", ".?",
        ".?"}};

// Strides are coded as powers of two with 0 set apart: codes 0, 1, 2, 3 and 4 give 0, 1, 2, 4 and
// 8.
constexpr uint32_t GetStride(uint32_t code) {
    return code ? 1u << (code - 1) : 0;
}

// Serves for a single instruction: `text_` is not cleared between calls of List.
class CLister {
public:
    CLister(const SWords& words, uint32_t generation) : words_(words), generation_(generation) {}

    std::string List();

private:
    void ListRegister(uint32_t file, uint32_t number);
    void ListDestination();
    void ListSource(uint32_t source);
    void ListThreeSources();
    void ListTargets(EOpcode code);
    void ListOptions();

    uint32_t Get(SField field) const { return words_[field]; }

    const SWords words_;
    const uint32_t generation_;
    std::ostringstream text_;
};

std::string CLister::List() {
    const SOpcode* opcode = FindOpcode(Get(field::kOpcode));
    const bool isThree = opcode && opcode->shape == EShape::ThreeSources;
    // Sub-registers are numbered through, two to a register, so f1.0 is 2. With three sources the
    // flag's fields lie in the second word, because the sources fill the third.
    const uint32_t flag =
        isThree ? Get(field::kThreeFlagRegister) * 2 + Get(field::kThreeFlagSubRegister)
                : Get(field::kFlagRegister) * 2 + Get(field::kFlagSubRegister);
    const auto listFlag = [&] { text_ << 'f' << flag / 2 << '.' << flag % 2; };

    if (Get(field::kPredicate)) {
        text_ << '(' << (Get(field::kPredicateInverse) ? '-' : '+');
        listFlag();
        // Code 1 is the plain flag and has no suffix, as in "(+f0.0)".
        text_ << kPredicateNames[Get(field::kIsAlign16)][Get(field::kPredicate)] << ") ";
    }
    if (opcode) {
        text_ << opcode->name;
    } else {
        text_ << "opcode " << Get(field::kOpcode);
    }
    const uint32_t function = Get(field::kCondition);
    // Here the field is no condition, so its number is shown as it is. Otherwise a condition of 1
    // on flag 0 gives ".z.f0.0".
    if (opcode && (opcode->shape == EShape::Send || opcode->code == EOpcode::Math)) {
        text_ << ' ' << function;
    } else if (function) {
        text_ << kConditionNames[function] << '.';
        listFlag();
    }
    text_ << (Get(field::kSaturate) ? ".sat" : "") << " (" << (1u << Get(field::kExecutionSize))
          << ')';

    // Without a shape nobody can tell which operand fields hold. The stream may stay hexadecimal,
    // as nothing is written after the words.
    if (!opcode) {
        text_ << std::hex;
        for (uint32_t word : words_.word) {
            text_ << ' ' << std::setw(8) << std::setfill('0') << word;
        }
        return text_.str();
    }
    switch (opcode->shape) {
    case EShape::Nothing:
        break;
    case EShape::ThreeSources:
        ListThreeSources();
        break;
    case EShape::Branch:
        ListTargets(opcode->code);
        break;
    case EShape::Wait:
        ListDestination();
        break;
    case EShape::Send:
        ListDestination();
        ListSource(0);
        ListSource(1);
        break;
    case EShape::Compute:
        ListDestination();
        // ListSource can read sources 0 and 1 only, since the fields it uses exist for no others.
        for (uint32_t source = 0; source < opcode->sourceCount; ++source) {
            ListSource(source);
        }
        break;
    }
    ListOptions();
    return text_.str();
}

void CLister::ListRegister(uint32_t file, uint32_t number) {
    constexpr const char* kNames[] = {"null", "a", "acc", "f", "ce", "?", "sp", "sr", "cr", "n",
        "ip", "tdr", "tm", "?", "?", "?"};
    if (EFile(file) == EFile::Architecture) {
        // The upper four bits of the number choose the kind of register and the lower four count
        // within it: 33 is "acc1". Number 0 is the null register and is written without a count.
        text_ << kNames[number / 16];
        if (number) {
            text_ << number % 16;
        }
    } else {
        text_ << (EFile(file) == EFile::Message ? 'm' : 'r') << number;
    }
}

void CLister::ListDestination() {
    const uint32_t type = Get(field::kDestinationType);
    text_ << ' ';
    if (Get(field::kDestinationIsIndirect)) {
        text_ << "r[a0." << Get(field::kDestinationAddress) << " + "
              << Get(field::kDestinationAddressOffset) << ']';
    } else {
        ListRegister(Get(field::kDestinationFile), Get(field::kDestinationRegister));
        // The place is in bytes and is shown in elements of the type: byte 8 of an ":f" operand
        // gives ".2". With Align16 only the half of the register can be chosen, so the place is 0
        // or 16.
        const uint32_t begin = Get(field::kIsAlign16) ? Get(field::kDestinationHalf) * 16
                                                      : Get(field::kDestinationSubRegister);
        text_ << '.' << begin / GetSize(EType(type));
    }
    if (Get(field::kIsAlign16)) {
        text_ << '.';
        // Bit 0 of the mask is x, so a mask of 5 gives "xz".
        for (uint32_t component = 0; component < 4; ++component) {
            if (Get(field::kWriteMask) >> component & 1) {
                text_ << kComponentNames[component];
            }
        }
    } else {
        text_ << '<' << GetStride(Get(field::kDestinationStride)) << '>';
    }
    text_ << kTypeNames[type];
}

void CLister::ListSource(uint32_t source) {
    const uint32_t type = Get(field::SourceType(source));
    text_ << "  ";
    // The value always comes from the last word, whichever source is immediate. Modifiers and
    // region are left out, as they do not apply to it, and std::dec keeps later numbers decimal.
    if (EFile(Get(field::SourceFile(source))) == EFile::Immediate) {
        text_ << "0x" << std::hex << Get(field::kImmediate) << std::dec
              << kImmediateTypeNames[type];
        return;
    }
    text_ << (Get(field::SourceNegate(source)) ? "-" : "")
          << (Get(field::SourceAbsolute(source)) ? "(abs)" : "");
    if (Get(field::SourceIsIndirect(source))) {
        text_ << "r[a0." << Get(field::SourceAddress(source)) << " + "
              << Get(field::SourceAddressOffset(source)) << ']';
    } else {
        ListRegister(Get(field::SourceFile(source)), Get(field::SourceRegister(source)));
        const uint32_t begin = Get(field::kIsAlign16) ? Get(field::SourceHalf(source)) * 16
                                                      : Get(field::SourceSubRegister(source));
        text_ << '.' << begin / GetSize(EType(type));
    }
    const uint32_t vertical = Get(field::SourceVerticalStride(source));
    text_ << '<';
    // Code 15 is no power of two and gets a word of its own; GetStride would make 16384 of it.
    if (vertical == 15) {
        text_ << "each";
    } else {
        text_ << GetStride(vertical);
    }
    // The swizzle lies over the bits of width and horizontal stride, so the full region is shown
    // for Align1 only. There the codes 4, 3 and 1 give "<8;8,1>".
    if (Get(field::kIsAlign16)) {
        text_ << ">.";
        for (uint32_t component = 0; component < 4; ++component) {
            text_ << kComponentNames[Get(field::SourceSwizzle(source, component))];
        }
    } else {
        text_ << ';' << (1u << Get(field::SourceWidth(source))) << ','
              << GetStride(Get(field::SourceHorizontalStride(source))) << '>';
    }
    text_ << kTypeNames[type];
}

void CLister::ListThreeSources() {
    // On generation 6 the type fields are not read and operands are shown as ":f". The bit that
    // chooses a message register is looked at on that generation alone.
    const bool hasTypes = generation_ != kGeneration6;
    const auto listType = [&](SField type) {
        text_ << kThreeSourceTypeNames[hasTypes ? Get(type) : 0];
    };
    text_ << (!hasTypes && Get(field::kThreeToMessage) ? " m" : " r")
          << Get(field::kThreeDestinationRegister) << '.'
          << Get(field::kThreeDestinationSubRegister) << '.';
    for (uint32_t component = 0; component < 4; ++component) {
        if (Get(field::kThreeWriteMask) >> component & 1) {
            text_ << kComponentNames[component];
        }
    }
    listType(field::kThreeDestinationType);
    for (uint32_t source = 0; source < 3; ++source) {
        text_ << "  " << (Get(field::ThreeNegate(source)) ? "-" : "")
              << (Get(field::ThreeAbsolute(source)) ? "(abs)" : "") << 'r'
              << Get(field::ThreeRegister(source)) << '.' << Get(field::ThreeSubRegister(source));
        // A replicated source shows "<0>" in place of its swizzle.
        if (Get(field::ThreeReplicate(source))) {
            text_ << "<0>";
        } else {
            text_ << '.';
            for (uint32_t component = 0; component < 4; ++component) {
                text_ << kComponentNames[Get(field::ThreeSwizzle(source, component))];
            }
        }
        // One field holds the type of all three sources, so each shows the same.
        listType(field::kThreeSourceType);
    }
}

void CLister::ListTargets(EOpcode code) {
    const bool isStructured = code == EOpcode::If || code == EOpcode::Else ||
                              code == EOpcode::Endif || code == EOpcode::While ||
                              code == EOpcode::Case || code == EOpcode::Fork;
    // On generation 6 these branches have a single jump count, in the bits of the destination's
    // register. If they also have a condition, the two sources it compares are listed first.
    if (generation_ == kGeneration6 && isStructured) {
        if (Get(field::kCondition)) {
            ListSource(0);
            ListSource(1);
        }
        // The cast restores the sign that reading a field loses: 0xFFFC is a jump of -4, not
        // 65532.
        text_ << " to " << int16_t(Get(field::kJumpCount));
        return;
    }
    // The place to return to comes from a register, so there are no distances to show.
    if (code == EOpcode::Ret) {
        ListSource(0);
        return;
    }
    if (code == EOpcode::Call) {
        ListDestination();
    }
    text_ << " to " << int16_t(Get(field::kNearTarget)) << ", " << int16_t(Get(field::kFarTarget));
}

void CLister::ListOptions() {
    // Quarters are coded from 0 but shown from 1. The nibble is left out on generation 6.
    text_ << " {Q" << Get(field::kQuarter) + 1;
    if (generation_ != kGeneration6 && Get(field::kNibble)) {
        text_ << " second nibble";
    }
    text_ << (Get(field::kIgnoresMask) ? " NoMask" : "")
          << (Get(field::kWritesAccumulator) ? " AccWrEn" : "")
          << (Get(field::kIsCompact) ? " Compacted" : "") << '}';
}

} // namespace

std::string ListInstruction(const SWords& words, uint32_t generation) {
    return CLister(words, generation).List();
}

} // namespace eu
