#include "media/decode/vc1/engine_prediction.h"

namespace Media {

namespace {

using Prediction = V6HDL::Vorn6Vc1Prediction;
using enum Prediction::ECompensation;

constexpr uint32_t kTop = 0;
constexpr uint32_t kBottom = 1;

struct SIntensity {
    bool IsNeutral() const { return scale == 32 && shift == 0; }

    uint16_t scale;
    uint16_t shift;
};

// One field of a history.
class CFieldHistory {
public:
    CFieldHistory(SVc1History& history, uint32_t field) : history_(history), field_(field) {}

    bool IsCompensated() const { return history_.compensations & Once(); }
    bool IsCompensatedTwice() const { return history_.compensations & Twice(); }
    SIntensity Get(bool isLater = false) const { return {Values(isLater)[0], Values(isLater)[1]}; }
    void Put(bool isLater, SIntensity intensity) const {
        Values(isLater)[0] = intensity.scale;
        Values(isLater)[1] = intensity.shift;
        history_.compensations |= Once();
    }
    void MarkTwice() const { history_.compensations |= Twice(); }

private:
    uint32_t Once() const { return field_ ? SVc1History::kBottomOnce : SVc1History::kTopOnce; }
    uint32_t Twice() const { return field_ ? SVc1History::kBottomTwice : SVc1History::kTopTwice; }
    uint16_t* Values(bool isLater) const {
        return &history_.compensationValues[6 * isLater + 3 * field_];
    }

    SVc1History& history_;
    uint32_t field_;
};

void Compensate(
    Prediction& command, Prediction::ECompensation which, uint32_t field, SIntensity intensity) {
    command.Set(command.Scale(which, field), intensity.scale);
    command.Set(command.Shift(which, field), intensity.shift);
    command.Set(command.IsCompensated(which, field), true);
}

void CompensatePredictedFrame(Prediction& command, const SMpegPicture& picture) {
    const SIntensity own{
        picture.parameters.wBitstreamFcodes, picture.parameters.wBitstreamPCEelements};
    const CFieldHistory fields[] = {
        {*picture.forwardHistory, kTop}, {*picture.forwardHistory, kBottom}};
    if (!picture.HasIntensityCompensation()) {
        if (fields[kTop].IsCompensated())
            Compensate(command, kForward, kTop, fields[kTop].Get());
        if (fields[kBottom].IsCompensated())
            Compensate(
                command, kForward, kBottom, fields[kBottom].Get(fields[kTop].IsCompensated()));
        return;
    }
    const uint32_t earlier = fields[kTop].IsCompensated() ? kTop : kBottom;
    const bool isAgain = fields[earlier].IsCompensated();
    if (isAgain) {
        Compensate(command, kForwardAgain, earlier, fields[earlier].Get());
        fields[earlier].MarkTwice();
    }
    for (const uint32_t field : {kTop, kBottom}) {
        fields[field].Put(isAgain, own);
        Compensate(command, kForward, field, own);
    }
}

void CompensatePredictedField(Prediction& command, const SMpegPicture& picture) {
    for (const uint32_t field : {kTop, kBottom}) {
        const bool isFirstOfThisFrame = picture.isSecondField && picture.IsBottomField() != field;
        const CFieldHistory history(
            isFirstOfThisFrame ? *picture.history : *picture.forwardHistory, field);
        const auto byteOf = [&](uint16_t both) -> uint8_t {
            return field == kTop ? both >> 8 : both;
        };
        const SIntensity own{byteOf(picture.parameters.wBitstreamFcodes),
            byteOf(picture.parameters.wBitstreamPCEelements)};
        const bool wasCompensated = history.IsCompensated();
        if (!picture.HasIntensityCompensation() || own.IsNeutral()) {
            if (wasCompensated)
                Compensate(command, kForward, field, history.Get());
            continue;
        }
        Compensate(command, kForward, field, own);
        if (wasCompensated) {
            Compensate(command, kForwardAgain, field, history.Get());
            history.MarkTwice();
        }
        history.Put(wasCompensated, own);
    }
}

void CompensateBidirectional(Prediction& command, const SMpegPicture& picture) {
    const bool isAnyTwice = picture.forwardHistory->compensations &
                            (SVc1History::kTopTwice | SVc1History::kBottomTwice);
    for (const uint32_t field : {kTop, kBottom}) {
        // A second field has the other parity in its own frame.
        const CFieldHistory forward(*picture.forwardHistory, field);
        if (!picture.IsField() || !picture.isSecondField || picture.IsBottomField() == field) {
            if (forward.IsCompensatedTwice())
                Compensate(command, kForwardAgain, field, forward.Get());
            if (forward.IsCompensated()) {
                Compensate(command, kForward, field,
                    forward.Get(picture.IsField() ? forward.IsCompensatedTwice() : isAnyTwice));
            }
        }
        const CFieldHistory backward(*picture.backwardHistory, field);
        if (backward.IsCompensated() &&
            (picture.IsField() || !command.Get(command.IsCompensated(kBackward, kTop))))
            Compensate(command, kBackward, field, backward.Get());
    }
}

// A bit for each frame store whose fields are padded by themselves.
uint32_t GetReferenceBoundaries(const SMpegPicture& picture) {
    constexpr uint32_t kForwardStores = 0b0101;
    constexpr uint32_t kBackwardStores = 0b1010;
    if (picture.IsIntra())
        return 0;
    const uint32_t forward =
        picture.forwardHistory->isProgressive ? picture.isSecondField : kForwardStores;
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
    else if (picture.IsPredicted() && picture.IsField())
        CompensatePredictedField(command, picture);
    else if (picture.IsPredicted())
        CompensatePredictedFrame(command, picture);
    return command;
}

} // namespace Media
