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
        std::array<std::pair<sim::SResource*, UINT>, CVc1Player::kSurfaceCount> surfaces{};
        std::array<const SVc1Frame*, CVc1Player::kSurfaceCount> shown{};
    };

    // The surfaces are apart or in one resource.
    std::unique_ptr<SChannel> OpenChannel(
        SVc1Stream stream, const GUID& mode = Media::DXVA2_ModeVC1_D, bool isArray = false) {
        parsesHeaders = mode != Media::DXVA2_ModeVC1_D;
        auto channel = std::make_unique<SChannel>(SChannel{std::move(stream)});
        const SSequence& sequence = channel->stream.sequence;
        OpenDecoder(mode, sequence.width, sequence.height);
        channel->decoder = decoder;
        sim::SResource* const array = isArray
                                          ? device->CreateResource({.format = FourCc("NV12"),
                                                .width = sequence.width,
                                                .height = sequence.height,
                                                .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget,
                                                .chainLength = CVc1Player::kSurfaceCount})
                                          : nullptr;
        for (UINT i = 0; i < CVc1Player::kSurfaceCount; ++i)
            channel->surfaces[i] = {array ? array : NewSurface(), array ? i : 0};
        return channel;
    }

    void Play(SChannel& channel, const SVc1Frame& frame, bool isRight = true) {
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
            const auto [resource, subresource] = channel.surfaces[surface];
            const D3DDDIARG_SETDECODERENDERTARGET target{decoder, resource->handle, subresource};
            EXPECT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnSetDecodeRenderTarget, &target), S_OK);
            EXPECT_EQ(Decode(nullptr, buffers), S_OK);
        });
        channel.shown[shown] = isRight ? &frame : nullptr;
    }

    void PlayAndCompare(SChannel& channel, uint32_t seed) {
        for (uint32_t number = 0; const SVc1Frame& frame : channel.stream.frames) {
            SCOPED_TRACE(testing::Message() << "seed " << seed << ", frame " << number++ << ", "
                                            << Describe(frame.elements));
            Play(channel, frame);
            const testing::AssertionResult isRight = LooksRight(channel);
            EXPECT_TRUE(isRight);
            if (!isRight)
                break; // what follows refers to it
        }
    }

    // All that are still on its surfaces.
    testing::AssertionResult LooksRight(const SChannel& channel) {
        for (size_t i = 0; i < channel.surfaces.size(); ++i) {
            const auto [resource, subresource] = channel.surfaces[i];
            const SVc1Frame* const frame = channel.shown[i];
            if (frame && device->ReadBytes(resource, subresource) != frame->pixels)
                return testing::AssertionFailure() << "frame " << frame - &channel.stream.frames[0]
                                                   << ", " << Describe(frame->elements);
        }
        return testing::AssertionSuccess();
    }

    // Where pictures are lost or jumped over, those that refer to them don't count.
    void PlayWithLosses(SChannel& channel, std::mt19937& random) {
        std::array<const SVc1Frame*, 2> references{}, played{}; // the later one last
        for (uint32_t number = 0; const SVc1Frame& frame : channel.stream.frames) {
            SCOPED_TRACE(
                testing::Message() << "frame " << number++ << ", " << Describe(frame.elements));
            if (random() % 8 == 0) {
                channel.player.Jump();
                played = {};
            }
            SFrameElements second = frame.elements;
            second.isSecondField = true;
            const bool isBetween = frame.elements.IsBetween();
            const bool isRight = (frame.elements.IsIntra() && second.IsIntra()) ||
                                 (isBetween ? played == references : played[1] == references[1]);
            const bool isPlayed = random() % 8 != 0 && channel.player.CanPlay(frame);
            if (isPlayed)
                Play(channel, frame, isRight);
            if (!isBetween) {
                references = {references[1], &frame};
                if (isPlayed)
                    played = {played[1], isRight ? &frame : nullptr};
            }
            if (random() % 4 == 0) {
                ASSERT_TRUE(LooksRight(channel));
            }
        }
        EXPECT_TRUE(LooksRight(channel));
    }

    bool parsesHeaders = false;
};
ON_EACH_GENERATION(Vc1Streams);

TEST_P(Vc1Streams, LookAsTheyShould) {
    if (GetParam() == sim::kGeneration6)
        return;
    for (const uint32_t seed : GetSeeds(20)) {
        std::mt19937 random(seed);
        // Fields of an odd height may go through taller surfaces.
        SetFlag(EAdapterFlag::PadOddVc1Fields, random() % 2);
        Open();
        const bool isAdvanced = seed % 4 != 3;
        const SVc1Wishes wishes{.isAdvanced = isAdvanced,
            .isInterlaced = isAdvanced && seed % 3 != 0,
            .height = 48 + 16 * uint32_t(random() % 3)};
        PlayAndCompare(*OpenChannel(MakeVc1Stream(random, wishes)), seed);
    }
}

TEST_P(Vc1Streams, LookTheSameWhenTheApplicationParsesTheHeaders) {
    PutKernelTables();
    for (const uint32_t seed : GetSeeds(8)) {
        std::mt19937 random(seed);
        Open();
        const bool isAdvanced = seed % 4 != 3;
        const SVc1Wishes wishes{.isAdvanced = isAdvanced,
            .isInterlaced = isAdvanced && seed % 3 != 0,
            .height = 64 - 16 * (seed % 2),
            .hasRareChoices = false};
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

TEST_P(Vc1Streams, GoOnBehindJumpsLostPicturesAndChangesOfSize) {
    PutKernelTables();
    kernel.execution = sim::EExecution::Lagging;
    for (const uint32_t seed : GetSeeds(3)) {
        kernel.queues.seed = seed;
        Open();
        for (uint32_t i = 0; i < 3; ++i) {
            std::mt19937 random(3 * seed + i);
            const bool isParsed = GetParam() == sim::kGeneration6 || random() % 2;
            // The simulated engine needs fields of two macroblocks or more, and of eight where it
            // tells by their vectors whose they are.
            const uint32_t least = isParsed ? 64 : 32;
            const SVc1Wishes wishes{.isInterlaced = random() % 3 != 0,
                .frameCount = 12,
                .width = least + 16 * uint32_t(random() % 4),
                .height = least + 16 * uint32_t(random() % 3),
                .hasRareChoices = !isParsed};
            SCOPED_TRACE(testing::Message() << "seed " << seed << ", stream " << i << ", "
                                            << wishes.width << " x " << wishes.height);
            const bool isArray = random() % 2;
            const auto channel = OpenChannel(MakeVc1Stream(random, wishes),
                isParsed ? Media::kSecondPrivateVc1Guid : Media::DXVA2_ModeVC1_D, isArray);
            ASSERT_NO_FATAL_FAILURE(PlayWithLosses(*channel, random));
            DestroyDecodeDevice(channel->decoder);
        }
    }
}

} // namespace
