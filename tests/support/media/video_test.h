// The fixture for video processing from outside. A test describes one scene, and has it drawn
// through any of the four interfaces:
//
//   ASSERT_EQ(OpenProcessor(EInterface::HighDefinition, ERenderer::Context), S_OK);
//   scene.subStreams.push_back({Surface(D3DDDIFMT_A8R8G8B8), {4, 4, 20, 20}});
//   ASSERT_EQ(Blt(), S_OK);
//   EXPECT_EQ(dispatches.back().objects.size(), ...);
//
// The adapter can do everything, the kernel files are there, and the control panel's filters are
// off.
#pragma once

#include <map>
#include <vector>

#include "media/hw/common/compositing_kernel.h"
#include "media/hw/kernels/rule_tables.h"
#include "media/os/guids.h"
#include "media/vp/sub_device/requests.h"
#include "platform/d3dddi_video_hd.h"
#include "support/media/video_device_test.h"

enum class EInterface { VideoProcess, HighDefinition, SubDevice, Variant };
// Without a context: the passes for the first and last interface, the composition for the others.
enum class ERenderer { Context, Own };

class VideoTest : public VideoDeviceTest {
protected:
    struct SLayer {
        sim::SResource* surface = nullptr;
        RECT destination = {0, 0, kWidth, kHeight};
        RECT source = {0, 0, kWidth, kHeight};
        uint32_t paletteEntry = 0xFF808080; // all sixteen
        UINT subresource = 0;
        // A stream can't have these on a video-process device.
        float alpha = 1;
        std::optional<std::pair<uint8_t, uint8_t>> lumaKey{};
        Media::EStreamKind kind = Media::EStreamKind::SubStream; // for the sub-device
    };
    struct SScene {
        sim::SResource* target = nullptr;
        UINT targetSubresource = 0;
        RECT rect = {0, 0, kWidth, kHeight};
        DXVADDI_AYUVSAMPLE16 background = {0x8000, 0x8000, 0x1000, 0xFF00};
        SLayer video;
        sim::SResource* previous = nullptr;
        Media::ESampleFormat format = Media::ESampleFormat::Progressive;
        Media::ETransferMatrix matrix = Media::ETransferMatrix::Bt601;
        uint32_t frame = 1;
        uint32_t framesBack = 1;  // to the previous one
        bool hasTimes = true;     // simple programs leave them all at 0
        bool hasEnds = true;      // some have a frame end where it starts
        bool countsFields = true; // for DXVA-HD; some count the frames of interlaced video
        UINT firstNumber = 0;
        // Some take a frame for half as long as it is.
        bool asksEarlyForSecondField = false;
        bool isSecondField = false;
        std::vector<SLayer> subStreams;
        sim::SResource* behind = nullptr; // for the sub-device
    };

    VideoTest();
    ~VideoTest() override { CloseProcessor(); }

    // Opens the device unless it is open, and sets a scene of NV12 video that covers its target.
    // The GUID is for a video-process device.
    HRESULT OpenProcessor(EInterface interface, ERenderer renderer,
        const GUID& guid = Media::kEdgeFilteringDeviceGuid);
    void CloseProcessor();
    static std::optional<uint32_t> Reported(const char* name);

    // Keeps the kernels that it has started in `dispatches`.
    HRESULT Blt();
    template <class Work>
    HRESULT Record(Work work) {
        if (isGpuStuck)
            return work();
        kernel.Finish();
        kernel.mediaBatches.clear();
        const HRESULT result = work();
        Collect();
        return result;
    }
    // The number of each; a linked one begins with its set-up.
    std::vector<int> Kernels() const;
    // Of the last, which has composed: the numbers of its components, up to the end, and what it
    // reads.
    std::vector<int> Components() const;
    Media::MediaCompositorConstants Constants() const;

    // What Blt sends, for a test that changes it first.
    D3DDDIARG_VIDEOPROCESSBLT MakeVideoProcessBlt();
    Media::VpExtensionRequest MakeRequest();
    Media::VpSample MakeSample(const SLayer& layer, Media::EStreamKind kind);
    // Makes a surface known to the sub-device, and answers the client's handle.
    uint64_t Register(sim::SResource* surface, UINT subresource = 0);
    HRESULT BltStreams(const std::vector<DXVAHDDDI_STREAM_DATA>& streams);

    template <class Data>
    HRESULT SetBltState(DXVAHD_BLT_STATE state, const Data& data) {
        const D3DDDIARG_SETVIDEOPROCESSBLTSTATE arguments = {processor, state, sizeof data, &data};
        return device->Call(&D3DDDI_DEVICEFUNCS::pfnSetVideoProcessBltState, &arguments);
    }
    template <class Data>
    HRESULT SetStreamState(UINT stream, DXVAHD_STREAM_STATE state, const Data& data) {
        const D3DDDIARG_SETVIDEOPROCESSSTREAMSTATE arguments = {
            processor, stream, state, sizeof data, &data};
        return device->Call(&D3DDDI_DEVICEFUNCS::pfnSetVideoProcessStreamState, &arguments);
    }
    template <class Input>
    HRESULT Send(Media::EVpFunction function, Input& input) {
        return Record([&] { return CallExtension(processor, UINT(function), BytesOf(input), {}); });
    }

    SScene scene;
    Media::VpStreamFilters filters{}; // of the variant
    std::vector<Media::VpSample> samples;
    std::vector<sim::SMediaDispatch> dispatches;
    HANDLE processor = nullptr;
    // Then blts only pile up.
    bool isGpuStuck = false;

private:
    HRESULT OpenSubDeviceProcessor(bool isVariant);
    HRESULT BltHighDefinition();
    int64_t GetTargetTime() const;
    void Collect();

    EInterface interface_{};
    const Media::VpSurfaceTable* table_ = nullptr;
    std::vector<DXVADDI_VIDEOSAMPLE> videoSamples_;
};
