// Random shaders must do the same before and after what the simplifier drops is gone.

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "dovr3d/il/conditional_simplifier.h"
#include "support/il_text/parser.h"
#include "support/il_text/printer.h"

namespace {

using namespace Dovr3D;
using CProgram = std::vector<CShaderInstruction>;

// Writes nested control flow around moves of small constants: few registers and values, so that
// conditions often follow from each other.
class CProgramWriter {
public:
    explicit CProgramWriter(uint32_t seed) : random_(seed) {}

    // A writer serves for one program: text_ and markCount_ go on from where they are, so a second
    // call would return the first text with more behind it. No repeat or switch is open yet, hence
    // no `break` at the outermost level.
    std::string Write() {
        WriteBlock(4, false);
        return text_;
    }

private:
    uint32_t Pick(uint32_t count) { return static_cast<uint32_t>(random_()) % count; }
    std::string Number() { return std::to_string(Pick(3)); }
    std::string Component() { return Pick(2) ? "r0.x" : "r1.y"; }
    void Add(const std::string& line) { text_ += line + "\n"; }

    std::string Condition() {
        const char* compare[] = {"iifc_eq ", "uifc_ne ", "iifc_gt "};
        if (const uint32_t kind = Pick(5); kind < 3)
            return compare[kind] + Component() + ", " + Number();
        return (Pick(2) ? "if_z " : "if_nz ") + Component();
    }

    // The depth bounds the nesting: at 0 only Pick(3) is used, which gives moves and marks, so
    // depth - 1 cannot wrap. isBreakable passes unchanged through an `if` and becomes true inside
    // `rep` and `switch`, because the runner needs one of these open for a `break`.
    void WriteBlock(uint32_t depth, bool isBreakable) {
        for (uint32_t count = 1 + Pick(4); count; --count) {
            switch (depth ? Pick(8) : Pick(3)) {
            case 0:
                Add("mov " + Component() + ", " + Number());
                break;
            case 1:
            case 2:
                // Each mark has a number of its own, so equal lists of marks mean that the same
                // marked moves ran in the same order.
                Add("mov r2.x, " + std::to_string(++markCount_));
                break;
            case 3:
            case 4:
            case 5:
                Add(Condition());
                WriteBlock(depth - 1, isBreakable);
                if (isBreakable && Pick(4) == 0)
                    Add("break");
                if (Pick(2)) {
                    Add("else");
                    WriteBlock(depth - 1, isBreakable);
                }
                Add("endif");
                break;
            case 6:
                Add("rep r3.x, 0, 2, 1");
                WriteBlock(depth - 1, true);
                Add("endrep");
                break;
            case 7:
                WriteSwitch(depth - 1);
                break;
            }
        }
    }
    void WriteSwitch(uint32_t depth) {
        Add("switch " + Component());
        // The labels are 0 or 1, then 2 or 3, then 4 for `default`, so no two are equal and
        // `default` comes last, as the runner expects. The tested registers hold 0 to 2, so `case
        // 3` matches none of them.
        for (uint32_t value : {Pick(2), 2 + Pick(2), 4u}) {
            Add(value == 4 ? "default" : "case " + std::to_string(value));
            if (Pick(4))
                WriteBlock(depth, true);
            if (Pick(4))
                Add("break");
        }
        Add("endswitch");
    }

    std::mt19937 random_;
    std::string text_;
    uint32_t markCount_ = 0;
};

// Runs what the writer writes. The values that r2.x took tell which way the shader went.
class CRunner {
public:
    // Step goes back only at the end of a repeat, which is limited to two rounds, so the run ends.
    // Registers and marks are kept afterwards, so each program needs a runner of its own.
    std::vector<uint32_t> Run(const CProgram& program) {
        for (size_t next = 0; next < program.size();)
            next = Step(program[next], next);
        return marks_;
    }

private:
    // The flag runs tells only about the block's own condition; IsRunning joins it with those of
    // the blocks around it. The selector is for switches, begin and round are for repeats.
    struct SBlock {
        bool runs;
        bool isBreakable = false;
        bool isLeft = false; // by a break
        uint32_t selector = 0;
        size_t begin = 0;
        uint32_t round = 0;
    };

    // r1.y has the key 5. A register that was not yet written is created as 0, so both programs
    // start from the same values.
    uint32_t& Register(uint32_t number, uint32_t component) {
        return registers_[number * 4 + component];
    }
    uint32_t Read(const CShaderInstruction& instruction, uint32_t slot) {
        const SSourceToken token = instruction.GetSourceOperand(slot);
        return token.GetType() == ERegisterType::Immediate
                   ? instruction.GetSourceImmediate(slot, 0)
                   : Register(token.number, token.GetSelector(0));
    }
    bool Test(const CShaderInstruction& instruction) {
        const uint32_t value = Read(instruction, 0);
        const SOpcodeToken token = instruction.GetOpcodeToken();
        if (token.GetOpcode() == EShaderOpcode::If)
            return (value == 0) == (token.GetTestSelector() == ETestSelector::Zero);
        const uint32_t other = Read(instruction, 1);
        const EComparison comparison = token.GetComparison();
        // What is neither equal nor not equal counts as greater, which is enough for the three
        // comparisons that the writer uses. Comparing without a sign gives the same answer here,
        // as the values are 0 to 2.
        return comparison == EComparison::Equal      ? value == other
               : comparison == EComparison::NotEqual ? value != other
                                                     : value > other;
    }
    bool IsRunning() const { return std::ranges::all_of(blocks_, &SBlock::runs); }

    // Answers which instruction is next.
    size_t Step(const CShaderInstruction& instruction, size_t number) {
        using enum EShaderOpcode;
        SBlock* const block = blocks_.empty() ? nullptr : &blocks_.back();
        switch (instruction.GetOpcode()) {
        case Move:
            if (const SDestinationToken token = instruction.GetDestinationOperand(0); IsRunning()) {
                Register(token.number, token.GetWriteMask() == 1 ? 0 : 1) = Read(instruction, 0);
                if (token.number == 2)
                    marks_.push_back(Read(instruction, 0));
            }
            break;
        case Else:
            // This also happens in skipped code, where it does no harm: an outer block that does
            // not run still keeps IsRunning false.
            block->runs = !block->runs;
            break;
        case Repeat:
            blocks_.push_back({.runs = true, .isBreakable = true, .begin = number + 1});
            break;
        case EndRepeat:
            // A repeat that runs gets two rounds: round becomes 1 and control goes back, then 2
            // and the block is closed. One that was left or skipped is walked through once.
            if (IsRunning() && ++block->round < 2)
                return block->begin;
            blocks_.pop_back();
            break;
        case Switch:
            blocks_.push_back(
                {.runs = false, .isBreakable = true, .selector = Read(instruction, 0)});
            break;
        case Case:
            // Because of the |= a body without a `break` runs on: with selector 1, `case 2` leaves
            // runs true. After a `break`, isLeft keeps later labels from starting again.
            block->runs |= !block->isLeft && Read(instruction, 0) == block->selector;
            break;
        case Default: // always the last
            block->runs = !block->isLeft;
            break;
        case EndIf:
        case EndSwitch:
            blocks_.pop_back();
            break;
        case Break:
            if (IsRunning()) {
                // An `if` around the `break` is passed over, for only a repeat or switch can be
                // left. The result is used unchecked, so one of them must be open.
                const auto left = std::find_if(blocks_.rbegin(), blocks_.rend(),
                    [](const SBlock& open) { return open.isBreakable; });
                left->runs = false;
                left->isLeft = true;
            }
            break;
        default:
            blocks_.push_back({.runs = Test(instruction)});
            break;
        }
        return number + 1;
    }

    std::map<uint32_t, uint32_t> registers_;
    std::vector<SBlock> blocks_;
    std::vector<uint32_t> marks_;
};

TEST(ConditionalSimplifier, NeverChangesWhatAShaderDoes) {
    size_t droppedCount = 0;
    CShaderConditionalExpressionSimplifier simplifier;
    for (uint32_t seed = 0; seed < 1000; ++seed) {
        const std::string text = CProgramWriter(seed).Write();
        const CProgram program = il_text::ParseProgram(text).instructions;
        CProgram simplified;
        // One simplifier serves all seeds, so whatever Reset left behind could spoil the next
        // program.
        simplifier.Reset();
        for (const CShaderInstruction& instruction : program) {
            bool drop = false;
            ASSERT_EQ(simplifier.ProcessInstruction(instruction, drop), kSuccess);
            if (drop)
                continue;
            ASSERT_EQ(simplified.emplace_back().CopyFrom(instruction), kSuccess);
        }
        droppedCount += program.size() - simplified.size();
        ASSERT_EQ(CRunner().Run(simplified), CRunner().Run(program)) << "seed " << seed << "\n"
                                                                     << text << "became\n"
                                                                     << il_text::Print(simplified);
    }
    // That is more than three dropped instructions per shader on average. If nothing were dropped,
    // the comparison above would hold without testing anything.
    EXPECT_GT(droppedCount, 3000u);
}

} // namespace
