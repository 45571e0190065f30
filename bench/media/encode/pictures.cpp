// What the processor pays for a predicted picture of 1920 x 1080: all its kernels' batches, its
// headers and its packing. AVC has rate control, and so four passes; its argument is the number of
// slices. MPEG-2 has a slice for each row.

#include <benchmark/benchmark.h>

#include "driver/open_adapter.h"
#include "media/encode/avc_pictures.h"
#include "media/encode/mpeg2_pictures.h"
#include "support/media/encoder_kernels.h"

namespace {

using namespace Media;
using F = D3DDDI_DEVICEFUNCS;

constexpr uint16_t kWidth = 1920;
constexpr uint16_t kHeight = 1080;
constexpr UINT kCreateSubDevice = 8;

void PutKernels() {
    struct CFiles : MediaTest {
        using MediaTest::PutSystemFile;
        using MediaTest::Sign;
    };
    const std::vector<uint8_t> table = MakeEncoderKernelTable();
    CFiles::PutSystemFile("olmtab600.bin", table);
    CFiles::PutSystemFile("olmtab700.bin", CFiles::Sign(table));
}

class CApplication {
public:
    CApplication(sim::CDevice& device, GUID guid) : device_(device) {
        D3DDDIARG_CREATEDECODEDEVICE hub{&kSubDeviceHubGuid, {}, nullptr, nullptr};
        sim::Check(device.Call(&F::pfnCreateDecodeDevice, &hub), "CreateDecodeDevice");
        encoder_ = hub.hDecode;
        DXVADDI_VIDEODESC video{};
        video.SampleWidth = kWidth;
        video.SampleHeight = kHeight;
        SEncodeCreateParameters parameters{&video, SEncodeCreateParameters::kDoesBothAtOnce, {}};
        Call(kCreateSubDevice, {&guid, sizeof guid}, {&parameters, sizeof parameters});

        const sim::SResourceDescription frames{.format = FourCc("NV12"),
            .width = kWidth,
            .height = 1088,
            .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget,
            .chainLength = 2};
        Bind({.format = D3DDDIFMT_P8,
                 .width = 960,
                 .height = 1620,
                 .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget},
            EEncodeBuffer::Bitstream);
        Bind(frames, EEncodeBuffer::Reconstructed);
        SetCurrent(frames);
    }
    ~CApplication() { device_.Call(&F::pfnDestroyDecodeDevice, encoder_); }

    void Encode(std::span<const SEncodeBufferDescriptor> buffers) {
        SEncodeInput input{UINT(buffers.size()), buffers.data()};
        Call(UINT(EEncodeFunction::SearchAndPack), {&input, sizeof input}, {});
    }

private:
    void Call(UINT function, DXVADDI_PRIVATEDATA input, DXVADDI_PRIVATEDATA output) {
        const D3DDDIARG_DECODEEXTENSIONEXECUTE call{
            encoder_, function, &input, &output, 0, nullptr};
        sim::Check(device_.Call(&F::pfnDecodeExtensionExecute, &call), "DecodeExtensionExecute");
    }
    void SetCurrent(const sim::SResourceDescription& description) {
        const D3DDDIARG_SETDECODERENDERTARGET target{
            encoder_, device_.CreateResource(description)->handle, 0};
        sim::Check(device_.Call(&F::pfnSetDecodeRenderTarget, &target), "SetDecodeRenderTarget");
    }
    void Bind(const sim::SResourceDescription& description, EEncodeBuffer role) {
        SetCurrent(description);
        D3DDDIARG_DECODEBEGINFRAME binding{encoder_, &role};
        sim::Check(device_.Call(&F::pfnDecodeBeginFrame, &binding), "DecodeBeginFrame");
    }

    sim::CDevice& device_;
    HANDLE encoder_ = nullptr;
};

void EncodeAvcPicture(benchmark::State& state) {
    PutKernels();
    sim::CKernelMode kernel(sim::kGeneration6);
    kernel.execution = sim::EExecution::Discarding;
    for (const auto flag : {EAdapterFlag::AvcEncode, EAdapterFlag::SuperHme})
        kernel.adapterBlock.SetBit(uint32_t(flag) / 32, uint32_t(flag) % 32, true);
    sim::CAdapter adapter(kernel, {}, OpenAdapter);
    sim::CDevice device(adapter);
    CApplication application(device, kAvcEncoderGuid);

    SAvcSequenceParameters sequence = AvcSequence(kWidth, kHeight);
    AddRateControl(sequence);
    SAvcRequest request(EPictureType::I, 0, 0, 0);
    std::vector<SAvcSliceParameters> slices;
    UINT bitstream = 0;
    const auto describe = [&] {
        request.picture.sliceCount = state.range(0);
        slices = request.GetSlices(120, 68);
        return std::array<SEncodeBufferDescriptor, 4>{{
            {&sequence, EEncodeBuffer::Sequence, 0, sizeof sequence, {}},
            {&request.picture, EEncodeBuffer::Picture, 0, sizeof request.picture, {}},
            {slices.data(), EEncodeBuffer::Slices, 0, UINT(std::span(slices).size_bytes()), {}},
            {&bitstream, EEncodeBuffer::Bitstream, 0, 0, {}},
        }};
    };
    application.Encode(describe());
    request = {EPictureType::P, 1, 1, 1, {0}};
    const auto buffers = describe();
    for (auto _ : state)
        application.Encode(std::span(buffers).subspan(1));
}
BENCHMARK(EncodeAvcPicture)->Arg(1)->Arg(68)->Unit(benchmark::kMicrosecond);

void EncodeMpeg2Picture(benchmark::State& state) {
    constexpr uint32_t kFlag = uint32_t(EAdapterFlag::Mpeg2Encode);
    PutKernels();
    sim::CKernelMode kernel(sim::kGeneration7);
    kernel.execution = sim::EExecution::Discarding;
    kernel.adapterBlock.SetBit(kFlag / 32, kFlag % 32, true);
    sim::CAdapter adapter(kernel, {}, OpenAdapter);
    sim::CDevice device(adapter);
    CApplication application(device, kMpeg2EncoderGuid);

    SMpeg2SequenceParameters sequence = Mpeg2Sequence(kWidth, kHeight);
    SMpeg2PictureParameters picture = Mpeg2Picture(EPictureType::I, 0, 0);
    std::vector<SMpeg2SliceParameters> slices;
    for (uint16_t row = 0; row < 68; ++row)
        slices.push_back({120, 0, row, 0, 8, 0});
    UINT bitstream = 0;
    const SEncodeBufferDescriptor buffers[] = {
        {&sequence, EEncodeBuffer::Sequence, 0, sizeof sequence, {}},
        {&picture, EEncodeBuffer::Picture, 0, sizeof picture, {}},
        {slices.data(), EEncodeBuffer::Slices, 0, UINT(std::span(slices).size_bytes()), {}},
        {&bitstream, EEncodeBuffer::Bitstream, 0, 0, {}},
    };
    application.Encode(buffers);
    picture = Mpeg2Picture(EPictureType::P, 1, 1, 0);
    picture.fCodes = 0x56;
    for (auto _ : state)
        application.Encode(std::span(buffers).subspan(1));
}
BENCHMARK(EncodeMpeg2Picture)->Unit(benchmark::kMicrosecond);

} // namespace
