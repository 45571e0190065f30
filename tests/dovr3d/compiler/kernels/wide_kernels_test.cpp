// A kernel of 32 channels computes everything twice, once for either half of the dispatch. What it
// computes is the same with the optional passes and without.
#include <gtest/gtest.h>

#include <array>
#include <random>
#include <sstream>
#include <utility>

#include "dovr3d/compiler/kernels/kernel_run.h"
#include "support/seeds.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kWidth = 32;
constexpr uint32_t kHalf = 16;
constexpr uint32_t kVariables = 3;
constexpr uint32_t kFirstInput = 2;

using CValues = std::array<int32_t, kWidth>;

// Gives numbers from -9 to 13, so that comparisons turn out differently from channel to channel.
// Variable 1 in channel 2 is 25 % 23 - 9 = -7.
int32_t GetInput(uint32_t variable, uint32_t channel) {
    return static_cast<int32_t>(variable * 11 + channel * 7) % 23 - 9;
}

// Straight code, as no other kernel gets so wide, and what its variables hold at the end.
class CWideProgram {
public:
    // Writes the program and computes its result side by side: the inputs are copied to virtual
    // registers, each step is appended to the text and applied to the values, and at the end all
    // variables are used, those of the first half before those of the second. CompileAndRun relies
    // on this order when it reads them back.
    explicit CWideProgram(uint32_t seed) : random_(seed) {
        for (uint32_t half = 0; half < 2; ++half) {
            for (uint32_t i = 0; i < kVariables; ++i) {
                // Sixteen channels of 32 bits fill two registers, hence the factor 2 in the input
                // number. Variable 2 of the second half comes from 2 + 2 * (3 + 2), which is r12
                // and r13.
                registers_[half][i] = Take();
                Write(half, registers_[half][i], "COPYREG",
                    R(kFirstInput + 2 * (half * kVariables + i)));
            }
        }
        for (uint32_t i = 0; i < kVariables; ++i) {
            for (uint32_t channel = 0; channel < kWidth; ++channel)
                values[i][channel] = GetInput(i, channel);
        }
        for (uint32_t step = 0; step < kSteps; ++step)
            AddStep();
        for (uint32_t half = 0; half < 2; ++half) {
            for (const uint32_t reg : registers_[half])
                text_ << "USEREG" << kNames[half] << ' ' << R(reg) << '\n';
        }
        text_ << "end\n";
    }

    std::string GetText() const { return text_.str(); }
    std::array<CValues, kVariables> values;

private:
    static constexpr uint32_t kSteps = 14;
    // The suffix of the opcode name, indexed by the half of the dispatch.
    static constexpr const char* kNames[] = {"", "_q2"};

    static std::string R(uint32_t reg) { return "r" + std::to_string(reg); }
    // Moves on by two because a variable of one half covers a pair of registers. Flags draw from
    // the same counter, so no number serves twice.
    uint32_t Take() { return std::exchange(nextRegister_, nextRegister_ + 2); }
    uint32_t Below(uint32_t bound) { return random_() % bound; }

    void Write(uint32_t half, uint32_t to, const char* name, const std::string& sources) {
        text_ << R(to) << " = " << name << kNames[half] << ' ' << sources << '\n';
    }

    // All random choices are made before the loop over the halves, so that both get the same
    // operation and differ only in their registers and in the suffix.
    void AddStep() {
        const uint32_t kind = Below(5);
        const uint32_t to = Below(kVariables);
        const uint32_t from = Below(kVariables);
        const int32_t value = static_cast<int32_t>(Below(9)) - 4;
        const std::string number = ", " + std::to_string(value);
        for (uint32_t half = 0; half < 2; ++half) {
            const uint32_t target = registers_[half][to];
            const std::string source = R(registers_[half][from]);
            if (kind == 0) {
                Write(half, target, "IADD", source + number);
            } else if (kind == 1) {
                Write(half, target, "XOR", R(target) + ", " + source);
            } else if (kind == 2) {
                Write(half, target, "COPYREG", source);
            } else if (kind == 3) {
                // The text ends in the open predicate, here "(f40) ", and the next Write completes
                // that line. Channels whose flag is not set keep the old value, named after the
                // bar.
                const std::string flag = "f" + std::to_string(Take());
                text_ << flag << " = ICMP_gt" << kNames[half] << ' ' << source << number << "\n("
                      << flag << ") ";
                Write(half, target, "IADD", R(target) + ", 1 | " + R(target));
            } else {
                const uint32_t constant = Take();
                Write(half, constant, "MOV_I", std::to_string(value));
                Write(half, target, "IADD", R(constant) + ", " + source);
            }
        }
        for (uint32_t channel = 0; channel < kWidth; ++channel) {
            // This is a copy because the result may be the same variable as the source.
            const int32_t source = values[from][channel];
            int32_t& result = values[to][channel];
            // The order has to match the kinds above, as the kind is the index. The comparison
            // counts as 0 or 1, like the predicated addition.
            const int32_t results[] = {
                source + value, result ^ source, source, result + (source > value), value + source};
            result = results[kind];
        }
    }

    std::mt19937 random_;
    std::ostringstream text_;
    uint32_t nextRegister_ = lir_text::kFirstVirtualRegister;
    std::array<std::array<uint32_t, kVariables>, 2> registers_;
};

// The variables at the end, and the code that computed them.
std::array<CValues, kVariables> CompileAndRun(const std::string& text, uint32_t generation,
    const SKernelCompileFlags& flags, std::string& code) {
    // The text is written for 16 channels, while the dispatch width handed to the compiler below
    // is 32. The second half exists only through the instructions with a suffix.
    const lir_text::CKernel kernel(
        text, {.generation = generation, .simdWidth = kHalf, .flags = flags});
    CVorn4KernelFunctionList::SCompileOutput output;
    EXPECT_EQ(
        CompileKernel(kernel,
            {.flagCount = generation == kGeneration6 ? 2u : 4u, .dispatchWidth = kWidth}, output),
        kSuccess);
    code = kernel.Print();

    constexpr uint32_t kElements = 8;
    // Registers are ordered by half, then by variable, then by groups of eight channels. Variable
    // 1 in channel 27 has the offset 2 * (3 + 1) + 1 = 9 and lies there in element 3. The inputs
    // and the shown results both have this layout.
    const auto getRegister = [](uint32_t variable, uint32_t channel) {
        return 2 * (channel / kHalf * kVariables + variable) + channel % kHalf / kElements;
    };
    const std::vector<uint32_t> shown =
        RunNativeKernel(kernel, generation, kWidth, [&](eu::CMachine& machine, eu::CDataPort&) {
            for (uint32_t i = 0; i < kVariables; ++i) {
                for (uint32_t channel = 0; channel < kWidth; ++channel)
                    machine.SetElement(eu::R(kFirstInput + getRegister(i, channel)),
                        channel % kElements, GetInput(i, channel));
            }
        });
    std::array<CValues, kVariables> values{};
    for (uint32_t i = 0; i < kVariables; ++i) {
        for (uint32_t channel = 0; channel < kWidth; ++channel)
            values[i][channel] = static_cast<int32_t>(
                shown.at(getRegister(i, channel) * kElements + channel % kElements));
    }
    return values;
}

class CWideKernels : public testing::TestWithParam<uint32_t> {};

// Each seed runs with the default flags and with all passes, and both must give what the program
// computed for itself, so a failure tells whether the optional passes are needed to provoke it.
TEST_P(CWideKernels, ComputeBothHalves) {
    constexpr uint32_t kKernels = 100;
    for (const uint32_t seed : GetSeeds(kKernels)) {
        const CWideProgram program(seed);
        for (const SKernelCompileFlags& flags : {SKernelCompileFlags{}, kAllPasses}) {
            std::string code;
            ASSERT_EQ(CompileAndRun(program.GetText(), GetParam(), flags, code), program.values)
                << "seed " << seed << '\n'
                << program.GetText() << "becomes\n"
                << code;
        }
    }
}

// The halves of the dispatch take different ways to the calls.
TEST_P(CWideKernels, HandSixteenChannelsToASubroutine) {
    // Channels with a positive r20 call the function inside the branch, the others add 100
    // instead, and then all of them call it. The function changes both registers, so the second
    // call sees what the first one left.
    const char* text = R"(
        r20 = COPYREG r2
        r22 = COPYREG r4
        f30 = ICMP_gt r20, 0
        if f30
            call 1
        else
            r22 = IADD r22, 100
        endif
        call 1
        USEREG r20
        USEREG r22
        end
        function 1:
        r20 = IADD r20, r22
        r22 = IADD r22, 1
        ret)";
    std::vector<uint32_t> expected(2 * kHalf);
    for (uint32_t channel = 0; channel < kHalf; ++channel) {
        const int32_t sum = GetInput(0, channel), step = GetInput(1, channel);
        // Channel 2 starts with 5 and -7: the first call makes them -2 and -6, the second -8 and
        // -5. Channel 0 starts with -9 and 2, skips the first call and ends with 93 and 103.
        // Negative numbers are compared by their bits.
        expected[channel] = sum > 0 ? sum + 2 * step + 1 : sum + step + 100;
        expected[kHalf + channel] = sum > 0 ? step + 2 : step + 101;
    }
    for (const SKernelCompileFlags& flags : {SKernelCompileFlags{}, kAllPasses}) {
        const lir_text::CKernel kernel(
            text, {.generation = GetParam(), .simdWidth = kHalf, .flags = flags});
        CVorn4KernelFunctionList::SCompileOutput output;
        ASSERT_EQ(CompileKernel(kernel, {}, output), kSuccess);
        const auto fill = [&](eu::CMachine& machine, eu::CDataPort&) {
            // The first sixteen elements fill r2 and r3 with variable 0, the next sixteen r4 and
            // r5 with variable 1, as the two copies at the top of the text expect.
            for (uint32_t i = 0; i < 2 * kHalf; ++i)
                machine.SetElement(
                    eu::R(kFirstInput + i / 8), i % 8, GetInput(i / kHalf, i % kHalf));
        };
        EXPECT_EQ(RunNativeKernel(kernel, GetParam(), kHalf, fill), expected) << kernel.Print();
    }
}

INSTANTIATE_TEST_SUITE_P(
    Generations, CWideKernels, testing::Values(kGeneration6, kGeneration7, kGeneration7_5));

} // namespace
} // namespace Dovr3D
