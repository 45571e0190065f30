#include "media/decode/vc1/engine_prediction.h"

namespace Media {

namespace {

using Prediction = V6HDL::Vorn6Vc1Prediction;
using enum Prediction::ECompensation;

constexpr uint32_t kTop = 0;
constexpr uint32_t kBottom = 1;

struct SIntensity {
    bool IsNeutral() const { return scale == 32 && shift == 0; }

    uint16_t scale = 32;
    uint16_t shift = 0;
};

// What a picture's history says of one of its fields: how its intensity has been compensated.
class CFieldHistory {
public:
    CFieldHistory(SVc1History& history, uint32_t field) : history_(history), field_(field) {}

    // The engine changes a reference twice at most. Where there are more compensations, the last
    // two count.
    void Add(SIntensity intensity) const {
        if (IsCompensatedTwice())
            Put(false, Get(true));
        history_.compensations |= IsCompensated() ? Twice() : Once();
        Put(IsCompensatedTwice(), intensity);
    }
    void Tell(Prediction& command, Prediction::ECompensation latest) const {
        if (!IsCompensated())
            return;
        Compensate(command, latest, field_, Get(IsCompensatedTwice()));
        if (latest == kForward && IsCompensatedTwice())
            Compensate(command, kForwardAgain, field_, Get(false));
    }

private:
    bool IsCompensated() const { return history_.compensations & Once(); }
    bool IsCompensatedTwice() const { return history_.compensations & Twice(); }
    uint32_t Once() const { return field_ ? SVc1History::kBottomOnce : SVc1History::kTopOnce; }
    uint32_t Twice() const { return field_ ? SVc1History::kBottomTwice : SVc1History::kTopTwice; }
    uint16_t* Values(bool isLater) const {
        return &history_.compensationValues[6 * isLater + 3 * field_];
    }
    SIntensity Get(bool isLater) const { return {Values(isLater)[0], Values(isLater)[1]}; }
    void Put(bool isLater, SIntensity intensity) const {
        Values(isLater)[0] = intensity.scale;
        Values(isLater)[1] = intensity.shift;
    }
    static void Compensate(Prediction& command, Prediction::ECompensation which, uint32_t field,
        SIntensity intensity) {
        command.Set(command.Scale(which, field), intensity.scale);
        command.Set(command.Shift(which, field), intensity.shift);
        command.Set(command.IsCompensated(which, field), true);
    }

    SVc1History& history_;
    uint32_t field_;
};

// In a field picture the top field's values are the upper bytes.
SIntensity GetIntensity(const SMpegPicture& picture, uint32_t field) {
    const uint16_t scale = picture.parameters.wBitstreamFcodes;
    const uint16_t shift = picture.parameters.wBitstreamPCEelements;
    if (!picture.HasIntensityCompensation())
        return {};
    if (!picture.IsField())
        return {scale, shift};
    return field == kTop ? SIntensity{uint16_t(scale >> 8), uint16_t(shift >> 8)}
                         : SIntensity{uint8_t(scale), uint8_t(shift)};
}

void CompensatePredicted(Prediction& command, const SMpegPicture& picture) {
    for (const uint32_t field : {kTop, kBottom}) {
        const bool isFirstOfThisFrame = picture.isSecondField && picture.IsBottomField() != field;
        // The target stands in for a reference that is missing.
        if (!isFirstOfThisFrame && picture.forwardHistory == picture.history)
            continue;
        const CFieldHistory reference(
            isFirstOfThisFrame ? *picture.history : *picture.forwardHistory, field);
        if (const SIntensity own = GetIntensity(picture, field); !own.IsNeutral())
            reference.Add(own);
        reference.Tell(command, kForward);
    }
}

void CompensateBidirectional(Prediction& command, const SMpegPicture& picture) {
    for (const uint32_t field : {kTop, kBottom}) {
        // A second field has the other parity in its own frame.
        if (!picture.isSecondField || picture.IsBottomField() == field)
            CFieldHistory(*picture.forwardHistory, field).Tell(command, kForward);
        CFieldHistory(*picture.backwardHistory, field).Tell(command, kBackward);
    }
}

// A bit for each frame store whose fields are padded by themselves.
uint32_t GetReferenceBoundaries(const SMpegPicture& picture) {
    constexpr uint32_t kForwardStores = 0b0101;
    constexpr uint32_t kBackwardStores = 0b1010;
    if (picture.IsIntra())
        return 0;
    const uint32_t ownFirstField = !picture.isSecondField      ? 0
                                   : picture.IsTopFieldFirst() ? 0b0001
                                                               : 0b0100;
    const uint32_t forward = picture.forwardHistory->isProgressive ? ownFirstField : kForwardStores;
    const bool hasInterlacedBackward =
        picture.IsBidirectional() && !picture.backwardHistory->isProgressive;
    return forward | (hasInterlacedBackward ? kBackwardStores : 0);
}

} // namespace

Prediction SetupVc1PredPipeState(const SMpegPicture& picture) {
    Prediction command;
    command.Set(picture.IsAdvancedProfile() ? command.kIsAdvanced : command.kIsNotAdvanced, true);
    command.Set(command.kRoundingControl, picture.parameters.bRcontrol & 1);
    command.Set(command.kReferenceBoundaries, GetReferenceBoundaries(picture));
    command.Set(command.kFastChromaMotion, picture.HasFastChromaMotion());
    command.Set(command.kVectorMode, picture.vectorMode);
    if (picture.IsPredicted() && !picture.IsAdvancedProfile() &&
        picture.history->isRangeReduced != picture.forwardHistory->isRangeReduced) {
        command.Set(command.kScalesRange, true);
        command.Set(command.kScalesRangeUp, picture.forwardHistory->isRangeReduced);
    }

    if (picture.IsBidirectional())
        CompensateBidirectional(command, picture);
    else if (picture.IsPredicted())
        CompensatePredicted(command, picture);
    return command;
}

} // namespace Media
