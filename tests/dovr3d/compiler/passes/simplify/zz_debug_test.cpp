/*
 * Runs the kernel in the file that the environment variable KERNEL names and prints its blocks in
 * SSA form, then the registers it ends with in hexadecimal, then the blocks again as the run has
 * left them.
 */
#include "dovr3d/compiler/passes/simplify/ssa_run.h"
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
namespace Dovr3D {
TEST(ZZDebug, Run) {
    std::ifstream in(std::getenv("KERNEL"));
    std::stringstream text;
    text << in.rdbuf();
    // A variable that isn't set gives the default d.
    const auto env = [](const char* n, int d) {
        const char* v = std::getenv(n);
        return v ? std::atoi(v) : d;
    };
    lir_text::SSetup setup = {.generation = uint32_t(env("GEN", 9)),
        .simdWidth = uint32_t(env("WIDTH", 8)),
        .isChannelParallel = env("VEC", 0) != 0};
    lir_text::CKernel kernel(text.str(), setup);
    MovePhisToTheirBlocks(kernel);
    kernel.EnterSSAForm();
    std::cout << kernel.PrintBlocks();
    for (auto& r : RunInSSAForm(kernel, setup)) {
        for (auto v : r)
            printf("%08x ", v);
        printf("\n");
    }
    std::cout << kernel.PrintBlocks();
}
} // namespace Dovr3D
