// Whole VC-1 streams, played as a player does. Each picture is compared with what another decoder
// makes of the same stream.
#include "support/media/decode_test.h"
#include "support/media/vc1_player.h"
#include "support/media/vc1_private.h"
#include "support/seeds.h"

namespace {

using namespace sim::vc1;

std::string Describe(const SFrameElements& elements) {
    constexpr const char* kTypes[] = {"P", "B", "I", "BI", "skipped"};
    SFrameElements second = elements;
    second.isSecondField = true;
    const std::string type = kTypes[uint32_t(elements.Type())];
    if (elements.IsField())
        return "fields " + type + "/" + kTypes[uint32_t(second.Type())];
    return (elements.coding == ECoding::Progressive ? "progressive " : "interlaced ") + type;
}

class Vc1Streams : public DecodeTest {
protected:
    // A decoder with its surfaces and the player that uses them.
    struct SChannel {
        SVc1Stream stream;
        CVc1Player player{stream.sequence};
        HANDLE decoder = nullptr;
        std::array<sim::SResource*, CVc1Player::kSurfaceCount> surfaces{};
        std::array<const SVc1Frame*, CVc1Player::kSurfaceCount> shown{};
    };

    std::unique_ptr<SChannel> OpenChannel(
        SVc1Stream stream, const GUID& mode = Media::DXVA2_ModeVC1_D) {
        parsesHeaders = mode != Media::DXVA2_ModeVC1_D;
        auto channel = std::make_unique<SChannel>(SChannel{std::move(stream)});
        const SSequence& sequence = channel->stream.sequence;
        OpenDecoder(mode, sequence.width, sequence.height);
        channel->decoder = decoder;
        for (sim::SResource*& surface : channel->surfaces)
            surface = NewSurface();
        return channel;
    }

    void Play(SChannel& channel, const SVc1Frame& frame) {
        decoder = channel.decoder;
        const uint32_t shown = channel.player.Play(frame, [&](uint32_t surface,
                                                              const SVc1Call& call) {
            SBuffers buffers{{D3DDDIFMT_PICTUREPARAMSDATA, call.parameters},
                {D3DDDIFMT_SLICECONTROLDATA, call.slices}, {D3DDDIFMT_BITSTREAMDATA, call.data}};
            if (parsesHeaders) {
                const SSequence& sequence = channel.stream.sequence;
                buffers.emplace_back(170, MakeVc1Extension(sequence, call.header));
                buffers.emplace_back(171, PackVc1Planes(sequence, call.header));
            }
            EXPECT_EQ(Decode(channel.surfaces[surface], buffers), S_OK);
        });
        channel.shown[shown] = &frame;
    }

    void PlayAndCompare(SChannel& channel, uint32_t seed) {
        for (uint32_t number = 0; const SVc1Frame& frame : channel.stream.frames) {
            SCOPED_TRACE(testing::Message() << "seed " << seed << ", frame " << number++ << ", "
                                            << Describe(frame.elements));
            Play(channel, frame);
            const bool isRight = LooksRight(channel);
            EXPECT_TRUE(isRight);
            if (!isRight)
                break; // what follows refers to it
        }
    }

    // All that are still on its surfaces.
    bool LooksRight(const SChannel& channel) {
        for (size_t i = 0; i < channel.surfaces.size(); ++i) {
            if (channel.shown[i] &&
                device->ReadBytes(channel.surfaces[i]) != channel.shown[i]->pixels)
                return false;
        }
        return true;
    }

    bool parsesHeaders = false;
};
ON_EACH_GENERATION(Vc1Streams);

TEST_P(Vc1Streams, LookAsTheyShould) {
    if (GetParam() == sim::kGeneration6)
        return;
    for (const uint32_t seed : GetSeeds(8)) {
        std::mt19937 random(seed);
        Open();
        PlayAndCompare(*OpenChannel(MakeVc1Stream(random, {.isInterlaced = seed % 3 != 0})), seed);
    }
}

TEST_P(Vc1Streams, LookTheSameWhenTheApplicationParsesTheHeaders) {
    PutKernelTables();
    for (const uint32_t seed : GetSeeds(4)) {
        std::mt19937 random(seed);
        Open();
        const SVc1Wishes wishes{.isInterlaced = seed % 3 != 0, .hasRareChoices = false};
        PlayAndCompare(
            *OpenChannel(MakeVc1Stream(random, wishes), Media::kSecondPrivateVc1Guid), seed);
    }
}

TEST_P(Vc1Streams, PlayTwoAtOnceWhileTheGpuLags) {
    if (GetParam() == sim::kGeneration6)
        return;
    kernel.execution = sim::EExecution::Lagging;
    for (const uint32_t seed : GetSeeds(2)) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        Open();
        const auto one = OpenChannel(MakeVc1Stream(random, {.isInterlaced = true}));
        const auto other = OpenChannel(MakeVc1Stream(random, {.width = 96, .height = 32}));
        for (size_t i = 0; i < one->stream.frames.size(); ++i) {
            Play(*one, one->stream.frames[i]);
            Play(*other, other->stream.frames[i]);
        }
        EXPECT_TRUE(LooksRight(*one));
        EXPECT_TRUE(LooksRight(*other));
    }
}

} // namespace
