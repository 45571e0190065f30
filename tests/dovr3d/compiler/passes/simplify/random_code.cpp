/*
 * Makes random kernels out of a seed and cuts failing ones down to the lines that matter. CWriter
 * appends text, part by part, until the register budget is used, then lists the latest values in
 * USEREG lines for comparison. The parts share lists of readable values and flags: a part picks
 * operands there, takes new registers and may add its result, marked with its kind and the
 * components it has. The kind keeps values that a pass may compute differently out of exact
 * arithmetic. Shrink works on finished lines and knows nothing of how they were written.
 */
#include "dovr3d/compiler/passes/simplify/random_code.h"

#include <algorithm>
#include <bit>
#include <random>
#include <span>

namespace Dovr3D {

namespace {

// Registers 2 to 15 hold the inputs; what the writer computes starts here.
constexpr uint32_t kFirstRegister = 16;
constexpr uint32_t kLastRegister = 84; // the passes take some more
constexpr char kComponents[] = "xyzw";
constexpr uint32_t kAll = 0xF;

std::string Number(uint32_t number) {
    return std::to_string(number);
}

// Bit 0 is x, so a mask of 5 gives xz. GetMask goes the other way.
std::string Letters(uint32_t mask) {
    std::string letters;
    for (uint32_t i = 0; i < 4; ++i) {
        if (mask >> i & 1)
            letters += kComponents[i];
    }
    return letters;
}

// What the writer may do with a value.
enum class EValue {
    Bits,     // anything
    Positive, // a float around 1
    Result,   // of a comparison: all ones or nothing
    Rounded,  // a float that the passes may have computed in another way
};

// Of a value that is the one here and the other there.
EValue Merge(EValue one, EValue other) {
    // One Rounded side makes the whole Rounded; two different exact kinds have nothing in common
    // but Bits.
    const bool isRounded = one == EValue::Rounded || other == EValue::Rounded;
    return one == other ? one : isRounded ? EValue::Rounded : EValue::Bits;
}

struct SValue {
    uint32_t reg = 0;
    EValue kind = EValue::Bits;
    uint32_t components = kAll; // that it has
};

// One writer makes one kernel. A single generator feeds the choices, so one draw more or less
// changes what follows for a given seed.
class CWriter {
public:
    CWriter(uint32_t seed, const lir_text::SSetup& setup)
        : random_(seed), setup_(setup), isVector_(setup.isChannelParallel),
          size_(setup.simdWidth / 8), nextRegister_(kFirstRegister) {
        // As ssa_run.cpp fills them.
        for (uint32_t reg = 2; reg + size_ <= kFirstRegister; reg += size_)
            values_.push_back({reg, reg % 3 == 1 || size_ > 1 ? EValue::Bits : EValue::Positive});
    }

    CLines Write() {
        // Predicates and selects pick from flags_, which must not be empty by then.
        WriteFlag();
        while (nextRegister_ < kLastRegister)
            WritePart(0);
        const size_t first = values_.size() - std::min<size_t>(values_.size(), 14);
        for (size_t i = first; i < values_.size(); ++i)
            Show(values_[i]);
        return std::move(lines_);
    }

private:
    // ---- Chance

    uint32_t Pick(uint32_t count) { return random_() % count; }
    // True once in oneIn draws on average. The count given to Pick is a divisor and must not be 0.
    bool Happens(uint32_t oneIn) { return Pick(oneIn) == 0; }
    template <class... Texts>
    std::string OneOf(Texts... texts) {
        // A text given twice is twice as likely, which is how callers set weights.
        const char* const all[] = {texts...};
        return all[Pick(sizeof...(texts))];
    }

    // ---- Registers

    uint32_t Take() {
        // A value takes one register at 8 wide and two at 16. Numbers are not handed out twice, so
        // a register has one definition at most, and flags draw from the same numbers.
        const uint32_t reg = nextRegister_;
        nextRegister_ += size_;
        return reg;
    }
    // Rather one of the last: chains are what the passes look for.
    const SValue& PickValue(const std::vector<SValue>& values) {
        // With 10 values, two picks in three fall on indices 6 to 9 and the third on the whole
        // list.
        const auto count = static_cast<uint32_t>(values.size());
        const uint32_t recent = std::min(count, 4u);
        return values[count - 1 - Pick(Happens(3) ? count : recent)];
    }
    SValue PickValue(EValue kind) {
        // Random attempts favour recent values; the scan after them finds the oldest one that
        // fits. If there is none, the first input comes back whatever its kind, so the kind asked
        // for is not guaranteed.
        for (uint32_t attempt = 0; attempt < 30; ++attempt) {
            const SValue& value = PickValue(values_);
            if (value.kind == kind && value.components == kAll)
                return value;
        }
        for (const SValue& value : values_) {
            if (value.kind == kind && value.components == kAll)
                return value;
        }
        return values_[0];
    }
    // That other arithmetic may read.
    SValue PickExact() {
        // Ends because the inputs are not Rounded and stay in values_. The value returned may
        // still lack components.
        while (true) {
            const SValue& value = PickValue(values_);
            if (value.kind != EValue::Rounded)
                return value;
        }
    }

    // ---- Text

    void Add(std::string line) { lines_.push_back(std::move(line)); }

    // A swizzle of components that the value has, for those of the mask.
    std::string Swizzle(const SValue& value, uint32_t mask) {
        if (!isVector_)
            return {};
        // Without a swizzle the components of the mask are read as they stand, so the value must
        // have them all. Otherwise letters are drawn until they name existing ones: a value with
        // xz can give .zxxz but no y. A value without components would keep the loop going for
        // ever, so none may enter values_.
        const bool isPlain = !(mask & ~value.components) && Happens(2);
        if (isPlain)
            return {};
        std::string letters = ".";
        for (uint32_t i = 0; i < 4; ++i) {
            uint32_t component = Pick(4);
            while (!(value.components >> component & 1))
                component = Pick(4);
            letters += kComponents[component];
        }
        return letters;
    }
    std::string Modify(const std::string& text) {
        switch (Pick(6)) {
        case 0:
            return "-" + text;
        case 1:
            return "|" + text + "|";
        case 2:
            return "-|" + text + "|";
        default:
            return text;
        }
    }
    std::string Read(const SValue& value, uint32_t mask, bool isFloat) {
        std::string text = "r" + Number(value.reg) + Swizzle(value, mask);
        // One read in twelve takes a single element of an input instead, from an even register
        // between 2 and 12, where a value starts at either width.
        if (!isVector_ && Happens(12))
            text = "r" + Number(2 + 2 * Pick(6)) + "[" + Number(Pick(8)) + "]";
        return isFloat ? Modify(text) : text;
    }
    std::string ReadExact(uint32_t mask, bool isFloat) { return Read(PickExact(), mask, isFloat); }
    std::string Flag() {
        const uint32_t flag = PickFlag();
        return (Happens(2) ? "!f" : "f") + Number(flag);
    }
    uint32_t PickFlag() {
        return flags_[flags_.size() - 1 - Pick(std::min<uint32_t>(3, flags_.size()))];
    }

    // ---- Instructions

    struct SResult {
        std::string text;
        SValue value;
        // What the channels or components that are not written keep; it goes after the operation
        // and is empty if nothing is kept.
        std::string old;
    };
    // A destination, in part of its components or under a predicate, with what it keeps.
    SResult MakeResult(EValue kind, bool canBePartial = true) {
        // The register is taken here but enters values_ in Finish, so operands picked in between
        // can't read the result itself.
        SResult result;
        result.value = {.reg = Take(), .kind = kind};
        result.text = "r" + Number(result.value.reg);
        if (!canBePartial)
            return result;
        if (isVector_ && Happens(2)) {
            // From 1 to 14: at least one component and not all four.
            const uint32_t mask = 1 + Pick(kAll - 1);
            result.value.components = mask;
            result.text += "." + Letters(mask);
            // One time in four the other components stay without a value, and later reads have to
            // avoid them.
            if (!Happens(4))
                Keep(result, PickValue(values_), kAll & ~mask);
        } else if (Happens(10)) {
            const SValue old = PickValue(values_);
            // A predicated write needs a whole, exact old value for the channels that are off;
            // otherwise the result stays unpredicated.
            if (old.components != kAll || old.kind == EValue::Rounded)
                return result;
            result.text = "(" + Flag() + ") " + result.text;
            result.old = " | r" + Number(old.reg);
            result.value.kind = Merge(kind, old.kind);
        }
        return result;
    }
    void Keep(SResult& result, const SValue& old, uint32_t mask) {
        // Narrowed to what the old value has, and at times further at random. Writing x over a
        // value with xy can keep y, so the result has xy and neither z nor w.
        mask &= old.components;
        if (Happens(3))
            mask &= Pick(16);
        if (!mask)
            return;
        result.old = " | r" + Number(old.reg) + "." + Letters(mask);
        result.value.kind = Merge(result.value.kind, old.kind);
        result.value.components |= mask;
    }
    uint32_t GetWritten(const SResult& result) const {
        // Read back from the text, because value.components counts kept components too. r40.xz
        // gives 5; without a dot, as after a predicate, the whole register is written.
        return isVector_ && result.text.find('.') != std::string::npos
                   ? GetMask(result.text.substr(result.text.find('.') + 1))
                   : kAll;
    }
    static uint32_t GetMask(const std::string& letters) {
        uint32_t mask = 0;
        for (const char letter : letters)
            mask |= 1u << std::string(kComponents).find(letter);
        return mask;
    }
    void Finish(const SResult& result, const std::string& operation) {
        Add(result.text + " = " + operation + result.old);
        values_.push_back(result.value);
    }
    std::string Saturation() { return Happens(6) ? "_sat" : ""; }

    void WriteMove() {
        const SValue source = PickValue(values_);
        SResult result = MakeResult(source.kind);
        const uint32_t mask = GetWritten(result);
        std::string text = "r" + Number(source.reg) + Swizzle(source, mask);
        std::string saturation = Saturation();
        // Positive survives only a move without modifier and clamp. Otherwise the kind falls to
        // Bits, except that Rounded stays Rounded.
        if (source.kind != EValue::Positive || Happens(2)) {
            text = Modify(text);
            if (result.value.kind != EValue::Rounded)
                result.value.kind = EValue::Bits;
        } else {
            saturation.clear();
        }
        Finish(result, "FMOV" + saturation + " " + text);
    }

    void WriteFloat() {
        SResult result = MakeResult(EValue::Bits);
        const uint32_t mask = GetWritten(result);
        const std::string first = ReadExact(mask, true);
        const std::string second = Happens(6) ? OneOf("0.5", "2.0", "-3.0") : ReadExact(mask, true);
        // The repeats make three operations in seven additions and two in seven products.
        Finish(result, OneOf("FADD", "FADD", "FADD", "FMUL", "FMUL", "FMAX", "FMIN") +
                           Saturation() + " " + first + ", " + second);
    }
    void WriteInteger() {
        SResult result = MakeResult(EValue::Bits);
        const uint32_t mask = GetWritten(result);
        const std::string first = ReadExact(mask, false);
        const std::string second = Happens(3) ? Number(Pick(5)) : ReadExact(mask, false);
        Finish(result, OneOf("IADD", "AND", "OR", "XOR") + " " + first + ", " + second);
    }
    void WriteSelect() {
        SResult result = MakeResult(EValue::Bits, false);
        const std::string flag = Flag();
        const std::string first = ReadExact(kAll, true);
        const std::string second = Happens(4) ? "0.0" : ReadExact(kAll, true);
        Finish(result, "FSEL " + flag + ", " + first + ", " + second);
    }
    void WriteConstant() {
        SResult result = MakeResult(EValue::Bits, false);
        Finish(result, "MOV_I " + OneOf("0", "1.0", "2.5", "7"));
    }
    void WriteCopy() {
        const SValue source = PickValue(values_);
        SResult result = MakeResult(source.kind, false);
        // COPYREG takes the register as it is, so the copy lacks the same components as its
        // source.
        result.value.components = source.components;
        Finish(result, "COPYREG r" + Number(source.reg));
    }
    void WriteReplicate() {
        SResult result = MakeResult(EValue::Bits, false);
        // Vectors start at elements 0 and 4 of a register, so those are the choices in vector
        // mode; otherwise it is one of eight.
        const std::string element = Number(isVector_ ? 4 * Pick(2) : Pick(8));
        Finish(result,
            OneOf("REPLICATECOMPONENT", isVector_ ? "REPLICATEVECTOR" : "REPLICATECOMPONENT") +
                " r" + Number(2 + 2 * Pick(6)) + "[" + element + "]");
    }
    void WriteFlag() {
        const uint32_t flag = Take();
        std::string text = "f" + Number(flag);
        const bool hasResult = Happens(2);
        const SValue result = {.reg = hasResult ? Take() : 0, .kind = EValue::Result};
        if (hasResult)
            text += ", r" + Number(result.reg);
        const bool isFloat = Happens(2);
        const std::string comparison = OneOf("_lt", "_ge", "_ne", "_eq", "_gt", "_le");
        const std::string first = ReadExact(kAll, isFloat);
        const std::string second = Happens(3) ? OneOf("0", "1.0", "3") : ReadExact(kAll, isFloat);
        Add(text + " = " + (isFloat ? OneOf("FCMP", "FCMP", "FCMPN") : OneOf("ICMP", "UCMP")) +
            comparison + " " + first + ", " + second);
        flags_.push_back(flag);
        if (hasResult)
            values_.push_back(result);
    }

    // ---- What a pass knows as a whole, complete or with one thing out of place

    // Flags that say again what a result says.
    void WriteTest() {
        const SValue result = PickValue(EValue::Result);
        if (result.kind != EValue::Result)
            return WriteFlag();
        std::string tested = "r" + Number(result.reg);
        // AND with 1 or 1.0 turns all ones into that constant and leaves 0 as it is, so _ne 0
        // still repeats the flag and _eq inverts it. AND with 0 is the piece out of place: the
        // test no longer depends on the result.
        if (Happens(2)) {
            const uint32_t reg = Take();
            Add("r" + Number(reg) + " = AND " + tested + ", " + OneOf("1", "1.0", "0"));
            tested = "r" + Number(reg);
        }
        const uint32_t flag = Take();
        Add("f" + Number(flag) + " = " + OneOf("ICMP", "UCMP", "FCMP") +
            OneOf("_ne", "_ne", "_eq") + " " + tested + ", 0");
        flags_.push_back(flag);
    }
    void WriteChosenConstant() {
        // A flag chooses between two constants and the choice is compared with another, so the new
        // flag follows from the old. With 1.0 against 0, _ne 0 gives the choosing flag back; with
        // 2.0 against 1.0 it is set either way.
        const uint32_t constant = Take(), chosen = Take(), flag = Take();
        Add("r" + Number(constant) + " = MOV_I" + Saturation() + " " + OneOf("0", "1.0", "2.0"));
        Add("r" + Number(chosen) + " = " + OneOf("FSEL", "ISEL") + Saturation() + " " + Flag() +
            ", " + (Happens(8) ? "-r" : "r") + Number(constant) + ", " +
            OneOf("0", "1.0", "0x80000000"));
        Add("f" + Number(flag) + " = " + OneOf("FCMP", "ICMP") + OneOf("_ne", "_eq", "_lt") + " r" +
            Number(chosen) + ", " + OneOf("0", "1.0"));
        flags_.push_back(flag);
    }
    void WriteDiscard() {
        const uint32_t flag = Take(), result = Take(), constant = Take();
        const bool isFloat = Happens(2);
        const SValue value = PickValue(isFloat ? EValue::Positive : EValue::Bits);
        // FCMP is written only if a Positive value was found; arbitrary bits can be a NaN, for
        // which neither _lt nor _ge holds.
        const bool hasPositive = value.kind == EValue::Positive;
        const std::string type = isFloat && hasPositive ? "FCMP" : OneOf("ICMP", "UCMP");
        const std::string read = (Happens(4) && type == "FCMP" ? "-r" : "r") + Number(value.reg);
        Add("r" + Number(constant) + " = MOV_I " + OneOf("1.0", "2.0"));
        const std::string operands =
            Happens(2) ? read + ", r" + Number(constant) : "r" + Number(constant) + ", " + read;
        // The result does not enter values_, so the discard below is its only reader.
        Add("f" + Number(flag) + ", r" + Number(result) + " = " + type +
            OneOf("_lt", "_ge", "_gt", "_le") + " " + operands);
        const uint32_t work = Take(), mask = Take();
        Add("f" + Number(work) + ", r" + Number(mask) + " = DISCARD_" + type + OneOf("_ne", "_eq") +
            " r" + Number(result) + ", 0, r1");
        Add("USEREG_w8 r" + Number(mask));
    }
    void WritePower() {
        const SValue base = PickValue(EValue::Positive);
        const SValue exponent = PickValue(EValue::Positive);
        // PickValue may have fallen back on a value of another kind, and then a move is written
        // instead.
        if (base.kind != EValue::Positive || exponent.kind != EValue::Positive)
            return WriteMove();
        // These steps stay out of values_, so no later part reads them and keeps the pass from
        // joining them into FPOW.
        const uint32_t logarithm = Take(), product = Take();
        // Functions of generation 6 read components in their order.
        const bool isPlain = !isVector_ || setup_.generation == kGeneration6;
        const auto read = [&](uint32_t reg) {
            return "r" + Number(reg) + (isPlain ? "" : OneOf("", ".yxwz", ".wzzx", ".xxxx"));
        };
        Add("r" + Number(logarithm) + " = FLOG2 " +
            (Happens(8) ? "|" + read(base.reg) + "|" : read(base.reg)));
        // A constant or a modified exponent makes the pass move it into a register ahead of FPOW.
        const std::string power =
            Happens(4) ? OneOf("0.5", "-2.0")
                       : Modify("r" + Number(exponent.reg) +
                                (!isVector_ && Happens(3) ? "[3]" : Swizzle(exponent, kAll)));
        Add("r" + Number(product) + " = FMUL " + "r" + Number(logarithm) +
            (isVector_ ? OneOf("", ".yzwx", ".xxyy") : "") + ", " + power);
        uint32_t exponential = product;
        if (isVector_ && Happens(3)) {
            exponential = Take();
            Add("r" + Number(exponential) + " = FMOV" + Saturation() + " r" + Number(product) +
                OneOf("", ".yzwx"));
        }
        // FPOW need not give the same last bits as the three steps, so the result is Rounded and
        // exact arithmetic keeps away from it.
        SResult result = MakeResult(EValue::Rounded);
        Finish(result, "FEXP2" + Saturation() + " " + read(exponential));
    }
    void WriteRoot() {
        const SValue value = PickValue(EValue::Positive);
        const bool isPlain = !isVector_ || setup_.generation == kGeneration6;
        if (value.components != kAll)
            return WriteMove();
        const auto read = [&](uint32_t reg) {
            return "r" + Number(reg) + (isPlain ? "" : OneOf("", ".yxwz", ".wzzx", ".xxxx"));
        };
        // For FRCP of either root one instruction can stand in, FRSQ or FSQRT, hence the Rounded
        // result.
        const uint32_t root = Take();
        Add("r" + Number(root) + " = " + OneOf("FSQRT", "FRSQ") + " " + read(value.reg));
        SResult result = MakeResult(EValue::Rounded);
        Finish(result, "FRCP " + read(root));
    }
    // A scalar that is computed once and then spread.
    void WriteScalar() {
        const SValue value = PickExact();
        if (!isVector_ || value.components != kAll)
            return WriteMove();
        // The operation writes x alone; the move at the end spreads it to the components of the
        // result by .xxxx.
        const uint32_t scalar = Take();
        const std::string function = OneOf("FSIN", "FSQRT", "FFRC", "FADD", "FSEL");
        const bool isFunction = function == "FSIN" || function == "FSQRT";
        const bool isPlain = setup_.generation == kGeneration6 && isFunction;
        std::string text = "r" + Number(scalar) + ".x = " + function;
        if (function == "FSEL")
            text += " " + Flag() + ",";
        text += " r" + Number(value.reg) + (isPlain ? "" : OneOf(".x", ".y", ".wzyx"));
        if (function == "FADD" || function == "FSEL")
            text += ", " + ReadExact(1, true);
        // Half the time the register keeps yzw of its source, so it is a complete vector and not a
        // lone x.
        const bool keeps = Happens(2);
        if (keeps)
            text += " | r" + Number(value.reg) + ".yzw";
        Add(text);
        SResult result = MakeResult(EValue::Bits);
        if (keeps && Happens(2) && !result.old.empty()) {
            const uint32_t kept = kAll & ~GetWritten(result);
            result.old = " | r" + Number(scalar) + "." + Letters(kept);
            result.value = {.reg = result.value.reg};
        }
        Finish(result, "FMOV" + Saturation() + " r" + Number(scalar) + ".xxxx");
    }
    // One operation for some components, then for others.
    void WriteInParts() {
        const SValue first = PickExact(), second = PickExact();
        if (first.components != kAll || second.components != kAll)
            return WriteFloat();
        const std::string operation = OneOf("FADD", "FMUL", "FMAX", "FSIN");
        const uint32_t mask = 1 + Pick(kAll - 1);
        // Say mask is 3, xy: a draw of 7 leaves 4, so the second write takes z. One time in eight
        // the first mask is added, which makes the writes overlap, a case that must not be merged.
        const uint32_t otherMask = (kAll & ~mask & (1 + Pick(kAll))) | (Happens(8) ? mask : 0);
        if (!otherMask || otherMask == kAll)
            return WriteFloat();
        const bool isPlain = operation == "FSIN" && setup_.generation == kGeneration6;
        const auto write = [&](uint32_t to, uint32_t written, uint32_t from, uint32_t old) {
            const auto swizzle = [&] { return isPlain ? "" : OneOf("", "", ".yxwz", ".wwww"); };
            std::string text = "r" + Number(to) + "." + Letters(written) + " = " + operation +
                               " r" + Number(from) + swizzle();
            if (operation != "FSIN")
                text += (Happens(10) ? ", -r" : ", r") + Number(second.reg) + swizzle();
            Add(text + " | r" + Number(old) + "." + Letters(kAll & ~written));
        };
        const uint32_t part = Take(), whole = Take();
        // If set, the first write goes over its own operand and the second reads the register so
        // made, whose unwritten components are still those of the operand. Otherwise both read
        // first directly.
        const bool changesItself = Happens(2);
        write(part, mask, first.reg, changesItself ? first.reg : second.reg);
        write(whole, otherMask, changesItself ? part : first.reg, part);
        // Only the whole is offered to later parts, so the first write has no reader but the
        // second.
        values_.push_back({.reg = whole});
    }
    void WriteDoubles() {
        // Doubles are written at 8 wide only, and not for generation 6.
        if (size_ > 1 || setup_.generation == kGeneration6)
            return WriteMove();
        const auto takePair = [&] {
            const uint32_t first = nextRegister_;
            nextRegister_ += 2;
            return "r" + Number(first) + "-r" + Number(first + 1);
        };
        const std::string product = OneOf("DMUL ", "DMUL ", "DADD ");
        if (isVector_) {
            // A double needs two components, so the swizzles move xy and zw as pairs.
            const auto swizzle = [&] { return OneOf("", "", ".zwxy", ".xyxy"); };
            const uint32_t factors = Take(), sum = Take();
            Add("r" + Number(factors) + " = " + product + "r4" + swizzle() + ", r8" + swizzle());
            Add("r" + Number(sum) + " = DADD " + Modify("r" + Number(factors) + swizzle()) +
                ", r12" + swizzle());
            return values_.push_back({.reg = sum});
        }
        const uint32_t low = Take(), high = Take();
        // Takes a double apart, copies the halves and joins them again, which gives r2-r3 back
        // unless, one time in four, the high half also serves as the low one.
        Add("r" + Number(low) + ", r" + Number(high) + " = SPLIT_DP r2-r3");
        const uint32_t copiedLow = Take(), copiedHigh = Take();
        Add("r" + Number(copiedLow) + " = COPYREG r" + Number(low));
        Add("r" + Number(copiedHigh) + " = COPYREG r" + Number(high));
        const std::string joined = takePair();
        Add(joined + " = JOIN_DP r" + Number(Happens(4) ? high : copiedLow) + ", r" +
            Number(copiedHigh));
        const std::string sum = takePair(), copy = takePair();
        // Cuts the numbers out of text such as r40-r41, which needs two digits. A part starts
        // below 84, so copy is at most r91-r92; a larger kLastRegister has to leave room for that.
        Add("r" + copy.substr(1, 2) + " = COPYREG r4");
        Add("r" + copy.substr(5) + " = COPYREG r5");
        Add(sum + " = " + product + joined + ", " + copy);
        const std::string result = takePair();
        Add(result + " = DADD " + Modify(sum) + ", " + joined);
        Add("USEREG " + result);
    }
    // Copied half by half.
    void WriteHalves() {
        if (size_ == 1)
            return WriteCopy();
        const SValue value = PickValue(values_);
        const SValue copy = {.reg = Take(), .kind = value.kind};
        // The first 8 channels, then with _q1 the second 8 from the next register, so that two
        // copies make up one 16-wide value.
        Add("r" + Number(copy.reg) + " = COPYREG_w8 r" + Number(value.reg));
        Add("r" + Number(copy.reg + 1) + " = COPYREG_w8_q1 r" + Number(value.reg + 1));
        values_.push_back(copy);
    }

    // ---- Ways

    void WritePart(uint32_t depth) {
        struct SPart {
            uint32_t weight;
            void (CWriter::*write)();
        };
        static constexpr SPart kSerial[] = {{5, &CWriter::WriteMove}, {7, &CWriter::WriteFloat},
            {2, &CWriter::WriteInteger}, {2, &CWriter::WriteSelect}, {1, &CWriter::WriteConstant},
            {1, &CWriter::WriteCopy}, {1, &CWriter::WriteReplicate}, {2, &CWriter::WriteFlag},
            {2, &CWriter::WriteTest}, {1, &CWriter::WriteChosenConstant},
            {1, &CWriter::WriteDiscard}, {1, &CWriter::WritePower}, {1, &CWriter::WriteRoot},
            {1, &CWriter::WriteDoubles}, {1, &CWriter::WriteHalves}};
        // Tests, chosen constants, discards and halves are missing from this list; scalars and
        // writes in parts appear here alone.
        static constexpr SPart kVector[] = {{6, &CWriter::WriteMove}, {8, &CWriter::WriteFloat},
            {2, &CWriter::WriteInteger}, {1, &CWriter::WriteSelect}, {1, &CWriter::WriteConstant},
            {1, &CWriter::WriteCopy}, {1, &CWriter::WriteReplicate}, {1, &CWriter::WriteFlag},
            {3, &CWriter::WriteScalar}, {2, &CWriter::WritePower}, {1, &CWriter::WriteRoot},
            {3, &CWriter::WriteInParts}, {1, &CWriter::WriteDoubles}};
        // Ifs and loops nest two deep at most, and above that depth one part in twenty opens one.
        constexpr uint32_t kDeepest = 2;
        if (depth < kDeepest && Happens(20))
            return Happens(3) ? WriteLoop(depth + 1) : WriteIf(depth + 1);
        const std::span<const SPart> parts =
            isVector_ ? std::span<const SPart>(kVector) : std::span<const SPart>(kSerial);
        uint32_t total = 0;
        for (const SPart& part : parts)
            total += part.weight;
        // Walks the weights: in serial code a choice of 5 is not below 5, becomes 0 and is below
        // 7, so a float operation is written.
        uint32_t choice = Pick(total);
        for (const SPart& part : parts) {
            if (choice < part.weight)
                return (this->*part.write)();
            choice -= part.weight;
        }
    }

    struct SArm {
        SValue value;
        uint32_t flag = 0;
    };
    SArm WriteArm(uint32_t depth) {
        // What an arm computes does not exist on the other way, so the lists are put back
        // afterwards. Its value and flag are picked before that and go on through a phi.
        const auto values = values_;
        const auto flags = flags_;
        for (uint32_t parts = 1 + Pick(5); parts && nextRegister_ < kLastRegister; --parts)
            WritePart(depth);
        const SArm arm = {PickValue(values_), PickFlag()};
        values_ = values;
        flags_ = flags;
        return arm;
    }
    void WriteIf(uint32_t depth) {
        // Picked ahead of the branch, for without an else it is the other side of the phi.
        const SArm before = {PickValue(values_), PickFlag()};
        const std::string component =
            isVector_ ? "." + std::string(1, kComponents[Pick(4)]) : std::string();
        const SValue result = PickValue(EValue::Result);
        // Branches of generation 6 can compare.
        const bool compares = setup_.generation == kGeneration6 && result.kind == EValue::Result &&
                              result.components == kAll && Happens(2);
        const uint32_t end = nextLabel_++, next = nextLabel_++;
        // The comparing form jumps to a label, so it closes with labels and ENDIF and gets no
        // else.
        if (compares) {
            Add(OneOf("IF_ICMP_I", "IF_UCMP_I", "IF_FCMP_I") + OneOf("_ne", "_ne", "_ne", "_eq") +
                " r" + Number(result.reg) + component + ", 0, " + Number(end));
        } else {
            Add("if " + Flag() + component);
        }
        const SArm first = WriteArm(depth);
        SArm second = before;
        const bool hasElse = !compares && Happens(2);
        if (hasElse) {
            Add("else");
            second = WriteArm(depth);
        }
        if (compares) {
            Add("label " + Number(end));
            Add("ENDIF " + Number(next));
            Add("label " + Number(next));
        } else {
            Add("endif");
        }
        // Of two arms, the first comes first; what was before the only one comes before it.
        const SArm& one = hasElse ? first : second;
        const SArm& other = hasElse ? second : first;
        const SValue merged = {.reg = Take(),
            .kind = Merge(one.value.kind, other.value.kind),
            .components = one.value.components & other.value.components};
        // Arms without a common component leave nothing to merge, and the register stays unused.
        if (merged.components) {
            AddPhi(merged.reg, one.value.reg, other.value.reg);
            values_.push_back(merged);
        }
        const uint32_t flag = Take();
        Add("f" + Number(flag) + " = phi f" + Number(one.flag) + ", f" + Number(other.flag));
        flags_.push_back(flag);
    }

    // Each channel goes round as often as it likes, but not for ever.
    void WriteLoop(uint32_t depth) {
        const SValue before = PickValue(values_);
        // A channel makes limit passes, but at least one: r4 = 7 gives a limit of 3, next runs 1,
        // 2, 3, and 3 >= 3 ends it. A limit of 0 ends after the first pass.
        const uint32_t start = Take(), limit = Take(), passes = Take(), next = Take();
        Add("r" + Number(start) + " = MOV_I 0");
        Add("r" + Number(limit) + " = AND r4, 3");
        Add("loop");
        AddPhi(passes, start, next);
        const SValue carried = {.reg = Take(), .components = before.components};
        const uint32_t result = Take();
        const bool isRounded = before.kind == EValue::Rounded;
        // carried is marked Bits, so exact arithmetic may read it; a Rounded value from before
        // must not slip in that way.
        if (!isRounded && before.components == kAll) {
            AddPhi(carried.reg, before.reg, result);
            values_.push_back(carried);
        }
        for (uint32_t parts = 1 + Pick(6); parts && nextRegister_ < kLastRegister; --parts)
            WritePart(depth);
        // Exact for the same reason, as it becomes carried in the next pass. Swizzle fills all
        // four components even from a partial value.
        const SValue last = PickExact();
        Add("r" + Number(result) + " = " + OneOf("FMOV", "FMOV", "FFRC") + " r" + Number(last.reg) +
            Swizzle(last, kAll));
        const uint32_t ends = Take();
        Add("r" + Number(next) + " = IADD r" + Number(passes) + ", 1");
        // The break comes at the end, so a channel that enters runs the body at least once and the
        // values stay readable after the loop.
        Add("f" + Number(ends) + " = UCMP_ge r" + Number(next) + ", r" + Number(limit));
        // Only those who go round again may take over the values of the next pass.
        Add("break f" + Number(ends) + (isVector_ ? ".x" : ""));
        Add("endloop");
    }
    void AddPhi(uint32_t result, uint32_t first, uint32_t second) {
        // At 16 wide a value is two registers and needs a phi for each.
        for (uint32_t half = 0; half < size_; ++half) {
            Add("r" + Number(result + half) + " = phi r" + Number(first + half) + ", r" +
                Number(second + half));
        }
    }

    // What the comment says decides how two runs are compared.
    void Show(const SValue& value) {
        Add("USEREG r" + Number(value.reg) +
            (value.kind == EValue::Rounded ? " ; rounded " : " ; ") + Letters(value.components));
    }

    std::mt19937 random_;
    const lir_text::SSetup setup_;
    const bool isVector_;
    const uint32_t size_;
    uint32_t nextRegister_;
    uint32_t nextLabel_ = 1;
    // Oldest first, which PickValue relies on to favour recent ones.
    std::vector<SValue> values_;
    std::vector<uint32_t> flags_;
    CLines lines_;
};

} // namespace

CLines WriteRandomCode(uint32_t seed, const lir_text::SSetup& setup) {
    return CWriter(seed, setup).Write();
}

std::string Join(const CLines& lines) {
    std::string text;
    for (const std::string& line : lines)
        text += line + '\n';
    return text;
}

CLines Shrink(CLines lines, const std::function<bool(const CLines&)>& fails) {
    // Starts with the largest power of two that fits, 64 for 100 lines, and halves it down to 1.
    // Without lines bit_floor gives 0 and the loop does not start.
    for (size_t size = std::bit_floor(lines.size()); size;) {
        bool hasShrunk = false;
        // Backwards, as later lines tend to read earlier ones and can go first.
        for (size_t first = lines.size(); first-- > 0;) {
            if (first + size > lines.size())
                continue;
            CLines fewer = lines;
            fewer.erase(fewer.begin() + ptrdiff_t(first), fewer.begin() + ptrdiff_t(first + size));
            // Lines go without regard to what they define or close, so fails has to cope with code
            // that is not valid.
            if (fails(fewer)) {
                lines = std::move(fewer);
                hasShrunk = true;
            }
        }
        // Larger sizes get one round. Size 1 is repeated until a round removes nothing, so in the
        // end no single line can go without losing the failure.
        if (!hasShrunk || size > 1)
            size /= 2;
    }
    return lines;
}

} // namespace Dovr3D
