// The string beside std::string, building one line of a disassembly.
#include "containers/text_string.h"

#include <benchmark/benchmark.h>

#include <string>

#include "containers/allocator.h"

namespace {

constexpr uint32_t kOperands = 6;

void OurString(benchmark::State& state) {
    for (auto _ : state) {
        Ktl::CString<Dovr3D::CAllocator> line;
        for (uint32_t i = 0; i < kOperands; ++i) {
            line.AppendFormat("r%u.%u<%u>", i, 4u, 8u);
            line.Append(":f ");
        }
        benchmark::DoNotOptimize(line.GetText());
    }
}

void StandardString(benchmark::State& state) {
    for (auto _ : state) {
        std::string line;
        for (uint32_t i = 0; i < kOperands; ++i) {
            char operand[64];
            std::snprintf(operand, sizeof operand, "r%u.%u<%u>", i, 4u, 8u);
            line += operand;
            line += ":f ";
        }
        benchmark::DoNotOptimize(line.data());
    }
}

BENCHMARK(OurString);
BENCHMARK(StandardString);

} // namespace
