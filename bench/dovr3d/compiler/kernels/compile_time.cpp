// How long it takes to make a kernel ready for native code, by its number of instructions. The
// column "each" is the time of one instruction; it should hardly grow with the kernel.
//
// "until pressure" is the part before the code is moved and registers are assigned; "none" has only
// what every kernel needs. Under a pass's name stands its share in percent: what compiling without
// it spares, less what that costs the passes behind it. So a share may be negative.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <limits>
#include <sstream>
#include <string>

#include "compiled_kernel.h"

namespace Dovr3D {
namespace {

using EPass = SKernelCompileFlags::EPass;
using EOption = SKernelCompileFlags::EOption;
using EEnd = CCompiledKernel::EEnd;

// Like a long shader: pieces that fetch, compute, decide and loop, and pass on a few variables.
std::string MakeText(uint32_t instructionCount) {
    constexpr uint32_t kVariables = 12;
    constexpr uint32_t kInstructionsPerPiece = 27; // with the labels
    std::ostringstream text;
    uint32_t next = lir_text::kFirstVirtualRegister;
    const auto take = [&](char kind) {
        std::string name(1, kind);
        return name += std::to_string(next++);
    };
    std::string variables[kVariables];
    for (std::string& variable : variables) {
        variable = take('r');
        text << variable << " = COPYREG r4\n";
    }
    const uint32_t pieces = (instructionCount - kVariables) / kInstructionsPerPiece;
    for (uint32_t piece = 0; piece < pieces; ++piece) {
        const std::string& a = variables[piece % kVariables];
        const std::string& b = variables[(piece * 5 + 1) % kVariables];
        const std::string& c = variables[(piece * 7 + 2) % kVariables];
        const std::string constant = take('r');
        const std::string address = take('r');
        const std::string loaded = take('r');
        const std::string scaled = take('r');
        const std::string copy = take('r');
        const std::string sum = take('r');
        const std::string counter = take('r');
        const std::string isDone = take('f');
        const std::string isLess = take('f');
        text << constant << " = MOV_I " << piece % 50 << '\n'
             << address << " = AND " << a << ", 60\n"
             << loaded << ", " << take('r') << " = LD_RAW_UAV res1, " << address << '\n'
             << scaled << " = IADD " << loaded << ", " << constant << '\n'
             << copy << " = COPYREG " << scaled << '\n'
             << sum << " = IADD " << copy << ", " << b << '\n'
             << a << " = IADD " << sum << ", " << c << '\n'
             << isLess << " = ICMP_lt " << a << ", " << b << "\nif " << isLess << '\n'
             << b << " = IADD " << b << ", " << constant << "\nelse\n"
             << c << " = XOR " << c << ", " << sum << "\nendif\n"
             << counter << " = MOV_I 3\nloop\n"
             << isDone << " = ICMP_eq " << counter << ", 0\nbreak " << isDone << '\n'
             << counter << " = IADD " << counter << ", -1\n"
             << c << " = IADD " << c << ", " << scaled << "\nendloop\n";
    }
    for (const std::string& variable : variables)
        text << "USEREG " << variable << '\n';
    text << "end\n";
    return text.str();
}

// Every instruction reads the same register, as a payload's may be read by half a shader.
std::string MakeTextOfOneSource(uint32_t instructionCount) {
    constexpr uint32_t kSource = lir_text::kFirstVirtualRegister;
    uint32_t last = kSource + 2;
    std::ostringstream text;
    text << 'r' << kSource << ", r" << kSource + 1 << " = LD_RAW_UAV res1, r4\nr" << last
         << " = COPYREG r5\n";
    for (uint32_t i = 0; i < instructionCount; ++i, ++last)
        text << 'r' << last + 1 << (i % 2 ? " = IADD r" : " = XOR r") << last << ", r" << kSource
             << '\n';
    text << "USEREG r" << last << "\nend\n";
    return text.str();
}

// Nothing but branches: first one behind the other, then as many in a loop that the last may leave.
std::string MakeTextOfBranches(uint32_t instructionCount) {
    constexpr uint32_t kInstructionsPerBranch = 6; // with the labels
    constexpr uint32_t kVariables = 4;
    uint32_t next = lir_text::kFirstVirtualRegister;
    std::ostringstream text;
    for (uint32_t i = 0; i < kVariables; ++i)
        text << 'r' << next++ << " = COPYREG r4\n";
    const uint32_t branches = std::max(instructionCount / kInstructionsPerBranch, 2u);
    for (uint32_t branch = 0; branch < branches; ++branch) {
        if (branch == branches / 2)
            text << "loop\n";
        const uint32_t changed = lir_text::kFirstVirtualRegister + branch % kVariables;
        const uint32_t other = lir_text::kFirstVirtualRegister + (branch + 1) % kVariables;
        const uint32_t flag = next++;
        text << 'f' << flag << " = ICMP_lt r" << changed << ", r" << other << "\nif f" << flag
             << "\nr" << changed << " = IADD r" << other << ", " << branch + 1 << "\nelse\nr"
             << other << " = XOR r" << changed << ", r" << other << "\nendif\n";
        if (branch + 1 == branches)
            text << "break f" << flag << '\n';
    }
    text << "endloop\n";
    for (uint32_t i = 0; i < kVariables; ++i)
        text << "USEREG r" << lir_text::kFirstVirtualRegister + i << '\n';
    text << "end\n";
    return text.str();
}

void Compile(benchmark::State& state, std::string (*makeText)(uint32_t),
    const SKernelCompileFlags& flags, EEnd end) {
    const std::string text = makeText(static_cast<uint32_t>(state.range(0)));
    uint32_t instructions = 0;
    for ([[maybe_unused]] auto _ : state) {
        const CCompiledKernel kernel(text, flags, end);
        state.SetIterationTime(kernel.GetSeconds());
        instructions = kernel.GetInstructionsIn();
    }
    state.counters["instructions"] = instructions;
    state.counters["each"] = benchmark::Counter(
        instructions, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

struct SPass {
    const char* name;
    uint32_t passes;
    uint32_t options = 0;
};

constexpr SPass kPasses[] = {
    {"value numbering", EPass::kValueNumbering},
    {"constant blocks", EPass::kEarlyConstantBlocks | EPass::kLateConstantBlocks},
    {"register candidates", EPass::kRegisterCandidates},
    {"move modifiers", EPass::kFoldMoveModifiers},
    {"block scheduling", EPass::kScheduleBlocks | EPass::kMarkSampleRuns},
    {"coalescing", EPass::kCoalesceCopies | EPass::kCoalesceSplits | EPass::kCoalesceJoins},
    {"immediates", EPass::kPropagateImmediates},
    {"hoisting", EPass::kHoistLoopInvariants},
    {"uniform values", EPass::kAnalyzeUniformValues},
    {"combining", EPass::kCombineInstructions | EPass::kCombineInstructionsMode},
    {"banks", EPass::kAssignRegisterBanks | EPass::kRotatingStartRegister},
    {"accumulator", EPass::kForwardThroughAccumulator},
    {"sinking", 0, EOption::kSinkInstructions},
    {"moves", 0, EOption::kPropagateMoves},
};

void MeasureShare(benchmark::State& state, const SPass& pass) {
    const std::string text = MakeText(static_cast<uint32_t>(state.range(0)));
    SKernelCompileFlags others = kAllPasses;
    others.passes &= ~pass.passes;
    others.options &= ~pass.options;
    // In turns, and the best of each: other programs disturb more than a pass costs.
    double with = std::numeric_limits<double>::max();
    double without = with;
    for ([[maybe_unused]] auto _ : state) {
        with = std::min(with, CCompiledKernel(text, kAllPasses).GetSeconds());
        without = std::min(without, CCompiledKernel(text, others).GetSeconds());
    }
    state.counters["share"] = 100 * (with - without) / with;
}

void Register(const std::string& name, const SKernelCompileFlags& flags, EEnd end,
    std::string (*makeText)(uint32_t) = MakeText) {
    benchmark::RegisterBenchmark(name.c_str(), Compile, makeText, flags, end)
        ->Arg(50)
        ->Arg(500)
        ->Arg(5000)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
}

const bool kIsRegistered = [] {
    Register("all", kAllPasses, EEnd::RegistersAssigned);
    Register("one source", kAllPasses, EEnd::RegistersAssigned, MakeTextOfOneSource);
    Register("branches", kAllPasses, EEnd::RegistersAssigned, MakeTextOfBranches);
    Register("until pressure", kAllPasses, EEnd::PressureKnown);
    Register("none", {}, EEnd::RegistersAssigned);
    for (const SPass& pass : kPasses) {
        benchmark::RegisterBenchmark(pass.name, MeasureShare, pass)
            ->Arg(500)
            ->Arg(5000)
            ->Iterations(20)
            ->Unit(benchmark::kMillisecond);
    }
    return true;
}();

} // namespace
} // namespace Dovr3D
