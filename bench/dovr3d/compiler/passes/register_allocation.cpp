// What it costs to give a kernel's values their registers: finding out which of them interfere, and
// placing them. The kernels are straight code in which some forty values are alive at a time, as in
// a long pixel shader; the argument is how many values there are. "pressed" has a third of the
// registers that the values would like.
#include <benchmark/benchmark.h>

#include <random>
#include <sstream>

#include "dovr3d/compiler/passes/registers/register_passes.h"

namespace Dovr3D {
namespace {

std::string MakeText(uint32_t valueCount) {
    constexpr uint32_t kAlive = 40;
    constexpr uint32_t kSize = 2; // registers of a value of sixteen channels
    std::mt19937 random(valueCount);
    std::ostringstream text;
    const auto name = [](uint32_t value) {
        return "r" + std::to_string(lir_text::kFirstVirtualRegister + value * kSize);
    };
    for (uint32_t value = 0; value < valueCount; ++value) {
        text << name(value) << " = ";
        if (value < kAlive)
            text << "COPYREG r4\n";
        else if (random() % 8 == 0)
            text << "COPYREG " << name(value - kAlive) << '\n';
        else
            text << "IADD " << name(value - kAlive) << ", " << name(value - 1 - random() % kAlive)
                 << '\n';
    }
    for (uint32_t value = valueCount - kAlive; value < valueCount; ++value)
        text << "USEREG " << name(value) << '\n';
    return text.str() + "end\n";
}

struct SKernel {
    explicit SKernel(uint32_t valueCount)
        : kernel(MakeText(valueCount), {.simdWidth = 16}), passes(kernel) {}

    lir_text::CKernel kernel;
    CRegisterPasses passes;
};

void BuildInterference(benchmark::State& state) {
    SKernel kernel(static_cast<uint32_t>(state.range(0)));
    for ([[maybe_unused]] auto _ : state)
        benchmark::DoNotOptimize(kernel.passes.BuildInterference());
}

void Colour(benchmark::State& state, uint32_t budget) {
    SKernel kernel(static_cast<uint32_t>(state.range(0)));
    kernel.passes.BuildInterference();
    kernel.passes.EstimateSpillCosts();
    SRegisterAllocation allocation;
    for ([[maybe_unused]] auto _ : state) {
        benchmark::DoNotOptimize(
            kernel.passes.TryToAllocate({.budget = budget, .flagCount = 4}, allocation));
    }
    state.counters["spilled"] = allocation.spilled.GetCount();
}

BENCHMARK(BuildInterference)->Arg(500)->Arg(5000)->Arg(20000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Colour, roomy, 128)
    ->Arg(500)
    ->Arg(5000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Colour, pressed, 32)
    ->Arg(500)
    ->Arg(5000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond);

} // namespace
} // namespace Dovr3D
