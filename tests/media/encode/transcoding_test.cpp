// A program that encodes what it decodes: the kernels of the encoder must find each picture whole,
// however late the decoder's engine is.
#include "avc_pictures.h"
#include "d3d9/resources/resource.h"
#include "platform/dxva_decode.h"
#include "simulator/media/video_engine.h"
#include "support/media/avc_streams.h"
#include "support/media/decode_buffers.h"
#include "support/seeds.h"

namespace {

using namespace Media;
using F = D3DDDI_DEVICEFUNCS;

class Transcoding : public AvcEncodeTest {
protected:
    static constexpr UINT kSide = 64;

    Transcoding() {
        using enum EAdapterFlag;
        for (const EAdapterFlag flag : {MediaSemaphores, BlitsWaitForOtherContexts})
            SetFlag(flag);
        for (auto flag = uint32_t(DecodesToNv12); flag <= uint32_t(DecodeMpeg2Vld); ++flag)
            SetFlag(EAdapterFlag{flag});
        sim::CVideoEngine::decodePicture = sim::DecodePicture;
        sequence = AvcSequence(kSide, kSide);
    }

    void OpenDecoder() {
        DXVADDI_VIDEODESC video{};
        video.SampleWidth = video.SampleHeight = kSide;
        DXVADDI_CONFIGPICTUREDECODE configuration{};
        configuration.ConfigBitstreamRaw = 1;
        ASSERT_EQ(CreateDecodeDevice(DXVA2_ModeH264_E, decoder_, video, &configuration), S_OK);
    }

    // To the encoder's source of that number.
    void Decode(const SAvcPlayedPicture& picture) {
        const D3DDDIARG_SETDECODERENDERTARGET target{decoder_, sources->handle, picture.surface};
        ASSERT_EQ(device->Call(&F::pfnSetDecodeRenderTarget, &target), S_OK);
        D3DDDIARG_DECODEBEGINFRAME begin{decoder_, nullptr};
        ASSERT_EQ(device->Call(&F::pfnDecodeBeginFrame, &begin), S_OK);

        auto [buffers, descriptions] =
            SDecodeCall(*device, {{D3DDDIFMT_PICTUREPARAMSDATA, picture.parameters},
                                     {D3DDDIFMT_INVERSEQUANTIZATIONDATA, picture.matrices},
                                     {D3DDDIFMT_SLICECONTROLDATA, picture.slices},
                                     {D3DDDIFMT_BITSTREAMDATA, picture.bitstream}});
        const D3DDDIARG_DECODEEXECUTE execute{
            decoder_, UINT(descriptions.size()), descriptions.data()};
        ASSERT_EQ(device->Call(&F::pfnDecodeExecute, &execute), S_OK);
        HANDLE room[3] = {};
        D3DDDIARG_DECODEENDFRAME end{decoder_, room};
        ASSERT_EQ(device->Call(&F::pfnDecodeEndFrame, &end), S_OK);
        for (sim::SResource* buffer : buffers)
            device->Destroy(buffer);
    }

    HANDLE decoder_ = nullptr;
};
ON_EACH_GENERATION(Transcoding);

TEST_P(Transcoding, SearchesPicturesThatAreDecoded) {
    const SAvcStream stream =
        ::EncodeAvc(kSide, kSide, kSurfaceCount, [](x264_param_t& wishes) { wishes.i_bframe = 0; });
    kernel.execution = sim::EExecution::Lagging;
    for (const uint32_t seed : GetSeeds(4)) {
        SCOPED_TRACE(testing::Message() << "order " << seed);
        kernel.queues.seed = seed;
        OpenAvc(kFull);
        OpenDecoder();
        // What the kernels have found at the address of each source.
        std::map<uint32_t, std::vector<std::vector<uint8_t>>> seen;
        std::vector<const sim::CAllocation*> memory;
        for (UINT i = 0; i < kSurfaceCount; ++i) {
            memory.push_back(kernel.FindAllocation(D3d::D3DRESOURCE::FromHandle(sources->handle)
                                                       ->GetSubresource(i)
                                                       ->GetAllocationHandle()));
            seen[memory[i]->Address()];
        }
        const auto before = std::exchange(kernel.onMediaBatch, [&](const sim::SMediaBatch& batch) {
            for (const sim::SMediaDispatch& dispatch : batch.dispatches) {
                for (const auto& [entry, surface] : dispatch.surfaces) {
                    if (const auto source = seen.find(surface.address); source != seen.end())
                        source->second.emplace_back(
                            surface.memory.begin(), surface.memory.begin() + kSide * kSide);
                }
            }
        });
        CAvcPlayer player(kSurfaceCount);
        for (uint16_t shown = 0; const SAvcUnits& units : stream) {
            const SAvcPlayedPicture picture = player.Play(units);
            ASSERT_NO_FATAL_FAILURE(Decode(picture));
            ASSERT_EQ(EncodeAvc({EPictureType::I, uint8_t(picture.surface), shown, shown}), S_OK);
            ++shown;
        }
        kernel.Finish();
        for (const sim::CAllocation* source : memory) {
            EXPECT_FALSE(seen[source->Address()].empty());
            for (const std::vector<uint8_t>& picture : seen[source->Address()])
                EXPECT_TRUE(std::ranges::equal(picture, source->Bytes().first(picture.size())));
        }
        kernel.onMediaBatch = before;
        DestroyDecodeDevice(decoder_);
    }
}

} // namespace
