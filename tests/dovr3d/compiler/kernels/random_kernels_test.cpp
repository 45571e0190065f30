// Random kernels with constants, subroutines and vectors show the same with the optional passes and
// without, also when there are few registers.
#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>

#include "dovr3d/compiler/kernels/kernel_run.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "support/lir_model/random_kernel.h"
#include "support/seeds.h"

namespace Dovr3D {
namespace {

struct SCase {
    uint32_t generation;
    uint32_t width;
    bool isChannelParallel;
};

// The same in all channels.
constexpr uint32_t kUniformInput = 7;

void Require(bool isTrue, const char* what) {
    if (!isTrue)
        throw std::runtime_error(what);
}

// Compiles the text, runs the result on the machine model and returns the last 56 values shown.
// Failures of any step come back as exceptions, which the callers turn into text or into a
// rejected candidate.
std::vector<uint32_t> CompileAndRun(const std::string& text, const SCase& test,
    const SKernelCompileFlags& flags, uint32_t ceiling, std::string* code = nullptr) {
    std::optional<lir_text::CKernel> kernel;
    CVorn4KernelFunctionList::SCompileOutput output;
    const uint32_t result = CompileText(text,
        {.generation = test.generation,
            .simdWidth = test.width,
            .isChannelParallel = test.isChannelParallel,
            .flags = flags},
        {.stage = test.isChannelParallel ? EShaderStage::Vertex : EShaderStage::Pixel,
            .ceiling = ceiling},
        kernel, output);
    // Printed before the checks below, so that the caller has the code even when one of them
    // throws.
    if (code)
        *code = kernel->Print();
    Require(result == kSuccess, ("result " + std::to_string(result)).c_str());
    // The ceiling is checked on its own, because a kernel can give the right values and still use
    // too many registers.
    Require(output.registersUsed <= ceiling, "too many registers");
    std::vector<uint32_t> shown = RunNativeKernel(
        *kernel, test.generation, test.width, [](eu::CMachine& machine, eu::CDataPort& memory) {
            // Each fixed register but 0 gets a pattern of its own, so that mixed up registers or
            // channels tend to show: element 3 of register 5 is 15 % 13 = 2. Register 7 has 3
            // everywhere.
            for (uint32_t reg = 1; reg < lir_text::kFirstVirtualRegister; ++reg) {
                for (uint32_t element = 0; element < 8; ++element)
                    machine.SetElement(
                        eu::R(reg), element, reg == kUniformInput ? 3 : reg * element % 13);
            }
            // Element i holds 3 * i + 1, thus 1, 4, 7 and so on. Neighbours differ, and a load
            // from the wrong offset gives another value.
            for (uint32_t i = 0; i < 400; ++i)
                memory.surfaces[0].push_back(i * 3 + 1);
        });
    // The last registers shown are all variables. Those in front of them have been used again.
    constexpr uint32_t kShown = 7 * 8;
    // The min keeps the iterator inside the vector when fewer than 56 values came back. That case
    // is then refused by the size check, not compared.
    shown.erase(shown.begin(), shown.end() - std::min<size_t>(kShown, shown.size()));
    Require(shown.size() == kShown, "nothing is shown");
    return shown;
}

// Names all variables at the end of the main program.
std::string Print(const lir_model::CRandomKernel& random) {
    // Each replacement removes the text that was searched for, so the loop ends. The comma, and
    // the line end in the loop below, keep names such as r10 and r15 from matching.
    std::string text = random.Print();
    // Register 1 has the return addresses.
    for (size_t place; (place = text.find(" r1,")) != std::string::npos;)
        text.replace(place, 4, " r9,");
    for (size_t place; (place = text.find(" r1\n")) != std::string::npos;)
        text.replace(place, 4, " r9\n");
    // Seven registers of eight elements make the 56 values that CompileAndRun keeps. The lines go
    // in front of the first end, so the text must have one.
    return text.insert(text.find("  end\n"),
        "  r9000-r9006 = JOINREG r20, r21, r22, r23, r24, r25, r26\n  USEREG r9000-r9006\n");
}

// Whether the kernel reads nothing that it has not written.
bool IsDefined(const std::string& text, const SCase& test) {
    // Works on a kernel of its own, parsed anew, because the passes change it. A read without a
    // write appears as an init in the printed SSA form. A pass that fails also counts as not
    // defined.
    const lir_text::CKernel kernel(text, {.generation = test.generation,
                                             .simdWidth = test.width,
                                             .isChannelParallel = test.isChannelParallel});
    const CPassOrder order(kernel);
    return Succeeded(order.Prepare()) && Succeeded(order.EnterSSA()) &&
           kernel.Print().find("init") == std::string::npos;
}

// Empty when the kernel shows the same.
std::string FindDifference(const std::string& text, const SCase& test,
    const SKernelCompileFlags& flags, uint32_t ceiling) {
    // The reference has no optional passes and all 128 registers, whatever ceiling is tested. It
    // stands outside the try block, so its failure reaches the caller as an exception and is not
    // taken for a difference.
    const std::vector<uint32_t> expected = CompileAndRun(text, test, {}, 128);
    std::string code;
    try {
        return CompileAndRun(text, test, flags, ceiling, &code) == expected ? "" : code;
    } catch (const std::exception& problem) {
        // A kernel that fails only with the tested flags or ceiling is a difference too. The
        // message makes the result non-empty even if no code was printed.
        return code + problem.what();
    }
}

// Instruction sequences for the random kernels, with $ names in place of registers and numbers.
// They depend on the form: for generation 6 the block load has one destination register, for the
// others two.
std::vector<std::string> GetPatterns(const SCase& test) {
    const bool isGeneration6 = test.generation == kGeneration6;
    const std::string load = isGeneration6 ? "r$a = LOADBLOCKCONSTANT_I cb2, r0, $n\n"
                                           : "r$a, r$b = LOADBLOCKCONSTANT_I cb2, r0, $n\n";
    const std::string product = "r$a = ITOF r$s\nr$b = FDP3 r$a, r$a\nr$v = FTOI r$b";
    if (test.isChannelParallel && isGeneration6)
        return {load + "r$v = REPLICATEVECTOR r$a[0]", "r$v = XOR r5, r6", product};
    if (test.isChannelParallel) {
        // The swizzle wyzx leaves y where it was, so the last pattern loads from r4.y + 2, while
        // the one before it loads from r4.y itself.
        return {load + "r$v = REPLICATEVECTOR r$a[0]", "r$v = XOR r5, r6", product,
            "r$v, r$b = LOADDUALCONSTANT cb2, r4.yyyy, $n",
            "r$a = IADD r4.wyzx, 2\nr$v, r$b = LOADDUALCONSTANT cb2, r$a.yyyy, $n"};
    }
    // Register 7 holds 3 in all elements, so the longer form computes (3 + 1) << 2 = 16 as its
    // offset, the same for every channel.
    const std::string scattered = isGeneration6 ? "r$v = LOADSCATTEREDCONSTANT_I cb2.z, r0, $n"
                                                : "r$a = IADD r7, 1\nr$b = SHL r$a, 2\n"
                                                  "r$v, r$c = LOADSCATTEREDCONSTANT cb2.y, r$b, $n";
    return {load + "r$v = REPLICATECOMPONENT r$a[2]", "r$v = IADD r7, 1", "r$v = XOR r5, r6",
        scattered};
}

// Says why the kernel does not even run as it is; empty for one that reads what nobody wrote.
std::string FindRefusal(const std::string& text, const SCase& test) {
    // An exception here means that the text could not be parsed or prepared. It is treated like an
    // undefined kernel, which matters while shrinking, when many candidates are broken.
    try {
        if (!IsDefined(text, test))
            return "";
    } catch (const std::exception&) {
        return "";
    }
    try {
        CompileAndRun(text, test, {}, 128);
        return "";
    } catch (const std::exception& problem) {
        return problem.what();
    }
}

class CRandomKernels : public testing::TestWithParam<SCase> {};

// Each seed gives one kernel. It must first run without optional passes, then it is compared under
// two sets of flags and two ceilings, four times in all. The first failure is shrunk and ends the
// test.
TEST_P(CRandomKernels, ShowTheSameWithAllPasses) {
    constexpr uint32_t kKernels = 120;
    const SCase& test = GetParam();
    // Counted so that the test can't pass by skipping nearly everything: of 120 seeds at least 60
    // must give a defined kernel.
    uint32_t seeds = 0, defined = 0;
    for (const uint32_t seed : GetSeeds(kKernels)) {
        // Branches go one way with the whole vector; without them each component has a flag.
        lir_model::CRandomKernel random(
            seed, {.hasBranches = !test.isChannelParallel || seed % 2 == 1,
                      .isChannelParallel = test.isChannelParallel,
                      .isForMachine = true,
                      .patterns = GetPatterns(test)});
        if (const std::string refusal = FindRefusal(Print(random), test); !refusal.empty()) {
            // The predicate ignores its argument and prints the kernel again, since Print adds the
            // lines that show the variables. It asks for the same message, so that shrinking does
            // not wander off to another problem.
            random.Shrink(
                [&](const std::string&) { return FindRefusal(Print(random), test) == refusal; });
            FAIL() << "seed " << seed << ": " << refusal << '\n' << Print(random);
        }
        ++seeds;
        defined += IsDefined(Print(random), test);
        // All passes together, and the set that the real vertex or pixel program uses for this
        // generation.
        for (const SKernelCompileFlags& flags :
            {kAllPasses, test.isChannelParallel
                             ? CVorn6VertexShaderKernelProgram::GetCompileFlags(test.generation)
                             : CVorn6PixelShaderKernelProgram::GetCompileFlags(test.generation)}) {
            for (const uint32_t ceiling : {128u, 40u}) {
                std::string difference;
                // Serves both as the first check and as the predicate for shrinking. The
                // difference is stored only on failure, so candidates that pass don't wipe out the
                // text that is reported at the end.
                const auto fails = [&](const std::string&) {
                    const std::string text = Print(random);
                    try {
                        // Shrinking can remove the write of a register that is still read. Such a
                        // kernel may show anything, so it proves nothing.
                        if (!IsDefined(text, test))
                            return false;
                        const std::string found = FindDifference(text, test, flags, ceiling);
                        if (!found.empty())
                            difference = found;
                        return !found.empty();
                    } catch (const std::exception&) {
                        return false; // what is left makes no sense
                    }
                };
                if (!fails(""))
                    continue;
                random.Shrink(fails);
                FAIL() << "seed " << seed << ", flags " << std::hex << flags.passes << std::dec
                       << ", " << ceiling << " registers\n"
                       << Print(random) << "becomes\n"
                       << difference;
            }
        }
    }
    // The others were not compared.
    EXPECT_GE(2 * defined, seeds);
}

INSTANTIATE_TEST_SUITE_P(Forms, CRandomKernels,
    testing::Values(SCase{kGeneration6, 8, false}, SCase{kGeneration7, 8, false},
        SCase{kGeneration7_5, 8, false}, SCase{kGeneration7, 8, true},
        SCase{kGeneration6, 8, true}),
    [](const testing::TestParamInfo<SCase>& info) {
        // The suffix keeps the two cases of generation 7 apart, and likewise those of generation
        // 6, which otherwise would have equal names. Names of test instances must be unique.
        return "Generation" + std::to_string(info.param.generation) + "Width" +
               std::to_string(info.param.width) + (info.param.isChannelParallel ? "Vectors" : "");
    });

} // namespace
} // namespace Dovr3D
