// Video on its way to the screen: two films are decoded, and each picture is turned into colours
// and shown, or drawn as a texture, while the GPU lags and its contexts go ahead of each other as
// far as they are let. What is seen must be what a GPU shows that keeps up.
#include "media/os/dxva_registry.h"
#include "support/media/avc_streams.h"
#include "support/media/decode_test.h"
#include "support/seeds.h"

namespace {

using enum EAdapterFlag;

constexpr UINT kSide = 64;
constexpr uint32_t kSurfaces = 8;

class SeveralContexts : public DecodeTest {
protected:
    struct SFilm {
        SAvcStream stream;
        CAvcPlayer player{kSurfaces};
        HANDLE decoder = nullptr;
        std::vector<sim::SResource*> surfaces;
    };

    SFilm OpenFilm(uint32_t seed) {
        SFilm film;
        film.stream = EncodeAvc(kSide, kSide, 10, {}, seed);
        OpenDecoder(Media::DXVA2_ModeH264_E, kSide, kSide);
        film.decoder = decoder;
        for (uint32_t i = 0; i < kSurfaces; ++i)
            film.surfaces.push_back(NewSurface());
        return film;
    }

    sim::SResource* DecodeNext(SFilm& film, size_t index) {
        const SAvcPlayedPicture picture = film.player.Play(film.stream[index]);
        decoder = film.decoder;
        sim::SResource* surface = film.surfaces[picture.surface];
        EXPECT_EQ(Decode(surface, {{D3DDDIFMT_PICTUREPARAMSDATA, picture.parameters},
                                      {D3DDDIFMT_INVERSEQUANTIZATIONDATA, picture.matrices},
                                      {D3DDDIFMT_SLICECONTROLDATA, picture.slices},
                                      {D3DDDIFMT_BITSTREAMDATA, picture.bitstream}}),
            S_OK);
        return surface;
    }

    void DrawAsTexture(sim::SResource* texture) {
        struct SVertex {
            float x, y, z, w, u, v;
        };
        constexpr float kEnd = kSide;
        device->SetTexture(0, texture);
        device->SetVertexFormat({{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT},
            {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD}});
        device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2,
            std::array{SVertex{0, 0, 0, 1, 0, 0}, SVertex{kEnd, 0, 0, 1, 1, 0},
                SVertex{0, kEnd, 0, 1, 0, 1}, SVertex{kEnd, kEnd, 0, 1, 1, 1}});
    }

    // Half of what is shown comes by way of the screen, the other from copies that the GPU keeps.
    std::vector<sim::SImage> Show(sim::EExecution execution, uint32_t seed) {
        kernel.execution = execution;
        kernel.queues.seed = seed;
        Open();
        SFilm films[] = {OpenFilm(1), OpenFilm(2)};
        sim::SResource* texture = device->CreateRenderTarget(kSide, kSide);
        sim::SResource* backBuffer = device->CreateRenderTarget(kSide, kSide);
        device->SetRenderTarget(0, backBuffer);
        std::vector<sim::SImage> seen;
        std::vector<sim::SResource*> kept;
        for (size_t index = 0; index < films[0].stream.size(); ++index) {
            sim::SResource* first = DecodeNext(films[0], index);
            sim::SResource* second = DecodeNext(films[1], index);
            device->Blt(first, texture);
            DrawAsTexture(texture);
            device->Blt(second, kept.emplace_back(device->CreateRenderTarget(kSide, kSide)));
            if (index % 2)
                seen.push_back(device->Present(backBuffer));
        }
        for (sim::SResource* picture : kept)
            seen.push_back(device->ReadPixels(picture));
        for (const SFilm& film : films)
            DestroyDecodeDevice(film.decoder);
        return seen;
    }
};
ON_EACH_GENERATION(SeveralContexts);

TEST_P(SeveralContexts, WaitForEachOther) {
    for (const bool hasSemaphores : {false, true}) {
        SetFlag(MediaSemaphores, hasSemaphores);
        SetFlag(BlitsWaitForOtherContexts, hasSemaphores);
        const std::vector<sim::SImage> expected = Show(sim::EExecution::AtOnce, 0);
        ASSERT_TRUE(expected[0] != expected[1]);
        for (const uint32_t seed : GetSeeds(4)) {
            SCOPED_TRACE(
                testing::Message() << "order " << seed << ", semaphores " << hasSemaphores);
            const std::vector<sim::SImage> seen = Show(sim::EExecution::Lagging, seed);
            for (size_t i = 0; i < expected.size(); ++i)
                EXPECT_TRUE(seen[i] == expected[i]) << "picture " << i;
        }
    }
}

// A player shows a picture and has the next one decoded to the same surface.
TEST_P(SeveralContexts, LeaveASurfaceAloneUntilItIsCopied) {
    const SAvcStream stream =
        EncodeAvc(kSide, kSide, 6, [](x264_param_t& wishes) { wishes.i_keyint_max = 1; });
    const std::vector<SAvcImage> expected = DecodePlainly(stream);
    kernel.execution = sim::EExecution::Lagging;
    kernel.lag = 100;
    for (const auto& [hasSemaphores, usesCodecLayer] :
        {std::pair(false, false), {true, false}, {true, true}}) {
        SetFlag(BlitsWaitForOtherContexts, hasSemaphores);
        sim::SetRegistryValue(
            HKEY_CURRENT_USER, Media::kUserKeyPath, "CodecHal Disable", !usesCodecLayer);
        Open();
        SFilm film = OpenFilm(1);
        film.stream = stream;
        std::ranges::fill(film.surfaces, film.surfaces[0]);
        std::vector<sim::SResource*> copies;
        for (size_t i = 0; i < stream.size(); ++i) {
            const uint64_t copied = kernel.queues.SubmittedCount() + 1;
            sim::SResource* surface = DecodeNext(film, i);
            EXPECT_FALSE(kernel.queues.HasRun(copied)) << "the GPU waits, not the program";
            device->Blt(surface, copies.emplace_back(NewSurface()));
        }
        for (size_t i = 0; i < copies.size(); ++i)
            EXPECT_TRUE(device->ReadBytes(copies[i]) == expected[i].pixels)
                << "picture " << i << ", semaphores " << hasSemaphores << ", codec layer "
                << usesCodecLayer;
    }
}

} // namespace
