/*
 * Builds the constant block that the VC-1 kernels read for one picture. SVc1Constants::Make first
 * runs CompensateField for the top and then for the bottom field, which picks the reference's
 * history and lets CFieldCompensator copy brightness changes from it into the constants. That
 * history is shared state: it outlives the picture, holds up to two compensations for each field,
 * and a predicted picture may add one to it. Make then derives the flags, rounding values and
 * reference heights from the picture's parameters.
 */
#include "media/decode/kernel_path/vc1_constants.h"

namespace Media {

namespace {

// The values are bit positions as well: Use() sets bit 2 * slot + isBottom, so the bottom field of
// kEarlier is bit 3. A new order would need a new layout of kCompensatedFields.
enum ESlot : uint32_t { kLatest, kEarlier, kBackward };

// Fills the constants for the top or the bottom field of the references.
class CFieldCompensator {
public:
    CFieldCompensator(SVc1Constants& constants, bool isBottom)
        : constants_(constants), isBottom_(isBottom),
          once_(isBottom ? SVc1History::kBottomOnce : SVc1History::kTopOnce),
          twice_(isBottom ? SVc1History::kBottomTwice : SVc1History::kTopTwice) {}

    // Turns the codes of the bitstream into factors, notes them with the reference and puts them
    // to use. The first compensation of a field goes into its first set and later ones into the
    // second, so a third would overwrite the second.
    void Compensate(SVc1History& reference, int32_t scaleCode, int32_t shiftCode) {
        // The code is a signed number of six bits: 40 stands for -24.
        const int32_t shift = shiftCode > 31 ? shiftCode - 64 : shiftCode;
        // 64 stands for a factor of one, which code 32 gives. Code 0 inverts the brightness
        // instead: with shift 0 the scale is -64 and the offset 255 * 64, so 255 becomes 0.
        const int32_t scale = scaleCode ? scaleCode + 32 : -64;
        const bool isSecond = reference.compensations & once_;
        uint16_t* values = GetSet(reference, isSecond);
        values[0] = scale;
        values[1] = scaleCode ? 64 * shift : 255 * 64 - 128 * shift;
        values[2] = (64 - scale) * 128;
        // The bit must be set before UseBoth, which decides by these bits what sets there are.
        reference.compensations |= isSecond ? twice_ : once_;
        UseBoth(reference);
    }
    void UseFirst(SVc1History& reference, ESlot slot) {
        if (reference.compensations & once_)
            Use(slot, GetSet(reference, false));
    }
    // The newest compensation belongs in kLatest. When there are two, the first one therefore
    // moves to kEarlier.
    void UseBoth(SVc1History& reference) {
        const bool hasTwo = reference.compensations & twice_;
        UseFirst(reference, hasTwo ? kEarlier : kLatest);
        if (hasTwo)
            Use(kLatest, GetSet(reference, true));
    }

private:
    uint16_t* GetSet(SVc1History& reference, bool isSecond) const {
        // Three values make a set: the first sets of top and bottom start at 0 and 3, the second
        // sets at 6 and 9.
        return &reference.compensationValues[6 * isSecond + 3 * isBottom_];
    }
    void Use(ESlot slot, const uint16_t* values) {
        SIntensityCompensation& to = slot == kLatest    ? constants_.latest
                                     : slot == kEarlier ? constants_.earlier
                                                        : constants_.backward;
        to.scales[isBottom_] = values[0];
        to.offsets[isBottom_] = values[1];
        to.weights[isBottom_] = values[2];
        SVc1Constants::SFlags& flags = constants_.flags;
        flags.Set(flags.kCompensatedFields,
            flags.Get(flags.kCompensatedFields) | 1 << (2 * slot + isBottom_));
    }

    SVc1Constants& constants_;
    const bool isBottom_;
    const uint32_t once_;
    const uint32_t twice_;
};

void CompensateField(SVc1Constants& constants, const SMpegPicture& picture, bool isBottom) {
    CFieldCompensator field(constants, isBottom);
    // The second field can refer to the first field of its own frame, which has the other parity.
    // The history for that parity is then the picture's own and not the forward reference's.
    const bool isOwnFirstField =
        picture.IsField() && picture.isSecondField && picture.IsBottomField() != isBottom;
    if (picture.IsBidirectional()) {
        if (!isOwnFirstField)
            field.UseBoth(*picture.forwardHistory);
        field.UseFirst(*picture.backwardHistory, kBackward);
    } else if (picture.IsPredicted()) {
        SVc1History& reference = isOwnFirstField ? *picture.history : *picture.forwardHistory;
        // A field picture has the codes of the top field in the high bytes.
        const uint32_t byteShift = picture.IsField() && !isBottom ? 8 : 0;
        const uint8_t scaleCode = picture.parameters.wBitstreamFcodes >> byteShift;
        const uint8_t shiftCode = picture.parameters.wBitstreamPCEelements >> byteShift;
        // Codes 32 and 0 give scale 64 and offset 0, which leave the samples as they are. Treating
        // them as no compensation keeps them from taking up one of the reference's two sets.
        const bool changesNothing = picture.IsField() && scaleCode == 32 && shiftCode == 0;
        if (picture.HasIntensityCompensation() && !changesNothing)
            field.Compensate(reference, scaleCode, shiftCode);
        else
            field.UseFirst(reference, kLatest);
    }
}

} // namespace

SVc1Constants SVc1Constants::Make(const SMpegPicture& picture, EDecodeLevel level) {
    constexpr uint32_t kReduces = 1, kExpands = 3;
    SVc1Constants constants;
    CompensateField(constants, picture, false);
    CompensateField(constants, picture, true);

    SFlags& flags = constants.flags;
    const bool hasResiduals = level == EDecodeLevel::MotionCompensation;
    flags.Set(flags.kRoundingControl, picture.parameters.bRcontrol);
    flags.Set(flags.kFastChromaMotion, picture.HasFastChromaMotion());
    flags.Set(flags.kVectorMode, picture.vectorMode);
    flags.Set(flags.kTransformsItself, !hasResiduals);
    flags.Set(flags.kDeblocksByControlData,
        (picture.IsProgressive() && picture.IsPredicted()) || picture.isInterlacedField);
    // A change is needed just where the picture and its forward reference differ in range: a
    // reduced picture with a full reference gives kReduces, the reverse gives kExpands.
    if (picture.IsPredicted() && !picture.IsAdvancedProfile() &&
        picture.history->isRangeReduced != picture.forwardHistory->isRangeReduced)
        flags.Set(flags.kRangeChange, picture.history->isRangeReduced ? kReduces : kExpands);
    const bool isUnsigned =
        picture.IsIntra() &&
        (hasResiduals || (!picture.IsAdvancedProfile() && !picture.HasOverlap()));
    flags.Set(flags.kIntraBias, isUnsigned ? 0 : 128);

    // The rounding control raises all twelve values alike: with 1, the first two become 32 and 8.
    for (uint8_t& rounding : constants.roundings)
        rounding += picture.parameters.bRcontrol;
    for (uint32_t which = 0;
         const SVc1History* reference : {picture.forwardHistory, picture.backwardHistory}) {
        // The pointers are followed for interlaced frames alone, where both histories must exist,
        // whatever the coding of the picture.
        if (picture.IsInterlacedFrame() && !reference->isProgressive)
            constants.referenceHeights[which] = picture.codedHeight;
        ++which;
    }
    constants.fieldOffset = picture.IsBottomField() ? 2 : 0;
    return constants;
}

} // namespace Media
