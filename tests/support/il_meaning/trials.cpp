/*
 * Turns an opcode's meaning into instructions in text form, with register contents and expected
 * results, and later judges what running them gave. MakeTrials makes one trial for each operand
 * form and picks its suffix. A CTrialWriter then chooses the operands, spells the instruction and
 * draws the items, working back from the values the instruction should see to what the registers
 * must hold. The trials of one call share a generator seeded with the seed and the opcode, so they
 * can be repeated, and one more or one fewer draw changes everything drawn after it.
 * STrial::FindFault compares found registers with an item and describes the first difference.
 */
#include "support/il_meaning/trials.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <random>
#include <span>
#include <sstream>

#include "support/il_text/opcode_names.h"

namespace il_meaning {

namespace {

using Dovr3D::EComparison;
using Dovr3D::EShaderOpcode;
using Dovr3D::ESourceDataType;
using enum EDomain;
using CDoubles = std::array<double, 2>;
using CSwizzle = std::array<uint32_t, 4>;

// Also the sign of a double when applied to its high word.
constexpr uint32_t kSign = 0x80000000;
// SpellInstruction writes this register out as r6, so the two must change together.
constexpr uint32_t kPredicateSource = 6;

// Flags that can be combined. With kInPlace the first source is the register of the first
// destination, which shows whether a component is overwritten before it is read.
enum EForm : uint32_t {
    kMasks = 1,
    kModifiers = 2,
    kPredicate = 4,
    kLastImmediate = 8,
    kAllImmediates = 16,
    kInPlace = 32,
};
// First the plain form, then the variations one by one, then combinations. MakeTrials makes a
// trial for each entry.
constexpr uint32_t kForms[] = {0, kMasks, kModifiers, kPredicate, kLastImmediate, kAllImmediates,
    kInPlace | kMasks, kMasks | kModifiers | kPredicate | kInPlace};

// This test and the next rely on the order of EDomain: the float sets come first, up to Natural,
// and the double sets last. Half is not among the floats, as its values are integer words.
bool HoldsFloats(EDomain domain) {
    return domain <= Natural;
}
bool HoldsDoubles(EDomain domain) {
    return domain >= Double;
}
bool IsOfDoubles(EResult result) {
    return result == EResult::BitsOfDoubles || result == EResult::FloatsOfDoubles;
}

// Hexadecimal keeps the exact bits, in immediates as well as in messages.
std::string Spell(const CVector& vector) {
    std::ostringstream out;
    out << std::hex;
    for (uint32_t c = 0; c < 4; ++c)
        out << (c ? ", 0x" : "(0x") << vector[c];
    return out.str() + ")";
}

// Appends each letter once or not at all, so mask 5 becomes .xz.
std::string SpellMask(uint32_t mask) {
    std::string text = ".";
    for (uint32_t c = 0; c < 4; ++c)
        text.append(mask >> c & 1, "xyzw"[c]);
    return text;
}

std::string SpellSwizzle(const CSwizzle& swizzle) {
    std::string text = ".";
    for (const uint32_t selector : swizzle)
        text += "xyzw"[selector];
    return text;
}

// Writes a single trial: ChooseOperands appends to sources_, so a second call of Write on the same
// writer would add operands to the old ones.
class CTrialWriter {
public:
    CTrialWriter(const SMeaning& meaning, uint32_t form, std::mt19937& random)
        : meaning_(meaning), info_(Dovr3D::GetOpcodeInfo(meaning.opcode)), form_(form),
          random_(random) {}

    // The operands come first, because the text and the items both depend on them. One text serves
    // all items, which differ in their register contents.
    STrial Write(SArguments arguments, const std::string& suffix, uint32_t itemCount) {
        ChooseOperands();
        STrial trial = {&meaning_, SpellInstruction(suffix), {}};
        while (trial.items.size() < itemCount)
            trial.items.push_back(MakeItem(arguments));
        return trial;
    }

private:
    struct SSource {
        EDomain domain = Float;
        uint32_t reg = 0;
        CSwizzle swizzle = {0, 1, 2, 3};
        bool isNegated = false;
        bool isAbsolute = false;
        bool isImmediate = false;
        // Part of the text, so it is drawn once and stays the same for all items.
        CVector immediate{};
    };

    uint32_t Below(size_t count) { return static_cast<uint32_t>(random_() % count); }
    template <class T>
    T Pick(std::initializer_list<T> values) {
        return values.begin()[Below(values.size())];
    }

    // Few values each, so that equal ones meet.
    uint32_t Draw(EDomain domain) {
        // Sets the sign bit half of the time, so a drawn 0 can also become -0.
        const auto withSign = [&](float value) {
            return std::bit_cast<uint32_t>(value) | Below(2) << 31;
        };
        switch (domain) {
        case Float:
            return Below(6) ? withSign(Pick({0.1f, 0.5f, 1.0f, 1.5f, 2.5f, 3.7f})) : 0;
        case Positive:
        case NonZero:
            // The sign is drawn for Positive too and then cleared.
            return withSign(Pick({0.03f, 0.5f, 1.0f, 2.0f, 7.3f})) &
                   (domain == Positive ? ~kSign : ~0u);
        case Unit:
            return withSign(Pick({0.0f, 0.1f, 0.5f, 0.7f, 0.95f, 1.0f}));
        case Angle:
            return withSign(Pick({0.0f, 0.0001f, 0.5f, 1.0f, 2.2f, 3.1f}));
        case Whole:
        case Natural:
            return withSign(Pick({0.0f, 0.9f, 1.0f, 2.5f, 100.7f})) &
                   (domain == Natural ? ~kSign : ~0u);
        case Half:
            return Pick({0u, 1u, 0x3FFu, 0x400u, 0x3C00u, 0x3555u, 0x7BFFu}) | Below(2) << 15;
        case Integer:
            return Pick({0u, 1u, 4u, 8u, 30u, 0x7FFFFFFFu, 0x80000001u, 0xFFFFFFFFu, 0xFFFFFFF9u,
                0x12345F78u, 0xC0DE8091u});
        case Divisor:
            return Pick({2u, 7u, 0x10001u, 0x7FFFFFFFu, 0xFFFFFFFDu});
        case Small:
            return Pick({0u, 1u, 7u, 100u, 127u});
        case SmallDivisor:
            return Pick({1u, 3u, 100u});
        case Bytes:
            return Pick({0u, 0xFF00FF01u, 0x00107F00u, 0x80FF2033u});
        // Conditions, which are 0 half of the time.
        default:
            return Pick({0u, 0u, 1u, 0x3F800000u});
        }
    }
    double DrawDouble(EDomain domain) {
        if (domain == NaturalDouble)
            return Pick({0.0, 0.9, 1.0, 1.0 / 3, 2000000000.5});
        // 1.9999999999999998 has every fraction bit set, and the large and small powers of ten lie
        // outside the range of float, so a detour through float would show.
        return Pick({1.0, 3.0, 0.1, 1.9999999999999998, 1.234567890123e100, 7.7e-120}) *
               Pick({1.0, -1.0});
    }
    CVector DrawVector(EDomain domain) {
        if (HoldsDoubles(domain))
            return std::bit_cast<CVector>(CDoubles{DrawDouble(domain), DrawDouble(domain)});
        return {Draw(domain), Draw(domain), Draw(domain), Draw(domain)};
    }

    // Decides whether a source may be negated or made absolute. The type the opcode gives it must
    // agree with the domain, because Negate goes by the domain: it flips a sign bit for floats and
    // doubles and takes the two's complement otherwise.
    bool TakesModifiers(uint32_t source, EDomain domain) const {
        const ESourceDataType type = Dovr3D::GetSourceDataType(meaning_.opcode, source);
        const bool isCarry = meaning_.opcode == EShaderOpcode::AddCarry ||
                             meaning_.opcode == EShaderOpcode::SubtractBorrow ||
                             meaning_.opcode == EShaderOpcode::FirstBitLow;
        if (type == ESourceDataType::Signed)
            return !isCarry;
        return (type == ESourceDataType::Float && HoldsFloats(domain)) ||
               (type == ESourceDataType::Double && HoldsDoubles(domain));
    }

    void ChooseOperands() {
        for (uint32_t i = 0; i < info_.sourceCount; ++i) {
            SSource& source = sources_.emplace_back();
            source.domain = meaning_.domains[std::min<size_t>(i, meaning_.domains.size() - 1)];
            source.reg = i == 0 && form_ & kInPlace ? kFirstResult : i;
            source.isImmediate =
                form_ & kAllImmediates || (form_ & kLastImmediate && i + 1 == info_.sourceCount);
            // Drawn for register sources too, where it is not used.
            source.immediate = DrawVector(source.domain);
            // The two families read different components of these, unless all are the same.
            if (meaning_.opcode == EShaderOpcode::ComponentMove ||
                meaning_.opcode == EShaderOpcode::SineCosineVector) {
                source.swizzle.fill(Below(4));
                source.immediate.fill(source.immediate[0]);
            } else if (form_ & kMasks && HoldsDoubles(source.domain)) {
                // Doubles move as pairs of words, so the swizzle is xyxy, xyzw, zwxy or zwzw.
                const uint32_t first = 2 * Below(2), second = 2 * Below(2);
                source.swizzle = {first, first + 1, second, second + 1};
            } else if (form_ & kMasks) {
                source.swizzle = {Below(4), Below(4), Below(4), Below(4)};
            }
            if (form_ & kModifiers && TakesModifiers(i, source.domain)) {
                // One or the other, never both: absolute in a third of the cases, negated in the
                // rest.
                source.isAbsolute = Below(3) == 0;
                source.isNegated = !source.isAbsolute;
            }
        }
        // A double needs both its words, hence xy or zw. One value per double goes to x, or to x
        // and y. Other masks run from 1 to 14, so with kMasks they are neither empty nor full.
        for (uint32_t& mask : masks_) {
            if (meaning_.result == EResult::Double)
                mask = form_ & kMasks ? Pick({0x3u, 0xCu}) : 0xF;
            else if (IsOfDoubles(meaning_.result))
                mask = form_ & kMasks ? 0x1 : 0x3;
            else
                mask = form_ & kMasks ? 1 + Below(14) : 0xF;
        }
        saturates_ = form_ & kModifiers &&
                     (meaning_.result == EResult::Float || meaning_.result == EResult::Double);
        if (form_ & kPredicate) {
            // With one component for all four, a double is written or kept as a whole. Otherwise
            // the swizzle stays xyzw and each component has its own condition.
            const bool isWhole = meaning_.result == EResult::Double || form_ & kMasks;
            const uint32_t component = Below(4);
            if (isWhole)
                predicate_.swizzle = {component, component, component, component};
            predicate_.isNegated = Below(2);
        }
    }

    std::string SpellInstruction(const std::string& suffix) const {
        std::string text;
        if (form_ & kPredicate) {
            // The first line sets each component of p0 where r6 is not 0, and the instruction on
            // the second line then depends on it.
            text = "isetp_ne p0, r6, 0\n(" + std::string(predicate_.isNegated, '!') + "p0" +
                   SpellSwizzle(predicate_.swizzle) + ") ";
        }
        text += Dovr3D::GetOpcodeName(meaning_.opcode) + suffix + (saturates_ ? "_sat" : "");
        for (uint32_t i = 0; i < info_.destinationCount; ++i)
            text += " r" + std::to_string(kFirstResult + i) + SpellMask(masks_[i]) + ",";
        for (const SSource& source : sources_) {
            const std::string bar(source.isAbsolute, '|');
            // Immediates are spelled without modifiers, and FillSource likewise returns them
            // unmodified.
            text += source.isImmediate
                        ? " " + Spell(source.immediate) + ","
                        : " " + std::string(source.isNegated, '-') + bar + "r" +
                              std::to_string(source.reg) + SpellSwizzle(source.swizzle) + bar + ",";
        }
        // Each operand ends with a comma, and the last one gives way to the end of the line.
        text.back() = '\n';
        return text;
    }

    static CVector Negate(CVector vector, EDomain domain, bool onlyNegative) {
        for (uint32_t c = 0; c < 4; ++c) {
            // Skips values that are not negative when an absolute value is wanted, and the low
            // words of doubles, which hold no sign.
            if ((onlyNegative && !(vector[c] & kSign)) || (HoldsDoubles(domain) && c % 2 == 0))
                continue;
            vector[c] =
                HoldsFloats(domain) || HoldsDoubles(domain) ? vector[c] ^ kSign : 0 - vector[c];
        }
        return vector;
    }

    // What the instruction sees lies in the source's domain, whatever the register must hold for
    // it.
    CVector FillSource(const SSource& source, CVector& reg) {
        if (source.isImmediate)
            return source.immediate;
        // Drawn as what the instruction should see. The register gets the opposite for either
        // modifier: to see 2 through a negation it holds -2. For an absolute value, a drawn -1.5
        // puts 1.5 into the register, and what is seen is corrected to 1.5 below.
        CVector seen = DrawVector(source.domain);
        reg = source.isNegated || source.isAbsolute ? Negate(seen, source.domain, false) : seen;
        if (source.isAbsolute)
            seen = Negate(seen, source.domain, true);
        CVector swizzled;
        // The modifiers are already applied to each value, so the swizzle merely moves them.
        for (uint32_t c = 0; c < 4; ++c)
            swizzled[c] = seen[source.swizzle[c]];
        return swizzled;
    }

    CVector Saturate(const CVector& vector) const {
        const auto clamp = [&]<class Array>(Array values) {
            // Written so that a NaN and -0 fail both tests and become 0.
            for (auto& value : values)
                value = value > 1 ? 1 : value > 0 ? value : 0;
            return std::bit_cast<CVector>(values);
        };
        return meaning_.result == EResult::Double
                   ? clamp(std::bit_cast<CDoubles>(vector))
                   : clamp(std::bit_cast<std::array<float, 4>>(vector));
    }

    // Overwrites the sources in arguments for each item, while the comparison and the zero test
    // stay as MakeTrials set them.
    STrial::SItem MakeItem(SArguments& arguments) {
        STrial::SItem item;
        // Every register gets known contents first, so a stray write to a result register can be
        // noticed.
        for (CVector& reg : item.registers)
            reg = DrawVector(Integer);
        item.registers[kPredicateSource] = DrawVector(Condition);
        for (size_t i = 0; i < sources_.size(); ++i)
            arguments.sources[i] = FillSource(sources_[i], item.registers[sources_[i].reg]);
        auto computed = meaning_.compute(arguments);
        if (saturates_)
            computed[0] = Saturate(computed[0]);

        for (uint32_t i = 0; i < kResultCount; ++i) {
            // Starts from the old contents, which masked or predicated components must keep. This
            // has to follow FillSource, which may have changed the register when working in place.
            item.results[i] = item.registers[kFirstResult + i];
            for (uint32_t c = 0; c < 4 && i < info_.destinationCount; ++c) {
                const bool isSet = item.registers[kPredicateSource][predicate_.swizzle[c]] != 0;
                // Skips components outside the mask, and those where the predicate fails: not set
                // when plain, or set when negated.
                if (!(masks_[i] >> c & 1) || (form_ & kPredicate && isSet == predicate_.isNegated))
                    continue;
                item.results[i][c] = computed[i][c];
                // Tells FindFault which components to judge by IsRight; the others must match bit
                // by bit.
                item.written[i] |= 1u << c;
            }
        }
        return item;
    }

    const SMeaning& meaning_;
    const Dovr3D::SOpcodeInfo& info_;
    const uint32_t form_;
    std::mt19937& random_;
    std::vector<SSource> sources_;
    std::array<uint32_t, kResultCount> masks_{};
    bool saturates_ = false;
    SSource predicate_;
};

bool IsRight(const SMeaning& meaning, const CVector& wanted, const CVector& found, uint32_t c) {
    switch (meaning.result) {
    case EResult::Byte:
        return uint8_t(wanted[c]) == uint8_t(found[c]);
    case EResult::Short:
        return uint16_t(wanted[c]) == uint16_t(found[c]);
    case EResult::Float:
    case EResult::FloatsOfDoubles: {
        const double value = std::bit_cast<float>(wanted[c]);
        // With a tolerance of 1e-5, a wanted 0.5 may be off by 1e-5 and a wanted 100 by 1e-3.
        return std::abs(value - std::bit_cast<float>(found[c])) <=
               meaning.tolerance * std::max(1.0, std::abs(value));
    }
    case EResult::Double: {
        // Both words of a pair lead to the same double, so it is judged as a whole for either
        // component.
        const double value = std::bit_cast<CDoubles>(wanted)[c / 2];
        const double other = std::bit_cast<CDoubles>(found)[c / 2];
        // The test for equality comes first because the difference of two equal infinities is a
        // NaN.
        return value == other || std::abs(value - other) <= meaning.tolerance * std::abs(value);
    }
    default:
        return wanted[c] == found[c];
    }
}

} // namespace

// Returns an empty string when both registers are right. An item number out of range throws, as
// at() checks it.
std::string STrial::FindFault(size_t number, const CVector& first, const CVector& second) const {
    const SItem& item = items.at(number);
    const CVector found[] = {first, second};
    for (uint32_t i = 0; i < kResultCount; ++i) {
        for (uint32_t c = 0; c < 4; ++c) {
            if (item.written[i] >> c & 1 ? IsRight(*meaning, item.results[i], found[i], c)
                                         : item.results[i][c] == found[i][c])
                continue;
            std::string fault = text + "r" + std::to_string(kFirstResult + i) + " is " +
                                Spell(found[i]) + ", not " + Spell(item.results[i]) + ", from";
            // These are the contents before the instruction ran, enough to repeat the case by
            // hand.
            for (uint32_t reg = 0; reg < kRegisterCount; ++reg)
                fault += "\n  r" + std::to_string(reg) + " = " + Spell(item.registers[reg]);
            return fault;
        }
    }
    return {};
}

std::vector<STrial> MakeTrials(const SMeaning& meaning, uint32_t itemCount, uint32_t seed) {
    struct SVariant {
        const char* suffix;
        EComparison comparison;
        bool testsForZero;
    };
    // The spans below pick from this table by position: no suffix, the two zero tests, then the
    // comparisons. The last two are the ones SetDoubleCompare is not tried with.
    static constexpr SVariant kVariants[] = {{"", EComparison::None, false},
        {"_z", EComparison::None, true}, {"_nz", EComparison::None, false},
        {"_eq", EComparison::Equal, false}, {"_ge", EComparison::GreaterEqual, false},
        {"_lt", EComparison::Less, false}, {"_ne", EComparison::NotEqual, false},
        {"_gt", EComparison::Greater, false}, {"_le", EComparison::LessEqual, false}};
    const std::span all(kVariants);
    std::span<const SVariant> variants = all.first(1);
    if (Dovr3D::HasTestSelector(meaning.opcode))
        variants = all.subspan(1, 2);
    else if (Dovr3D::HasComparisonFunction(meaning.opcode))
        variants = all.subspan(3);
    else if (meaning.opcode == EShaderOpcode::SetDoubleCompare)
        variants = all.subspan(3, 4);

    std::mt19937 random(seed * Dovr3D::kShaderOpcodeSpace + static_cast<uint32_t>(meaning.opcode));
    std::vector<STrial> trials;
    for (const uint32_t form : kForms) {
        // Takes the variants in turn, and there are at least as many forms as variants, so one
        // call tries each of them. The seed shifts the start, so other seeds pair them with other
        // forms: among six comparisons the plain form gets _eq with seed 0 and _ge with seed 1.
        const SVariant& variant = variants[(seed + trials.size()) % variants.size()];
        // A new writer for each form, but the same generator, so the draws carry on from the trial
        // before.
        trials.push_back(
            CTrialWriter(meaning, form, random)
                .Write({.comparison = variant.comparison, .testsForZero = variant.testsForZero},
                    variant.suffix, itemCount));
    }
    return trials;
}

} // namespace il_meaning
