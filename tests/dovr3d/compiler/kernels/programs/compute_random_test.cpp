// Random compute shaders with pointers, arrays, predicates, branches, loops and subroutines leave
// the same memory behind on every generation and at every width, also when their values don't fit
// into the registers.
#include <gtest/gtest.h>

#include <random>

#include "dovr3d/compiler/kernels/programs/compute_kernel.h"
#include "support/seeds.h"

namespace Dovr3D {
namespace {

using namespace shader_run;

// A thread keeps to its own vector in each of two views: ptr1 and ptr4 point there, ptr2 and ptr3
// to either.
class CRandomShader {
public:
    // Every fourth seed, such as 0, 4 and 8, works on 16 variables instead of 3, which also
    // decides how long the blocks are.
    explicit CRandomShader(uint32_t seed) : random_(seed), variables_(seed % 4 ? 3 : 16) {}

    // Main ends with the ret that GetEnd appends and the subroutines follow behind it, so control
    // reaches them by call alone. function_ is 0 while main is written and holds the label's
    // number while a subroutine is, because the choice of calls and of loop counters depends on
    // it. It ends at 3, so an object can write only one shader.
    std::string Write() {
        text_ = GetBeginning(variables_);
        WriteBlock(IsCrowded() ? 6 : 10, 0, false);
        text_ += GetEnd(variables_);
        for (function_ = 1; function_ <= kSubroutines; ++function_) {
            Add("label l" + Number(function_));
            WriteBlock(IsCrowded() ? 2 : 4, 0, false);
            Add("ret");
        }
        return text_;
    }

    // Gives the variables, the predicate and all four array elements a value before a random
    // statement can read them. With v0.x = 2, r1 becomes 2 * (1, 3, 5, 7) + 1 = (3, 7, 11, 15). At
    // least 3 variables are needed, as the array copies r2 and r3.
    static std::string GetBeginning(uint32_t variables) {
        std::string text =
            "ptr_make ptr4, u1 \n ptr_add ptr4, ptr4, r0.x \n mov ptr2, ptr1 \n mov ptr3, ptr4 \n";
        for (uint32_t i = 1; i <= variables; ++i)
            text += "imad r" + Number(i) + ", v0.x, (1, 3, 5, 7), " + Number(i) + "\n";
        return text + "isetp_lt p0, r1, (20, 30, 40, 50) \n mov r0[0], r1 \n mov r0[1], r2 \n"
                      "mov r0[2], r3 \n mov r0[3], v0.x \n";
    }
    // Adds all variables up in r1 and stores the sum 2048 bytes behind ptr1, so that a wrong value
    // left in a register shows in memory, too.
    static std::string GetEnd(uint32_t variables) {
        std::string text;
        for (uint32_t i = 2; i <= variables; ++i)
            text += "iadd r1, r1, r" + Number(i) + "\n";
        return text + "ptr_add ptr5, ptr1, 2048 \n ptr_store ptr5, r1 \n ret \n";
    }

private:
    static constexpr uint32_t kSubroutines = 2;
    // Counts ifs, switches and loops together. At this depth WriteBlock takes plain statements in
    // their place.
    static constexpr uint32_t kDeepest = 2;

    // Its calls hand on so much that no jump reaches over many of them.
    bool IsCrowded() const { return variables_ > 3; }

    static std::string Number(uint32_t value) { return std::to_string(value); }
    // Takes the remainder of the raw generator, whose numbers the standard fixes for each seed;
    // those of a standard distribution may differ between libraries. count must not be 0.
    uint32_t Pick(uint32_t count) { return random_() % count; }
    std::string Choose(std::initializer_list<const char*> texts) {
        return texts.begin()[Pick(texts.size())];
    }
    void Add(const std::string& line) { text_ += line + "\n"; }

    // Replaces $v by a variable, $c by a component, $m by a mask and $p by a pointer that may
    // change.
    void AddPattern(const std::string& pattern) {
        std::string line;
        for (size_t i = 0; i < pattern.size(); ++i) {
            // Each placeholder draws anew, so two $v in one pattern may be different registers.
            // Other characters are copied as they are.
            const char kind = pattern[i] == '$' ? pattern[++i] : 0;
            line += kind == 'v'   ? "r" + Number(1 + Pick(variables_))
                    : kind == 'c' ? Choose({"x", "y", "z", "w"})
                    : kind == 'm' ? Choose({"x", "z", "xy", "yw", "xyzw"})
                    : kind == 'p' ? Choose({"ptr2", "ptr3"})
                                  : pattern.substr(i, 1);
        }
        Add(line);
    }
    // Three times in four the condition comes from a variable, in which threads may differ,
    // otherwise from c0, which is the same for all. The statement behind it has to read r30.x at
    // once, since other patterns overwrite it.
    void AddCondition() { AddPattern(Pick(4) ? "and r30.x, $v.$c, 2" : "mov r30.x, c0.$c"); }

    void WriteBlock(uint32_t length, uint32_t depth, bool isInLoop) {
        for (uint32_t i = 0; i < length; ++i) {
            // A kind whose extra condition fails ends up in the last branch: at depth 2, for
            // example, 0 and 1 give plain statements.
            const uint32_t kind = Pick(10);
            if (kind == 0 && depth < kDeepest) {
                if (Pick(3))
                    WriteIf(depth, isInLoop);
                else
                    WriteSwitch(depth);
            } else if (kind == 1 && depth < kDeepest) {
                WriteLoop(depth);
            } else if (kind == 2 && function_ < kSubroutines) {
                // Calls go to a higher number only, so nothing recurses: main calls l1 or l2, l1
                // calls l2, and l2 calls nothing.
                Add("call l" + Number(function_ + 1 + Pick(kSubroutines - function_)));
            } else if (kind == 3 && isInLoop) {
                AddCondition();
                Add(Choose({"breakp_nz r30.x", "continuec_nz r30.x"}));
            } else if (kind == 4) {
                AddCondition();
                // Can move a pointer for some threads and not for others, so that neighbouring
                // threads point into different views.
                AddPattern(Choose({"movc_z $p, r30.x, ptr1, ptr4", "movc_z $p, r30.x, $p, ptr4",
                    "isetp_eq p0.x, r30.x, 0 \n (p0.x) mov $p, ptr1"}));
            } else {
                // Masks keep indices and offsets in bounds: 3 suits the four elements of r0[4],
                // and with 7 the 8 bytes of .xy end at byte 14 of the thread's 16 at the latest.
                // The last pattern turns c0's 0, 1 or 5 into the offsets 0, 4 or 20, and 16 bytes
                // from there stay within the 64 that CompileAndRun fills at 4096.
                AddPattern(Choose({"iadd $v.$m, $v, $v.$c", "xor $v.$m, $v.wzyx, v0.x",
                    "ptr_ld $v.$m, $p.$c$c$c$c", "ptr_store $p.$m, $v",
                    "ptr_fetch_add $v.$c, $p, $v.$c", "ptr_fetch_cmpxchg $v.$c, $p, $v.$c, 0",
                    "and r30.x, $v.$c, 12 \n retc_z r30.x", "isetp_lt p0.$c, $v.$c, $v.$c",
                    "(p0.$c) iadd $v.$m, $v, 3", "(!p0.$c) mov $v.$m, $v.wzyx",
                    "and r30.y, $v.$c, 3 \n mov r0[r30.y].$m, $v",
                    "and r30.y, $v.$c, 3 \n xor $v.$m, $v, r0[r30.y]",
                    "and r30.y, $v.$c, 7 \n ptr_add ptr5, $p, r30.y \n ptr_ld $v.xy, ptr5",
                    "shl r30.y, c0.$c, 2 \n ptr_add ptr5, ptr0, r30.y \n ptr_add ptr5, ptr5, 4096 "
                    "\n"
                    "ptr_ld $v.$m, ptr5"}));
            }
        }
    }
    void WriteIf(uint32_t depth, bool isInLoop) {
        AddCondition();
        Add("if_nz r30.x");
        WriteBlock(3, depth + 1, isInLoop);
        if (Pick(2)) {
            Add("else");
            WriteBlock(2, depth + 1, isInLoop);
        }
        Add("endif");
    }
    // Its breaks are its own.
    void WriteSwitch(uint32_t depth) {
        // The value is 0 to 3, so 0 and 3 both go to default. In half of the switches case 1 has
        // no break and runs on into case 2.
        AddPattern("and r30.x, $v.$c, 3 \n switch r30.x \n case 1");
        WriteBlock(2, depth + 1, false);
        Add(Choose({"break \n case 2", "case 2"}));
        WriteBlock(2, depth + 1, false);
        Add("break \n default");
        WriteBlock(1, depth + 1, false);
        Add("break \n endswitch");
    }
    void WriteLoop(uint32_t depth) {
        // Each function and depth has its own counter, from r31 to r36 (function 2 at depth 1: 31
        // + 2 * 2 + 1 = 36). So neither an inner loop nor a called subroutine changes the counter
        // of a loop that is still running.
        const std::string counter = "r" + Number(31 + function_ * kDeepest + depth) + ".x";
        AddPattern("and " + counter + ", $v.$c, 3");
        // The counter starts at 3 at most and goes down ahead of the body, so a continuec_nz in
        // there can't keep the loop from ending.
        Add("loop \n breakp_z " + counter + "\n iadd " + counter + ", " + counter + ", -1");
        WriteBlock(3, depth + 1, true);
        Add("endloop");
    }

    std::mt19937 random_;
    const uint32_t variables_;
    uint32_t function_ = 0;
    std::string text_;
};

// Runs one group and returns the bytes of both views, one behind the other. They are copied, since
// the kernel is destroyed on return.
std::vector<uint8_t> CompileAndRun(const SComputeCase& test, const std::string& body) {
    CComputeKernel kernel =
        CompileAtWidth(test, "dcl u1, buffer, raw \n dcl c0 \n dcl r0[4]", body);
    kernel.constants[0] = Ints(0, 1, 0, 5);
    // The bytes 1, 4, 7 and so on up to 190 all differ, so a load from a wrong offset shows.
    for (uint32_t i = 0; i < 64; ++i)
        kernel.GetView(0)[4096 + i] = uint8_t(3 * i + 1);
    kernel.RunGroup();
    std::vector<uint8_t> memory = kernel.GetView(0);
    memory.insert(memory.end(), kernel.GetView(1).begin(), kernel.GetView(1).end());
    return memory;
}

void ExpectTheSameMemoryEverywhere(const std::string& body) {
    constexpr SComputeCase kCases[] = {
        {8, 8}, {8, 16}, {9, 8}, {9, 16, true}, {9, 32}, {10, 32, true}};
    // This run, with its calls inlined, is the measure for all the cases.
    const std::vector<uint8_t> expected =
        CompileAndRun({.generation = 9, .width = 8, .inlinesCalls = true}, body);
    for (const SComputeCase& test : kCases) {
        SCOPED_TRACE(NameComputeCase({test, 0}));
        // Compared as a bool, so that a failure prints the shader and not two whole memories. The
        // outer macro prints it for an exception as well.
        ASSERT_NO_THROW(ASSERT_TRUE(CompileAndRun(test, body) == expected) << body) << body;
    }
}

TEST(ComputeRandomShaders, LeaveTheSameMemoryEverywhere) {
    for (const uint32_t seed : GetSeeds(8)) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        // A fatal failure only leaves the function it happens in. The macro notices it here and
        // ends the test at the first seed that fails.
        ASSERT_NO_FATAL_FAILURE(ExpectTheSameMemoryEverywhere(CRandomShader(seed).Write()));
    }
}

// What few of them have: an address that all threads share and flags come back from memory where
// only some threads run.
TEST(ComputeRandomShaders, FillForThreadsThatWait) {
    const struct {
        // How many registers GetBeginning sets. They must cover what the text reads: r1 to r3 in
        // the first case, up to r16 in the second.
        uint32_t variables;
        const char* body;
        const char* subroutines;
    } kCases[] = {{3, R"(
        mov r30, 0
        mov ptr5, ptr1
        movc_z ptr3, r30.x, ptr1, ptr4
        ptr_ld r2.y, ptr1.xxzy
        xor r2.z, r2.xzyx, v0.x
        and r31.x, r3.x, 3
        loop
            breakp_z r31.x
            iadd r31.x, r31.x, -1
            and r30.x, r2.z, 3
            switch r30.x
            case 1
                ptr_ld r3, ptr1.xzyx
                ptr_ld r1.xy, ptr5
            case 2
                movc_z ptr1, r30.x, ptr3, ptr1
                ptr_store ptr3.x, r1
            endswitch
            call l1
        endloop
        call l2
        )",
                      R"(label l1
        mov r0[r30.x].x, r3
        call l2
        ret
        label l2
        ret)"},
        {16, R"(
        (!p0.x) mov r7.x, r3
        mov r30.x, c0.x
        if_nz r30.x
            ptr_fetch_add r16.x, ptr1, r1.x
        else
            (!p0.z) mov r15.z, r9
        endif
        call l2
        call l1
        ptr_fetch_add r10.z, ptr3, r7.x
        )",
            R"(label l1
        call l2
        mov ptr3, ptr1
        ret
        label l2
        and r35.x, r10.z, 3
        loop
            breakp_z r35.x
            iadd r35.x, r35.x, -1
            ptr_fetch_cmpxchg r10.x, ptr3, r12.z, 0
            (p0.w) iadd r12.xy, r4, 3
            ptr_fetch_add r5.x, ptr3, r4.w
        endloop
        and r30.x, r16.x, 2
        movc_z ptr3, r30.x, ptr1, ptr4
        ret)"}};
    for (const auto& [variables, body, subroutines] : kCases) {
        // The subroutines have to come behind GetEnd, whose ret ends main.
        ASSERT_NO_FATAL_FAILURE(
            ExpectTheSameMemoryEverywhere(CRandomShader::GetBeginning(variables) + body +
                                          CRandomShader::GetEnd(variables) + subroutines));
    }
}

} // namespace
} // namespace Dovr3D
