#include "support/lir_model/random_kernel.h"

#include <random>

namespace lir_model {

namespace {

constexpr uint32_t kFirstVariable = 20, kVariables = 7;
constexpr uint32_t kFirstFlag = 30, kFlags = 3;
constexpr uint32_t kFirstOwnRegister = 40; // of the loops, which count their passes
constexpr uint32_t kLargestFunction = 10;
constexpr uint32_t kDeepest = 3;
constexpr uint32_t kMostPasses = 4;

std::string Number(uint32_t number) {
    return std::to_string(number);
}

} // namespace

class CRandomKernel::CWriter {
public:
    CWriter(uint32_t seed, uint32_t functionCount, bool isChannelParallel)
        : random_(seed), functionCount_(functionCount), isChannelParallel_(isChannelParallel) {}

    CCode WriteFunction(uint32_t function) {
        function_ = function;
        CCode code;
        if (function == 0) {
            // Here and there one stays undefined, which only matters if it is shown.
            for (uint32_t i = 0; i < kVariables && !Happens(30); ++i)
                Add(code, "r" + Number(kFirstVariable + i) + " = IADD r" + Number(i) + ", " +
                              Number(Pick(9)));
            for (uint32_t i = 0; i < kFlags; ++i)
                Add(code, "f" + Number(kFirstFlag + i) + " = UCMP_lt r" + Number(i) + ", r" +
                              Number(i + 1));
        }
        Write(code, kLargestFunction, 0);
        if (function == 0) {
            for (uint32_t i = 0; i < kVariables; ++i)
                Add(code, "USEREG r" + Number(kFirstVariable + i));
        }
        return code;
    }

private:
    struct SLoop {
        // For loops whose labels the text writes itself: where a continue and a break go.
        uint32_t next = 0;
        uint32_t end = 0;
    };

    uint32_t Pick(uint32_t count) { return static_cast<uint32_t>(random_() % count); }
    bool Happens(uint32_t oneIn) { return Pick(oneIn) == 0; }
    static void Add(CCode& code, std::string text) { code.push_back({.text = std::move(text)}); }

    std::string Variable() { return "r" + Number(kFirstVariable + Pick(kVariables)); }
    std::string Flag() { return "f" + Number(kFirstFlag + Pick(kFlags)); }
    std::string Condition() { return (Happens(2) ? "!" : "") + Flag(); }
    std::string Operand() { return Happens(3) ? Number(Pick(9)) : Variable(); }

    // Behind a register that is read.
    std::string Swizzle() {
        std::string components = ".";
        for (uint32_t i = 0; i < 4; ++i)
            components += "xyzw"[Pick(4)];
        return isChannelParallel_ ? components : "";
    }
    // Some components, or the others.
    static std::string Components(uint32_t mask) {
        std::string components = ".";
        for (uint32_t i = 0; i < 4; ++i) {
            if (mask >> i & 1)
                components += "xyzw"[i];
        }
        return components;
    }
    // The old value stays in the components that are not written.
    void AddPartialWrite(CCode& code, const std::string& reg, const std::string& value) {
        const uint32_t mask = 1 + Pick(14);
        Add(code, reg + Components(mask) + " = " + value + " | " + reg + Components(~mask));
    }
    void AddPredicatedWrite(CCode& code, const std::string& reg, const std::string& value) {
        const std::string components = isChannelParallel_ ? Components(1 + Pick(15)) : "";
        Add(code, "(" + Condition() + ") " + reg + components + " = " + value + " | " + reg);
    }

    void Write(CCode& code, uint32_t size, uint32_t depth) {
        for (uint32_t count = 1 + Pick(size); count; --count) {
            if (depth < kDeepest && Happens(5))
                WriteRegion(code, size / 2 + 1, depth + 1);
            else if (!loops_.empty() && Happens(12))
                WriteExit(code);
            else if (function_ + 1 < functionCount_ && Happens(8))
                Add(code, "call " + Number(function_ + 1 + Pick(functionCount_ - function_ - 1)));
            else
                WriteInstruction(code);
        }
    }

    void WriteInstruction(CCode& code) {
        const std::string result = Variable();
        const std::string sum = "IADD " + Variable() + Swizzle() + ", " + Operand();
        switch (Pick(11)) {
        case 0:
            return Add(code, result + " = MOV_I " + Number(Pick(100)));
        case 1:
        case 2:
            return Add(code, result + " = COPYREG " + Variable());
        case 3: {
            const uint32_t to = kFirstVariable + Pick(kVariables - 1);
            const uint32_t from = kFirstVariable + Pick(kVariables - 1);
            return Add(code, "r" + Number(to) + "-r" + Number(to + 1) + " = COPYREG r" +
                                 Number(from) + "-r" + Number(from + 1));
        }
        case 4:
            return Add(code, Flag() + " = UCMP_lt " + Variable() + Swizzle() + ", " + Operand());
        case 5:
            return Add(code, Flag() + " = COPYFLAG " + Flag());
        case 6:
            return AddPredicatedWrite(code, result, sum);
        case 7:
            return AddPartialWrite(code, result, sum);
        case 8:
            return Add(code, "USEREG " + result + Swizzle());
        case 9:
            if (isChannelParallel_)
                return AddPartialWrite(code, Flag(), "UCMP_ge " + Variable() + ", " + Variable());
            [[fallthrough]];
        default:
            return Add(code, result + " = " + sum);
        }
    }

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

    void WriteRegion(CCode& code, uint32_t size, uint32_t depth) {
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
        const std::string counter = "r" + Number(nextOwnRegister_++);
        const std::string flag = "f" + Number(nextOwnRegister_++);
        const std::string count = counter + " = IADD " + counter + ", 1";
        const std::string passes = Number(1 + Pick(kMostPasses));
        const std::string goesOn = flag + " = UCMP_lt " + counter + ", " + passes;
        const std::string ends = flag + " = UCMP_ge " + counter + ", " + passes;
        Add(code, counter + " = MOV_I 0");
        SLoop loop;
        SCode region = {.text = "loop", .end = "endloop"};
        Add(region.body, count);
        switch (Pick(4)) {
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
    const bool isChannelParallel_;
    uint32_t function_ = 0;
    uint32_t nextOwnRegister_ = kFirstOwnRegister;
    uint32_t nextLabel_ = 1;
    std::vector<SLoop> loops_;
};

CRandomKernel::CRandomKernel(uint32_t seed, const SKernelWishes& wishes) {
    const uint32_t functionCount = wishes.hasSubroutines && seed % 3 == 0 ? 2 + seed / 3 % 2 : 1;
    CWriter writer(seed, functionCount, wishes.isChannelParallel);
    for (uint32_t function = 0; function < functionCount; ++function)
        functions_.push_back(writer.WriteFunction(function));
}

std::string CRandomKernel::Print() const {
    std::string text;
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

void CRandomKernel::Shrink(const std::function<bool(const std::string&)>& fails) {
    const auto stillFails = [&] { return fails(Print()); };
    bool hasShrunk = true;
    while (hasShrunk) {
        hasShrunk = false;
        for (CCode& function : functions_)
            hasShrunk |= ShrinkOnce(function, stillFails);
    }
}

bool CRandomKernel::ShrinkOnce(CCode& code, const std::function<bool()>& fails) {
    bool hasShrunk = false;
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
        if (tryWithout({}) || (!part.body.empty() && tryWithout(part.body))) {
            hasShrunk = true;
            continue;
        }
        hasShrunk |= ShrinkOnce(code[i].body, fails);
        hasShrunk |= ShrinkOnce(code[i].otherwise, fails);
    }
    return hasShrunk;
}

} // namespace lir_model
