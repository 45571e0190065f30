// Whole VC-1 streams, played as a player does. Each picture is compared with what another decoder
// makes of the same stream.
#include "support/media/decode_test.h"
#include "support/media/vc1_player.h"
#include "support/seeds.h"

namespace {

using namespace sim::vc1;

class Vc1Streams : public DecodeTest {
protected:
    void OpenDecoder(const SSequence& sequence) {
        DecodeTest::OpenDecoder(Media::DXVA2_ModeVC1_D, sequence.width, sequence.height);
        for (sim::SResource*& surface : surfaces)
            surface = NewSurface();
    }

    // Whether it looks as it should.
    bool Play(CVc1Player& player, const SVc1Frame& frame) {
        HRESULT result = S_OK;
        const uint32_t shown = player.Play(frame, [&](uint32_t surface, const SVc1Call& call) {
            if (result >= 0)
                result = Decode(surfaces[surface],
                    {{D3DDDIFMT_PICTUREPARAMSDATA, call.parameters},
                        {D3DDDIFMT_SLICECONTROLDATA, call.slices},
                        {D3DDDIFMT_BITSTREAMDATA, call.data}});
        });
        EXPECT_EQ(result, S_OK);
        const bool isRight = device->ReadBytes(surfaces[shown]) == frame.pixels;
        EXPECT_TRUE(isRight) << "wrong pixels";
        return isRight;
    }

    std::array<sim::SResource*, CVc1Player::kSurfaceCount> surfaces{};
};
ON_EACH_GENERATION(Vc1Streams);

std::string Name(const SFrameElements& elements) {
    constexpr const char* kTypes[] = {"P", "B", "I", "BI", "skipped"};
    SFrameElements second = elements;
    second.isSecondField = true;
    return elements.IsField()
               ? std::string("fields ") + kTypes[int(elements.Type())] + "/" +
                     kTypes[int(second.Type())]
               : std::string(
                     elements.coding == ECoding::Progressive ? "progressive " : "interlaced ") +
                     kTypes[int(elements.Type())];
}

TEST_P(Vc1Streams, LookAsTheyShould) {
    if (GetParam() == sim::kGeneration6)
        return;
    for (const uint32_t seed : GetSeeds(6)) {
        std::mt19937 random(seed);
        const SVc1Stream stream = MakeVc1Stream(random, {.isInterlaced = seed % 3 != 0});
        Open();
        OpenDecoder(stream.sequence);
        CVc1Player player(stream.sequence);
        for (uint32_t number = 0; const SVc1Frame& frame : stream.frames) {
            SCOPED_TRACE(testing::Message() << "seed " << seed << ", frame " << number++ << ", "
                                            << Name(frame.elements));
            if (!Play(player, frame))
                break; // what follows refers to it
        }
    }
}

} // namespace
