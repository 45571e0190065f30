/*
 * Checks how CShaderLoopInformation counts the passes of a loop and finds its induction variables,
 * using small loops written as text. CLoop parses the text, fills in the counter from the
 * instructions around the start of the loop, and hands each instruction of the body to
 * RecognizeInductionStep. It then calls ComputeTripCount and FinishInductionVariables, in that
 * order. The tables of cases compare the count, or the variables printed as text, with what is
 * expected.
 */
#include "dovr3d/il/loop_information.h"

#include <string>

#include <gtest/gtest.h>

#include "support/allocation_failures.h"
#include "support/il_text/parser.h"

namespace {

using namespace Dovr3D;

// A shader with one loop, which begins with its exit test: a comparison of the counter with the
// bound, and the break that follows from it. Stands in for the compiler, which walks over the
// instructions in the same way.
class CLoop {
public:
    explicit CLoop(std::string_view text) {
        // Eight is one more than the highest register number in the texts, r7.
        if (!Succeeded(CShaderInstructionList::Create(list_)) ||
            !Succeeded(CShaderLoopInformation::Create(8, loop_)))
            throw std::bad_alloc();
        il_text::AppendText(*list_, text);
        uint32_t index = 0;
        // The text must contain a loop, since nothing else ends this search.
        while (Read(index).GetOpcode() != EShaderOpcode::Loop)
            ++index;
        FindCounter(index);
        // Three instructions are skipped: the loop itself, its comparison and its break.
        // FindCounter has already read the last two.
        for (index += 3; Read(index).GetOpcode() != EShaderOpcode::EndLoop; ++index)
            Visit(index);
        // The end of a variable depends on the number of passes, so that is worked out first: a
        // start of 7 and ten steps of 5 end at 57.
        loop_->ComputeTripCount();
        EXPECT_EQ(loop_->FinishInductionVariables(*list_), kSuccess);
    }
    ~CLoop() {
        SafeRelease(loop_);
        SafeRelease(list_);
    }

    std::optional<uint32_t> GetTripCount() const { return loop_->GetTripCount(); }

    // One variable a line, in the order of their definition: "r1.x = r0.x + 4".
    std::string ListVariables() const {
        std::string text;
        // isValid is not looked at here. The cases that expect an empty list rely on
        // FinishInductionVariables having dropped what Visit marked as invalid.
        for (const SShaderLoopInductionVar& variable : loop_->GetInductionVars()) {
            text += Name(variable) + " = ";
            const std::string step = std::to_string(static_cast<int32_t>(variable.step));
            // A variable without a base counts by itself and shows its start, end and step. A copy
            // shows its base and its last value. Otherwise step holds the constant that is added
            // to the base or divides it, as in "r2.x = r0.x / 2".
            if (!variable.base)
                text += Name(variable.start) + " to " + Name(variable.bound) + " step " + step;
            else if (variable.opcode == EShaderOpcode::Move)
                text += Name(*variable.base) + " to " + Name(variable.bound);
            else
                text += Name(*variable.base) +
                        (variable.opcode == EShaderOpcode::UnsignedDivide ? " / " : " + ") + step;
            text += "\n";
        }
        return text;
    }

private:
    static std::string Name(const SShaderLoopInductionVar& variable) {
        return "r" + std::to_string(variable.reg) + "." + "xyzw"[variable.component];
    }
    // Immediates are printed as signed, so 0xFFFFFFFF reads -1. A value of another kind, such as a
    // start that could not be found, becomes a question mark.
    static std::string Name(const SLoopValue& value) {
        switch (value.token.GetType()) {
        case ERegisterType::Immediate:
            return std::to_string(static_cast<int32_t>(value.value));
        case ERegisterType::ConstantBuffer:
            return "cb" + std::to_string(value.token.number) + "[" +
                   std::to_string(value.indexOffset) + "]";
        case ERegisterType::DirectConstant:
            return "c" + std::to_string(value.token.number);
        default:
            return "?";
        }
    }

    // The result refers to the one instruction_ member, so the next Read overwrites what an
    // earlier reference shows.
    const CShaderInstruction& Read(uint32_t index) {
        EXPECT_EQ(list_->GetInstruction(index, instruction_), kSuccess);
        return instruction_;
    }

    void FindCounter(uint32_t start) {
        SLoopFacts& facts = loop_->GetFacts();
        SShaderLoopInductionVar& counter = loop_->GetCounter();
        facts.startIndex = start;
        facts.hasExitTest = true;
        counter.isValid = true;
        // The break is read before the comparison, because test below must stay intact while its
        // operands are examined.
        counter.testSelector = Read(start + 2).GetOpcodeToken().GetTestSelector();
        const CShaderInstruction& test = Read(start + 1);
        counter.comparison = test.GetOpcodeToken().GetComparison();
        counter.dataType = test.GetSourceDataType(0);
        // The counter may stand on either side: slot 0 in "r0.x, 10" and slot 1 in "10, r0.x". The
        // other slot holds the bound, and the comparison is kept as written, without being turned
        // round.
        const uint32_t slot =
            test.GetSourceOperand(0).GetType() == ERegisterType::Temporary ? 0 : 1;
        counter.reg = test.GetSourceOperand(slot).number;
        counter.component = test.GetSourceOperand(slot).GetSelector(0);
        // A bound in a register is left unset, and the case that compares with r6.x expects no
        // count.
        if (test.GetSourceOperand(1 - slot).GetType() == ERegisterType::Immediate)
            counter.bound = SLoopValue::FromImmediate(test.GetSourceImmediate(1 - slot, 0));
        // This Read replaces what test refers to, so it comes last. The instruction just before
        // the loop must be the mov that gives the counter its immediate start.
        counter.start = SLoopValue::FromImmediate(Read(start - 1).GetSourceImmediate(0, 0));
    }

    void Visit(uint32_t index) {
        const CShaderInstruction& instruction = Read(index);
        CShaderLoopInformation::SStep step;
        // Runs before the written bits are set below, so that it sees the writes of earlier
        // instructions and not those of this one.
        ASSERT_EQ(loop_->RecognizeInductionStep(instruction, index, step), kSuccess);
        const SDestinationToken destination = instruction.GetDestinationOperand(0);
        for (uint32_t component = 0; component < 4; ++component) {
            if (!(destination.GetWriteMask() >> component & 1))
                continue;
            // Each register takes four bits, one a component: r2.y is bit 2 * 4 + 1 = 9.
            loop_->GetWrittenComponents().SetBit(destination.number * 4 + component);
            SShaderLoopInductionVar* variable =
                loop_->FindInductionVar(destination.number, component);
            // A write that is not part of the recognised step spoils the variable. After "mov
            // r1.x, r0.x" the line "mov r1.x, r3.x" makes r1.x invalid, as its value no longer
            // follows from the counter.
            if (variable && !(step.reg == destination.number && step.mask >> component & 1))
                variable->isValid = false;
        }
    }

    CShaderInstructionList* list_ = nullptr;
    CShaderLoopInformation* loop_ = nullptr;
    CShaderInstruction instruction_;
};

TEST(LoopInformation, CountsPasses) {
    // With start 0, step 3 and bound 10 the counter is 0, 3, 6 and 9 in the passes and 12 at the
    // exit, which gives 4 whether the bound is inclusive or not. An empty count means that none
    // can be given. Counting from 0 by 2 up to an unsigned -1 is such a case: the bound is odd, so
    // the even counter wraps from 0xFFFFFFFE to 0 without reaching it.
    const struct {
        const char* start;
        const char* test; // leaves the loop
        // May hold several instructions. Where r0.x is brought back from r1.x, the step is that of
        // r1.x: 2 gives 5 passes, while the 5 added for r2.x must not count.
        const char* step;
        std::optional<uint32_t> count;
    } cases[] = {
        {"0", "isetp_ge r7.x, r0.x, 10", "iadd r0.x, r0.x, 3", 4},
        {"0", "isetp_lt r7.x, 10, r0.x", "iadd r0.x, r0.x, 3", 4}, // inclusive
        {"10", "isetp_ge r7.x, r0.x, 10", "iadd r0.x, r0.x, 1", 0},
        {"10", "isetp_lt r7.x, 10, r0.x", "iadd r0.x, r0.x, 1", 1},
        {"11", "isetp_lt r7.x, 10, r0.x", "iadd r0.x, r0.x, 1", 0},
        {"-5", "isetp_ge r7.x, r0.x, -1", "iadd r0.x, 2, r0.x", 2},
        {"-5", "usetp_ge r7.x, r0.x, -1", "iadd r0.x, r0.x, 2", 2},
        {"0", "usetp_ge r7.x, r0.x, 0x80000000", "iadd r0.x, r0.x, 0x40000000", 2},
        {"0", "isetp_ge r7.x, r0.x, 10", "iadd r0.x, r0.x, 0", {}},
        {"0", "isetp_ge r7.x, r0.x, 10", "iadd r0.x, r0.x, -1", {}},
        // These go on past the bound.
        {"0", "isetp_lt r7.x, 0x7FFFFFFF, r0.x", "iadd r0.x, r0.x, 1", {}},
        {"0", "usetp_ge r7.x, r0.x, -1", "iadd r0.x, r0.x, 2", {}},
        {"0.0", "setp_ge r7.x, r0.x, 1.0", "add r0.x, r0.x, 0.25", 4},
        {"0.0", "setp_lt r7.x, 1.0, r0.x", "add r0.x, r0.x, 0.25", 5},
        {"1.0", "setp_lt r7.x, 1.0, r0.x", "add r0.x, r0.x, 0.25", 1},
        {"0.0", "setp_ge r7.x, r0.x, 100.0", "add r0.x, r0.x, 0.1", 1001}, // for it rounds down
        {"0.0", "setp_ge r7.x, r0.x, 1.0", "add r0.x, r0.x, 0.0", {}},
        {"0.0", "setp_ge r7.x, r0.x, 1e10", "add r0.x, r0.x, 1.0", {}},
        {"0x7FC00000", "setp_ge r7.x, r0.x, 1.0", "add r0.x, r0.x, 1.0", {}},
        // No step, two of them, or one in another way of counting.
        {"0", "isetp_ge r7.x, r0.x, 10", "mov r1, r2", {}},
        {"0", "isetp_ge r7.x, r0.x, 10", "iadd r0.x, r0.x, 1\niadd r0.x, r0.x, 1", {}},
        {"0", "isetp_ge r7.x, r0.x, 10", "add r0.x, r0.x, 1.0", {}},
        {"0", "isetp_ge r7.x, r0.x, r6.x", "iadd r0.x, r0.x, 1", {}},
        {"0", "isetp_ge r7.x, r0.x, 10", "(p0) iadd r0.x, r0.x, 1", {}},
        // Stepped elsewhere and brought back.
        {"0", "isetp_ge r7.x, r0.x, 10", "iadd r1.x, r0.x, 2\nmov r0.x, r1.x", 5},
        {"0", "isetp_ge r7.x, r0.x, 10", "iadd r1.x, r0.x, 2\niadd r2.x, r0.x, 5\nmov r0.x, r1.x",
            5},
        {"0", "isetp_ge r7.x, r0.x, 10", "udiv r1.x, r6, r0.x, 2\nmov r0.x, r1.x", {}},
    };
    for (const auto& [start, test, step, count] : cases) {
        const std::string text = std::string("mov r0.x, ") + start + "\nloop\n" + test +
                                 "\nbreakp_nz r7.x\n" + step + "\nendloop";
        EXPECT_EQ(CLoop(text).GetTripCount(), count) << text;
    }
    // The same tests, broken by the other outcome.
    EXPECT_EQ(CLoop("mov r0.x, 10\nloop\nisetp_ge r7.x, 10, r0.x\nbreakp_z r7.x\n"
                    "iadd r0.x, r0.x, 1\nendloop")
                  .GetTripCount(),
        1u);
    // Here the bound is exclusive: the loop goes on while r0.x < 10, for the values 0 to 9.
    EXPECT_EQ(CLoop("mov r0.x, 0\nloop\nisetp_lt r7.x, r0.x, 10\nbreakp_z r7.x\n"
                    "iadd r0.x, r0.x, 1\nendloop")
                  .GetTripCount(),
        10u);
}

TEST(LoopInformation, FindsInductionVariables) {
    const struct {
        // Decides whether the start is known. A mov to r2 after the one to r1 does no harm, but an
        // add to r2 is enough to leave r1.x with a question mark, as is a predicated mov to r1.x.
        const char* before;
        const char* body;
        // The counter r0.x has no line of its own. It runs from 0 to 10 in ten passes, so a copy
        // made before the step ends at 9 and one made after it at 10.
        const char* variables;
    } cases[] = {
        // A variable of its own, and where it begins.
        {"mov r1, 7", "iadd r1.y, r1.y, 5\niadd r0.x, r0.x, 1", "r1.y = 7 to 57 step 5\n"},
        {"mov r1, (1, 2, 3, 4)", "iadd r1.z, (0, 0, 2, 0), r1.z\niadd r0.x, r0.x, 1",
            "r1.z = 3 to 23 step 2\n"},
        {"mov r1, cb2[5].x", "iadd r1.x, r1.x, 5", "r1.x = cb2[5] to ? step 5\n"},
        {"mov r1, c3.x\nmov r2, 1", "iadd r1.x, r1.x, 5", "r1.x = c3 to ? step 5\n"},
        {"mov r1, 3\nadd r2, r2, r2", "iadd r1.x, r1.x, 5", "r1.x = ? to ? step 5\n"},
        {"mov r1, 3\nmov r1.x, r2.x", "iadd r1.x, r1.x, 5", "r1.x = ? to ? step 5\n"},
        {"mov r1, 3\n(p0) mov r1.x, 2", "iadd r1.x, r1.x, 5", "r1.x = ? to ? step 5\n"},
        // Copies, one step behind when they are made first.
        {"", "mov r1.xy, r0.x\niadd r0.x, r0.x, 1\nmov r2.x, r0.x",
            "r1.x = r0.x to 9\nr1.y = r0.x to 9\nr2.x = r0.x to 10\n"},
        // A copy of a copy, unless it comes a step too late.
        {"", "mov r1.x, r0.x\nmov r2.x, r1.x\niadd r0.x, r0.x, 1\nmov r3.x, r2.x",
            "r1.x = r0.x to 9\nr2.x = r0.x to 9\n"},
        // Values that follow from the counter.
        {"", "iadd r1.xy, r0.x, (4, 5, 6, 7)\niadd r0.x, r0.x, 1\nudiv r2.x, r6, r0.x, 2",
            "r1.x = r0.x + 4\nr1.y = r0.x + 5\nr2.x = r0.x / 2\n"},
        // What is written twice, or follows from that.
        {"", "mov r1.x, r0.x\nmov r1.x, r3.x\niadd r0.x, r0.x, 1", ""},
        {"", "mov r1.x, r3.x\nmov r1.x, r0.x\niadd r0.x, r0.x, 1", ""},
        {"", "mov r1.x, r0.x\niadd r0.x, r0.x, 1\niadd r0.x, r0.x, 1", ""},
        {"", "iadd r1.x, r1.x, 1\nmov r2.x, r1.x\nmov r1.x, 0", ""},
        // A copy of what follows from the counter would be taken for the counter.
        {"", "iadd r1.x, r0.x, 4\nmov r2.x, r1.x\niadd r0.x, r0.x, 1", "r1.x = r0.x + 4\n"},
        // Not the counter as it is.
        {"", "mov r1.x, -r0.x\nmov r1.y, r0.y\nmov_sat r1.z, r0.x\nmov r1.w, r0[1].x", ""},
    };
    for (const auto& [before, body, variables] : cases) {
        // The text in before goes ahead of the counter's mov, which has to stay next to the loop
        // for FindCounter.
        const std::string text = std::string(before) + "\nmov r0.x, 0\nloop\n" +
                                 "isetp_ge r7.x, r0.x, 10\nbreakp_nz r7.x\n" + body + "\nendloop";
        EXPECT_EQ(CLoop(text).ListVariables(), variables) << text;
    }
}

TEST(LoopInformation, ReportsThatMemoryRanOut) {
    const il_text::SProgram program = il_text::ParseProgram("mov r1.xy, r0.x");
    WithEachAllocationFailing([&program] {
        CShaderLoopInformation* loop = nullptr;
        uint32_t result = CShaderLoopInformation::Create(8, loop);
        if (Succeeded(result)) {
            // With r0 as the counter, the mov copies it into two components, so recognition has
            // variables to store and may run out of memory as well.
            loop->GetCounter() = {.reg = 0};
            CShaderLoopInformation::SStep step;
            result = loop->RecognizeInductionStep(program.instructions[0], 0, step);
        }
        EXPECT_TRUE(result == kSuccess || result == kOutOfMemory);
        SafeRelease(loop);
    });
    CShaderLoopInformation* loop = nullptr;
    // A size that cannot be met has to come back as an error too, and leaves nothing to release.
    EXPECT_EQ(CShaderLoopInformation::Create(UINT32_MAX, loop), kOutOfMemory);
}

} // namespace
