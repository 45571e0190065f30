// From the tokens of a pixel shader of 64 instructions to its kernels. The columns tell each step's
// microseconds; "kernels" has the translators, the passes and the emission of all widths.
#include <benchmark/benchmark.h>

#include <array>
#include <chrono>
#include <string>

#include "containers/release.h"
#include "d3d9/shaders/pixel/pixel_translator.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/compiler/kernels/shader_compiler/shader_compiler.h"
#include "dovr3d/compiler/kernels/shader_limits.h"
#include "support/shader_text/assemble.h"

namespace {

using namespace Dovr3D;

std::vector<uint32_t> MakeTokens() {
    std::string text = "ps_3_0\ndcl_texcoord0 v0\ndcl_2d s0\nmov r0, v0\nmov r2, c0\nmov r3, c1\n";
    for (uint32_t piece = 0; piece < 10; ++piece) {
        text +=
            "texld r1, r0, s0\nmad r2, r1, c" + std::to_string(piece) +
            ", r2\ndp3 r1.w, r2, r2\nrsq r1.w, r1.w\nmad r0, r2, r1.w, v0\nlrp r3, r1, r2, r0\n";
    }
    return shader_text::Assemble(text + "add oC0, r2, r3\n");
}

void TokensToKernels(benchmark::State& state) {
    const auto generation = static_cast<uint32_t>(state.range(0));
    const std::vector<uint32_t> tokens = MakeTokens();
    const std::array<uint8_t, CAdapterFlags::kBlockSize> block{};
    const CAdapterFlags adapter(block.data());
    const SProgramTarget target = {
        adapter, {.renderCoreGeneration = generation}, GetShaderLimits(generation, adapter).kernel};
    const D3d::SShaderSettings settings = {
        .coreGeneration = generation, .level = CShader::kHighestLevel, .pixelDirectConstants = 32};
    D3d::CConstantArray application(EShaderStage::Pixel);
    D3d::SPixelVariantState variant;
    variant.samplers[0].dimension = static_cast<uint8_t>(EResourceDimension::Texture2D);

    const auto step = [&](const char* name, auto work) {
        const auto start = std::chrono::steady_clock::now();
        if (!state.error_occurred() && !Succeeded(work()))
            state.SkipWithError(name);
        const std::chrono::duration<double, std::micro> time =
            std::chrono::steady_clock::now() - start;
        state.counters[name] = {
            state.counters[name].value + time.count(), benchmark::Counter::kAvgIterations};
    };
    for (auto _ : state) {
        CVorn6PixelShaderKernelProgram::SKey key;
        key.colorInterpolation = key.textureInterpolation = EInterpolationMode::Linear;
        CVorn6PixelShaderKernelProgram* program = nullptr;
        step("front end", [&] {
            D3d::CConstantMap constants(settings, tokens[0], application);
            D3d::STokenUsage usage;
            if (!D3d::ScanConstantUsage(tokens, constants, usage) ||
                !Succeeded(CPixelShader::Create(settings.level, key.shader)))
                return kInvalidRequest;
            return D3d::CPixelTranslator({tokens, usage, settings, constants}, variant, *key.shader)
                .TranslateProgram();
        });
        step("IL passes",
            [&] { return CShaderCompiler(generation, target.caps).Compile(*key.shader, {}); });
        step("kernels",
            [&] { return CVorn6PixelShaderKernelProgram::Create(target, key, program); });
        SafeRelease(program);
        SafeRelease(key.shader);
    }
}
BENCHMARK(TokensToKernels)->Arg(kGeneration6)->Arg(kGeneration7)->Unit(benchmark::kMicrosecond);

} // namespace
