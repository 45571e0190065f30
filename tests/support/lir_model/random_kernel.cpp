/*
 * Draws a kernel from a seeded generator and keeps it as a tree: a list of pieces per function, a
 * piece being an instruction or a region with more pieces inside. One CWriter writes all functions
 * in order and carries its register and label numbers from one to the next. Definitions for
 * kernels with messages come last, when the registers in use are known. Print walks the tree to
 * make the text, and Shrink cuts pieces out of it, printing it anew for each try.
 */
#include "support/lir_model/random_kernel.h"

#include <random>
#include <utility>

#include "support/lir_text/translator.h"

namespace lir_model {

namespace {

// These numbers leave room for two registers per value: the variables then fill 20 to 33, and the
// four components of an answer 60 to 67, right before kHalves. Larger values would run into their
// neighbours.
constexpr uint32_t kFirstVariable = 20, kVariables = 7;
constexpr uint32_t kFirstFlag = 40, kFlags = 3;
// Where the next value is shown, what messages are made of, and the answer of samples.
constexpr uint32_t kAddress = 44, kCoordinates = 46, kPayload = 50, kAnswer = 60, kHalves = 68;
constexpr uint32_t kFirstOwnRegister = 70; // of the loops, which count their passes
// Write draws 1 to this many steps for a function. Regions get half of the size plus one, so the
// sizes go 10, 6, 4, 3 down to kDeepest.
constexpr uint32_t kLargestFunction = 10;
constexpr uint32_t kDeepest = 3;
constexpr uint32_t kMostPasses = 4;
constexpr uint32_t kRegistersOfPattern = 8; // behind each letter

std::string Number(uint32_t number) {
    return std::to_string(number);
}

} // namespace

class CRandomKernel::CWriter {
public:
    CWriter(uint32_t seed, uint32_t functionCount, const SKernelWishes& wishes)
        : random_(seed), functionCount_(functionCount), wishes_(wishes) {}

    // Only the main program sets the variables and flags at its start and shows the variables at
    // its end; other functions work on what their caller left. The first hit of Happens(30) ends
    // the loop, which leaves that variable and those behind it undefined.
    CCode WriteFunction(uint32_t function) {
        function_ = function;
        CCode code;
        if (function == 0) {
            // Here and there one stays undefined, which only matters if it is shown.
            for (uint32_t i = 0; i < kVariables && (RunsOnMachine() || !Happens(30)); ++i)
                Add(code, Variable(i) + " = IADD " + Input(i) + ", " + Number(Pick(9)));
            for (uint32_t i = 0; i < kFlags; ++i)
                Add(code, "f" + Number(kFirstFlag + i) + " = UCMP_lt " + Input(i) + FlagSwizzle() +
                              ", " + Input(i + 1) + FlagSwizzle());
        }
        Write(code, kLargestFunction, 0);
        if (function == 0) {
            for (uint32_t i = 0; i < kVariables; ++i) {
                if (wishes_.isForGeneration6)
                    Add(code, "USEREG " + Variable(i));
                else
                    Show(code, Variable(i));
            }
        }
        return code;
    }

    // Gives everything a value, so that a shorter kernel, too, shows nothing undefined.
    std::string WriteDefinitions() const {
        std::string text;
        const uint32_t size = wishes_.registersPerValue;
        for (uint32_t i = 0; i < kVariables; ++i)
            text += "  " + Variable(i) + " = MOV_I 0\n";
        for (const uint32_t reg : {kCoordinates, kCoordinates + 2, kAnswer, kAnswer + size,
                 kAnswer + 2 * size, kAnswer + 3 * size})
            text += "  r" + Number(reg) + " = MOV_I 0\n";
        text += "  r" + Number(kHalves) + " = MOV_I_w8 0\n";
        text += "  r" + Number(kHalves + 1) + " = MOV_I_w8_q1 0\n";
        for (uint32_t i = 0; i < kFlags; ++i)
            text += "  f" + Number(kFirstFlag + i) + " = UCMP_lt r0, 0\n";
        // Needs all functions written, as nextOwnRegister_ marks the end. The steps match what
        // WriteLoop takes: with size 2, r70 and f72, then r74 and f76.
        for (uint32_t reg = kFirstOwnRegister; reg < nextOwnRegister_; reg += 2 * size) {
            text += "  r" + Number(reg) + " = MOV_I 0\n";
            text += "  f" + Number(reg + size) + " = UCMP_lt r0, 0\n";
        }
        // Show counts up this copy, r44, so the payload's own register, r14, keeps the start.
        return text + "  r" + Number(kAddress) + " = IADD r" + Number(SKernelWishes::kAddress) +
               ", 0\n";
    }

private:
    struct SLoop {
        // For loops whose labels the text writes itself: where a continue and a break go.
        uint32_t next = 0;
        // 0 marks a loop that is left by the words break and continue. Labels begin at 1, so no
        // real one looks like it.
        uint32_t end = 0;
    };

    bool RunsOnMachine() const { return wishes_.isForMachine || wishes_.hasMessages; }
    // count must not be 0. All draws share one generator, so one Pick more or less changes what
    // follows for a given seed.
    uint32_t Pick(uint32_t count) { return static_cast<uint32_t>(random_() % count); }
    bool Happens(uint32_t oneIn) { return Pick(oneIn) == 0; }
    static void Add(CCode& code, std::string text) { code.push_back({.text = std::move(text)}); }

    // Calls write into register 1 behind the passes' back: it is no input of a kernel that has any.
    std::string Input(uint32_t number) const {
        // The division finds the value that the taken register belongs to. With two registers per
        // value, register 1 is part of input 0, and input 2, which is r4, stands in for it.
        const bool isTaken = wishes_.hasMessages && functionCount_ > 1 &&
                             number == lir_text::kReturnAddresses / wishes_.registersPerValue;
        return "r" + Number((isTaken ? 2 : number) * wishes_.registersPerValue);
    }
    std::string Variable(uint32_t number) const {
        return "r" + Number(kFirstVariable + number * wishes_.registersPerValue);
    }
    std::string Variable() { return Variable(Pick(kVariables)); }
    std::string Flag() { return "f" + Number(kFirstFlag + Pick(kFlags)); }
    std::string Condition() { return (Happens(2) ? "!" : "") + Flag(); }
    std::string Operand() { return Happens(3) ? Number(Pick(9)) : Variable(); }

    // On the machine all components of a vector go the same way.
    bool DecidesWhole() const {
        return wishes_.isChannelParallel && wishes_.hasBranches && wishes_.isForMachine;
    }
    std::string FlagSwizzle() const { return DecidesWhole() ? ".xxxx" : ""; }

    // Behind a register that is read.
    std::string Swizzle() {
        std::string components = ".";
        for (uint32_t i = 0; i < 4; ++i)
            components += "xyzw"[Pick(4)];
        return wishes_.isChannelParallel ? components : "";
    }
    // Some components, or the others.
    static std::string Components(uint32_t mask) {
        // Looks at the low four bits alone, so ~mask can be passed as it is: 5 gives .xz and ~5
        // gives .yw.
        std::string components = ".";
        for (uint32_t i = 0; i < 4; ++i) {
            if (mask >> i & 1)
                components += "xyzw"[i];
        }
        return components;
    }
    // The old value stays in the components that are not written.
    void AddPartialWrite(CCode& code, const std::string& reg, const std::string& value) {
        // From 1 to 14, so that neither side is empty: 0 or 15 would leave a bare dot on one of
        // them.
        const uint32_t mask = 1 + Pick(14);
        Add(code, reg + Components(mask) + " = " + value + " | " + reg + Components(~mask));
    }
    void AddPredicatedWrite(CCode& code, const std::string& reg, const std::string& value) {
        const std::string components = wishes_.isChannelParallel ? Components(1 + Pick(15)) : "";
        Add(code, "(" + Condition() + ") " + reg + components + " = " + value + " | " + reg);
    }

    // Writes 1 to size steps, with depth bounding the nesting. Calls go only to functions with
    // higher numbers, so no function can reach itself: of three, 0 may call 1 or 2, 1 may call 2,
    // and 2 calls none, as Pick would have nothing to choose from.
    void Write(CCode& code, uint32_t size, uint32_t depth) {
        for (uint32_t count = 1 + Pick(size); count; --count) {
            if (wishes_.hasBranches && depth < kDeepest && Happens(5))
                WriteRegion(code, size / 2 + 1, depth + 1);
            else if (!loops_.empty() && Happens(12))
                WriteExit(code);
            else if (function_ + 1 < functionCount_ && Happens(8))
                Add(code, "call " + Number(function_ + 1 + Pick(functionCount_ - function_ - 1)));
            else
                WriteInstruction(code);
        }
    }

    // Puts numbers in place of the marks. $n and the variables are drawn anew at each mark, so two
    // $v in a pattern can differ, while $a to $d keep theirs throughout it. With nextOwnRegister_
    // at 70, $b+3 becomes 70 + 8 + 3 = 81. The result is one piece, however many lines it has, so
    // Shrink keeps or drops it whole.
    void WritePattern(CCode& code, const std::string& pattern) {
        std::string text;
        for (size_t i = 0; i < pattern.size(); ++i) {
            if (pattern[i] != '$') {
                text += pattern[i];
                continue;
            }
            const char letter = pattern[++i];
            uint32_t number = letter == 'n' ? Pick(9) : kFirstVariable + Pick(kVariables);
            if (letter >= 'a' && letter <= 'd')
                number = nextOwnRegister_ + kRegistersOfPattern * uint32_t(letter - 'a');
            // A single digit is read behind the plus. i stops on that digit, and the loop steps
            // past it.
            if (pattern.compare(i + 1, 1, "+") == 0) {
                number += uint32_t(pattern[i + 2] - '0');
                i += 2;
            }
            text += Number(number);
        }
        nextOwnRegister_ += 4 * kRegistersOfPattern;
        Add(code, text);
    }

    void WriteInstruction(CCode& code) {
        if (!wishes_.patterns.empty() && Happens(2))
            return WritePattern(code, wishes_.patterns[Pick(uint32_t(wishes_.patterns.size()))]);
        const std::string result = Variable();
        const std::string sum = "IADD " + Variable() + Swizzle() + ", " + Operand();
        switch (Pick(11)) {
        case 0:
            return Add(code, result + " = MOV_I " + Number(Pick(100)));
        case 1:
        case 2:
            return Add(code, result + " = COPYREG " + Variable());
        case 3: {
            if (wishes_.hasMessages)
                return WriteSample(code, result);
            // Drawn from one less than kVariables, so that the second register of the pair is at
            // most r26. The two pairs may overlap.
            const uint32_t to = kFirstVariable + Pick(kVariables - 1);
            const uint32_t from = kFirstVariable + Pick(kVariables - 1);
            return Add(code, "r" + Number(to) + "-r" + Number(to + 1) + " = COPYREG r" +
                                 Number(from) + "-r" + Number(from + 1));
        }
        case 4:
            if (DecidesWhole())
                return Add(
                    code, Flag() + " = UCMP_lt " + Variable() + ".xxxx, " + Variable() + ".xxxx");
            return Add(code, Flag() + " = UCMP_lt " + Variable() + Swizzle() + ", " + Operand());
        case 5:
            return Add(code, Flag() + " = COPYFLAG " + Flag());
        case 6:
            return AddPredicatedWrite(code, result, sum);
        case 7:
            if (wishes_.hasMessages)
                return Happens(3) && wishes_.registersPerValue == 2 ? WriteHalves(code, result)
                                                                    : WriteFloats(code, result);
            return AddPartialWrite(code, result, sum);
        case 8:
            return Show(code, result);
        case 9:
            // A partial write could make the components of a flag differ, so it is left out where
            // a whole vector has to go one way.
            if (wishes_.isChannelParallel && !DecidesWhole())
                return AddPartialWrite(code, Flag(), "UCMP_ge " + Variable() + ", " + Variable());
            [[fallthrough]];
        default:
            return Add(code, result + " = " + sum);
        }
    }

    void Show(CCode& code, const std::string& reg) {
        if (!wishes_.hasMessages)
            return Add(code, "USEREG " + reg + Swizzle());
        if (wishes_.isForGeneration6)
            return;
        // The address goes up when the kernel runs, not when it is written, so a store in a loop
        // gets a new place on each pass. The store comes before the addition, so the first value
        // lands at the start and the next 64 bytes on.
        const std::string address = "r" + Number(kAddress);
        Add(code, "r" + Number(kPayload) + " = STORE_RAW_UAV " + address + ", " + reg);
        Add(code, address + " = IADD " + address + ", " + Number(SKernelWishes::kStride));
    }
    // On numbers from 1 to 2: a pass may take x + 0 for x, though not all small numbers survive the
    // addition.
    void WriteFloats(CCode& code, const std::string& result) {
        const std::string other = Variable();
        // The AND keeps the 23 mantissa bits and the OR sets the exponent of 1.0, so whatever bits
        // the variable holds become a float from 1 to just below 2.
        Add(code, result + " = AND " + Variable() + ", 8388607");
        Add(code, result + " = OR " + result + ", 1065353216");
        Add(code, other + " = " + (Happens(2) ? "FMUL " : "FADD ") + result + ", 1.5");
        Add(code, result + " = FADD " + result + ", " + other);
    }
    // Works on the halves of sixteen channels apart from each other.
    void WriteHalves(CCode& code, const std::string& result) {
        const std::string lower = "r" + Number(kHalves), upper = "r" + Number(kHalves + 1);
        std::string whole = Variable();
        for (uint32_t steps = 1 + Pick(3); steps; --steps) {
            // Cuts off the letter: r22 gives 22 and with it the pair r22-r23. From the second step
            // on, whole is the result, so the steps build on each other.
            const uint32_t first = std::stoul(whole.substr(1));
            Add(code, lower + ", " + upper + " = SIMDSPLITREG " + whole + "-r" + Number(first + 1));
            Add(code, upper + " = IADD_w8_q1 " + upper + ", " + Number(Pick(9)));
            Add(code, lower + " = IADD_w8 " + lower + ", " + Number(Pick(9)));
            whole = result;
            Add(code, whole + " = JOINREG " + lower + ", " + upper);
            Add(code, whole + " = IADD " + whole + ", " + Operand());
        }
    }
    // Only where all channels run are there gradients.
    void WriteSample(CCode& code, const std::string& result) {
        std::string place = Variable() + ", " + Variable();
        if (Happens(2)) {
            place = "r" + Number(kCoordinates) + ", r" + Number(kCoordinates + 2);
            Add(code, "r" + Number(kCoordinates) + " = IADD " + Variable() + ", " + Operand());
            Add(code, "r" + Number(kCoordinates + 2) + " = FADD " + Variable() + ", 1.5");
        }
        // Inside a region some channels may be off, and another function may be called from one,
        // so there the sample gets its level, 0, from the text.
        const bool hasGradients = isComplete_ && function_ == 0;
        const std::string sample = hasGradients ? "SAMPLE " + place : "SAMPLE_L " + place + ", 0";
        const std::string answer = "r" + Number(kAnswer);
        Add(code, wishes_.isForGeneration6
                      ? answer + " = " + sample
                      : answer + ", r" + Number(kPayload) + " = " + sample + ", r0");
        const uint32_t component = kAnswer + Pick(4) * wishes_.registersPerValue;
        Add(code, result + " = IADD r" + Number(component) + ", " + Operand());
    }

    // Needs an open loop. One exit in four has no condition. Loops with labels get jumps that name
    // their target twice, such as BREAK_F !f41, 3, 3 or, without a condition, BREAK 3, 3.
    void WriteExit(CCode& code) {
        const bool isBreak = Happens(2);
        const SLoop& loop = loops_.back();
        const std::string condition = Happens(4) ? "" : Condition();
        if (!loop.end)
            return Add(code, (isBreak ? "break " : "continue ") + condition);
        const std::string target = Number(isBreak ? loop.end : loop.next);
        Add(code, std::string(isBreak ? "BREAK" : "CONTINUE") + (condition.empty() ? " " : "_F ") +
                      condition + (condition.empty() ? "" : ", ") + target + ", " + target);
    }

    // Puts back what was there before rather than true, since a region within a region ends inside
    // one that is still partial.
    void WriteRegion(CCode& code, uint32_t size, uint32_t depth) {
        const bool wasComplete = std::exchange(isComplete_, false);
        WritePartialCode(code, size, depth);
        isComplete_ = wasComplete;
    }
    void WritePartialCode(CCode& code, uint32_t size, uint32_t depth) {
        if (Happens(2))
            return WriteLoop(code, size, depth);
        SCode region = {.text = "if " + Condition(), .end = "endif"};
        Write(region.body, size, depth);
        if (Happens(2)) {
            region.divider = "else";
            Write(region.otherwise, size, depth);
        }
        code.push_back(region);
    }

    // Each counts its passes before anything can go round it.
    void WriteLoop(CCode& code, uint32_t size, uint32_t depth) {
        const std::string counter = "r" + Number(nextOwnRegister_);
        const std::string flag = "f" + Number(nextOwnRegister_ + wishes_.registersPerValue);
        nextOwnRegister_ += 2 * wishes_.registersPerValue;
        const std::string count = counter + " = IADD " + counter + ", 1";
        const std::string passes = Number(1 + Pick(kMostPasses));
        const std::string goesOn = flag + " = UCMP_lt " + counter + ", " + passes;
        const std::string ends = flag + " = UCMP_ge " + counter + ", " + passes;
        // Set again before each entry, so a loop within a loop starts over. Unless another exit
        // comes first, 3 passes mean three runs of the body where goesOn is tested, but two whole
        // ones where ends is, as the third leaves at its start.
        Add(code, counter + " = MOV_I 0");
        SLoop loop;
        SCode region = {.text = "loop", .end = "endloop"};
        Add(region.body, count);
        // The last form only suits the model: its jumps name no place to wait at.
        switch (Pick(RunsOnMachine() ? 3 : 4)) {
        case 0:
            Add(region.body, ends);
            Add(region.body, "break " + flag);
            break;
        case 1:
            Add(code, goesOn);
            region.text = "while " + flag;
            Add(region.body, goesOn);
            break;
        case 2:
            Add(region.body, goesOn);
            region.end += " " + flag;
            break;
        default: {
            // A continue goes to the label in front of the code in otherwise, a break to the one
            // behind ENDLOOP. The first such loop gets labels 1, 2 and 3.
            const uint32_t start = nextLabel_++;
            loop = {.next = nextLabel_++, .end = nextLabel_++};
            region.text = "LOOP\nlabel " + Number(start);
            Add(region.body, ends);
            Add(region.body, "BREAK_F " + flag + ", " + Number(loop.end) + ", " + Number(loop.end));
            region.divider = "label " + Number(loop.next);
            region.end = "ENDLOOP " + Number(start) + "\nlabel " + Number(loop.end);
            break;
        }
        }
        loops_.push_back(loop);
        Write(region.body, size, depth);
        // Code that a continue does not go round.
        if (loop.end) {
            for (uint32_t steps = Pick(4); steps; --steps)
                WriteInstruction(region.otherwise);
        }
        loops_.pop_back();
        code.push_back(region);
    }

    std::mt19937 random_;
    const uint32_t functionCount_;
    const SKernelWishes wishes_;
    uint32_t function_ = 0;
    bool isComplete_ = true; // all channels run
    // Goes up and is never set back, so no two loops or patterns share registers, in whatever
    // function they stand.
    uint32_t nextOwnRegister_ = kFirstOwnRegister;
    // Runs on over all functions, because CInterpreter keeps all labels in one map.
    uint32_t nextLabel_ = 1;
    std::vector<SLoop> loops_;
};

CRandomKernel::CRandomKernel(uint32_t seed, const SKernelWishes& wishes) {
    // With subroutines wished for, one seed in three gets more than one function: seed 3 gives 2 +
    // 1 = 3, seed 6 gives 2, and seed 4 just the main program.
    const uint32_t functionCount = wishes.hasSubroutines && seed % 3 == 0 ? 2 + seed / 3 % 2 : 1;
    CWriter writer(seed, functionCount, wishes);
    for (uint32_t function = 0; function < functionCount; ++function)
        functions_.push_back(writer.WriteFunction(function));
    if (wishes.hasMessages)
        definitions_ = writer.WriteDefinitions();
}

std::string CRandomKernel::Print() const {
    std::string text = definitions_;
    for (size_t function = 0; function < functions_.size(); ++function) {
        if (function)
            text += "function " + std::to_string(function) + ":\n";
        Print(functions_[function], text, 1);
        text += function ? "  ret\n" : "  end\n";
    }
    return text;
}

void CRandomKernel::Print(const CCode& code, std::string& text, size_t depth) {
    const auto addLine = [&](const std::string& line) {
        if (!line.empty())
            text += std::string(2 * depth, ' ') + line + '\n';
    };
    for (const SCode& part : code) {
        addLine(part.text);
        Print(part.body, text, depth + 1);
        addLine(part.divider);
        Print(part.otherwise, text, depth + 1);
        addLine(part.end);
    }
}

// Goes round until a whole round takes nothing out, as one cut can make another possible. A
// function can end up empty but stays in the list, so calls still find it. Cuts can leave a break
// outside a loop or a loop without its count, so the test must cope with texts that are not valid
// or do not end.
void CRandomKernel::Shrink(const std::function<bool(const std::string&)>& fails) {
    const auto stillFails = [&] { return fails(Print()); };
    bool hasShrunk = true;
    while (hasShrunk) {
        hasShrunk = false;
        for (CCode& function : functions_)
            hasShrunk |= ShrinkOnce(function, stillFails);
    }
}

// Changes code in place, since the test prints the whole kernel that code is part of. A cut that
// makes the failure vanish is swapped back.
bool CRandomKernel::ShrinkOnce(CCode& code, const std::function<bool()>& fails) {
    bool hasShrunk = false;
    // From the back, so that a cut at i leaves the places of the pieces still to come unchanged.
    for (size_t i = code.size(); i--;) {
        const auto tryWithout = [&](const CCode& replacement) {
            CCode shorter(code.begin(), code.begin() + static_cast<std::ptrdiff_t>(i));
            shorter.insert(shorter.end(), replacement.begin(), replacement.end());
            shorter.insert(
                shorter.end(), code.begin() + static_cast<std::ptrdiff_t>(i) + 1, code.end());
            std::swap(code, shorter);
            if (fails())
                return true;
            std::swap(code, shorter);
            return false;
        };
        const SCode part = code[i];
        // First the whole piece goes, then just its shell: an if with an else becomes the body of
        // the if, and the else part is lost. An empty body is not tried, as that would repeat the
        // first try.
        if (tryWithout({}) || (!part.body.empty() && tryWithout(part.body))) {
            hasShrunk = true;
            continue;
        }
        // The piece itself has to stay, so the search goes on inside it.
        hasShrunk |= ShrinkOnce(code[i].body, fails);
        hasShrunk |= ShrinkOnce(code[i].otherwise, fails);
    }
    return hasShrunk;
}

} // namespace lir_model
