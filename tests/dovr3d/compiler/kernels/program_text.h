// Writes the structured programs of random_programs.h as the text of a kernel, and runs what has
// become of one.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <sstream>

#include "dovr3d/compiler/backend/codegen/random_programs.h"
#include "dovr3d/compiler/kernels/kernel_run.h"

namespace Dovr3D {

// The payload register where variable 0 begins. CProgramText reads the inputs from here and
// RunKernel writes them here, so the two must agree on it.
inline constexpr uint32_t kFirstInput = 4;
// Number of values computed before the program and read after it. They are live throughout and
// leave the register allocator less room.
inline constexpr uint32_t kBallast = 12;

// Writes a program as the text of a kernel. Its variables begin in the payload and end there.
class CProgramText {
public:
    // The whole text is written here and Get only copies it, so `random` is drawn from only while
    // the constructor runs.
    CProgramText(const CProgram& program, std::mt19937& random, uint32_t width)
        : random_(random), size_(width / 8) {
        for (uint32_t& variable : variables_)
            variable = Take();
        for (uint32_t i = 0; i < kVariables; ++i)
            text_ << R(variables_[i]) << " = COPYREG " << R(GetInput(i)) << '\n';
        // Index 0 holds -4 and index 8 holds 4, so -3 is found at index 1.
        for (int32_t value = -kLargest; value <= kLargest; ++value) {
            constants_[value + kLargest] = Take();
            text_ << R(constants_[value + kLargest]) << " = MOV_I " << value << '\n';
        }
        // These wait until the end.
        std::array<uint32_t, kBallast> ballast;
        for (uint32_t i = 0; i < kBallast; ++i) {
            ballast[i] = Take();
            // Reads the payload and not the variable, which the program is about to change.
            // GetExpected repeats this sum from the start values.
            text_ << R(ballast[i]) << " = IADD " << R(GetInput(i % kVariables)) << ", " << i
                  << '\n';
        }
        Write(program);
        for (uint32_t i = 0; i < kBallast; ++i) {
            const std::string variable = R(variables_[i % kVariables]);
            text_ << variable << " = IADD " << variable << ", " << R(ballast[i]) << '\n';
        }
        // The results go back to where the inputs came from. The USEREG lines name them in the
        // order of the variables, which is also that of GetExpected's answer.
        for (uint32_t i = 0; i < kVariables; ++i)
            text_ << R(GetInput(i)) << " = COPYREG " << R(variables_[i]) << '\n';
        for (uint32_t i = 0; i < kVariables; ++i)
            text_ << "USEREG " << R(GetInput(i)) << '\n';
        text_ << "end\n";
    }
    std::string Get() const { return text_.str(); }

private:
    // An added value must lie between -4 and 4, or WriteAdd would index outside constants_.
    static constexpr int32_t kLargest = 4;

    // At width 16 a variable fills two registers, so variable 2 begins at 4 + 2 * 2 = 8.
    uint32_t GetInput(uint32_t variable) const { return kFirstInput + variable * size_; }
    // Numbers are handed out once and do not come back. `count` is in values, not registers: at
    // width 16 three values move the next number on by 6.
    uint32_t Take(uint32_t count = 1) {
        const uint32_t first = nextRegister_;
        nextRegister_ += count * size_;
        return first;
    }
    static std::string R(uint32_t reg) { return "r" + std::to_string(reg); }
    uint32_t Below(uint32_t bound) { return random_() % bound; }

    void Write(const CProgram& program) {
        for (const SStatement& statement : program)
            Write(statement);
    }

    void Write(const SStatement& statement) {
        const std::string variable = R(variables_[statement.variable]);
        switch (statement.kind) {
        case SStatement::Add:
            WriteAdd(variable, statement.value);
            break;
        case SStatement::AddVariable: {
            // The mask keeps what is added between 0 and 7, whatever the other variable has grown
            // to; -1 adds 7.
            const std::string masked = R(Take());
            text_ << masked << " = AND " << R(variables_[statement.condition.variable]) << ", 7\n"
                  << variable << " = IADD " << variable << ", " << masked << '\n';
            break;
        }
        case SStatement::If:
            WriteOnFlag("if ", statement.condition);
            Write(statement.body);
            if (!statement.otherwise.empty()) {
                text_ << "else\n";
                Write(statement.otherwise);
            }
            text_ << "endif\n";
            break;
        case SStatement::Loop: {
            // The counter goes down before the body, so a continue in there cannot skip the step.
            // With 2 the body runs while the counter holds 1 and then 0, and the third test leaves
            // the loop; with 0 the body does not run.
            const std::string counter = R(Take());
            const std::string isDone = TakeFlag();
            text_ << counter << " = MOV_I " << statement.value << "\nloop\n"
                  << isDone << " = ICMP_eq " << counter << ", 0\nbreak " << isDone << '\n'
                  << counter << " = IADD " << counter << ", -1\n";
            Write(statement.body);
            text_ << "endloop\n";
            break;
        }
        case SStatement::Break:
            WriteOnFlag("break ", statement.condition);
            break;
        case SStatement::Continue:
            WriteOnFlag("continue ", statement.condition);
            break;
        }
    }

    // Whatever form is drawn, the active channels end with the variable plus `value`. The forms
    // differ in the copies, masks and splits they give the passes to work on.
    void WriteAdd(const std::string& variable, int32_t value) {
        const std::string temporary = R(Take());
        // The seventh form halves a value of two registers, which width 8 does not have.
        switch (Below(size_ > 1 ? 7 : 6)) {
        case 0:
            text_ << variable << " = IADD " << variable << ", " << value << '\n';
            break;
        case 1:
            // The second addition starts from the copy, so the first has no effect on the result:
            // 5 plus 2 passes through 6 and ends at 7. If the copy shared a register with the
            // variable, it would end at 8.
            text_ << temporary << " = COPYREG " << variable << '\n'
                  << variable << " = IADD " << variable << ", 1\n"
                  << variable << " = IADD " << temporary << ", " << value << '\n';
            break;
        case 2: // the same for all channels, also for those that wait elsewhere
            // Only the temporary is written in waiting channels; the addition keeps the mask, so
            // their variable stays as it is.
            text_ << temporary << " = MOV_I_nomask " << value << '\n'
                  << variable << " = IADD " << variable << ", " << temporary << '\n';
            break;
        case 3:
            text_ << variable << " = IADD " << variable << ", " << R(constants_[value + kLargest])
                  << '\n';
            break;
        case 4: { // all variables as one value, and back again
            // The group needs consecutive numbers because the text names it as a single range.
            const uint32_t group = Take(kVariables);
            const std::string whole = R(group) + "-" + R(group + kVariables * size_ - 1);
            text_ << whole << " = JOINREG ";
            WriteVariables();
            text_ << '\n';
            WriteVariables();
            text_ << " = CHANNELSPLITREG " << whole << '\n'
                  << variable << " = IADD " << variable << ", " << value << '\n';
            break;
        }
        case 5: { // in some channels only
            const std::string flag = TakeFlag();
            // The flag is computed once, before either addition. With -3 a variable of 1 becomes
            // -2 in the first, and the second passes it by although it is no longer positive.
            // Behind the bar stands what the channels get that the predicate leaves out.
            text_ << temporary << " = COPYREG " << variable << '\n'
                  << flag << " = ICMP_gt " << variable << ", 0\n(" << flag << ") " << variable
                  << " = IADD " << variable << ", " << value << " | " << variable << "\n(!" << flag
                  << ") " << variable << " = IADD " << temporary << ", " << value << " | "
                  << variable << '\n';
            break;
        }
        case 6: { // half by half
            const uint32_t halves = Take();
            const std::string parts = R(halves) + ", " + R(halves + 1);
            // Turns the name back into its number to reach the second register: r40 becomes
            // r40-r41.
            const std::string whole =
                variable + "-" + R(static_cast<uint32_t>(std::stoul(variable.substr(1))) + 1);
            // Each addition covers eight channels, the second half first. The join must take the
            // parts in the order of the split, or the halves would change places.
            text_ << parts << " = SIMDSPLITREG " << whole << '\n'
                  << R(halves + 1) << " = IADD_w8_q1 " << R(halves + 1) << ", " << value << '\n'
                  << R(halves) << " = IADD_w8 " << R(halves) << ", " << value << '\n'
                  << whole << " = JOINREG " << parts << '\n';
            break;
        }
        }
    }

    // Lists the sources of the join and also the targets of the split, so each variable gets its
    // own part back. The names are single registers at width 8 and pairs at width 16.
    void WriteVariables() {
        for (uint32_t i = 0; i < kVariables; ++i) {
            text_ << (i ? ", " : "") << R(variables_[i]);
            if (size_ > 1)
                text_ << '-' << R(variables_[i] + 1);
        }
    }

    // Flags draw on the same counter as registers, so no number is given to both.
    std::string TakeFlag() { return "f" + std::to_string(Take()); }
    // Puts the comparison on a line before the word that uses its flag. A comparison other than
    // Less is written as gt.
    void WriteOnFlag(const char* word, const SCondition& condition) {
        const std::string flag = TakeFlag();
        text_ << flag << " = ICMP_" << (condition.comparison == EUCondition::Less ? "lt " : "gt ")
              << R(variables_[condition.variable]) << ", " << condition.value << '\n'
              << word << flag << '\n';
    }

    std::mt19937& random_;
    const uint32_t size_;
    std::ostringstream text_;
    uint32_t nextRegister_ = lir_text::kFirstVirtualRegister;
    std::array<uint32_t, kVariables> variables_;
    std::array<uint32_t, 2 * kLargest + 1> constants_;
};

// What a program's variables hold in each channel at the end, if they begin like this.
inline std::vector<int32_t> GetExpected(
    const CProgram& program, const std::vector<int32_t>& start, uint32_t width) {
    std::vector<int32_t> expected(start.size());
    // Each channel is interpreted alone, so the answer does not depend on how a kernel treats
    // channels that part and meet again.
    for (uint32_t channel = 0; channel < width; ++channel) {
        std::array<int32_t, kVariables> variables;
        for (uint32_t i = 0; i < kVariables; ++i)
            variables[i] = start[i * width + channel];
        Interpret(program, variables);
        // What the ballast adds in the text: the start value of its variable and its own index.
        for (uint32_t i = 0; i < kBallast; ++i)
            variables[i % kVariables] += start[i % kVariables * width + channel] + int32_t(i);
        for (uint32_t i = 0; i < kVariables; ++i)
            expected[i * width + channel] = variables[i];
    }
    return expected;
}

// The kernel must have the hardware's registers.
inline std::vector<int32_t> RunKernel(const lir_text::CKernel& kernel, uint32_t generation,
    uint32_t width, const std::vector<int32_t>& start) {
    // `start` lies without gaps from r4 on. At width 16 the second variable begins at element 16,
    // thus in r6, where GetInput(1) looks for it.
    const std::vector<uint32_t> shown = RunNativeKernel(kernel, generation, width,
        [&](eu::CMachine& machine, eu::CDataPort&) { machine.Set(eu::R(kFirstInput), start); });
    return {shown.begin(), shown.end()};
}

// Takes out all that can go while the program still fails: statements, and what encloses others.
inline void Shrink(CProgram& program, const std::function<bool()>& fails) {
    // Goes from the back, since a change at i moves only the statements behind it. `fails` must
    // hold on entry, and since a trial that no longer fails is undone, it holds at the end too.
    for (size_t i = program.size(); i--;) {
        const CProgram before = program;
        program.erase(program.begin() + i);
        if (fails())
            continue;
        program = before;
        // What breaks or continues a loop cannot do without it.
        if (before[i].kind == SStatement::If) {
            // Tries the body in place of the If, whose other branch goes as well.
            program.erase(program.begin() + i);
            program.insert(program.begin() + i, before[i].body.begin(), before[i].body.end());
            if (fails())
                continue;
            program = before;
        }
        // The statement stays, but what it encloses may shrink. The lists are edited in place, so
        // `fails` still judges the whole program.
        Shrink(program[i].body, fails);
        Shrink(program[i].otherwise, fails);
    }
}

} // namespace Dovr3D
