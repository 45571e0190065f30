#include "media/decode/codec_layer/vc1_commands.h"

namespace Media {

using namespace V6HDL;

namespace {

enum class EType { I, P, B, Bi, Other };
enum : uint32_t { kTop, kBottom };

bool IsFrame(const SCodecVc1Picture& picture) {
    return picture.structure == EPictureStructure::Frame;
}

// The code of a field picture tells the types of both fields.
EType GetType(const SCodecVc1Picture& picture) {
    using enum EType;
    constexpr EType kOfFrames[8] = {I, P, B, Bi, Other, Other, Other, Other};
    constexpr EType kOfFields[8][2] = {
        {I, I}, {I, P}, {P, I}, {P, P}, {B, B}, {B, Bi}, {Bi, B}, {Bi, Bi}};
    const uint32_t code = picture.layer.pictureType & 7;
    return IsFrame(picture) ? kOfFrames[code]
                            : kOfFields[code][picture.structure == EPictureStructure::BottomField];
}

// With parsed macroblocks the picture type is 1, 2 or 3 for an I, P or B picture.
void DescribeParsedPicture(Vorn6Vc1Picture& state, const SCodecVc1Picture& picture) {
    constexpr uint32_t kTypes[2][8] = {{0, 0, 3, 4}, {0, 0, 1, 2}};
    state.Set(state.kPictureType, kTypes[IsFrame(picture)][picture.layer.pictureType & 7]);
    state.Set(state.kFrameCodingMode,
        IsFrame(picture) ? picture.isInterlacedFrame : 2 + !picture.isTopFieldFirst);
    state.Set(state.kImplicitQuantiser, true);
    state.Set(state.kQuantiserKinds, 1);
}

void DescribeQuantisers(Vorn6Vc1Picture& state, const SCodecVc1Picture& picture, bool isIntra) {
    const SVc1PictureLayer& layer = picture.layer;
    state.Set(state.kQuantiserKinds, layer.quantiserKinds);
    state.Set(state.kQuantiser, layer.quantiser);
    state.Set(state.kImplicitQuantiser, picture.hasImplicitQuantiser);
    if (picture.isAdvancedProfile || !isIntra) {
        state.Set(state.kAlternateQuantiserConfiguration, layer.alternateQuantiserConfiguration);
        state.Set(state.kAlternateQuantiserEdges, layer.alternateQuantiserEdges);
        state.Set(state.kAlternateQuantiser, layer.alternateQuantiser);
    }
}

void DescribeMotion(Vorn6Vc1Picture& state, const SCodecVc1Picture& picture) {
    const SVc1PictureLayer& layer = picture.layer;
    const uint32_t code = layer.pictureType & 7;
    const bool hasTwoReferences = layer.hasTwoReferences || (!IsFrame(picture) && code == 3);
    state.Set(state.kForwardDistance, layer.forwardDistance);
    state.Set(state.kBackwardDistance, layer.backwardDistance);
    state.Set(state.kTwoReferences, hasTwoReferences);
    if (code == 2 && layer.frameCodingMode >= 2 && !hasTwoReferences) {
        bool polarity = layer.wasAnchorTopFieldFirst;
        if (layer.referenceField != picture.isSecondField)
            polarity = layer.referenceField ? !polarity : !picture.isTopFieldFirst;
        state.Set(state.kReferenceFieldPolarity, polarity);
    }
    state.Set(state.kVectorMode, layer.vectorMode);
    state.Set(state.kFastChromaMotion, picture.hasFastChromaMotion);
    state.Set(state.kSwitchesFourVectors, layer.switchesFourVectors);
    state.Set(state.kVectorRange, layer.vectorRange);
    state.Set(state.kDifferentialVectorRange, layer.differentialVectorRange);
    state.Set(state.kScaleFactor, layer.scaleFactor);
    const bool isBottom = picture.structure == EPictureStructure::BottomField;
    state.Set(state.kHasPredictedAnchor,
        code == 3 && layer.anchorCodings[isBottom] == EPictureCoding::Predicted);
}

void DescribeTables(Vorn6Vc1Picture& state, const SCodecVc1Picture& picture, bool isIntra) {
    const SVc1PictureLayer& layer = picture.layer;
    state.Set(state.kBlockPatternTable, layer.blockPatternTable);
    state.Set(state.kDcTable, layer.dcTable);
    state.Set(state.kChromaAcTable, layer.chromaAcTable);
    state.Set(state.kLumaAcTable, isIntra ? layer.lumaAcTable : layer.chromaAcTable);
    state.Set(state.kMacroblockModeTable, layer.macroblockModeTable);
    state.Set(state.kTransformType, picture.hasVariableTransform ? layer.transformType : 1);
    state.Set(state.kVectorPatternTables, layer.vectorPatternTables);
    state.Set(state.kVectorTable, layer.vectorTable);
}

// Fills in how the prediction command compensates the intensity of references. A picture's history
// has two sets of values for each field: set 0 of the first picture that compensated it, set 1 of
// the second.
class CCompensations {
public:
    using enum Vorn6Vc1Prediction::ECompensation;
    using ECompensation = Vorn6Vc1Prediction::ECompensation;

    CCompensations(Vorn6Vc1Prediction& state, const SCodecVc1Picture& picture,
        const SCodecVc1Histories& histories)
        : state_(state), picture_(picture), histories_(histories) {}

    void OfPredictedFrame() {
        SVc1History& forward = histories_.forward;
        if (!picture_.compensatesIntensity) {
            Recall(kForward, kBottom, forward, RecallIf(Once(kTop), kForward, kTop, forward, 0),
                forward.compensations & Once(kBottom));
            return;
        }
        const uint32_t field = forward.compensations & Once(kTop) ? kTop : kBottom;
        const bool isAgain = RecallIf(Once(field), kForwardAgain, field, forward, 0);
        forward.compensations |= isAgain * Twice(field);
        for (const uint32_t each : {kTop, kBottom})
            Apply(each, forward, isAgain, picture_.lumaScale, picture_.lumaShift);
    }

    void OfBidirectionalFrame() {
        SVc1History& forward = histories_.forward;
        const bool isTopAgain = RecallIf(Twice(kTop), kForwardAgain, kTop, forward, 0);
        const bool isBottomAgain = RecallIf(Twice(kBottom), kForwardAgain, kBottom, forward, 0);
        for (const uint32_t field : {kTop, kBottom})
            RecallIf(Once(field), kForward, field, forward, isTopAgain || isBottomAgain);
        if (!RecallIf(Once(kTop), kBackward, kTop, histories_.backward, 0))
            RecallIf(Once(kBottom), kBackward, kBottom, histories_.backward, 0);
    }

    void OfPredictedField() {
        constexpr uint32_t kUnitScale = 32;
        for (const uint32_t field : {kTop, kBottom}) {
            SVc1History& history = IsOwnFirstField(field) ? histories_.current : histories_.forward;
            const uint8_t scale = picture_.lumaScale >> (field == kTop ? 8 : 0);
            const uint8_t shift = picture_.lumaShift >> (field == kTop ? 8 : 0);
            if (picture_.compensatesIntensity && (scale != kUnitScale || shift != 0)) {
                const bool isAgain = RecallIf(Once(field), kForwardAgain, field, history, 0);
                history.compensations |= isAgain * Twice(field);
                Apply(field, history, isAgain, scale, shift);
            } else {
                RecallIf(Once(field), kForward, field, history, 0);
            }
        }
    }

    void OfBidirectionalField() {
        uint32_t set = 0;
        for (const uint32_t field : {kTop, kBottom}) {
            if (IsOwnFirstField(field))
                continue;
            set = RecallIf(Twice(field), kForwardAgain, field, histories_.forward, 0);
            RecallIf(Once(field), kForward, field, histories_.forward, set);
        }
        for (const uint32_t field : {kTop, kBottom})
            RecallIf(Once(field), kBackward, field, histories_.backward, set);
    }

private:
    static uint32_t Once(uint32_t field) { return SVc1History::kTopOnce << 2 * field; }
    static uint32_t Twice(uint32_t field) { return SVc1History::kTopTwice << 2 * field; }
    static uint16_t* ValuesOf(SVc1History& history, uint32_t set, uint32_t field) {
        return &history.compensationValues[6 * set + 3 * field];
    }

    // Whether the reference of that parity lies in the picture's own frame.
    bool IsOwnFirstField(uint32_t field) const {
        return picture_.isSecondField &&
               (picture_.structure == EPictureStructure::BottomField) != field;
    }
    void Recall(
        ECompensation which, uint32_t field, SVc1History& history, uint32_t set, bool isWanted) {
        if (!isWanted)
            return;
        state_.Set(state_.Scale(which, field), ValuesOf(history, set, field)[0]);
        state_.Set(state_.Shift(which, field), ValuesOf(history, set, field)[1]);
        state_.Set(state_.IsCompensated(which, field), true);
    }
    // Recalls a compensation that the history has a mark for. Answers whether there was one.
    bool RecallIf(
        uint32_t mark, ECompensation which, uint32_t field, SVc1History& history, uint32_t set) {
        Recall(which, field, history, set, history.compensations & mark);
        return history.compensations & mark;
    }
    void Apply(uint32_t field, SVc1History& history, uint32_t set, uint16_t scale, uint16_t shift) {
        ValuesOf(history, set, field)[0] = scale;
        ValuesOf(history, set, field)[1] = shift;
        history.compensations |= Once(field);
        Recall(kForward, field, history, set, true);
    }

    Vorn6Vc1Prediction& state_;
    const SCodecVc1Picture& picture_;
    const SCodecVc1Histories& histories_;
};

} // namespace

uint32_t GetVc1IntensityCompensationFlags(
    const SCodecVc1Picture& picture, const SCodecVc1Histories& histories) {
    constexpr uint32_t kForwardFields = 5, kBackwardFields = 10;
    const EType type = GetType(picture);
    if (type != EType::P && type != EType::B)
        return 0;
    return (histories.forward.isProgressive ? picture.isSecondField : kForwardFields) |
           (type == EType::B && !histories.backward.isProgressive ? kBackwardFields : 0);
}

Vorn6Vc1Picture DescribeVc1PictureState(const SCodecVc1Picture& picture, ECodecMode mode) {
    const uint32_t width = (picture.width + 15) / 16;
    const uint32_t height = (picture.height + 15) / 16;
    Vorn6Vc1Picture state;
    state.Set(state.kWidthInMbs, width);
    state.Set(state.kHeightInMbs, IsFrame(picture) ? height : (height + 1) / 2);
    state.Set(state.kIsSecondField, picture.isSecondField);
    state.Set(state.kOverlap, picture.hasOverlap);
    state.Set(state.kLoopFilter, picture.hasLoopFilter);
    if (mode == ECodecMode::Vc1Idct) {
        DescribeParsedPicture(state, picture);
        return state;
    }

    const SVc1PictureLayer& layer = picture.layer;
    const bool isIntra = GetType(picture) == EType::I || GetType(picture) == EType::Bi;
    state.Set(state.kFrameCodingMode, layer.frameCodingMode);
    state.Set(state.kPictureType, layer.pictureType);
    state.Set(state.kConditionalOverlap, layer.conditionalOverlap);
    DescribeQuantisers(state, picture, isIntra);
    DescribeMotion(state, picture);
    DescribeTables(state, picture, isIntra);
    if (layer.hasBitplanes) {
        state.Set(state.kHasBitplanes, true);
        state.Set(state.kRawBitplanes, layer.rawBitplanes);
        state.Set(state.kBitplanePitchMinusOne, (width - 1) / 2);
    }
    return state;
}

Vorn6Vc1Prediction DescribeVc1PredictionPipeState(
    const SCodecVc1Picture& picture, const SCodecVc1Histories& histories) {
    const EType type = GetType(picture);
    Vorn6Vc1Prediction state;
    state.Set(state.kReferenceBoundaries, GetVc1IntensityCompensationFlags(picture, histories));
    state.Set(picture.isAdvancedProfile ? state.kIsAdvanced : state.kIsNotAdvanced, true);
    state.Set(state.kRoundingControl, picture.roundingControl);
    state.Set(state.kFastChromaMotion, picture.hasFastChromaMotion);
    state.Set(state.kVectorMode, picture.predictionVectorMode);
    if (!picture.isAdvancedProfile && type == EType::P &&
        histories.current.isRangeReduced != histories.forward.isRangeReduced) {
        state.Set(state.kScalesRange, true);
        state.Set(state.kScalesRangeUp, histories.forward.isRangeReduced);
    }

    CCompensations compensations(state, picture, histories);
    const bool isProgressive = IsFrame(picture) && !picture.isInterlacedFrame;
    if (type == EType::P)
        isProgressive ? compensations.OfPredictedFrame() : compensations.OfPredictedField();
    else if (type == EType::B)
        isProgressive ? compensations.OfBidirectionalFrame() : compensations.OfBidirectionalField();
    return state;
}

Vorn6Vc1SliceData DescribeVc1BitstreamObject(const SCodecVc1Slice& slice, bool zeroesEmptySlices) {
    Vorn6Vc1SliceData data;
    data.Set(data.kSize, slice.size);
    data.Set(data.kStart, slice.size || !zeroesEmptySlices ? slice.start : 0);
    data.Set(data.kFirstBit, slice.bitOffset);
    data.Set(data.kRow, slice.row);
    data.Set(data.kNextRow, slice.nextRow);
    return data;
}

bool WriteVc1DirectModeState(
    CVideoCommands& commands, const MediaOsResource& read, const MediaOsResource& written) {
    WithAddresses<Vc1DirectMode> direct;
    direct[direct.kWrittenVectors] = commands.Listed(written);
    direct[direct.kReadVectors] = commands.Read(read);
    return commands.WriteAddressed(direct);
}

} // namespace Media
