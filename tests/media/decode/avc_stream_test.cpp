// Streams are played as a player does it, and every picture must be what a plain decoder makes of
// the same stream.
#include <map>
#include <random>

#include "media/os/dxva_registry.h"
#include "support/media/avc_streams.h"
#include "support/media/decode_test.h"
#include "support/seeds.h"

namespace {

using enum EAdapterFlag;

// The ways to the engine. The codec layer is one of its own, and so is an engine that parses slice
// headers.
struct SRoad {
    bool usesCodecLayer = false;
    bool isShort = false;
    // The driver's own mode, which some players prefer.
    bool isPrivate = false;
    // The player doesn't tell which fields are still in use. Long slices name theirs.
    bool leavesOutUsedFields = false;
};

// By how much the surfaces are smaller than the macroblocks of a picture.
struct SCut {
    // In pixels. Compare looks at the part that is left, from the top left corner.
    UINT columns = 0;
    UINT rows = 0;
};

// CAvcPlayer turns encoded streams into decoder buffers, and Play hands these to the driver;
// Compare then reads the surface and holds it against the picture of DecodePlainly. PlayAll does
// this for a whole stream with a decoder of its own. Tests that lose, damage or interleave
// pictures call OpenClient and Play themselves and destroy the decoder at the end.
class AvcStream : public DecodeTest {
protected:
    static constexpr uint32_t kSurfaces = 20;

    // One decoder with its player. The surfaces are apart or in one resource.
    struct SClient {
        CAvcPlayer player{kSurfaces};
        HANDLE decoder = nullptr;
        SRoad road;
        // A resource and its subresource: 0 for a surface apart, the place in the array otherwise.
        std::vector<std::pair<sim::SResource*, UINT>> surfaces;
        UINT width = 0;
        UINT height = 0;
    };

    bool IsSix() const { return GetParam() == sim::kGeneration6; }

    SClient OpenClient(
        const SAvcImage& size, SRoad road = {}, bool isArray = false, SCut cut = {}) {
        sim::SetRegistryValue(
            HKEY_CURRENT_USER, Media::kUserKeyPath, "CodecHal Disable", !road.usesCodecLayer);
        SClient client;
        client.width = size.width - cut.columns;
        client.height = size.height - cut.rows;
        EXPECT_EQ(CreateDecoder(road.isPrivate ? Media::kAvcVldGuid : Media::DXVA2_ModeH264_E,
                      client.width, client.height, road.isShort ? 2 : 1),
            S_OK);
        // CreateDecoder leaves its handle in the fixture, where the next client's would replace
        // it.
        client.decoder = decoder;
        client.road = road;
        sim::SResource* array = isArray ? device->CreateResource({.format = FourCc("NV12"),
                                              .width = client.width,
                                              .height = client.height,
                                              .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget,
                                              .chainLength = kSurfaces})
                                        : nullptr;
        for (UINT i = 0; i < kSurfaces; ++i)
            client.surfaces.emplace_back(
                array ? array : NewSurface(client.width, client.height), array ? i : 0);
        return client;
    }

    // In the driver's own mode slices name references by their surfaces, and the offsets behind
    // their headers count the bytes that keep start codes out.
    static void TranslateSlices(SAvcPlayedPicture& picture) {
        for (DXVA_Slice_H264_Long& slice : picture.slices) {
            // Skips the start code and the byte of the NAL header, which the offset doesn't count.
            const uint8_t* byte = &picture.bitstream[slice.BSNALunitDataLocation + 4];
            // Walks up to the byte in which the slice data begins, and adds eight bits for each 3
            // behind two zeros. With an offset of 21 and the bytes 0 0 3 1, two bytes are counted,
            // the 3 is passed over, and the fourth ends the loop: the offset becomes 29. The
            // length of the walk is fixed at its start, so the growing offset doesn't lengthen it.
            for (int left = slice.BitOffsetToSliceData / 8, zeros = 0; left >= 0; ++byte) {
                const bool isAdded = zeros == 2 && *byte == 3;
                slice.BitOffsetToSliceData += 8 * isAdded;
                left -= !isAdded;
                zeros = *byte ? 0 : zeros + 1;
            }
            for (auto& list : slice.RefPicList) {
                for (DXVA_PicEntry_H264& entry : list) {
                    // 0xFF marks an unused entry. Others are places in RefFrameList and become the
                    // surface listed there, with the field flag kept: 0x82 becomes 0x87 if place 2
                    // holds surface 7.
                    if (entry.bPicEntry != 0xFF)
                        entry.bPicEntry =
                            picture.parameters.RefFrameList[entry.GetIndex()].GetIndex() |
                            entry.GetFlag() << 7;
                }
            }
        }
    }

    // Answers the surface.
    uint32_t Play(SClient& client, const SAvcUnits& units) {
        SAvcPlayedPicture picture = client.player.Play(units);
        if (client.road.isPrivate)
            TranslateSlices(picture);
        if (client.road.leavesOutUsedFields)
            picture.parameters.UsedForReferenceFlags = 0;
        SBuffers buffers{{D3DDDIFMT_PICTUREPARAMSDATA, picture.parameters},
            {D3DDDIFMT_INVERSEQUANTIZATIONDATA, picture.matrices},
            {D3DDDIFMT_BITSTREAMDATA, picture.bitstream}};
        if (client.road.isShort)
            buffers.emplace_back(D3DDDIFMT_SLICECONTROLDATA, picture.ShortSlices());
        else
            buffers.emplace_back(D3DDDIFMT_SLICECONTROLDATA, picture.slices);
        const auto [resource, subresource] = client.surfaces.at(picture.surface);
        const D3DDDIARG_SETDECODERENDERTARGET target{client.decoder, resource->handle, subresource};
        // BeginFrame, Execute and EndFrame are given no decoder, so the fixture's has to be this
        // client's, also when two take turns.
        decoder = client.decoder;
        EXPECT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnSetDecodeRenderTarget, &target), S_OK);
        BeginFrame(nullptr);
        EXPECT_EQ(Execute(buffers), S_OK);
        EXPECT_EQ(EndFrame(), S_OK);
        // Compare takes from here whether the picture was a field, so a field must be compared
        // before the next Play.
        parameters_ = picture.parameters;
        return picture.surface;
    }

    // Only the rows of the field, if it is one.
    void Compare(const SClient& client, uint32_t surface, const SAvcImage& expected) {
        const auto [resource, subresource] = client.surfaces.at(surface);
        const std::vector<uint8_t> pixels = device->ReadBytes(resource, subresource);
        ASSERT_EQ(pixels.size(), client.width * client.height * 3 / 2);
        const uint32_t step = parameters_.field_pic_flag() ? 2 : 1;
        for (const uint32_t plane : {0, 1}) {
            // For a field every other row counts, and the flag makes the bottom one start at row
            // 1. The other rows may belong to a field that isn't decoded yet.
            for (uint32_t y = parameters_.CurrPic.GetFlag(); y < client.height >> plane;
                 y += step) {
                const auto row = pixels.begin() + (plane * client.height + y) * client.width;
                // Uses the expected picture's own width and height, since a cut surface has
                // shorter rows and its colour plane begins earlier.
                const auto expectedRow =
                    expected.pixels.begin() + (plane * expected.height + y) * expected.width;
                ASSERT_TRUE(std::equal(row, row + client.width, expectedRow))
                    << "row " << y << " of plane " << plane;
            }
        }
    }

    // Looks at each picture at once, or at what is left in the surfaces when all have been played.
    void PlayAll(const SAvcStream& stream, const std::vector<SAvcImage>& expected, SRoad road,
        bool isArray = false, bool looksLater = false, SCut cut = {}) {
        SClient client = OpenClient(expected[0], road, isArray, cut);
        // Surfaces are used again: if pictures 2 and 9 go to the same one, just 9 can still be
        // found there at the end.
        std::map<uint32_t, size_t> newest;
        for (size_t i = 0; i < stream.size(); ++i) {
            SCOPED_TRACE(testing::Message() << "picture " << i);
            const uint32_t surface = Play(client, stream[i]);
            newest[surface] = i;
            if (!looksLater) {
                ASSERT_NO_FATAL_FAILURE(Compare(client, surface, expected[i]));
            }
        }
        // Empty parameters mean a whole frame, so both fields are compared now.
        parameters_ = {};
        for (const auto& [surface, picture] : newest) {
            SCOPED_TRACE(testing::Message() << "picture " << picture << " afterwards");
            ASSERT_NO_FATAL_FAILURE(Compare(client, surface, expected[picture]));
        }
        DestroyDecodeDevice(client.decoder);
    }

    void OnEachRoad(const std::function<void(SRoad)>& test) {
        for (const bool isShort : {false, true}) {
            for (const bool usesCodecLayer : {false, true}) {
                SCOPED_TRACE(testing::Message() << (usesCodecLayer ? "codec layer" : "decoder")
                                                << (isShort ? ", short slices" : ""));
                // Generation 6 isn't given short slices, so it gets four runs in all and the
                // others six.
                if (!isShort || !IsSix())
                    test({usesCodecLayer, isShort});
            }
        }
        for (const bool usesCodecLayer : {false, true}) {
            SCOPED_TRACE(testing::Message() << "own mode" << (usesCodecLayer ? ", layer" : ""));
            test(
                {.usesCodecLayer = usesCodecLayer, .isPrivate = true, .leavesOutUsedFields = true});
        }
    }

    DXVA_PicParams_H264 parameters_{};
};
ON_EACH_GENERATION(AvcStream);

// Everything that predicts from the pictures around.
void UseTemporalPrediction(x264_param_t& wishes) {
    // B frames then serve as references themselves, and direct blocks take their motion from a
    // reference picture.
    wishes.i_bframe_pyramid = X264_B_PYRAMID_NORMAL;
    wishes.analyse.i_direct_mv_pred = X264_DIRECT_PRED_TEMPORAL;
}

TEST_P(AvcStream, DecodesWhatEncodersMake) {
    const auto frames = [](x264_param_t& wishes) {
        UseTemporalPrediction(wishes);
        wishes.analyse.i_weighted_pred = X264_WEIGHTP_SMART;
        wishes.i_cqm_preset = X264_CQM_JVT;
        // The 48 lines are three rows of macroblocks, one for each slice.
        wishes.i_slice_count = 3;
        wishes.i_sps_id = 5; // also of the picture set
    };
    const auto pairs = [](x264_param_t& wishes) {
        UseTemporalPrediction(wishes);
        wishes.b_interlaced = 1;
    };
    const auto forFields = [](x264_param_t& wishes) {
        UseTemporalPrediction(wishes);
        wishes.b_cabac = 0;
        wishes.analyse.i_weighted_pred = X264_WEIGHTP_NONE;
    };
    const auto closedGroups = [](x264_param_t& wishes) {
        UseTemporalPrediction(wishes);
        // At most five pictures to a group, so a second key frame falls within the nine.
        wishes.i_keyint_max = 5;
    };
    const auto withoutColours = [](x264_param_t& wishes) {
        UseTemporalPrediction(wishes);
        // The stream has no colour, but Compare still checks the colour plane of the surface.
        wishes.i_csp = X264_CSP_I400;
    };
    const SAvcStream ofPairs = EncodeAvc(64, 64, 9, pairs);
    const SAvcStream ofGroups = EncodeAvc(64, 48, 9, closedGroups);
    struct {
        const char* name;
        SAvcStream stream;
        std::vector<SAvcImage> expected;
    } cases[] = {
        {"frames", EncodeAvc(64, 48, 9, frames), {}},
        {"pairs of macroblocks", ofPairs, {}},
        {"grey", EncodeAvc(64, 48, 9, withoutColours), {}},
        {"fields", MakeFields(EncodeAvc(64, 32, 10, forFields)), {}},
        {"bottom fields with a time of their own", CountFromOffsets(ofPairs), {}},
        // The plain decoder leaves the key frame's old count to those that refer to it.
        {"counts that begin anew", CountAnewAtKeyFrames(ofGroups), DecodePlainly(ofGroups)},
    };
    SetFlag(NarrowVideoAddresses, false);
    OnEachRoad([&](SRoad road) {
        for (auto& [name, stream, expected] : cases) {
            SCOPED_TRACE(name);
            // Filled in on the first road and kept for the others, as the names refer into cases.
            if (expected.empty())
                expected = DecodePlainly(stream);
            PlayAll(stream, expected, road);
        }
    });
}

TEST_P(AvcStream, DecodesStreamsByChance) {
    for (const uint32_t seed : GetSeeds(6)) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        // The choices below are drawn from this in a fixed order, so a seed repeats its run. A
        // draw put in between changes what the old seeds give. Generation 6 skips the draw for
        // short slices, so there a seed goes another way.
        std::mt19937 random(seed);
        for (const EAdapterFlag flag : {NarrowVideoAddresses, FillLeadingMpeg2Macroblocks,
                 ZeroEmptySlices, SkipCabacAlignment, ExtraAvcPicture, MediaSemaphores})
            SetFlag(flag, random() % 2);
        kernel.execution = random() % 2 ? sim::EExecution::Lagging : sim::EExecution::AtOnce;
        Open();
        SRoad road{random() % 2 == 1, !IsSix() && random() % 2};
        road.isPrivate = !road.isShort && random() % 2;
        road.leavesOutUsedFields = !road.isShort && random() % 2;
        const SAvcStream stream = EncodeAvcByChance(seed);
        const bool isArray = random() % 2, looksLater = random() % 2;
        // Even, as a colour sample covers two pixels each way, and at most 14, which is less than
        // a macroblock.
        SCut cut{2 * UINT(random() % 8), 2 * UINT(random() % 8)};
        // Of a pair of rows, the second may be there for nobody to see.
        const bool hasPairs =
            !CAvcPlayer(kSurfaces).Play(stream[0]).parameters.frame_mbs_only_flag();
        cut.rows += hasPairs && random() % 2 ? 16 : 0;
        ASSERT_NO_FATAL_FAILURE(PlayAll(
            stream, DecodePlainly(stream), road, isArray, looksLater, random() % 2 ? cut : SCut()));
    }
}

TEST_P(AvcStream, DecodesSoundStreamsBehindDamagedOnes) {
    constexpr size_t kHeaderBytes = 24; // the player reads slice headers, and these stay whole
    for (const uint32_t seed : GetSeeds(10)) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        std::mt19937 random(seed);
        Open();
        const SAvcStream stream = EncodeAvcByChance(seed);
        const std::vector<SAvcImage> expected = DecodePlainly(stream);
        SClient client = OpenClient(expected[0]);
        // By value, so the damage stays out of the stream that is played again below.
        for (SAvcUnits units : stream) {
            std::vector<uint8_t>& slice = units.back();
            // The chosen byte is sure to change, as it is combined with 1 to 255 and not with 0. A
            // slice no longer than the header is left whole.
            if (slice.size() > kHeaderBytes)
                slice[kHeaderBytes + random() % (slice.size() - kHeaderBytes)] ^=
                    1 + random() % 255;
            Play(client, units);
        }
        DestroyDecodeDevice(client.decoder);
        // The same device gets a new decoder, and nothing of the damage may linger in its
        // pictures.
        ASSERT_NO_FATAL_FAILURE(PlayAll(stream, expected, {}));
    }
}

// A player that begins there also lists the frames that the jump has skipped, and nothing was ever
// decoded to their surfaces.
TEST_P(AvcStream, DecodesFromAnyKeyFrameOn) {
    const SAvcStream stream = EncodeAvc(64, 48, 16, [](x264_param_t& wishes) {
        UseTemporalPrediction(wishes);
        wishes.i_keyint_max = 6;
        wishes.b_open_gop = 1;
    });
    const std::vector<SAvcImage> expected = DecodePlainly(stream);
    // Key frames bring their parameter sets along, so they have more than one unit. This holds
    // while the other pictures are a single slice.
    const auto isKey = [](const SAvcUnits& units) { return units.size() > 1; };
    const size_t first = std::find_if(stream.begin() + 1, stream.end(), isKey) - stream.begin();
    const size_t second =
        std::find_if(stream.begin() + first + 1, stream.end(), isKey) - stream.begin();
    ASSERT_LT(second, stream.size());
    OnEachRoad([&](SRoad road) {
        SClient client = OpenClient(expected[0], road);
        // The later key frame goes first, so the second jump leads back and finds surfaces that
        // already hold other pictures.
        for (const size_t key : {second, first}) {
            client.player.Jump();
            int32_t keyTime = 0;
            for (size_t i = key; i < stream.size(); ++i) {
                SCOPED_TRACE(testing::Message() << "picture " << i << " after a jump to " << key);
                const uint32_t surface = Play(client, stream[i]);
                // In an open group, pictures with a lower count can follow the key frame: with the
                // key at 12, one at 8 is played but not compared.
                if (i == key)
                    keyTime = parameters_.CurrFieldOrderCnt[0];
                // What is shown before the key frame needs the skipped ones.
                if (parameters_.CurrFieldOrderCnt[0] >= keyTime) {
                    ASSERT_NO_FATAL_FAILURE(Compare(client, surface, expected[i]));
                }
            }
        }
        DestroyDecodeDevice(client.decoder);
    });
}

// For a lost frame a player lists the one before it twice. No other refers to the lost one here.
TEST_P(AvcStream, KeepsThePlacesOfReferencesWhenAFrameIsLost) {
    // The frames between references are weighted by their times. Those before the lost one go, too.
    for (const uint32_t between : {0, 2}) {
        SCOPED_TRACE(testing::Message() << between << " frames between references");
        constexpr uint32_t kLost = 4;
        const SAvcStream stream = EncodeAvc(
            64, 48, 12,
            [&](x264_param_t& wishes) {
                wishes.i_bframe = between;
                // Without a pyramid nothing refers to the frames between, so they can be left out
                // without harm to others.
                wishes.i_bframe_pyramid = X264_B_PYRAMID_NONE;
                wishes.i_frame_reference = 4;
            },
            0, kLost + between);
        const std::vector<SAvcImage> expected = DecodePlainly(stream);
        OnEachRoad([&](SRoad road) {
            // There the two can't be told apart.
            if (road.isPrivate)
                return;
            SClient client = OpenClient(expected[0], road);
            client.player.repeatsLostFrames = true;
            for (size_t i = 0; i < stream.size(); ++i) {
                SCOPED_TRACE(testing::Message() << "picture " << i);
                // With none between, just picture 4 is left out; with two, pictures 4 to 6. The
                // stream is in decoding order, by time 0 3 1 2 6 4 5 when each gap is filled, so
                // picture 4 is frame 6 and the two behind it are shown before it.
                if (i < kLost || i > kLost + between) {
                    ASSERT_NO_FATAL_FAILURE(Compare(client, Play(client, stream[i]), expected[i]));
                }
            }
            DestroyDecodeDevice(client.decoder);
        });
    }
}

TEST_P(AvcStream, DecodesTwoAtOnce) {
    kernel.execution = sim::EExecution::Lagging;
    const SAvcStream streams[] = {EncodeAvc(64, 48, 10, UseTemporalPrediction),
        EncodeAvc(96, 32, 10, UseTemporalPrediction, 1)};
    OnEachRoad([&](SRoad road) {
        const std::vector<SAvcImage> expected[] = {
            DecodePlainly(streams[0]), DecodePlainly(streams[1])};
        // One has its surfaces in an array and the other has them apart, and the sizes differ, so
        // a mix-up between the two decoders shows in the pictures.
        SClient clients[] = {
            OpenClient(expected[0][0], road, true), OpenClient(expected[1][0], road)};
        uint32_t surfaces[2][10];
        for (size_t i = 0; i < 10; ++i) {
            for (const size_t which : {0, 1})
                surfaces[which][i] = Play(clients[which], streams[which][i]);
        }
        // Begins when all 20 pictures have been submitted, so each client's ten must have gone to
        // ten surfaces. Both streams are of whole frames, so the parameters of the last Play serve
        // for each comparison.
        for (size_t i = 0; i < 10; ++i) {
            for (const size_t which : {0, 1}) {
                SCOPED_TRACE(testing::Message() << "picture " << i << " of stream " << which);
                ASSERT_NO_FATAL_FAILURE(
                    Compare(clients[which], surfaces[which][i], expected[which][i]));
            }
        }
        for (const SClient& client : clients)
            DestroyDecodeDevice(client.decoder);
    });
}

} // namespace
