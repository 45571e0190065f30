/*
 * Computes the numbers that the rate control kernels work with, from the sequence's settings, the
 * stream's VUI and the picture at hand. GetStreamRates settles rates and timing first, and
 * constant blocks with fixed layouts then take them up. Generation 6 gets its two blocks straight
 * from the picture. The later path adapts the rates to the method, and carries a running fullness
 * from picture to picture through the caller's variable. The tables for the update's surface are
 * put together separately and share the choice of skip costs with generation 6.
 */
#include "media/encode/avc/rate_control/rate_constants.h"

#include <algorithm>
#include <cmath>

#include "media/encode/avc/kernels/cost_tables.h"
#include "media/encode/avc/level_limits.h"
#include "media/encode/avc/rate_control/rate_tables.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;
using V6HDL::Word;
using enum ERateMethod;

// The constants for the start begin with these on all generations.
constexpr Word<> kInitialFullness{1};
constexpr Word<> kBufferSize{2};
constexpr Word<> kTargetRate{3};
constexpr Word<> kMaxRate{4};

// Sizes are in bits, rates in bits a second. There are `pictures` in so many `seconds`.
struct SStreamRates {
    uint32_t initialFullness;
    uint32_t bufferSize;
    uint32_t target;
    uint32_t max;
    // Only the ratio of these two counts, as the seconds may be clock units: 30000 pictures in
    // 1001 are 29.97 a second.
    uint32_t pictures;
    uint32_t seconds;

    void PutInto(ConstantBlock<24>& constants) const {
        constants.Set(kInitialFullness, initialFullness);
        constants.Set(kBufferSize, bufferSize);
        constants.Set(kTargetRate, target);
        constants.Set(kMaxRate, max);
    }
};

// The rates that the stream itself announces come before the sequence's numbers, where they are
// usable.
SStreamRates GetStreamRates(const SAvcKernelPicture& picture, bool countsFields) {
    const SAvcSequenceParameters& sequence = picture.sequence;
    // The frame rate is kept in hundredths, so 2997 frames in 100 seconds need no fraction. Where
    // fields are counted, there are twice as many pictures in the same time.
    SStreamRates rates{sequence.initialFullness, sequence.bufferSize, sequence.targetKbps * 1000u,
        sequence.maxKbps * 1000u, sequence.framesPer100Seconds * (countsFields ? 2u : 1u), 100};
    const SAvcVuiParameters* vui = sequence.hasVui ? picture.encoded.vui : nullptr;
    if (vui && (vui->hasNalHrd || vui->hasVclHrd)) {
        // The standard's formula is the value plus 1, times 2 to the power of the scale plus 6:
        // 15624 with a scale of 0 gives 15625 * 64 = 1,000,000 bits a second. It is computed in 64
        // bits, since large values would overflow 32 before they are capped.
        const uint64_t rate = (vui->bitRatesMinusOne[0] + uint64_t{1})
                              << (vui->bitRateScale % 16 + 6);
        rates.max = std::min<uint64_t>(rate, UINT32_MAX);
        // A constant rate has no room between target and maximum, so the target must follow the
        // announced rate.
        if (sequence.rateMethod == Constant)
            rates.target = rates.max;
    }
    // The time scale counts two ticks for a frame, one for each field: 50 with one unit in a tick
    // means 25 frames or 50 fields a second. A scale of 1 would be halved to 0 pictures, by which
    // others divide later.
    if (vui && vui->hasTiming && vui->timeScale >= 2 && vui->unitsInTick != 0) {
        rates.pictures = vui->timeScale / (countsFields ? 1 : 2);
        rates.seconds = vui->unitsInTick;
    }
    return rates;
}

const SSkipCosts& GetRateSkipCosts(const SAvcKernelPicture& picture) {
    ESkipCosts kind = ESkipCosts::OfPicture;
    if (picture.choosesMacroblockQp) {
        kind = picture.parameters.isWeighted ? ESkipCosts::OfMacroblocksVariant
                                             : ESkipCosts::OfMacroblocks;
    }
    return GetSkipCosts(picture.caps.IsVorn6(), picture.type, kind);
}

// ---- Generation 6

struct Vorn6StartConstants : ConstantBlock<24> {
    static constexpr Flag kIsConstantRate{0, 0};
    static constexpr Flag kIsField{0, 1};
    // Words are counted in units of 32 bits, but HalfAt and ByteAt take offsets in bytes: the
    // seconds in word 6 end at byte 28, where the width begins.
    static constexpr Word<> kPictures{5};
    static constexpr Word<> kSeconds{6};
    static constexpr Field<> kWidth = HalfAt(28);
    static constexpr Field<> kHeight = HalfAt(30);
    // Twelve bytes, which end just where the GOP length begins.
    static constexpr uint32_t kSizeThresholds = 32;
    static constexpr Field<> kGopLength = HalfAt(44);
    static constexpr Field<> kBPicturesInRow = HalfAt(46);
    static constexpr uint32_t kDeviationThresholds = 64;

    // Here the fields are counted as pictures of their own, so the picture rate is doubled for
    // them, in step with the field flag.
    explicit Vorn6StartConstants(const SAvcKernelPicture& picture) {
        const bool isConstant = picture.sequence.rateMethod == Constant;
        const SStreamRates rates = GetStreamRates(picture, picture.common.IsField());
        rates.PutInto(*this);
        Set(kIsConstantRate, isConstant);
        Set(kIsField, picture.common.IsField());
        Set(kPictures, rates.pictures);
        Set(kSeconds, rates.seconds);
        Set(kWidth, picture.frame.GetWidth());
        Set(kHeight, picture.frame.GetHeight());
        Set(kGopLength, picture.sequence.gopLength);
        // A distance of 3 means two B pictures in a row. A distance of 0 is taken as 1, since 0
        // less 1 would wrap to a huge count.
        Set(kBPicturesInRow, std::max<uint32_t>(picture.sequence.referenceDistance, 1) - 1);
        // For a constant rate no threshold of the deviation lies farther from 0 than for the
        // others, so the control reacts sooner: the first is -40 instead of -45.
        if (isConstant) {
            SetBytes(kSizeThresholds, {30, 60, 80, 115, 25, 60, 80, 110, 30, 50, 70, 105});
            SetBytes(kDeviationThresholds, {-40, -29, -15, -10, 10, 15, 28, 40, -45, -35, -25, -15,
                                               40, 50, 75, 90, -40, -25, -14, -8, 8, 15, 25, 40});
        } else {
            SetBytes(kSizeThresholds, {30, 60, 90, 125, 25, 70, 90, 120, 30, 50, 80, 105});
            SetBytes(kDeviationThresholds, {-45, -33, -23, -15, 15, 23, 35, 45, -45, -35, -25, -15,
                                               40, 50, 75, 90, -40, -30, -17, -10, 10, 20, 33, 45});
        }
    }
};

struct Vorn6UpdateConstants : ConstantBlock<192> {
    static constexpr Flag kIsOn{0, 0};
    static constexpr Flag kResets{0, 1};
    static constexpr Flag kUsesHme{0, 2};
    static constexpr Flag kIsConstantRate{0, 3};
    static constexpr Field<> kPassCount = ByteAt(1);
    static constexpr Field<> kType = ByteAt(2);
    static constexpr uint32_t kChromaQpOffsets = 153;
    // The next three tables have a byte for each half of the QP.
    static constexpr uint32_t kSkipCosts = 192;
    static constexpr uint32_t kEarlyEndThresholds = 320;
    static constexpr uint32_t kHmeEarlyEndThresholds = 640;
    static constexpr uint32_t kTail = 736;

    explicit Vorn6UpdateConstants(const SAvcKernelPicture& picture) {
        SSkipCosts thresholds;
        thresholds.fill(0xAF);
        // The head must go in before the flags and fields, which lie within its first word and
        // would otherwise be overwritten.
        SetBytes(0, RateTables::kVorn6UpdateHead);
        SetBytes(kTail, RateTables::kVorn6UpdateTail);
        Set(kIsOn, true);
        Set(kResets, picture.encoded.resetsRateControl);
        Set(kUsesHme, picture.usesHme);
        Set(kIsConstantRate, picture.sequence.rateMethod == Constant);
        Set(kPassCount, 4);
        Set(kType, uint32_t(picture.type) - 1);
        SetBytes(kChromaQpOffsets,
            {picture.parameters.chromaQpOffset, picture.parameters.secondChromaQpOffset});
        if (!picture.IsI())
            SetBytes(kSkipCosts, GetRateSkipCosts(picture));
        // Both kinds of search get the same flat thresholds; those for the HME are left alone if
        // it doesn't run.
        SetBytes(kEarlyEndThresholds, thresholds);
        if (picture.usesHme)
            SetBytes(kHmeEarlyEndThresholds, thresholds);
    }
};

// ---- Generations 7 and 7.5

SStreamRates GetVorn7StreamRates(const SAvcKernelPicture& picture) {
    const ERateMethod method = picture.sequence.rateMethod;
    // Frames are counted even if the picture is a field. GetBitsOfPicture halves the share of a
    // field later, so counting fields here would halve it twice.
    SStreamRates rates = GetStreamRates(picture, false);
    // An average rate gets a buffer of two seconds that starts half full: 5,000,000 bits a second
    // give a size of 10,000,000 and a fullness of 5,000,000.
    if (method == Average) {
        rates.initialFullness = rates.target;
        rates.bufferSize = 2 * rates.target;
    }
    // From here on `max` is the rate that the pictures' shares are computed from, so for these
    // methods it must be the target. Other methods keep their own maximum.
    if (method == Constant || method == Variable || method == Average)
        rates.max = rates.target;
    return rates;
}

// At 3,000,000 bits a second and 3000 pictures in 100 seconds, a frame gets 100,000 bits and a
// field 50,000. Floating point keeps the fraction, which would add up over a long stream. The
// number of pictures must not be 0.
double GetBitsOfPicture(const SAvcKernelPicture& picture, const SStreamRates& rates) {
    return double(rates.max) * rates.seconds / rates.pictures / (picture.common.IsField() ? 2 : 1);
}

// The largest frame in bytes, as the level's least compression ratio allows.
uint32_t CodecHal_AvcMaxFrameSize(const SAvcKernelPicture& picture, const SStreamRates& rates) {
    constexpr double kMostFramesInSecond = 172;
    const uint32_t level = picture.sequence.level;
    const double perSecond = CodecHal_AvcLevelMaxMbps(level);
    // A macroblock of 4:2:0 has 384 bytes. Levels 3.1 to 4 must compress it at least to a quarter,
    // the others here to a half.
    const double macroblockSize = level >= 31 && level <= 40 ? 96 : 192;
    const double ofFirst =
        std::max<double>(picture.grid.GetCount(), perSecond / kMostFramesInSecond);
    const double ofOthers = rates.seconds * perSecond / rates.pictures;
    // The stricter of the two limits holds for each picture. For 8160 macroblocks, a level of
    // 245,760 a second and 30 pictures a second, the limits are 8160 and 8192; at 96 bytes the
    // smaller gives 783,360. A limit of 0 in the sequence means that it sets none.
    const uint32_t size = std::min(ofFirst, ofOthers) * macroblockSize;
    return picture.sequence.maxFrameSize ? std::min(size, picture.sequence.maxFrameSize) : size;
}

struct Vorn7StartConstants : ConstantBlock<24> {
    static constexpr Word<> kMaxFrameSize{0};
    static constexpr Word<> kPictures{6};
    static constexpr Word<> kSeconds{7};
    static constexpr Flag kIsConstantRate{8, 4};
    static constexpr Flag kIsVariableRate{8, 5};
    static constexpr Flag kIsAverageRate{8, 6};
    static constexpr Flag kIsField{8, 8};
    static constexpr Flag kIsOn{8, 9};
    // The flags take the low half of word 8, which begins at byte 32, and this count takes its
    // high half.
    static constexpr Field<> kPPicturesInGop = HalfAt(34);
    static constexpr Field<> kBPicturesInGop = HalfAt(36);
    static constexpr Field<> kWidth = HalfAt(38);
    static constexpr Field<> kHeight = HalfAt(40);
    static constexpr Field<> kAccuracy = HalfAt(42);
    static constexpr Field<> kConvergence = HalfAt(44);
    static constexpr Field<> kLeastQp = HalfAt(46);
    static constexpr Field<> kGreatestQp = HalfAt(48);
    static constexpr Field<> kSliceCount = HalfAt(50);
    static constexpr uint32_t kSizeThresholds = 52;
    static constexpr uint32_t kDeviationThresholds = 64;

    // Expects rates that GetVorn7StreamRates has adapted, not those of the stream itself.
    Vorn7StartConstants(const SAvcKernelPicture& picture, const SStreamRates& rates) {
        const SAvcSequenceParameters& sequence = picture.sequence;
        const uint32_t distance = sequence.referenceDistance;
        const uint32_t anchors = distance ? sequence.gopLength / distance : 0;
        rates.PutInto(*this);
        Set(kMaxFrameSize, CodecHal_AvcMaxFrameSize(picture, rates));
        Set(kPictures, rates.pictures);
        Set(kSeconds, rates.seconds);
        Set(kIsConstantRate, sequence.rateMethod == Constant);
        Set(kIsVariableRate, sequence.rateMethod == Variable);
        Set(kIsAverageRate, sequence.rateMethod == Average);
        Set(kIsField, picture.common.IsField());
        Set(kIsOn, true);
        Set(kPPicturesInGop, anchors);
        Set(kBPicturesInGop, (distance - 1) * anchors);
        Set(kWidth, picture.frame.GetWidth());
        Set(kHeight, picture.frame.GetHeight());
        Set(kAccuracy, sequence.accuracy);
        Set(kConvergence, sequence.convergence);
        Set(kLeastQp, 1);
        Set(kGreatestQp, kMaxAvcQp);
        Set(kSliceCount, picture.encoded.slices.size());
        SetBytes(kSizeThresholds, {30, 50, 70, 120, 25, 50, 70, 120, 30, 50, 90, 115});
        // The share is 1 if the buffer holds 30 pictures: 200,000 bits a picture against a buffer
        // of 6,000,000. A larger share means a smaller buffer.
        SetDeviationThresholds(GetBitsOfPicture(picture, rates) / (rates.bufferSize / 30.0));
    }

    // The fewer pictures the buffer holds, the closer the thresholds lie to 0.
    void SetDeviationThresholds(double shareOfBuffer) {
        struct SThreshold {
            double scale;
            double base;
        };
        // clang-format off
        constexpr SThreshold kThresholds[] = {
            {-50, .9}, {-50, .66}, {-50, .46}, {-50, .3}, {50, .3},  {50, .46}, {50, .7},   {50, .9},
            {-50, .9}, {-50, .7},  {-50, .5},  {-50, .3}, {100, .4}, {100, .5}, {100, .75}, {100, .9},
            {-50, .8}, {-50, .6},  {-50, .34}, {-50, .2}, {50, .2},  {50, .4},  {50, .66},  {50, .9},
        };
        // clang-format on
        const double exponent = std::clamp(shareOfBuffer, 0.1, 3.5);
        // The limits on the exponent keep extreme buffers from pushing the thresholds out to their
        // full scale or flattening them all to 0.
        uint32_t offset = kDeviationThresholds;
        // As the bases are below 1, a larger exponent pulls each threshold towards 0, and the
        // conversion cuts off the fraction. The first one is -45 for an exponent of 1, but -34 for
        // 3.5.
        for (const auto& [scale, base] : kThresholds)
            Set(ByteAt(offset++), int32_t(scale * std::pow(base, exponent)));
    }
};

struct Vorn7UpdateConstants : ConstantBlock<192> {
    static constexpr Word<> kFullness{0};
    static constexpr uint32_t kAdjustmentFrames = 12;
    static constexpr Field<> kHasWrapped = ByteAt(20);
    static constexpr Field<> kStructure = ByteAt(21);
    static constexpr Field<> kType = ByteAt(23);
    static constexpr uint32_t kRateRatios = 46;

    explicit Vorn7UpdateConstants(const SAvcKernelPicture& picture) {
        constexpr uint32_t kDefaults[] = {0, 0, 0, 0x0032000A, 0x00960064, 0, 0, 0, 0x02030101,
            0x05052801, 0x12070103, 0x4B282519, 0xA07D6761, 0x00FFFEFD, 0x00030201};
        SetWords(0, kDefaults);
        // A frame is 0, a top field 1 and a bottom field 3.
        Set(kStructure, !picture.common.IsField() ? 0 : picture.common.IsBottomField() ? 3 : 1);
        Set(kType, picture.IsI() ? 2 : picture.IsB());
        if (picture.sequence.rateMethod == Average)
            SetForAverageRate(picture.sequence);
    }

    // The defaults are those of a convergence of 150 and an accuracy of 30. The ratios must rise,
    // and the ratios of a poor accuracy don't all fit into their bytes.
    void SetForAverageRate(const SAvcSequenceParameters& sequence) {
        uint32_t offset = kAdjustmentFrames;
        // The steps scale with the convergence: 90 gives 6, 30, 60 and 90 frames.
        for (const uint32_t frames : {10, 50, 100, 150}) {
            Set(HalfAt(offset), sequence.convergence * frames / 150);
            offset += sizeof(uint16_t);
        }
        offset = kRateRatios;
        // An accuracy of 30 gives 40, 75, 97, 103, 125 and 160. With 90 the outer ones would be
        // -80 and 280, so they are held at 0 and 255. The percentages must stay in rising order
        // for the ratios to rise.
        for (const double percent : {-60, -25, -3, 3, 25, 60}) {
            const double ratio = 100 + sequence.accuracy / 30.0 * percent;
            Set(ByteAt(offset++), uint32_t(std::clamp(ratio, 0.0, 255.0)));
        }
    }
};

} // namespace

SRateConstants FillVorn6BrcCurbe(const SAvcKernelPicture& picture) {
    return {Vorn6StartConstants(picture), Vorn6UpdateConstants(picture)};
}

SRateConstants FillBrcCurbe(const SAvcKernelPicture& picture, bool starts, double& fullness) {
    const SStreamRates rates = GetVorn7StreamRates(picture);
    if (starts)
        fullness = rates.initialFullness;
    Vorn7UpdateConstants update(picture);
    // At most one buffer is taken off for each picture, and the kernel is told so that it can
    // follow the jump: 10,100,000 bits with a buffer of 10,000,000 become 100,000.
    if (rates.bufferSize < fullness) {
        fullness -= rates.bufferSize;
        update.Set(update.kHasWrapped, 1);
    }
    // The kernel gets the fullness before this picture's share is added. The cap is needed because
    // converting a larger double to 32 bits is undefined.
    update.Set(update.kFullness, uint32_t(std::min<double>(fullness, UINT32_MAX)));
    fullness += GetBitsOfPicture(picture, rates);
    return {Vorn7StartConstants(picture, rates), update};
}

SRateTables CodecHal_AvcFillBrcConstantData(const SAvcKernelPicture& picture) {
    SRateTables tables{};
    // The parts follow each other without gaps, so their order and sizes are the layout that the
    // kernel reads, and together they must fit into the array.
    auto next = std::ranges::copy(RateTables::kStepsBySize, tables.begin()).out;
    for (uint32_t type = 0; type < 3; ++type)
        next = std::ranges::copy(RateTables::kStepsByDistortion, next).out;
    if (!picture.IsI())
        std::ranges::copy(GetRateSkipCosts(picture), next);
    return tables;
}

} // namespace Media
