// Random kernels that sample and store do the same with the optional passes and without, also when
// there are few registers.
#include <gtest/gtest.h>

#include <stdexcept>

#include "dovr3d/compiler/kernels/kernel_run.h"
#include "dovr3d/compiler/kernels/message_run.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "support/seeds.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kAllRegisters = 128;

struct SCase {
    uint32_t generation;
    uint32_t width;
};

// In the end, four variables are a pixel's colour.
std::string Print(const lir_model::CRandomKernel& random, const SCase& test) {
    const bool isWide = test.width == 16;
    std::string write = test.generation == kGeneration6 ? "  " : "  r50 = ";
    write += isWide ? "WRITERT_SIMD16_eot r20, r22, r24, r26\n"
                    : "WRITERT_SIMD8_LO_eot r20, r21, r22, r23\n";
    std::string text = random.Print();
    return text.replace(text.rfind("  end\n"), 6, write);
}

std::vector<uint32_t> CompileAndRun(const std::string& text, const SCase& test,
    SKernelCompileFlags flags, uint32_t ceiling, std::string& code) {
    const bool isGeneration6 = test.generation == kGeneration6;
    // The later generations send any register.
    if (isGeneration6)
        flags.passes |= SKernelCompileFlags::kPlaceMessagePayloads;
    const lir_text::SSetup setup = {
        .generation = test.generation, .simdWidth = test.width, .flags = flags};
    std::optional<lir_text::CKernel> kernel;
    CVorn4KernelFunctionList::SCompileOutput output;
    // Pixel programs have the whole file from the start.
    const uint32_t result = CompileText(text, setup,
        {.ceiling = ceiling,
            .step = ceiling == kAllRegisters ? ceiling : 4,
            .flagCount = isGeneration6 ? 2u : 4u},
        kernel, output);
    code = kernel->Print();
    if (result != kSuccess)
        throw std::runtime_error("result " + std::to_string(result));
    for (const CVorn4LIRInstruction* instruction : kernel->GetGraph().exit->GetInstructions()) {
        constexpr uint32_t kFirstForLastMessage = 112;
        if (instruction->IsEndOfThread() && !isGeneration6 && ceiling == kAllRegisters &&
            instruction->GetPayloadRegister() < kFirstForLastMessage)
            throw std::runtime_error("the hardware takes the last message from other registers");
    }
    return RunMessageKernel(*kernel, setup, {0, 3, 1, 5, 2, 8, 4, 7, 6, 1, 9});
}

// Empty when the kernel does the same. Throws when it does not even run by itself.
std::string FindDifference(const std::string& text, const SCase& test,
    const SKernelCompileFlags& flags, uint32_t ceiling) {
    std::string code;
    const std::vector<uint32_t> expected = CompileAndRun(text, test, {}, kAllRegisters, code);
    try {
        return CompileAndRun(text, test, flags, ceiling, code) == expected ? "" : code;
    } catch (const std::exception& problem) {
        return code + problem.what();
    }
}

class CMessageKernels : public testing::TestWithParam<SCase> {
protected:
    // With all passes and with those of pixel programs, with many registers and with few.
    void Check(uint32_t seed) const;
};

void CMessageKernels::Check(uint32_t seed) const {
    const SCase& test = GetParam();
    lir_model::CRandomKernel random(
        seed, {.hasSubroutines = test.generation != kGeneration6 && seed % 3 == 0,
                  .registersPerValue = test.width / 8,
                  .hasMessages = true,
                  .isForGeneration6 = test.generation == kGeneration6});
    for (const SKernelCompileFlags& flags :
        {kAllPasses, CVorn6PixelShaderKernelProgram::GetCompileFlags(test.generation)}) {
        for (const uint32_t ceiling : {kAllRegisters, 40u}) {
            std::string difference = FindDifference(Print(random, test), test, flags, ceiling);
            if (difference.empty())
                continue;
            random.Shrink([&](const std::string&) {
                try {
                    const std::string found =
                        FindDifference(Print(random, test), test, flags, ceiling);
                    if (!found.empty())
                        difference = found;
                    return !found.empty();
                } catch (const std::exception&) {
                    return false; // what is left makes no sense
                }
            });
            FAIL() << "seed " << seed << ", flags " << std::hex << flags.passes << std::dec << ", "
                   << ceiling << " registers\n"
                   << Print(random, test) << "becomes\n"
                   << difference;
        }
    }
}

TEST_P(CMessageKernels, DoTheSameWithAllPasses) {
    constexpr uint32_t kKernels = 60;
    for (const uint32_t seed : GetSeeds(kKernels))
        ASSERT_NO_FATAL_FAILURE(Check(seed));
}

// Few kernels have a function that computes nothing with a value of sixteen channels and only hands
// it on, in copies that stay.
TEST_P(CMessageKernels, PassValuesThroughFunctions) {
    for (const uint32_t seed : {700125u, 710001u})
        Check(seed);
}

INSTANTIATE_TEST_SUITE_P(Forms, CMessageKernels,
    testing::Values(SCase{kGeneration6, 8}, SCase{kGeneration6, 16}, SCase{kGeneration7, 8},
        SCase{kGeneration7, 16}, SCase{kGeneration7_5, 8}, SCase{kGeneration7_5, 16}),
    [](const testing::TestParamInfo<SCase>& info) {
        return "Generation" + std::to_string(info.param.generation) + "Width" +
               std::to_string(info.param.width);
    });

} // namespace
} // namespace Dovr3D
