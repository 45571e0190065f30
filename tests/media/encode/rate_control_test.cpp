// The kernels of the AVC encoder's rate control.

#include "avc_kernel_test.h"

namespace {

using namespace Media;
using namespace AvcKernel;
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
        return Run(kRateStart);
    }

    const SAvcRequest intra{I, 0, 0, 0};
    const SAvcRequest predicted{P, 1, 1, 3, {0}};
};
ON_EACH_GENERATION(RateControl);

TEST_P(RateControl, StartsOnceAndUpdatesBeforeEachPicture) {
    sequence.resetsRateControl = true;
    OpenAvc(kFull);
    EXPECT_EQ(Encode(intra),
        (IsVorn6() ? SWords{kScaleFrame, kRateStart, kCopyHeap, kRateUpdate, kIFrame}
                   : SWords{kScaleFrame, kRateStart, kIntraPass, kCopyHeap, kRateUpdate, kIFrame}));
    EXPECT_EQ(Stages(),
        (IsVorn6() ? SWords{1, 3, 3, 0, 4, 4, 4, 4, 4} : SWords{1, 3, 3, 3, 0, 4, 4, 4, 4, 4}));
    EXPECT_THAT(
        Encode(predicted), ElementsAre(kScaleFrame, kMotionOfP, kCopyHeap, kRateUpdate, kPFrame));
    EXPECT_THAT(Encode({B, 2, 2, 1, {0}, {1}}),
        ElementsAre(kScaleFrame, kMotionOfB, kCopyHeap, kRateUpdate, kBFrame));

    EXPECT_EQ(Encode(intra),
        (IsVorn6() ? SWords{kScaleFrame, kCopyHeap, kRateUpdate, kIFrame}
                   : SWords{kScaleFrame, kRateReset, kIntraPass, kCopyHeap, kRateUpdate, kIFrame}));
    sequence.resetsRateControl = false;
    sequence.width = 48;
    EXPECT_THAT(Encode(intra), testing::Contains(kRateStart)) << "another size starts anew";
}

TEST_P(RateControl, HasKernelsForFieldsOnGeneration6) {
    sequence.frameMacroblocksOnly = false;
    OpenAvc(kFull);
    EXPECT_EQ(Encode(Field(intra, false)),
        (IsVorn6()
                ? SWords{kScaleFields, kVorn6FieldRateStart, kCopyHeap, kVorn6FieldRateUpdate,
                      kIField}
                : SWords{kScaleFields, kRateStart, kIntraPass, kCopyHeap, kRateUpdate, kIField}));
    if (IsVorn6()) {
        EXPECT_EQ(Run(kVorn6FieldRateStart).Constants()[5], 6000u);
    }
}

TEST_P(RateControl, HandsItsCopyOfTheHeapToTheMacroblockKernel) {
    OpenAvc(kFull);
    Encode(intra);
    Encode(predicted);
    const SKernelRun copy = Run(kCopyHeap), update = Run(kRateUpdate);
    EXPECT_EQ(copy.surfaces.at(0).memory.data(), update.heap.data());
    EXPECT_EQ(copy.surfaces.at(1).memory.data(), Run(kPFrame).heap.data());
    EXPECT_NE(update.heap.data(), Run(kPFrame).heap.data());
    EXPECT_EQ(Run(kMotionOfP).heap.data(), update.heap.data());
    EXPECT_EQ(copy.objects.size(), IsVorn6() ? 15u : IsVorn7_5() ? 9u : 8u);
    EXPECT_THAT(copy.objects.at(IsVorn6() ? 14 : 7),
        ElementsAre(IsVorn6() ? 336 << 16 | 24 : 168 << 16 | 12));
    std::vector<uint8_t> constants = Run(kPFrame).constants;
    --constants[kChangedByte];
    EXPECT_THAT(constants, ElementsAreArray(update.heap.subspan(11520, constants.size())));

    EXPECT_EQ(update.Address(4), copy.Address(0) + 11520);
    EXPECT_EQ(update.Address(5), copy.Address(1) + 11520);
    EXPECT_EQ(update.Address(3), Commands("JumpToBatch").at(0)[1] & ~3u);
    if (IsVorn6()) {
        EXPECT_EQ(update.Address(7), copy.Address(1) + 11712);
        return;
    }
    EXPECT_EQ(update.Address(6), Run(kMotionOfP).Address(IsVorn7_5() ? 6 : 9));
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
    EXPECT_THAT(Encode(intra),
        ElementsAre(kScaleFrame, kRateStart, kIntraPass, kCopyHeap, kRateUpdate, kIFrame));
    const SKernelRun pass = Run(kIntraPass);
    EXPECT_EQ(pass.Address(3), Run(kScaleFrame).Address(24));
    EXPECT_EQ(pass.Address(IsVorn7_5() ? 12 : 14), Run(kRateUpdate).Address(6));
    EXPECT_EQ(pass.objects.size(), 5u);
    EXPECT_EQ(pass.constants[18], IsVorn7_5() ? 20 : 5);
    EXPECT_EQ(Run(kIFrame).constants[18], 20);
    EXPECT_THAT(Encode(predicted), ElementsAre(kCopyHeap, kRateUpdate, kPFrame));
}

TEST_P(RateControl, IsToldOfTheStream) {
    const SWords start = Start().Constants();
    const SWords update = Run(kRateUpdate).Constants();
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
    EXPECT_THAT(Run(kRateUpdate).Constants(3, 2), ElementsAre(100 << 16 | 20, 300 << 16 | 200));
    const SKernelRun average = Run(kRateUpdate);
    EXPECT_THAT(
        std::span(average.constants).subspan(46, 6), ElementsAre(70, 87, 98, 101, 112, 130));
    sequence.accuracy = 90;
    Start();
    const SKernelRun poor = Run(kRateUpdate);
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
        return std::pair(Run(kRateUpdate).Constants()[0], int(Run(kRateUpdate).constants[20]));
    };
    EXPECT_EQ(next(), std::pair(950'000u, 0));
    kernel.FailCallback(4, sim::ECallback::Render);
    EXPECT_LT(EncodeAvc(predicted), 0);
    EXPECT_EQ(next(), std::pair(50'000u, 1));
    EXPECT_EQ(next(), std::pair(150'000u, 0));
}

} // namespace
