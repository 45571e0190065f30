// The kernels of the AVC encoder's rate control.

#include "avc_kernel_test.h"

namespace {

using namespace Media;
using enum EPictureType;
using testing::ElementsAre;
using testing::ElementsAreArray;

class RateControl : public AvcKernelTest {
protected:
    RateControl() {
        AddRateControl(sequence);
        SetFlag(EAdapterFlag::ExtendedRateControl, !IsVorn6());
    }

    SWords Encode(const SAvcRequest& request) { return Search(request, kFull); }
    // Of a stream that begins with this sequence.
    SKernelRun Start(const SBuffers& further = {}) {
        OpenAvc(kFull);
        EXPECT_EQ(EncodeAvc(intra, further), S_OK);
        return Run(29);
    }

    const SAvcRequest intra{I, 0, 0, 0};
    const SAvcRequest predicted{P, 1, 1, 3, {0}};
};
ON_EACH_GENERATION(RateControl);

TEST_P(RateControl, StartsOnceAndUpdatesBeforeEachPicture) {
    sequence.resetsRateControl = true;
    OpenAvc(kFull);
    EXPECT_EQ(
        Encode(intra), (IsVorn6() ? SWords{27, 29, 33, 30, 0} : SWords{27, 29, 32, 33, 30, 0}));
    EXPECT_EQ(Stages(),
        (IsVorn6() ? SWords{1, 3, 3, 0, 4, 4, 4, 4, 4} : SWords{1, 3, 3, 3, 0, 4, 4, 4, 4, 4}));
    EXPECT_THAT(Encode(predicted), ElementsAre(27, 25, 33, 30, 1));
    EXPECT_THAT(Encode({B, 2, 2, 1, {0}, {1}}), ElementsAre(27, 26, 33, 30, 2));

    EXPECT_EQ(Encode(intra), (IsVorn6() ? SWords{27, 33, 30, 0} : SWords{27, 31, 32, 33, 30, 0}));
    sequence.resetsRateControl = false;
    sequence.width = 48;
    EXPECT_THAT(Encode(intra), testing::Contains(29u)) << "another size starts anew";
}

TEST_P(RateControl, HasKernelsForFieldsOnGeneration6) {
    sequence.frameMacroblocksOnly = false;
    OpenAvc(kFull);
    EXPECT_EQ(Encode(Field(intra, false)),
        (IsVorn6() ? SWords{28, 31, 33, 32, 4} : SWords{28, 29, 32, 33, 30, 4}));
    if (IsVorn6()) {
        EXPECT_EQ(Run(31).Constants()[5], 6000u);
    }
}

TEST_P(RateControl, HandsItsCopyOfTheHeapToTheMacroblockKernel) {
    OpenAvc(kFull);
    Encode(intra);
    Encode(predicted);
    const SKernelRun copy = Run(33), update = Run(30);
    EXPECT_EQ(copy.surfaces.at(0).memory.data(), update.heap.data());
    EXPECT_EQ(copy.surfaces.at(1).memory.data(), Run(1).heap.data());
    EXPECT_NE(update.heap.data(), Run(1).heap.data());
    EXPECT_EQ(Run(25).heap.data(), update.heap.data());
    EXPECT_EQ(copy.objects.size(), IsVorn6() ? 15u : IsVorn7_5() ? 9u : 8u);
    EXPECT_THAT(copy.objects.at(IsVorn6() ? 14 : 7),
        ElementsAre(IsVorn6() ? 336 << 16 | 24 : 168 << 16 | 12));
    std::vector<uint8_t> constants = Run(1).constants;
    --constants[kChangedByte];
    EXPECT_THAT(constants, ElementsAreArray(update.heap.subspan(11520, constants.size())));

    EXPECT_EQ(update.Address(4), copy.Address(0) + 11520);
    EXPECT_EQ(update.Address(5), copy.Address(1) + 11520);
    EXPECT_EQ(update.Address(3), Commands("JumpToBatch").at(0)[1] & ~3u);
    if (IsVorn6()) {
        EXPECT_EQ(update.Address(7), copy.Address(1) + 11712);
        return;
    }
    EXPECT_EQ(update.Address(6), Run(25).Address(IsVorn7_5() ? 6 : 9));
    const std::span<const uint8_t> tables = update.surfaces.at(7).memory;
    EXPECT_THAT(tables.subspan(0x1C5, 4), ElementsAre(2, 3, 3, 4));
    const uint8_t cost = IsVorn7_5() ? 72 : 56;
    EXPECT_THAT(tables.subspan(576 + 24, 3), ElementsAre(cost, cost, 0));
}

TEST_P(RateControl, MeasuresAnIPictureOnItsCopyEvenWithoutTheSearch) {
    if (IsVorn6())
        GTEST_SKIP() << "it has no such pass";
    SwitchOff("AVC Encode HME");
    sequence.width = 320;
    OpenAvc(kFull);
    EXPECT_THAT(Encode(intra), ElementsAre(27, 29, 32, 33, 30, 0));
    const SKernelRun pass = Run(32);
    EXPECT_EQ(pass.Address(3), Run(27).Address(24));
    EXPECT_EQ(pass.Address(IsVorn7_5() ? 12 : 14), Run(30).Address(6));
    EXPECT_EQ(pass.objects.size(), 5u);
    EXPECT_EQ(pass.constants[18], IsVorn7_5() ? 20 : 5);
    EXPECT_EQ(Run(0).constants[18], 20);
    EXPECT_THAT(Encode(predicted), ElementsAre(33, 30, 1));
}

TEST_P(RateControl, IsToldOfTheStream) {
    const SWords start = Start().Constants();
    const SWords update = Run(30).Constants();
    if (IsVorn6()) {
        EXPECT_THAT(start,
            ElementsAreArray<uint32_t>({0, 4'000'000, 8'000'000, 4'000'000, 6'000'000, 3000, 100,
                48 << 16 | 64, 0x7D5A3C1E, 0x785A4619, 0x6950321E, 2 << 16 | 15, 0, 0, 0, 0,
                0xF1E9DFD3, 0x2D23170F, 0xF1E7DDD3, 0x5A4B3228, 0xF6EFE2D8, 0x2D21140A, 0, 0}));
        EXPECT_THAT((SWords{update[0], update[1], update[80], update[160], update[184]}),
            ElementsAre(0x0401, 0x04030201, 0xAFAFAFAF, 0, 0x9664320A));
        sequence.rateMethod = ERateMethod::Constant;
        EXPECT_THAT(Start().Constants(16, 6),
            ElementsAre(0xF6F1E3D8, 0x281C0F0A, 0xF1E7DDD3, 0x5A4B3228, 0xF8F2E7D8, 0x28190F08));
        return;
    }
    EXPECT_THAT(std::span(start).first(17),
        ElementsAreArray<uint32_t>({137168, 4'000'000, 8'000'000, 4'000'000, 4'000'000, 0, 3000,
            100, 5 << 16 | 0x220, 64 << 16 | 10, 30 << 16 | 48, 1 << 16 | 150, 1 << 16 | 51,
            0x7846321E, 0x78463219, 0x735A321E, 0xE5DFD8D1}));
    EXPECT_THAT(std::span(update).first(6),
        ElementsAre(4'000'000, 0, 0, 0x0032000A, 0x00960064, 0x02000000));

    sequence.rateMethod = ERateMethod::Average;
    sequence.accuracy = 15;
    sequence.convergence = 300;
    sequence.maxFrameSize = 5000;
    sequence.referenceDistance = 0;
    EXPECT_THAT(Start().Constants(0, 9),
        ElementsAre(5000, 4'000'000, 8'000'000, 4'000'000, 4'000'000, 0, 3000, 100, 0x240));
    EXPECT_THAT(Run(30).Constants(3, 2), ElementsAre(100 << 16 | 20, 300 << 16 | 200));
    const SKernelRun average = Run(30);
    EXPECT_THAT(
        std::span(average.constants).subspan(46, 6), ElementsAre(70, 87, 98, 101, 112, 130));
    sequence.accuracy = 90;
    Start();
    const SKernelRun poor = Run(30);
    EXPECT_THAT(std::span(poor.constants).subspan(46, 6), ElementsAre(0, 25, 91, 109, 175, 255));
}

TEST_P(RateControl, TakesFromTheVuiOnlyWhatIsUsable) {
    sequence.rateMethod = ERateMethod::Constant;
    sequence.hasVui = true;
    SAvcVuiParameters vui{};
    vui.hasTiming = true;
    vui.timeScale = vui.unitsInTick = 1;
    const auto get = [&] {
        const SWords words = Start({{EEncodeBuffer::Display, vui}}).Constants();
        return SWords{words[3], words[IsVorn6() ? 5 : 6], words[IsVorn6() ? 6 : 7]};
    };
    EXPECT_THAT(get(), ElementsAre(4'000'000, 3000, 100));
    vui.hasNalHrd = true;
    vui.bitRateScale = 1;
    vui.bitRatesMinusOne[0] = 9999;
    vui.timeScale = 60000;
    vui.unitsInTick = 1001;
    EXPECT_THAT(get(), ElementsAre(1'280'000, 30000, 1001));
}

TEST_P(RateControl, CountsTheBitsThatThePicturesSoFarMayHave) {
    if (IsVorn6())
        GTEST_SKIP() << "its kernels count";
    sequence.targetKbps = 3000;
    sequence.initialFullness = 850'000;
    sequence.bufferSize = 1'000'000;
    Start();
    const auto next = [&] {
        Encode(predicted);
        return std::pair(Run(30).Constants()[0], int(Run(30).constants[20]));
    };
    EXPECT_EQ(next(), std::pair(950'000u, 0));
    kernel.FailCallback(4, sim::ECallback::Render);
    EXPECT_LT(EncodeAvc(predicted), 0);
    EXPECT_EQ(next(), std::pair(50'000u, 1));
    EXPECT_EQ(next(), std::pair(150'000u, 0));
}

} // namespace
