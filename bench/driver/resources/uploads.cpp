// What it costs the application's thread to get bytes into buffers and textures, beside a plain
// copy of as many. The simulator draws nothing here.
#include <benchmark/benchmark.h>

#include "simulator/runtime/device.h"

namespace {

using Usage = D3DDDI_RESOURCEFLAGS;

constexpr UINT kSide = 1024;
constexpr UINT kSize = kSide * kSide * sizeof(D3DCOLOR);

struct SMachine {
    SMachine() { kernel.execution = sim::EExecution::Discarding; }

    sim::CKernelMode kernel{sim::kGeneration7};
    sim::CAdapter adapter{kernel};
    sim::CDevice device{adapter};
    const std::vector<BYTE> bytes = std::vector<BYTE>(kSize, 1);
};

template <class Upload>
void Measure(benchmark::State& state, Upload upload) {
    // Shaders are compiled and memory is touched for the first time.
    for (int round = 0; round < 4; ++round)
        upload();
    for (auto _ : state) {
        upload();
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * kSize);
}

void PlainCopy(benchmark::State& state) {
    const std::vector<BYTE> from(kSize, 1);
    std::vector<BYTE> to(kSize);
    Measure(state, [&] { benchmark::DoNotOptimize(std::memcpy(to.data(), from.data(), kSize)); });
}
BENCHMARK(PlainCopy);

void DiscardingLock(benchmark::State& state) {
    SMachine machine;
    sim::CDevice& device = machine.device;
    sim::SResource* buffer = device.CreateVertexBuffer(machine.bytes, Usage::Dynamic);
    const D3DDDIARG_COLORFILL fill = {
        device.CreateRenderTarget(1, 1)->handle, 0, {0, 0, 1, 1}, 0, 0};
    Measure(state, [&] {
        std::memcpy(
            device.Lock(buffer, 0, D3DDDI_LOCKFLAGS::Discard).bytes, machine.bytes.data(), kSize);
        device.Unlock(buffer);
        // Discarded memory comes back only when a batch has run.
        device.Call(&D3DDDI_DEVICEFUNCS::pfnColorFill, &fill);
        device.Flush();
    });
}
BENCHMARK(DiscardingLock);

void BufferBlit(benchmark::State& state) {
    SMachine machine;
    sim::CDevice& device = machine.device;
    const D3DDDIARG_BUFFERBLT blt = {device.CreateVertexBuffer(machine.bytes)->handle,
        device.CreateVertexBuffer(machine.bytes, 0, D3DDDIPOOL_SYSTEMMEM)->handle, 0, {0, kSize}};
    Measure(state, [&] {
        device.Call(&D3DDDI_DEVICEFUNCS::pfnBufBlt, &blt);
        device.Flush();
    });
}
BENCHMARK(BufferBlit);

void TextureBlit(benchmark::State& state) {
    SMachine machine;
    sim::CDevice& device = machine.device;
    sim::SResource* texture = device.CreateTexture(kSide, kSide);
    sim::SResource* source = device.CreateResource(
        {.width = kSide, .height = kSide, .flags = Usage::Texture, .pool = D3DDDIPOOL_SYSTEMMEM});
    Measure(state, [&] {
        device.UpdateTexture(source, texture);
        device.Flush();
    });
}
BENCHMARK(TextureBlit);

} // namespace
