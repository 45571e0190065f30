#include "media/decode/vc1/engine_vectors.h"

namespace Media {

namespace {

using SRecord = DXVA_MBctrl_P;

constexpr uint32_t kFieldMotion = 1;
constexpr uint32_t kFrameMotion = 2;

bool UsesBothDirections(const SRecord& record) {
    return record.wMBtype & SRecord::kForward && record.wMBtype & SRecord::kBackward;
}

void SpreadOneVector(const SMpegPicture& picture, const SRecord& record, const SVc1Vectors& given,
    SVc1Motion& motion) {
    SVc1Vector second = given[1];
    if (picture.IsProgressive())
        second = given[UsesBothDirections(record) ? 2 : 0];
    else if (picture.IsPredicted() && (picture.IsField() || record.GetMotionType() == kFrameMotion))
        second = given[0];
    motion.luma = {given[0], second, given[0], second};

    if (picture.isInterlacedField) {
        if (picture.IsPredicted() && motion.fieldSelects & 1)
            motion.fieldSelects = 15;
        if (!(record.wMBtype & SRecord::kForward))
            motion.chroma = ToChroma(second);
    } else if (picture.IsInterlacedFrame() && record.GetMotionType() == kFieldMotion) {
        motion.luma = given;
    }
}

// In an interlaced frame the last two vectors are the bottom field's.
void ArrangeFieldVectors(const SMpegPicture& picture, const SRecord& record, SVc1Motion& motion) {
    SVc1Vectors& luma = motion.luma;
    const auto isSelected = [&](uint32_t slot) -> bool {
        return record.GetFieldSelects() >> slot & 1;
    };
    bool wasZero[4] = {};
    for (const uint32_t slot : {2, 3}) {
        if (!isSelected(slot)) {
            wasZero[slot] = luma[slot] == SVc1Vector{};
            luma[slot].y += 4;
        }
    }
    if (UsesBothDirections(record) || record.wMBtype & SRecord::kFourVectors)
        return;

    const bool isForward = record.wMBtype & SRecord::kForward;
    motion.switchesFields = isSelected(isForward ? 1 : 0);
    const uint32_t first = isForward ? 0 : 1;
    const uint32_t second = isForward == motion.switchesFields ? 3 : 2;
    if (picture.IsPredicted()) {
        const SVc1Vector top = luma[first];
        const SVc1Vector bottom = wasZero[second] ? top : luma[second];
        luma = {top, top, bottom, bottom};
        motion.fieldSelects = isSelected(first) * 0b0011 | isSelected(second) * 0b1100;
    } else if (motion.switchesFields) {
        const uint32_t other = second ^ 1;
        if (wasZero[other])
            luma[other] = luma[second];
        motion.fieldSelects = isSelected(first) << first | isSelected(second) << other;
    }
}

} // namespace

SVc1Motion PrepareVc1MotionVectors(const SMpegPicture& picture, const DXVA_MBctrl_P& record) {
    SVc1Vectors given;
    for (uint32_t slot = 0; slot < given.size(); ++slot)
        given[slot] = {record.MVector[slot].horz, record.MVector[slot].vert};
    SVc1Motion motion;
    motion.luma = given;
    motion.fieldSelects = record.GetFieldSelects();

    if (!(record.wMBtype & SRecord::kFourVectors)) {
        SpreadOneVector(picture, record, given, motion);
    } else if (picture.IsProgressive()) {
        motion.chroma = CodecHal_Vc1ChromaMv(record.wPatternCode >> 12, given);
    } else if (picture.IsField()) {
        // CodecHal_Vc1FieldChromaMv changes the luma vectors in `given`. The engine gets them as
        // they are in `motion`, unchanged.
        const SFieldChroma chroma = CodecHal_Vc1FieldChromaMv(
            motion.fieldSelects, picture.IsBottomField(), picture.HasFastChromaMotion(), given);
        motion.chroma = chroma.vector;
        motion.chromaRefersToBottom = chroma.refersToBottom;
    }
    if (picture.IsInterlacedFrame() && record.GetMotionType() == kFieldMotion)
        ArrangeFieldVectors(picture, record, motion);
    if (picture.HasFastChromaMotion())
        motion.chroma = ToHalfPixels(motion.chroma);
    return motion;
}

} // namespace Media
