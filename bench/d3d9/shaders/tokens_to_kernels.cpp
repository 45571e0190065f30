// From the tokens of a shader to its kernels: a short one, some as long as the longest of games,
// and some with many more branches, at two lengths each, so that the growth shows. The columns tell
// each step's microseconds; "kernels" has the translators, the passes and the emission of all
// widths.
#include <benchmark/benchmark.h>

#include <chrono>
#include <string>

#include "branching_shaders.h"
#include "game_shaders.h"
#include "support/shader_text/assemble.h"
#include "token_compile.h"

namespace {

// Ten pieces of six instructions, with three moves before and an add behind: 64 instructions
// besides the declarations. r0 and r2 pass from piece to piece, so each fetch waits for the
// arithmetic of the piece before. r3 is overwritten each time, and only the last lrp reaches the
// output.
std::string WriteShort() {
    std::string text = "ps_3_0\ndcl_texcoord0 v0\ndcl_2d s0\nmov r0, v0\nmov r2, c0\nmov r3, c1\n";
    for (uint32_t piece = 0; piece < 10; ++piece) {
        text +=
            "texld r1, r0, s0\nmad r2, r1, c" + std::to_string(piece) +
            ", r2\ndp3 r1.w, r2, r2\nrsq r1.w, r1.w\nmad r0, r2, r1.w, v0\nlrp r3, r1, r2, r0\n";
    }
    return text + "add oC0, r2, r3\n";
}

template <class Stage>
void TokensToKernels(benchmark::State& state, const std::string& text) {
    // Assembled once, ahead of the loop, so that writing the tokens counts in no column.
    const std::vector<uint32_t> tokens = shader_text::Assemble(text);
    // Times one step and adds it to the counter of that name; the name also serves as the error
    // message.
    const auto step = [&](const char* name, auto work) {
        const auto start = std::chrono::steady_clock::now();
        // After a failure the later steps are not run, because they would dereference a shader
        // that may not exist.
        if (!state.error_occurred() && !Dovr3D::Succeeded(work()))
            state.SkipWithError(name);
        const std::chrono::duration<double, std::micro> time =
            std::chrono::steady_clock::now() - start;
        // The value is the sum over the rounds, which the library divides by their number: rounds
        // of 40, 50 and 60 microseconds add up to 150 and are shown as 50.
        state.counters[name] = {
            state.counters[name].value + time.count(), benchmark::Counter::kAvgIterations};
    };
    for (auto _ : state) {
        // A new object each round, since the steps leave their results in it. Building and
        // destroying it counts in the benchmark's total time but in none of the three columns.
        CTokenCompile<Stage> compile(static_cast<uint32_t>(state.range(0)), tokens);
        step("front end", [&] { return compile.Translate(); });
        step("IL passes", [&] { return compile.RunILPasses(); });
        step("kernels", [&] { return compile.MakeKernels(); });
    }
}

// The argument is the core generation, so each shader appears twice. The library keeps its own
// copy of the text, which lets callers pass a temporary.
template <class Stage>
void Register(const std::string& name, const std::string& text) {
    benchmark::RegisterBenchmark(name.c_str(), TokensToKernels<Stage>, text)
        ->Arg(Dovr3D::kGeneration6)
        ->Arg(Dovr3D::kGeneration7)
        ->Unit(benchmark::kMicrosecond);
}

// The initializer does the work: it registers the benchmarks before main runs them. The value
// itself tells nothing.
const bool kIsRegistered = [] {
    using namespace game_shaders;
    Register<SPixelStage>("short", WriteShort());
    Register<SPixelStage>("eight lights", WriteLights(8));
    Register<SPixelStage>("forty lights", WriteLights(40));
    Register<SPixelStage>("filter", WriteFilter(200));
    Register<SPixelStage>("few values", WriteByChance(1000, 12, 0, 1));
    Register<SPixelStage>("many values", WriteByChance(1000, 31, 0, 2));
    Register<SPixelStage>("branches", WriteByChance(1000, 16, 20, 3));
    Register<SPixelStage>("very long", WriteByChance(8000, 16, 0, 4));
    Register<SVertexStage>("skin", WriteSkin(8));
    Register<SVertexStage>("long skin", WriteSkin(100));
    // Four times as many branches: a step that grows linearly takes about four times as long, a
    // quadratic one about sixteen times.
    for (const uint32_t count : {400, 1600}) {
        using namespace branching_shaders;
        const std::string number = std::to_string(count);
        Register<SPixelStage>(number + " branches side by side", WriteSideBySide(count));
        Register<SPixelStage>(number + " nested branches", WriteNested(count));
        Register<SPixelStage>(number + " breaks", WriteBreaks(count));
    }
    return true;
}();

} // namespace
