// Streams are played as a player does it, and every picture must be what a plain decoder makes of
// the same stream.
#include <random>

#include "media/decode/avc_streams.h"
#include "media/os/dxva_registry.h"
#include "support/media/decode_test.h"
#include "support/seeds.h"

namespace {

using enum EAdapterFlag;

// The ways to the engine. The codec layer is one of its own, and so is an engine that parses slice
// headers.
struct SRoad {
    bool usesCodecLayer = false;
    bool isShort = false;
};

class AvcStream : public DecodeTest {
protected:
    static constexpr uint32_t kSurfaces = 20;

    // One decoder with its player. The surfaces are apart or in one resource.
    struct SClient {
        CAvcPlayer player{kSurfaces};
        HANDLE decoder = nullptr;
        bool isShort = false;
        std::vector<std::pair<sim::SResource*, UINT>> surfaces;
    };

    bool IsSix() const { return GetParam() == sim::kGeneration6; }

    SClient OpenClient(const SAvcImage& size, SRoad road = {}, bool isArray = false) {
        platform::SetRegistryValue(
            HKEY_CURRENT_USER, Media::kUserKeyPath, "CodecHal Disable", !road.usesCodecLayer);
        SClient client;
        EXPECT_EQ(
            CreateDecoder(Media::DXVA2_ModeH264_E, size.width, size.height, road.isShort ? 2 : 1),
            S_OK);
        client.decoder = decoder;
        client.isShort = road.isShort;
        sim::SResource* array = isArray ? device->CreateResource({.format = FourCc("NV12"),
                                              .width = size.width,
                                              .height = size.height,
                                              .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget,
                                              .chainLength = kSurfaces})
                                        : nullptr;
        for (UINT i = 0; i < kSurfaces; ++i)
            client.surfaces.emplace_back(array ? array : NewSurface(), array ? i : 0);
        return client;
    }

    // Answers the surface.
    uint32_t Play(SClient& client, const SAvcUnits& units) {
        const SAvcPlayedPicture picture = client.player.Play(units);
        SBuffers buffers{{D3DDDIFMT_PICTUREPARAMSDATA, picture.parameters},
            {D3DDDIFMT_INVERSEQUANTIZATIONDATA, picture.matrices},
            {D3DDDIFMT_BITSTREAMDATA, picture.bitstream}};
        if (client.isShort)
            buffers.emplace_back(D3DDDIFMT_SLICECONTROLDATA, picture.ShortSlices());
        else
            buffers.emplace_back(D3DDDIFMT_SLICECONTROLDATA, picture.slices);
        const auto [resource, subresource] = client.surfaces.at(picture.surface);
        const D3DDDIARG_SETDECODERENDERTARGET target{client.decoder, resource->handle, subresource};
        decoder = client.decoder;
        EXPECT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnSetDecodeRenderTarget, &target), S_OK);
        BeginFrame(nullptr);
        EXPECT_EQ(Execute(buffers), S_OK);
        EXPECT_EQ(EndFrame(), S_OK);
        parameters_ = picture.parameters;
        return picture.surface;
    }

    // Only the rows of the field, if it is one.
    void Compare(const SClient& client, uint32_t surface, const SAvcImage& expected) {
        const auto [resource, subresource] = client.surfaces.at(surface);
        const std::vector<uint8_t> pixels = device->ReadBytes(resource, subresource);
        ASSERT_EQ(pixels.size(), expected.pixels.size());
        const uint32_t step = parameters_.field_pic_flag() ? 2 : 1;
        for (uint32_t y = parameters_.CurrPic.GetFlag(); y < expected.height * 3 / 2; y += step) {
            for (uint32_t x = 0; x < expected.width; ++x) {
                const size_t at = y * expected.width + x;
                ASSERT_EQ(+pixels[at], +expected.pixels[at]) << "column " << x << ", row " << y;
            }
        }
    }

    void PlayAll(const SAvcStream& stream, SRoad road, bool isArray = false) {
        const std::vector<SAvcImage> expected = DecodePlainly(stream);
        SClient client = OpenClient(expected[0], road, isArray);
        for (size_t i = 0; i < stream.size(); ++i) {
            SCOPED_TRACE(testing::Message() << "picture " << i);
            ASSERT_NO_FATAL_FAILURE(Compare(client, Play(client, stream[i]), expected[i]));
        }
        DestroyDecodeDevice(client.decoder);
    }

    void OnEachRoad(const std::function<void(SRoad)>& test) {
        for (const bool isShort : {false, true}) {
            for (const bool usesCodecLayer : {false, true}) {
                SCOPED_TRACE(testing::Message() << (usesCodecLayer ? "codec layer" : "decoder")
                                                << (isShort ? ", short slices" : ""));
                if (!isShort || !IsSix())
                    test({usesCodecLayer, isShort});
            }
        }
    }

    DXVA_PicParams_H264 parameters_{};
};
ON_EACH_GENERATION(AvcStream);

TEST_P(AvcStream, DecodesWhatEncodersMake) {
    const auto plain = [](x264_param_t&) {};
    const auto temporal = [](x264_param_t& wishes) {
        wishes.i_bframe_pyramid = X264_B_PYRAMID_NORMAL;
        wishes.analyse.i_direct_mv_pred = X264_DIRECT_PRED_TEMPORAL;
        wishes.analyse.i_weighted_pred = X264_WEIGHTP_SMART;
        wishes.i_cqm_preset = X264_CQM_JVT;
        wishes.i_slice_count = 3;
    };
    const auto interlaced = [&](x264_param_t& wishes) {
        temporal(wishes);
        wishes.b_interlaced = 1;
    };
    const auto forFields = [](x264_param_t& wishes) {
        wishes.b_cabac = 0;
        wishes.analyse.i_weighted_pred = X264_WEIGHTP_NONE;
        wishes.i_bframe_pyramid = X264_B_PYRAMID_NORMAL;
        wishes.analyse.i_direct_mv_pred = X264_DIRECT_PRED_TEMPORAL;
    };
    const std::pair<const char*, SAvcStream> streams[] = {
        {"frames", EncodeAvc(64, 48, 8, plain)},
        {"temporal prediction", EncodeAvc(64, 64, 10, temporal)},
        {"pairs of macroblocks", EncodeAvc(64, 64, 10, interlaced)},
        {"fields", MakeFields(EncodeAvc(64, 32, 10, forFields))},
    };
    OnEachRoad([&](SRoad road) {
        for (const auto& [name, stream] : streams) {
            SCOPED_TRACE(name);
            PlayAll(stream, road);
        }
    });
}

TEST_P(AvcStream, DecodesStreamsByChance) {
    for (const uint32_t seed : GetSeeds(6)) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        std::mt19937 random(seed);
        for (const EAdapterFlag flag : {NarrowVideoAddresses, FillLeadingMpeg2Macroblocks,
                 ZeroEmptySlices, SkipCabacAlignment, ExtraAvcPicture, MediaSemaphores})
            SetFlag(flag, random() % 2);
        kernel.execution = random() % 2 ? sim::EExecution::Lagging : sim::EExecution::AtOnce;
        device.reset();
        ASSERT_NO_FATAL_FAILURE(PlayAll(
            EncodeAvcByChance(seed), {random() % 2 == 1, !IsSix() && random() % 2}, random() % 2));
    }
}

} // namespace
