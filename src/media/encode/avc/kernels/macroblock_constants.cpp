#include "media/encode/avc/kernels/macroblock_constants.h"

#include "commands/memory_commands.h"
#include "media/encode/avc/kernels/cost_tables.h"
#include "media/encode/avc/level_limits.h"
#include "media/encode/kernels/scaling.h"
#include "media/encode/kernels/untuned_tables.h"

namespace Media {

namespace {

using V6HDL::Field;
using V6HDL::Flag;
using V6HDL::Word;
using enum ESearchMode;

// Fields of the word that says how a search goes. With the reduced pictures' vectors a second such
// word follows.
struct SSearchFlags {
    constexpr explicit SSearchFlags(uint32_t word)
        : triesSkip(word, 0), isAdaptive(word, 1), endsEarly(word, 3), refines(word, 4),
          transform8x8(word, 7) {}

    Flag triesSkip, isAdaptive, endsEarly, refines, transform8x8;
};

// The constants that all generations have at the same place.
struct SharedConstants : SMacroblockConstants {
    static constexpr SSearchFlags kSearch{0};
    static constexpr Field<> kMostVectors{1, 5, 0};
    static constexpr Field<> kBiWeight{1, 21, 16};
    static constexpr Field<> kPathLength = ByteAt(8);
    static constexpr Field<> kSliceRowsMinusOne = ByteAt(16);
    static constexpr Field<> kRowsMinusOne = ByteAt(17);
    static constexpr Field<> kColumns = ByteAt(18);
    static constexpr Flag kForwardIsBottom{4, 24};
    static constexpr Flag kBackwardIsBottom{4, 25};
    static constexpr Flag kConstrainedIntra{4, 26};
    static constexpr Flag kIsBottomField{4, 27};
    static constexpr Flag kUsesHme{4, 28};
    static constexpr Field<> kType{4, 30, 29};
    static constexpr Field<> kExcludedIntraSizes{7, 4, 0};
    static constexpr Flag kSkipsWithZeroVector{7, 5};
    static constexpr Flag kSkipsWithoutModeCost{7, 6};

    static constexpr uint32_t kIntra8x8 = 2;

    void Describe(const SAvcKernelPicture& picture, SBlockGrid grid) {
        const bool transform8x8 = picture.parameters.transform8x8;
        Set(kSearch.transform8x8, transform8x8);
        if (!picture.IsI())
            Set(kMostVectors, CodecHal_AvcGetMaxMvsPer2Mb(picture.sequence.level) / 2);
        if (picture.IsB())
            Set(kBiWeight, picture.GetBiWeight());
        Set(kSliceRowsMinusOne, picture.encoded.sliceRows - 1);
        Set(kRowsMinusOne, grid.rows - 1);
        Set(kColumns, grid.columns);
        Set(kForwardIsBottom, picture.GetReference(0).isBottomField);
        Set(kBackwardIsBottom, picture.GetReference(1).isBottomField);
        Set(kConstrainedIntra, picture.parameters.constrainedIntra);
        Set(kIsBottomField, picture.common.IsBottomField());
        Set(kUsesHme, picture.usesHme);
        Set(kType, uint32_t(picture.type) - 1);
        Set(kExcludedIntraSizes, transform8x8 ? 0 : kIntra8x8);
        Set(kSkipsWithZeroVector, picture.IsP());
        Set(kSkipsWithoutModeCost, picture.IsP());
    }

    // Writes the QPs of the three planes, then the greatest that a macroblock may have.
    void SetQps(uint32_t offset, const SAvcKernelPicture& picture) {
        const SAvcPictureParameters& parameters = picture.parameters;
        SetBytes(
            offset, std::array{picture.qp, GetAvcChromaQp(picture.qp, parameters.chromaQpOffset),
                        GetAvcChromaQp(picture.qp, parameters.secondChromaQpOffset), 0xFFu});
    }
};

// The constants of generations 6 and 7. Each step may take back what a step before it has set.
class CVorn6Constants : public SharedConstants {
public:
    CVorn6Constants(const SAvcKernelPicture& picture, SBlockGrid grid) : picture_(picture) {
        Describe(picture, grid);
        SetPicture();
        if (!picture.IsI())
            SetInterSearch();
        if (picture.hasGenericKernels)
            SetForGenericKernels();
        SetMode();
        if (picture.usesHme)
            SetSecondSearch();
        Set(kHasSecondSearchState, true);
        Set(kSecondSearchThreshold, 36);
    }

private:
    static constexpr Field<> kSkipThreshold = ByteAt(5);
    static constexpr Flag kIsGeneric{1, 29};
    static constexpr Flag kRefinesQp{1, 31};
    static constexpr Field<> kLongestPath = ByteAt(9);
    static constexpr Field<> kEarlyEndThresholds{3, 23, 8};
    static constexpr Word<> kLowerQps{5};
    static constexpr Word<> kHigherQps{6};
    static constexpr Word<> kBatchEnd{8};
    static constexpr Field<> kReadsFields{9, 7, 6};
    static constexpr Field<> kSearchedWindows{9, 10, 8};
    static constexpr Field<> kSubpixelMode{9, 13, 12};
    static constexpr Flag kSkipsBothWays{9, 14};
    static constexpr Flag kChoosesQp{9, 19};
    static constexpr Field<> kInterMeasure{9, 21, 20};
    static constexpr Field<> kIntraMeasure{9, 23, 22};
    static constexpr Field<> kExcludedPartitions{9, 30, 24};
    static constexpr uint32_t kWindow = 42;
    static constexpr uint32_t kQps = 44;
    static constexpr Field<> kVerticalRange = HalfAt(48);
    static constexpr Field<> kDistScaleFactor = HalfAt(50);
    static constexpr Field<> kSizeLimit = HalfAt(54);
    static constexpr SSearchFlags kSecondSearch{14};
    static constexpr Field<> kSecondPathLength = ByteAt(60);
    static constexpr Field<> kSecondLongestPath = ByteAt(61);
    static constexpr Field<> kCombinedLength = ByteAt(65);
    static constexpr uint32_t kSecondWindow = 66;
    static constexpr Field<> kSecondSearchThreshold = ByteAt(70);
    static constexpr Flag kHasSecondSearchState{17, 24};
    static constexpr Field<> kCombination{17, 31, 30};

    static constexpr uint32_t kTransformedDifferences = 2;
    // A bit of the target usage.
    static constexpr uint32_t kOnlyLargePartitions = 0x80;

    void SetWindow(uint32_t offset) {
        if (picture_.mode == Fast)
            SetBytes(offset, {24, 24});
        else if (picture_.IsP())
            SetBytes(offset, {48, 40});
        else if (picture_.IsB())
            SetBytes(offset, {32, 32});
    }

    void SetPicture() {
        for (const Flag flag : {kSearch.triesSkip, kSearch.isAdaptive, kSearch.endsEarly})
            Set(flag, true);
        Set(kRefinesQp, picture_.choosesMacroblockQp && picture_.mode == Thorough);
        Set(kLowerQps, 0x00FFFEFD);
        Set(kHigherQps, 0x04030201);
        Set(kBatchEnd, V6HDL::EndBatch::kHeader);
        Set(kReadsFields, picture_.common.IsField() ? 3 : 0);
        Set(kChoosesQp, picture_.choosesMacroblockQp);
        Set(kInterMeasure, kTransformedDifferences);
        Set(kIntraMeasure, kTransformedDifferences);
        if (picture_.sequence.targetUsage & kOnlyLargePartitions)
            Set(kExcludedPartitions, 0x70);
        SetWindow(kWindow);
        SetQps(kQps, picture_);
        Set(kSizeLimit, 0xFFFF);
    }

    void SetInterSearch() {
        ESkipCosts costs = ESkipCosts::OfPicture;
        if (picture_.choosesMacroblockQp) {
            costs = picture_.parameters.transform8x8 ? ESkipCosts::OfMacroblocksVariant
                                                     : ESkipCosts::OfMacroblocks;
        }
        Set(kSkipThreshold,
            GetSkipCosts(picture_.caps.IsVorn6(), picture_.type, costs)[picture_.qp / 2]);
        Set(kLongestPath, 57);
        Set(kEarlyEndThresholds, 0xAFAF);
        Set(kSubpixelMode, 3);
        Set(kVerticalRange, picture_.GetVerticalRange());
        if (!picture_.IsB())
            return;
        Set(kSearchedWindows, 7);
        Set(kSkipsBothWays, true);
        Set(kInterMeasure, picture_.common.IsField() ? 0 : kTransformedDifferences);
        Set(kDistScaleFactor, picture_.GetDistScaleFactor());
    }

    void SetForGenericKernels() {
        Set(kIsGeneric, true);
        Set(kSearch.isAdaptive, false);
        Set(kSkipsWithZeroVector, !picture_.IsB());
        if (picture_.IsB())
            Set(kLongestPath, 63);
    }

    void SetMode() {
        Set(kPathLength, picture_.mode == Fast ? 4 : 57);
        if (picture_.mode != Normal)
            Set(kSearch.isAdaptive, false);
        if (picture_.mode == Fast)
            Set(kSearch.endsEarly, false);
    }

    // The second search goes around the vectors of the reduced pictures.
    void SetSecondSearch() {
        const ESearchMode mode = picture_.mode;
        Set(kSecondSearch.isAdaptive, mode == Normal);
        Set(kSecondSearch.endsEarly, mode != Fast);
        Set(kSecondSearch.refines, mode != Thorough);
        Set(kSecondSearch.transform8x8, picture_.parameters.transform8x8);
        Set(kSecondPathLength, mode == Normal ? 9 : mode == Fast ? 4 : 65);
        Set(kSecondLongestPath, 57);
        Set(kCombinedLength, mode == Thorough ? 4 : mode == Normal && picture_.IsP() ? 16 : 8);
        SetWindow(kSecondWindow);
        Set(kCombination, mode == Normal ? 1 : 2);
        if (mode == Normal)
            Set(kPathLength, 16);
        if (picture_.hasGenericKernels) {
            Set(kSecondPathLength, 63);
            Set(kSecondLongestPath, 63);
        }
    }

    const SAvcKernelPicture& picture_;
};

// The constants of generation 7.5, which have the costs and the search path among them.
class CVorn7_5Constants : public SharedConstants {
public:
    explicit CVorn7_5Constants(const SAvcKernelPicture& picture) : picture_(picture) {
        SetWords(0, kFirstWords);
        SetWords(kModeCostsWord, GetModeCosts(picture.type));
        SetQps(kQps, picture);
        SetWords(kPathWord, GetSearchPath(picture.mode == Thorough));
        SetWords(kLastWordsWord, kLastWords);
        Describe(picture, picture.grid);
        Set(kSecondSearch.transform8x8, picture.parameters.transform8x8);
        Set(kReadsFields, picture.common.IsField() ? 3 : 0);
        Set(kSourceIsBottom, picture.common.IsBottomField());
        Set(kSearch.triesSkip, !picture.IsI());
        Set(kSecondSearch.triesSkip, !picture.IsI());
        if (!picture.IsI())
            SetInterSearch();
        SetMode();
        SetMultiPrediction();
    }

private:
    static constexpr uint32_t kFirstWords[] = {
        0x00000083, 0, 0x00003910, 0x00A83000, 0x10000000, 0x28300000, 0x05000000, 0x00400000};
    static constexpr uint32_t kModeCostsWord = 8;
    static constexpr uint32_t kQps = 52;
    static constexpr uint32_t kPathWord = 16;
    static constexpr uint32_t kLastWordsWord = 32;
    static constexpr uint32_t kLastWords[] = {
        0xE1E10000, 0x00040C24, 0, 0xFFFF00FF, 0x40000000, 0x00000081, 0x00003909, 0x28301000};

    static constexpr Field<> kReadsFields{3, 7, 6};
    static constexpr Field<> kSearchedWindows{3, 10, 8};
    static constexpr Flag kSkipsBothWays{3, 14};
    static constexpr Flag kOnlyForward{3, 18};
    static constexpr uint32_t kWindow = 22;
    static constexpr Flag kSourceIsBottom{7, 19};
    static constexpr Field<> kSkipCentres = ByteAt(31);
    static constexpr Field<> kLambda = HalfAt(128);
    static constexpr Field<> kForwardPredictorLimit = ByteAt(130);
    static constexpr Field<> kBackwardPredictorLimit = ByteAt(131);
    static constexpr Field<> kVerticalRange = HalfAt(136);
    static constexpr Field<> kDistScaleFactor = HalfAt(138);
    static constexpr SSearchFlags kSecondSearch{37};
    static constexpr Field<> kSecondPathLength = ByteAt(152);
    static constexpr Field<> kCombinedLength = ByteAt(157);
    static constexpr uint32_t kSecondWindow = 158;

    void SetInterSearch() {
        Set(kLambda, GetLambda(picture_.type, picture_.qp));
        Set(kVerticalRange, picture_.GetVerticalRange());
        Set(kSkipCentres, picture_.IsP() ? 1 : 0xFF);
        Set(kOnlyForward, picture_.IsP());
        if (picture_.IsP())
            return;
        Set(kSearchedWindows, 7);
        Set(kSkipsBothWays, true);
        SetBytes(kWindow, {32, 32});
        SetBytes(kSecondWindow, {32, 32});
        Set(kDistScaleFactor, picture_.GetDistScaleFactor());
    }

    void SetMode() {
        switch (picture_.mode) {
        case Normal:
            Set(kPathLength, picture_.IsI() || picture_.usesHme ? 16 : 57);
            Set(kCombinedLength, picture_.IsB() ? 8 : 16);
            break;
        case Fast:
            Set(kPathLength, 2);
            Set(kSecondPathLength, 2);
            Set(kCombinedLength, 8);
            break;
        case Thorough:
            Set(kSearch.isAdaptive, false);
            Set(kPathLength, picture_.IsI() ? 65 : 57);
            Set(kSecondPathLength, 65);
            Set(kCombinedLength, 4);
        }
    }

    // The greatest limit switches a reference list's further predictors off.
    void SetMultiPrediction() {
        constexpr uint32_t kOff = 0xFF;
        const uint32_t usage = picture_.sequence.targetUsage;
        const bool isOff =
            !picture_.usesMultiPrediction || picture_.IsI() || (picture_.IsB() && usage == 7);
        if (isOff)
            Set(kForwardPredictorLimit, kOff);
        if (isOff || picture_.IsP() || (usage >= 4 && usage <= 6))
            Set(kBackwardPredictorLimit, kOff);
    }

    const SAvcKernelPicture& picture_;
};

} // namespace

SMacroblockConstants FillMbEncCurbe(const SAvcKernelPicture& picture, bool isIntraPass) {
    if (picture.caps.IsVorn7_5())
        return CVorn7_5Constants(picture);
    return CVorn6Constants(
        picture, isIntraPass ? picture.grid.Reduce(CScaler::kFirstFactor) : picture.grid);
}

} // namespace Media
