// How many instructions a second go into a list and out of it, beside a plain copy of the same
// bytes: what passes of the compiler pay for each instruction they look at.
#include <vector>

#include <benchmark/benchmark.h>

#include "dovr3d/il/instruction_list.h"
#include "support/il_text/parser.h"

namespace {

using namespace Dovr3D;

constexpr uint32_t kRepetitions = 100;

// What Direct3D 9 shaders are made of.
constexpr const char* kText = R"(
    dp4 r0.x, v0, c0
    dp4 r0.y, v0, c1
    mul r1, r0.x, cb0[4]
    mad r1, r0.y, cb0[5], r1
    mov_sat o0, r1
    ifc_gt r1.x, 0.5
    sample r2, v1, t0, s0
    add r2, r2, -r1
    mul r3.xyz, r2, (0.5, 0.25, 2.0, 1.0)
    endif
    max r3, r3, 0.0
    mov o1, cb0[r0.x + 7])";

std::vector<CShaderInstruction> MakeInstructions() {
    std::string text;
    for (uint32_t i = 0; i < kRepetitions; ++i)
        text += kText;
    return il_text::ParseProgram(text).instructions;
}

void SetRates(benchmark::State& state, size_t instructionCount, size_t byteCount) {
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * instructionCount));
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * byteCount));
}

void BM_CheckAndEncode(benchmark::State& state) {
    std::vector<CShaderInstruction> instructions = MakeInstructions();
    std::vector<uint8_t> encoded(instructions.size() * 256);
    size_t byteCount = 0;
    for (auto _ : state) {
        uint8_t* position = encoded.data();
        for (CShaderInstruction& instruction : instructions) {
            instruction.Check();
            instruction.Encode(position);
            position += instruction.GetEncodedSize();
        }
        byteCount = static_cast<size_t>(position - encoded.data());
        benchmark::ClobberMemory();
    }
    SetRates(state, instructions.size(), byteCount);
}
BENCHMARK(BM_CheckAndEncode);

void BM_Decode(benchmark::State& state) {
    CShaderInstructionList list;
    std::vector<CShaderInstruction> instructions = MakeInstructions();
    for (CShaderInstruction& instruction : instructions)
        list.Append(instruction);
    list.BuildIndex();
    CShaderInstruction instruction;
    for (auto _ : state) {
        for (uint32_t number = 0; number < list.GetInstructionCount(); ++number) {
            benchmark::DoNotOptimize(list.GetInstruction(number, instruction));
            benchmark::ClobberMemory();
        }
    }
    SetRates(state, list.GetInstructionCount(), list.GetEncoded().size());
}
BENCHMARK(BM_Decode);

void BM_CopyTheSameBytes(benchmark::State& state) {
    CShaderInstructionList list;
    std::vector<CShaderInstruction> instructions = MakeInstructions();
    for (CShaderInstruction& instruction : instructions)
        list.Append(instruction);
    const std::span<const uint8_t> encoded = list.GetEncoded();
    std::vector<uint8_t> copy(encoded.size());
    for (auto _ : state) {
        std::copy(encoded.begin(), encoded.end(), copy.begin());
        benchmark::ClobberMemory();
    }
    SetRates(state, instructions.size(), encoded.size());
}
BENCHMARK(BM_CopyTheSameBytes);

} // namespace
