// What an adapter offers for video, it must also draw: each format into each target, in sizes whose
// chroma begins at awkward places, with a hardware context and without one.
#include "services/adapter_flag.h"
#include "support/media/video_test.h"

namespace Media {
namespace {

using enum EInterface;
using enum ERenderer;

class OfferedFormats : public VideoTest {
protected:
    struct SSize {
        LONG width, height;
    };

    template <class Item>
    std::vector<Item> Ask(D3DDDICAPS_TYPE countType, D3DDDICAPS_TYPE type, const void* about) {
        UINT count = 0;
        EXPECT_EQ(adapter->GetCaps(countType, &count, sizeof count, about), S_OK);
        std::vector<Item> items(count);
        if (count) {
            EXPECT_EQ(adapter->GetCaps(type, items.data(), count * sizeof(Item), about), S_OK);
        }
        return items;
    }
    std::vector<D3DDDIFORMAT> AskSubDevice(EVpQuery which, uint32_t list) {
        struct {
            std::array<uint32_t, 6> sizes;
            std::array<D3DDDIFORMAT*, 6> buffers;
        } lists{};
        std::vector<D3DDDIFORMAT> formats(16);
        lists.sizes.fill(formats.size() * sizeof formats[0]);
        lists.buffers[list] = formats.data();
        VpQueryRecord record{which, 0, {}};
        std::memcpy(record.payload, &lists, sizeof lists);
        EXPECT_EQ(CallExtension(processor, UINT(EVpFunction::Query), {}, BytesOf(record)), S_OK);
        std::memcpy(&lists, record.payload, sizeof lists);
        formats.resize(lists.sizes[list] / sizeof formats[0]);
        return formats;
    }

    sim::SResource* GetSurface(D3DDDIFORMAT format, SSize size, int which = 0) {
        sim::SResource*& surface = surfaces_[{format, size.width, size.height, which}];
        return surface ? surface : surface = Surface(format, size.width, size.height);
    }
    SSize GetNextSize() {
        constexpr SSize kSizes[] = {{128, 64}, {72, 540}, {200, 36}, {70, 100}};
        return kSizes[nextSize_++ % std::size(kSizes)];
    }

    // A frame, then two interlaced ones with one before them.
    void ExpectToDraw(D3DDDIFORMAT format, D3DDDIFORMAT target, D3DDDIFORMAT subStream) {
        const SSize size = GetNextSize();
        const RECT whole = {0, 0, size.width, size.height};
        SCOPED_TRACE(testing::Message()
                     << Name(format) << " of " << size.width << " x " << size.height << " into "
                     << Name(target) << " with " << Name(subStream));
        for (const bool isInterlaced : {false, true}) {
            scene.frame += 2;
            scene.format =
                isInterlaced ? ESampleFormat::EvenFieldFirst : ESampleFormat::Progressive;
            scene.target = GetSurface(target, {kWidth, kHeight}, 2);
            scene.video.surface = GetSurface(format, size);
            scene.video.source = whole;
            scene.previous = isInterlaced ? GetSurface(format, size, 1) : nullptr;
            scene.subStreams.clear();
            if (subStream)
                scene.subStreams = {{GetSurface(subStream, {kWidth, kHeight}, 1), {8, 8, 40, 24}}};
            EXPECT_EQ(Blt(), S_OK) << (isInterlaced ? "interlaced" : "progressive");
            EXPECT_FALSE(dispatches.empty());
        }
    }
    void Restart(ERenderer renderer) {
        surfaces_.clear();
        scene = {};
        CloseProcessor();
        description.Format = FourCc("NV12");
        SetFlag(EAdapterFlag::MediaHardwareContext, renderer == Context);
        Open();
    }
    static std::string Name(D3DDDIFORMAT format) {
        return format > 0xFF ? std::string(reinterpret_cast<const char*>(&format), 4)
                             : std::to_string(format);
    }

private:
    std::map<std::tuple<D3DDDIFORMAT, LONG, LONG, int>, sim::SResource*> surfaces_;
    uint32_t nextSize_ = 0;
};
ON_EACH_GENERATION(OfferedFormats);

TEST_P(OfferedFormats, AreDrawnByVideoProcessDevices) {
    constexpr const char* kFourCcs[] = {"IMC1", "IMC2", "IMC3", "IMC4", "YV12", "NV12", "NV11",
        "I420", "IYUV", "YUY2", "YVYU", "UYVY", "VYUY", "YVU9", "P208", "AYUV", "422H", "411P"};
    std::vector<D3DDDIFORMAT> formats = {D3DDDIFMT_A8R8G8B8, D3DDDIFMT_X8R8G8B8, D3DDDIFMT_R5G6B5};
    for (const char* name : kFourCcs)
        std::memcpy(&formats.emplace_back(), name, 4);
    Set("NoiseReductionEnabledAlways", 1);
    for (const ERenderer renderer : {Context, Own}) {
        Restart(renderer);
        size_t count = 0;
        for (const D3DDDIFORMAT format : formats) {
            description.Format = format;
            const auto devices = Ask<GUID>(D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDCOUNT,
                D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDS, &description);
            for (const GUID& guid : devices) {
                ++count;
                ASSERT_EQ(OpenProcessor(VideoProcess, renderer, guid), S_OK);
                const DXVADDI_VIDEOPROCESSORINPUT about = {&guid, description, D3DDDIFMT_X8R8G8B8};
                std::vector subStreams =
                    Ask<D3DDDIFORMAT>(D3DDDICAPS_GETVIDEOPROCESSORRTSUBSTREAMFORMATCOUNT,
                        D3DDDICAPS_GETVIDEOPROCESSORRTSUBSTREAMFORMATS, &about);
                const auto targets = Ask<D3DDDIFORMAT>(D3DDDICAPS_GETVIDEOPROCESSORRTFORMATCOUNT,
                    D3DDDICAPS_GETVIDEOPROCESSORRTFORMATS, &about);
                subStreams.push_back(D3DDDIFMT_UNKNOWN);
                // A format has four devices, which share its combinations.
                const size_t turn = &guid - devices.data();
                ExpectToDraw(
                    format, targets[turn % targets.size()], subStreams[turn % subStreams.size()]);
            }
        }
        EXPECT_GT(count, 40u);
    }
}

TEST_P(OfferedFormats, AreDrawnByDxvaHd) {
    for (const ERenderer renderer : {Context, Own}) {
        Restart(renderer);
        D3DDDI_DXVAHD_VPDEVCAPS caps{};
        ASSERT_EQ(
            adapter->GetCaps(D3DDDICAPS_DXVAHD_GETVPDEVCAPS, &caps, sizeof caps, nullptr), S_OK);
        std::vector<D3DDDIFORMAT> inputs(caps.InputFormatCount), outputs(caps.OutputFormatCount);
        for (const auto& [type, formats] : {std::pair(D3DDDICAPS_DXVAHD_GETVPINPUTFORMATS, &inputs),
                 {D3DDDICAPS_DXVAHD_GETVPOUTPUTFORMATS, &outputs}})
            ASSERT_EQ(adapter->GetCaps(type, formats->data(), 4 * formats->size(), nullptr), S_OK);
        ASSERT_EQ(OpenProcessor(HighDefinition, renderer), S_OK);
        for (const D3DDDIFORMAT input : inputs) {
            for (const D3DDDIFORMAT output : outputs) {
                ExpectToDraw(input, output, D3DDDIFMT_UNKNOWN);
                ExpectToDraw(FourCc("NV12"), output, input);
            }
        }
    }
}

TEST_P(OfferedFormats, AreDrawnByTheSubDevice) {
    constexpr uint32_t kVideo = 0, kSubStream = 2, kTarget = 4;
    for (const EInterface interface : {SubDevice, Variant}) {
        for (const ERenderer renderer : {Context, Own}) {
            Restart(renderer);
            const EVpQuery which =
                interface == Variant ? EVpQuery::VariantFormats : EVpQuery::Formats;
            ASSERT_EQ(OpenProcessor(interface, renderer), S_OK);
            const std::vector targets = AskSubDevice(which, kTarget);
            const std::vector subStreams = AskSubDevice(which, kSubStream);
            for (const D3DDDIFORMAT video : AskSubDevice(which, kVideo)) {
                description.Format = video;
                ASSERT_EQ(OpenProcessor(interface, renderer), S_OK) << Name(video);
                for (size_t index = 0; index < std::max(targets.size(), subStreams.size()); ++index)
                    ExpectToDraw(video, targets[index % targets.size()],
                        subStreams[index % subStreams.size()]);
            }
        }
    }
}

} // namespace
} // namespace Media
