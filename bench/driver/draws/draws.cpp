// What a draw costs the application's thread. The simulator draws nothing here. To count the
// driver's instructions, divide by the number of draws what this collects:
//
//   valgrind --tool=callgrind --toggle-collect='*DrawMany*' driver_draws_draws_bench
//       --benchmark_filter=LikeAProgram/9 --benchmark_min_time=0
#include <benchmark/benchmark.h>

#include "simulator/runtime/device.h"
#include "support/shader_text/assemble.h"

namespace {

using Funcs = D3DDDI_DEVICEFUNCS;

constexpr int kDraws = 10'000; // many command buffers: what each batch costs is in the figure

// A lit and textured mesh, as most games draw them.
class CScene {
public:
    CScene(uint32_t generation, D3DDDI_POOL indexPool) : kernel_(generation) {
        kernel_.execution = sim::EExecution::Discarding;
        device_.SetRenderTarget(0, device_.CreateRenderTarget(256, 256));
        device_.SetDepthStencil(device_.CreateDepthStencil(256, 256));
        device_.SetVertexShader(device_.CreateVertexShader(shader_text::Assemble(R"(
            vs_3_0
            dcl_position v0
            dcl_normal v1
            dcl_texcoord v2
            dcl_position o0
            dcl_color o1
            dcl_texcoord o2
            m4x4 o0, v0, c0
            dp3 r0, v1, c4
            mad o1, r0, c5, c6
            mov o2, v2)")));
        device_.SetPixelShader(device_.CreatePixelShader(shader_text::Assemble(R"(
            ps_3_0
            dcl_color v0
            dcl_texcoord v1
            dcl_2d s0
            texld r0, v1, s0
            mad oC0, r0, v0, c0)")));
        device_.SetVertexFormat(
            {{D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION}, {D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL},
                {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD}});
        using SVertex = std::array<float, 8>;
        device_.SetStreamSource(
            0, device_.CreateVertexBuffer(std::vector<SVertex>(kVertices)), 0, sizeof(SVertex));
        std::array<uint16_t, 3 * kTriangles> indices;
        for (size_t i = 0; i < indices.size(); ++i)
            indices[i] = i * 7 % kVertices;
        device_.SetIndices(device_.CreateIndexBuffer(indices, 0, indexPool));
        for (sim::SResource*& texture : textures_)
            texture = device_.CreateTexture(64, 64);
        device_.SetTexture(0, textures_[0]);
    }

    using Change = void (CScene::*)(int draw);
    void ChangeNothing(int) {}

    void ChangeTextureAndMatrix(int draw) {
        sim::Matrix matrix = sim::kIdentity;
        matrix[0][3] = static_cast<float>(draw);
        const D3DDDIARG_SETVERTEXSHADERCONST registers = {0, 4};
        device_.Call(&Funcs::pfnSetVertexShaderConst, &registers, matrix.data());
        device_.Call(&Funcs::pfnSetTexture, 0, textures_[draw % textures_.size()]->handle);
    }

    void Clear(int) {
        const D3DDDIARG_CLEAR clear = {
            D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_COMPUTERECTS, 0xFF336699, 1, 0};
        device_.Call(&Funcs::pfnClear, &clear, 0, nullptr);
    }

    // A frame of a hundred draws. With each of them all constants are sent, though most stay.
    void GoOnLikeAProgram(int draw) {
        if (draw % 100 == 0)
            Clear(draw);
        ChangeTextureAndMatrix(draw);
        const sim::Float4 light[] = {{0, 0, 1, 0}, {1, 1, 1, 1}, {0.2f, 0.2f, 0.2f, 1}};
        const D3DDDIARG_SETVERTEXSHADERCONST lightRegisters = {4, 3};
        device_.Call(&Funcs::pfnSetVertexShaderConst, &lightRegisters, light);
        const D3DDDIARG_SETPIXELSHADERCONST ambientRegister = {0, 1};
        device_.Call(&Funcs::pfnSetPixelShaderConst, &ambientRegister, light[2].data());
    }

    bool Draw() {
        const D3DDDIARG_DRAWINDEXEDPRIMITIVE draw = {
            D3DPT_TRIANGLELIST, 0, 0, kVertices, 0, kTriangles};
        return device_.Call(&Funcs::pfnDrawIndexedPrimitive, &draw) == S_OK;
    }

    // The shaders are compiled, and everything has been used once.
    void WarmUp(Change change) {
        for (int draw = 0; draw < kDraws; ++draw) {
            (this->*change)(draw);
            Draw();
        }
    }

private:
    static constexpr UINT kVertices = 100;
    static constexpr UINT kTriangles = 180;

    sim::CKernelMode kernel_;
    sim::CAdapter adapter_{kernel_};
    sim::CDevice device_{adapter_};
    std::array<sim::SResource*, 16> textures_;
};

[[gnu::noinline]] bool DrawMany(CScene& scene, CScene::Change change) {
    for (int draw = 0; draw < kDraws; ++draw) {
        (scene.*change)(draw);
        if (!scene.Draw())
            return false;
    }
    return true;
}

void Draws(benchmark::State& state, CScene::Change change,
    D3DDDI_POOL indexPool = D3DDDIPOOL_VIDEOMEMORY) {
    CScene scene(static_cast<uint32_t>(state.range(0)), indexPool);
    scene.WarmUp(change);
    while (state.KeepRunningBatch(kDraws)) {
        if (!DrawMany(scene, change))
            return state.SkipWithError("a draw failed");
    }
}

void OnEachGeneration(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(sim::kGeneration6)->Arg(sim::kGeneration7)->Arg(sim::kGeneration7_5);
}

BENCHMARK_CAPTURE(Draws, Unchanged, &CScene::ChangeNothing)->Apply(OnEachGeneration);
BENCHMARK_CAPTURE(Draws, TextureAndMatrix, &CScene::ChangeTextureAndMatrix)
    ->Apply(OnEachGeneration);
BENCHMARK_CAPTURE(Draws, BehindAClear, &CScene::Clear)->Apply(OnEachGeneration);
BENCHMARK_CAPTURE(Draws, LikeAProgram, &CScene::GoOnLikeAProgram, D3DDDIPOOL_SYSTEMMEM)
    ->Apply(OnEachGeneration);

// With the default state that the runtime sets, and the device's destruction.
void CreateDevice(benchmark::State& state) {
    sim::CKernelMode kernel(static_cast<uint32_t>(state.range(0)));
    kernel.execution = sim::EExecution::Discarding;
    sim::CAdapter adapter(kernel);
    for (auto _ : state)
        sim::CDevice device(adapter);
}
BENCHMARK(CreateDevice)->Apply(OnEachGeneration)->Unit(benchmark::kMicrosecond);

} // namespace
