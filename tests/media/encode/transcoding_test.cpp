// A program that encodes what it decodes: the kernels of the encoder must find each picture whole,
// however late the decoder's engine is.
#include <random>

#include "avc_pictures.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/stand_ins.h"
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

    void Copy(sim::SResource* from, UINT source, sim::SResource* to, UINT target) {
        const RECT whole = {0, 0, kSide, LONG(from->description.height)};
        const D3DDDIARG_BLT blt = {from->handle, source, whole, to->handle, target, whole, 0, {}};
        EXPECT_EQ(device->Call(&F::pfnBlt, &blt), S_OK);
    }

    static D3d::D3DSUBRESOURCE& GetPicture(sim::SResource* surfaces, UINT index) {
        return *D3d::D3DRESOURCE::FromHandle(surfaces->handle)->GetSubresource(index);
    }

    HANDLE decoder_ = nullptr;
};
ON_EACH_GENERATION(Transcoding);

// Each is shown, too, or reaches the encoder by way of a copy. Its place is soon taken, at the
// latest when the next picture has been searched in it.
TEST_P(Transcoding, SearchesEachPictureWhoeverElseUsesIt) {
    constexpr UINT kDecodedCount = kSurfaceCount / 2;
    const SAvcStream stream =
        ::EncodeAvc(kSide, kSide, kDecodedCount, [](x264_param_t& wishes) { wishes.i_bframe = 0; });
    kernel.execution = sim::EExecution::Lagging;
    for (const uint32_t seed : GetSeeds(8)) {
        SCOPED_TRACE(testing::Message() << "order " << seed);
        std::minstd_rand random(seed);
        kernel.queues.seed = seed / 2;
        OpenAvc(kFull);
        // The last row of macroblocks may go beyond the surfaces.
        const UINT height = kSide - seed % 4 / 2 * 8;
        for (sim::SResource** surfaces : {&sources, &reconstructed}) {
            sim::SResourceDescription description = (*surfaces)->description;
            description.height = height;
            *surfaces = device->CreateResource(description);
        }
        Bind(reconstructed, EEncodeBuffer::Reconstructed);
        OpenDecoder();
        sim::SResource* const copies = device->CreateResource(sources->description);
        // What the kernels have found at the address of each source.
        std::map<uint32_t, std::vector<std::vector<uint8_t>>> seen;
        const auto findAllocation = [&](const D3d::D3DSUBRESOURCE& picture) {
            return kernel.FindAllocation(picture.GetAllocationHandle());
        };
        const auto addressOf = [&](UINT source) {
            return findAllocation(*D3d::GetWholePicture(GetPicture(sources, source)))->Address();
        };
        for (UINT i = 0; i < kSurfaceCount; ++i)
            seen[addressOf(i)];
        const auto before = std::exchange(kernel.onMediaBatch, [&](const sim::SMediaBatch& batch) {
            for (const sim::SMediaDispatch& dispatch : batch.dispatches) {
                for (const auto& [entry, surface] : dispatch.surfaces) {
                    if (const auto source = seen.find(surface.address); source != seen.end())
                        source->second.emplace_back(
                            surface.memory.begin(), surface.memory.begin() + kSide * height);
                }
            }
        });
        std::vector<UINT> encoded;
        std::optional<UINT> searched;
        const auto giveAway = [&](UINT source) {
            if (source >= kDecodedCount)
                Copy(copies, (source + 1) % kSurfaceCount, sources, source);
        };
        CAvcPlayer player(kDecodedCount);
        for (const SAvcUnits& units : stream) {
            const SAvcPlayedPicture picture = player.Play(units);
            ASSERT_NO_FATAL_FAILURE(Decode(picture));
            UINT source = picture.surface;
            if (random() % 2) {
                source += kDecodedCount;
                Copy(sources, picture.surface, sources, source);
            }
            const bool isShownFirst = random() % 2;
            if (isShownFirst)
                Copy(sources, source, copies, source);
            const uint16_t number = encoded.size();
            SAvcRequest request(EPictureType::I, source, number, number);
            if (searched)
                request = {EPictureType::P, uint8_t(source), number, number, {uint8_t(*searched)}};
            request.picture.control = SAvcPictureParameters::kSearchesSourcePictures;
            ASSERT_EQ(EncodeAvc(request), S_OK);
            encoded.push_back(source);
            if (!isShownFirst)
                Copy(sources, source, copies, source);
            if (searched)
                giveAway(*std::exchange(searched, std::nullopt));
            if (random() % 2)
                searched = source;
            else
                giveAway(source);
        }
        device->Flush();
        kernel.Finish();
        for (const UINT source : encoded) {
            const sim::CAllocation& copy = *findAllocation(GetPicture(copies, source));
            EXPECT_FALSE(seen[addressOf(source)].empty());
            for (const std::vector<uint8_t>& picture : seen[addressOf(source)])
                EXPECT_TRUE(std::ranges::equal(picture, copy.Bytes().first(picture.size())));
        }
        kernel.onMediaBatch = before;
        DestroyDecodeDevice(decoder_);
    }
}

} // namespace
