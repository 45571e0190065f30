// What the processor pays for one more blt of NV12 at 1920 x 1080, through a hardware context and
// through the composition renderer.

#include <benchmark/benchmark.h>

#include "driver/open_adapter.h"
#include "media/os/guids.h"
#include "media/os/media_settings.h"
#include "platform/d3dddi_video_hd.h"
#include "services/adapter_flag.h"
#include "support/media/kernel_file.h"

namespace {

using F = D3DDDI_DEVICEFUNCS;

// Generation 6 takes its kernels unsigned.
void PutKernels() {
    const std::vector<uint8_t> file = MakeKernelFile();
    sim::PutFile(R"(C:\Windows\system32\fenra600m.bin)", std::string(file.begin(), file.end()));
}

void VideoBlt(benchmark::State& state, bool hasContext) {
    constexpr auto kContext = uint32_t(EAdapterFlag::MediaHardwareContext);
    PutKernels();
    // The denoiser waits for its statistics, and so for the simulator.
    sim::SetRegistryValue(
        HKEY_CURRENT_USER, Media::kMediaSettingsPath, "NoiseReductionEnabledAlways", 0);
    sim::CKernelMode kernel(sim::kGeneration6);
    kernel.execution = sim::EExecution::Lagging;
    kernel.adapterBlock.SetBit(kContext / 32, kContext % 32, hasContext);
    sim::CAdapter adapter(kernel, {}, OpenAdapter);
    sim::CDevice device(adapter);
    const auto makeSurface = [&](D3DDDIFORMAT format) {
        return device
            .CreateResource({.format = format,
                .width = 1920,
                .height = 1080,
                .flags = D3DDDI_RESOURCEFLAGS::VideoProcessRenderTarget})
            ->handle;
    };

    D3DDDIARG_CREATEVIDEOPROCESSOR creation = {&Media::kVideoProcessorGuid, nullptr};
    sim::Check(device.Call(&F::pfnCreateVideoProcessor, &creation), "CreateVideoProcessor");
    const DXVAHDDDI_STREAM_DATA stream = {
        TRUE, 0, 0, 0, 0, nullptr, {makeSurface(FourCc("NV12")), 0}, nullptr};
    const D3DDDIARG_VIDEOPROCESSBLTHD blt = {
        creation.hVideoProcessor, makeSurface(D3DDDIFMT_X8R8G8B8), 0, 0, 1, &stream};
    sim::Check(device.Call(&F::pfnVideoProcessBltHD, &blt), "VideoProcessBltHD");
    for (auto _ : state) {
        sim::Check(device.Call(&F::pfnVideoProcessBltHD, &blt), "VideoProcessBltHD");
        // That is the GPU's time.
        state.PauseTiming();
        kernel.Finish();
        state.ResumeTiming();
    }
    device.Call(&F::pfnDestroyVideoProcessor, creation.hVideoProcessor);
}
BENCHMARK_CAPTURE(VideoBlt, Context, true)->Iterations(200);
BENCHMARK_CAPTURE(VideoBlt, Composition, false)->Iterations(200);

} // namespace
