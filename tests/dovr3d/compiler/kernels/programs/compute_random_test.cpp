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
    explicit CRandomShader(uint32_t seed) : random_(seed), variables_(seed % 4 ? 3 : 16) {}

    std::string Write() {
        text_ =
            "ptr_make ptr4, u1 \n ptr_add ptr4, ptr4, r0.x \n mov ptr2, ptr1 \n mov ptr3, ptr4 \n";
        for (uint32_t i = 1; i <= variables_; ++i)
            Add("imad r" + Number(i) + ", v0.x, (1, 3, 5, 7), " + Number(i));
        Add("isetp_lt p0, r1, (20, 30, 40, 50) \n mov r0[0], r1 \n mov r0[1], r2 \n"
            "mov r0[2], r3 \n mov r0[3], v0.x");
        WriteBlock(IsCrowded() ? 6 : 10, 0, false);
        for (uint32_t i = 2; i <= variables_; ++i)
            Add("iadd r1, r1, r" + Number(i));
        Add("ptr_add ptr5, ptr1, 2048 \n ptr_store ptr5, r1 \n ret");
        for (function_ = 1; function_ <= kSubroutines; ++function_) {
            Add("label l" + Number(function_));
            WriteBlock(IsCrowded() ? 2 : 4, 0, false);
            Add("ret");
        }
        return text_;
    }

private:
    static constexpr uint32_t kSubroutines = 2;
    static constexpr uint32_t kDeepest = 2;

    // Its calls hand on so much that no jump reaches over many of them.
    bool IsCrowded() const { return variables_ > 3; }

    static std::string Number(uint32_t value) { return std::to_string(value); }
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
            const char kind = pattern[i] == '$' ? pattern[++i] : 0;
            line += kind == 'v'   ? "r" + Number(1 + Pick(variables_))
                    : kind == 'c' ? Choose({"x", "y", "z", "w"})
                    : kind == 'm' ? Choose({"x", "z", "xy", "yw", "xyzw"})
                    : kind == 'p' ? Choose({"ptr2", "ptr3"})
                                  : pattern.substr(i, 1);
        }
        Add(line);
    }
    void AddCondition() { AddPattern(Pick(4) ? "and r30.x, $v.$c, 2" : "mov r30.x, c0.$c"); }

    void WriteBlock(uint32_t length, uint32_t depth, bool isInLoop) {
        for (uint32_t i = 0; i < length; ++i) {
            const uint32_t kind = Pick(10);
            if (kind == 0 && depth < kDeepest) {
                if (Pick(3))
                    WriteIf(depth, isInLoop);
                else
                    WriteSwitch(depth);
            } else if (kind == 1 && depth < kDeepest) {
                WriteLoop(depth);
            } else if (kind == 2 && function_ < kSubroutines) {
                Add("call l" + Number(function_ + 1 + Pick(kSubroutines - function_)));
            } else if (kind == 3 && isInLoop) {
                AddCondition();
                Add(Choose({"breakp_nz r30.x", "continuec_nz r30.x"}));
            } else if (kind == 4) {
                AddCondition();
                AddPattern(Choose({"movc_z $p, r30.x, ptr1, ptr4", "movc_z $p, r30.x, $p, ptr4",
                    "isetp_eq p0.x, r30.x, 0 \n (p0.x) mov $p, ptr1"}));
            } else {
                AddPattern(Choose({"iadd $v.$m, $v, $v.$c", "xor $v.$m, $v.wzyx, v0.x",
                    "ptr_ld $v.$m, $p.$c$c$c$c", "ptr_store $p.$m, $v",
                    "ptr_fetch_add $v.$c, $p, $v.$c", "ptr_fetch_cmpxchg $v.$c, $p, $v.$c, 0",
                    "isetp_lt p0.$c, $v.$c, $v.$c", "(p0.$c) iadd $v.$m, $v, 3",
                    "(!p0.$c) mov $v.$m, $v.wzyx", "and r30.y, $v.$c, 3 \n mov r0[r30.y].$m, $v",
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
        AddPattern("and r30.x, $v.$c, 3 \n switch r30.x \n case 1");
        WriteBlock(2, depth + 1, false);
        Add(Choose({"break \n case 2", "case 2"}));
        WriteBlock(2, depth + 1, false);
        Add("break \n default");
        WriteBlock(1, depth + 1, false);
        Add("break \n endswitch");
    }
    void WriteLoop(uint32_t depth) {
        const std::string counter = "r" + Number(31 + function_ * kDeepest + depth) + ".x";
        AddPattern("and " + counter + ", $v.$c, 3");
        Add("loop \n breakp_z " + counter + "\n iadd " + counter + ", " + counter + ", -1");
        WriteBlock(3, depth + 1, true);
        Add("endloop");
    }

    std::mt19937 random_;
    const uint32_t variables_;
    uint32_t function_ = 0;
    std::string text_;
};

std::vector<uint8_t> CompileAndRun(const SComputeCase& test, const std::string& body) {
    CComputeKernel kernel =
        CompileAtWidth(test, "dcl u1, buffer, raw \n dcl c0 \n dcl r0[4]", body);
    kernel.constants[0] = Ints(0, 1, 0, 5);
    for (uint32_t i = 0; i < 64; ++i)
        kernel.GetView(0)[4096 + i] = uint8_t(3 * i + 1);
    kernel.RunGroup();
    std::vector<uint8_t> memory = kernel.GetView(0);
    memory.insert(memory.end(), kernel.GetView(1).begin(), kernel.GetView(1).end());
    return memory;
}

TEST(ComputeRandomShaders, LeaveTheSameMemoryEverywhere) {
    constexpr SComputeCase kCases[] = {
        {8, 8}, {8, 16}, {9, 8}, {9, 16, true}, {9, 32}, {10, 32, true}};
    for (const uint32_t seed : GetSeeds(8)) {
        const std::string body = CRandomShader(seed).Write();
        SCOPED_TRACE("seed " + std::to_string(seed));
        const std::vector<uint8_t> expected =
            CompileAndRun({.generation = 9, .width = 8, .inlinesCalls = true}, body);
        for (const SComputeCase& test : kCases) {
            SCOPED_TRACE(NameComputeCase({test, 0}));
            ASSERT_NO_THROW(ASSERT_TRUE(CompileAndRun(test, body) == expected) << body) << body;
        }
    }
}

} // namespace
} // namespace Dovr3D
