#include "support/media/video_test.h"

#include <algorithm>

#include "media/os/dxva_registry.h"
#include "services/adapter_flag.h"
#include "support/media/kernel_file.h"

using namespace Media;
using Funcs = D3DDDI_DEVICEFUNCS;

VideoTest::VideoTest() {
    using enum EAdapterFlag;
    SetFlags({HighDefinitionVideoProcessing, MediaHardwareContext, FilmModeDetection,
        SamplerDenoise, ReferenceDeinterlace, AdaptiveScaler, ScalerSharpness, LargeFrameSharpness,
        ColorControl, PreProcessing, FastCopy, XvyccOutput, BlitsWaitForOtherContexts,
        PadMediaBatches, StallOnUnpipelinedState});
    PutKernelFiles();
    PutSystemFile("fenra500m.bin", MakeKernelFile());
    sim::CreateRegistryKey(HKEY_CURRENT_USER, kUserKeyPath);
}

HRESULT VideoTest::OpenProcessor(EInterface interface, ERenderer renderer, const GUID& guid) {
    CloseProcessor();
    sim::SetRegistryValue(
        HKEY_CURRENT_USER, kUserKeyPath, "RERED Disable", renderer == ERenderer::Own);
    if (!device)
        Open();
    if (!scene.target) {
        scene.target =
            Surface(interface == EInterface::Variant ? FourCc("NV12") : D3DDDIFMT_X8R8G8B8);
        scene.video.surface = Surface(FourCc("NV12"));
    }
    interface_ = interface;
    if (interface == EInterface::VideoProcess)
        return CreateVideoProcessDevice(guid, processor);
    if (interface != EInterface::HighDefinition)
        return OpenSubDeviceProcessor(interface == EInterface::Variant);
    D3DDDIARG_CREATEVIDEOPROCESSOR arguments = {&kVideoProcessorGuid, nullptr};
    const HRESULT result = device->Call(&Funcs::pfnCreateVideoProcessor, &arguments);
    processor = arguments.hVideoProcessor;
    return result;
}

HRESULT VideoTest::OpenSubDeviceProcessor(bool isVariant) {
    VpCreateDesc wanted = {
        &description, isVariant ? FourCc("NV12") : D3DDDIFMT_X8R8G8B8, isVariant ? 0x101u : 2};
    HRESULT result = OpenSubDevice(kVideoProcessorGuid, BytesOf(wanted), processor);
    if (result < 0)
        return result;
    VpQueryRecord query = {EVpQuery::SurfaceTable, 0, {}};
    EXPECT_EQ(CallExtension(processor, UINT(EVpFunction::Query), {}, BytesOf(query)), S_OK);
    std::memcpy(&table_, query.payload, sizeof table_);
    return S_OK;
}

void VideoTest::CloseProcessor() {
    if (const HANDLE handle = std::exchange(processor, nullptr)) {
        EXPECT_EQ(interface_ == EInterface::VideoProcess
                      ? device->Call(&Funcs::pfnDestroyVideoProcessDevice, handle)
                  : interface_ == EInterface::HighDefinition
                      ? device->Call(&Funcs::pfnDestroyVideoProcessor, handle)
                      : DestroyDecodeDevice(handle),
            S_OK);
    }
}

std::optional<uint32_t> VideoTest::Reported(const char* name) {
    const uint32_t value = MediaOs_ReadRegistryDword(name, UINT32_MAX, kReportKey);
    return value == UINT32_MAX ? std::nullopt : std::optional(value);
}

int64_t VideoTest::GetTargetTime() const {
    const int64_t secondField = kFrameTime / (scene.asksEarlyForSecondField ? 4 : 2);
    return scene.frame * kFrameTime + scene.isSecondField * secondField;
}

HRESULT VideoTest::Blt() {
    if (interface_ == EInterface::HighDefinition)
        return BltHighDefinition();
    if (interface_ == EInterface::VideoProcess) {
        const D3DDDIARG_VIDEOPROCESSBLT blt = MakeVideoProcessBlt();
        return Record([&] { return device->Call(&Funcs::pfnVideoProcessBlt, &blt); });
    }
    struct {
        VpExtensionRequest request;
        VpStreamFilters filters;
    } whole = {MakeRequest(), filters};
    const size_t size = interface_ == EInterface::SubDevice ? 80 : filters.extension ? 144 : 128;
    return Record([&] {
        return CallExtension(processor, UINT(EVpFunction::Blt), BytesOf(whole).first(size), {});
    });
}

D3DDDIARG_VIDEOPROCESSBLT VideoTest::MakeVideoProcessBlt() {
    SetRenderTarget(processor, scene.target->handle, scene.targetSubresource);
    videoSamples_.clear();
    const auto add = [&](const SLayer& layer, ESampleFormat format, int64_t frame) {
        DXVADDI_VIDEOSAMPLE& sample =
            videoSamples_.emplace_back(MakeVideoSample(layer.surface->handle,
                MakeSampleFormat(format, scene.matrix), frame, layer.source, layer.destination));
        sample.SrcSubResourceIndex = layer.subresource;
        std::ranges::fill(sample.Pal, std::bit_cast<DXVADDI_AYUVSAMPLE8>(layer.paletteEntry));
    };
    if (scene.previous)
        add({scene.previous, scene.video.destination, scene.video.source}, scene.format,
            int64_t{scene.frame} - scene.framesBack);
    add(scene.video, scene.format, scene.frame);
    for (const SLayer& layer : scene.subStreams)
        add(layer, ESampleFormat::SubStream, scene.frame);
    D3DDDIARG_VIDEOPROCESSBLT blt{};
    blt.TargetFrame = GetTargetTime();
    blt.hVideoProcess = processor;
    blt.TargetRect = scene.rect;
    blt.BackgroundColor = scene.background;
    blt.Alpha = {0x10000};
    blt.pSrcSurfaces = videoSamples_.data();
    blt.NumSrcSurfaces = videoSamples_.size();
    if (!scene.hasTimes)
        blt.TargetFrame = 0;
    for (DXVADDI_VIDEOSAMPLE& sample : videoSamples_) {
        if (!scene.hasTimes)
            sample.Start = 0;
        if (!scene.hasTimes || !scene.hasEnds)
            sample.End = sample.Start;
    }
    return blt;
}

uint64_t VideoTest::Register(sim::SResource* surface, UINT subresource) {
    VpRegistration::SRequest request = {
        VpRegistration::EOperation::Add, uint64_t(surface) + subresource};
    EXPECT_EQ(RegisterSurface(table_, request, surface->handle, subresource), S_OK);
    return request.key;
}

VpSample VideoTest::MakeSample(const SLayer& layer, EStreamKind kind) {
    VpSample sample = {scene.frame * kFrameTime, (scene.frame + 1) * kFrameTime,
        MakeSampleFormat(scene.format, scene.matrix), // some clients say so of all their streams
        Register(layer.surface, layer.subresource), layer.source, layer.destination, {},
        layer.alpha, kind, 0, 0, 0};
    if (layer.lumaKey) {
        sample.flags = VpSample::kLumaKey;
        std::tie(sample.lumaKeyLow, sample.lumaKeyHigh) = *layer.lumaKey;
    }
    std::fill_n(sample.palette, 16, layer.paletteEntry);
    return sample;
}

VpExtensionRequest VideoTest::MakeRequest() {
    samples.clear();
    samples.reserve(16);
    if (scene.previous) {
        samples.push_back(MakeSample(
            {scene.previous, scene.video.destination, scene.video.source}, EStreamKind::Video));
        samples[0].start -= scene.framesBack * kFrameTime;
        samples[0].end -= scene.framesBack * kFrameTime;
    }
    samples.push_back(MakeSample(scene.video, EStreamKind::Video));
    for (const SLayer& layer : scene.subStreams)
        samples.push_back(MakeSample(layer, layer.kind));
    return {Register(scene.target, scene.targetSubresource), int32_t(samples.size()),
        samples.data(), GetTargetTime(), scene.rect, 0, 0, scene.background,
        scene.behind ? Register(scene.behind) : 0};
}

HRESULT VideoTest::BltHighDefinition() {
    const DXVADDI_AYUVSAMPLE16& colour = scene.background;
    constexpr float kOne = 0xFF00;
    SetBltState(DXVAHD_BLT_STATE_TARGET_RECT, DXVAHD_BLT_STATE_TARGET_RECT_DATA{TRUE, scene.rect});
    SetBltState(DXVAHD_BLT_STATE_BACKGROUND_COLOR,
        DXVAHD_BLT_STATE_BACKGROUND_COLOR_DATA{
            TRUE, {colour.Y / kOne, colour.Cb / kOne, colour.Cr / kOne, colour.Alpha / kOne}});
    std::vector<DXVAHDDDI_STREAM_DATA> streams;
    const auto add = [&](const SLayer& layer) {
        const UINT number = streams.size();
        const std::vector<UINT> palette(16, layer.paletteEntry);
        SetStreamState(number, DXVAHD_STREAM_STATE_SOURCE_RECT,
            DXVAHD_STREAM_STATE_SOURCE_RECT_DATA{TRUE, layer.source});
        SetStreamState(number, DXVAHD_STREAM_STATE_DESTINATION_RECT,
            DXVAHD_STREAM_STATE_DESTINATION_RECT_DATA{TRUE, layer.destination});
        SetStreamState(number, DXVAHD_STREAM_STATE_PALETTE,
            DXVAHD_STREAM_STATE_PALETTE_DATA{16, palette.data()});
        if (layer.alpha < 1)
            SetStreamState(number, DXVAHD_STREAM_STATE_ALPHA,
                DXVAHD_STREAM_STATE_ALPHA_DATA{TRUE, layer.alpha});
        if (const auto& key = layer.lumaKey)
            SetStreamState(number, DXVAHD_STREAM_STATE_LUMA_KEY,
                DXVAHD_STREAM_STATE_LUMA_KEY_DATA{TRUE, key->first / 255.0f, key->second / 255.0f});
        SetStreamState(number, DXVAHD_STREAM_STATE_INPUT_COLOR_SPACE,
            scene.matrix == ETransferMatrix::Bt709 ? DXVAHD_COLOR_SPACE::Matrix709 : 0u);
        streams.push_back(
            {TRUE, 0, 0, 0, 0, nullptr, {layer.surface->handle, layer.subresource}, nullptr});
    };
    add(scene.video);
    std::ranges::for_each(scene.subStreams, add);

    const bool isInterlaced = scene.format != ESampleFormat::Progressive;
    SetStreamState(
        0, DXVAHD_STREAM_STATE_FRAME_FORMAT, UINT(scene.format) - UINT(ESampleFormat::Progressive));
    const DXVAHDDDI_SURFACE past = {scene.previous ? scene.previous->handle : nullptr, 0};
    streams[0].OutputIndex = scene.isSecondField;
    if (scene.hasTimes)
        streams[0].InputFrameOrField =
            scene.firstNumber + (isInterlaced && scene.countsFields
                                        ? 2 * scene.frame + scene.isSecondField
                                        : scene.frame);
    streams[0].PastFrames = scene.previous != nullptr;
    streams[0].pPastSurfaces = &past;
    return BltStreams(streams);
}

HRESULT VideoTest::BltStreams(const std::vector<DXVAHDDDI_STREAM_DATA>& streams) {
    const D3DDDIARG_VIDEOPROCESSBLTHD blt = {processor,
        {scene.target->handle, scene.targetSubresource}, scene.frame, UINT(streams.size()),
        streams.data()};
    return Record([&] { return device->Call(&Funcs::pfnVideoProcessBltHD, &blt); });
}

void VideoTest::Collect() {
    kernel.Finish();
    dispatches.clear();
    for (const sim::SMediaBatch& batch : kernel.mediaBatches)
        dispatches.insert(dispatches.end(), batch.dispatches.begin(), batch.dispatches.end());
}

std::vector<int> VideoTest::Kernels() const {
    std::vector<int> numbers;
    for (const sim::SMediaDispatch& dispatch : dispatches)
        numbers.push_back(dispatch.kernel[0] | dispatch.kernel[1] << 8);
    return numbers;
}

std::vector<int> VideoTest::Components() const {
    const sim::SMediaDispatch& last = dispatches.back();
    std::vector<int> numbers;
    // Coefficients may have taken the place of the first bytes.
    for (size_t end = (last.descriptor[0] & ~63u) + kComponentBytes;
         numbers.empty() || numbers.back() != Component::kEnd; end += kComponentBytes)
        numbers.push_back(last.heap[end - 2]);
    return numbers;
}

MediaCompositorConstants VideoTest::Constants() const {
    MediaCompositorConstants constants{};
    const std::vector<uint8_t>& bytes = dispatches.at(dispatches.size() - 1).constants;
    std::memcpy(&constants, bytes.data(), std::min(sizeof constants, bytes.size()));
    return constants;
}
