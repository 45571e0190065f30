/*
 * Turns settled AVC parameter records into the bits of the delimiter, the sequence set and the
 * picture set. Each of the three opens its unit through PutAvcStartCode, appends its fields to the
 * caller's bit writer and closes with the stop bit, while the helpers write the nested parts in
 * place. The syntax carries neither names nor lengths, so a decoder knows a field by its position
 * alone: the order of the calls is the format, and a field too many or too few garbles what
 * follows it.
 */
#include "media/encode/avc/parameter_set_writer.h"

#include <algorithm>

#include "media/encode/avc/parameter_checks.h"

namespace Media {

namespace {

// Writes a flag, and answers it, so that the caller can go on with what depends on it.
bool PutFlag(CBitWriter& bits, bool flag) {
    bits.PutBit(flag);
    return flag;
}

// A decoder finds the end of the payload by its last 1 bit, so the stop bit is needed even where
// the payload already ends on a whole byte.
void PutTrailingBits(CBitWriter& bits) {
    bits.PutBit(true);
    bits.Align();
}

// Each value goes out as the difference from the one before it, and the first as the difference
// from 8: a list that begins 16, 18 gives 8, 2.
void PutScalingList(CBitWriter& bits, std::span<const uint8_t> list) {
    uint8_t last = 8;
    for (const uint8_t value : list) {
        // The difference wraps to 8 bits because the decoder adds modulo 256: from 10 to 250 is
        // 240, which is written as -16.
        bits.PutSignedExpGolomb(int8_t(value - last));
        // A 0 ends the list early. In the first place it asks the decoder for its default list,
        // and further on it lets the last value stand for the rest.
        if (value == 0)
            return;
        last = value;
    }
}

// Without `arePresent` each list still takes a 0 flag, which sends the decoder to its fall-back
// list. Without `has8x8` the 8x8 lists must not even have their flags, as the decoder doesn't
// expect them then.
void PutScalingLists(CBitWriter& bits, const SAvcMatrices& lists, bool arePresent, bool has8x8) {
    for (const auto& list : lists.lists4x4) {
        if (PutFlag(bits, arePresent))
            PutScalingList(bits, list);
    }
    for (const auto& list : lists.lists8x8) {
        if (has8x8 && PutFlag(bits, arePresent))
            PutScalingList(bits, list);
    }
}

void PutHrd(CBitWriter& bits, const SAvcVuiParameters& vui) {
    bits.PutExpGolomb(vui.bufferCountMinusOne);
    bits.PutBits(vui.bitRateScale, 4);
    bits.PutBits(vui.bufferSizeScale, 4);
    // The count is stored less 1, hence the `<=`: 0 still writes one entry. Bit i of the constant
    // rate bits belongs to entry i.
    for (uint32_t i = 0; i <= vui.bufferCountMinusOne; ++i) {
        bits.PutExpGolomb(vui.bitRatesMinusOne[i]);
        bits.PutExpGolomb(vui.bufferSizesMinusOne[i]);
        bits.PutBit(vui.constantRateBits >> i & 1);
    }
    for (const uint8_t length : {vui.initialRemovalDelayLengthMinusOne,
             vui.removalDelayLengthMinusOne, vui.outputDelayLengthMinusOne, vui.timeOffsetLength})
        bits.PutBits(length, 5);
}

void PutDisplayInformation(CBitWriter& bits, const SAvcVuiParameters& vui) {
    constexpr uint8_t kExplicitAspectRatio = 255;
    if (PutFlag(bits, vui.hasAspectRatio)) {
        bits.PutBits(vui.aspectRatioIdc, 8);
        // Only this value is followed by a size of its own; the others stand for ratios that the
        // standard lists.
        if (vui.aspectRatioIdc == kExplicitAspectRatio) {
            bits.PutBits(vui.sampleWidth, 16);
            bits.PutBits(vui.sampleHeight, 16);
        }
    }
    if (PutFlag(bits, vui.hasOverscan))
        bits.PutBit(vui.overscanIsAppropriate);
    if (PutFlag(bits, vui.hasSignalType)) {
        bits.PutBits(vui.videoFormat, 3);
        bits.PutBit(vui.isFullRange);
        if (PutFlag(bits, vui.hasColourDescription)) {
            bits.PutBits(vui.colourPrimaries, 8);
            bits.PutBits(vui.transferCharacteristics, 8);
            bits.PutBits(vui.matrixCoefficients, 8);
        }
    }
    if (PutFlag(bits, vui.hasChromaLocation)) {
        for (const uint8_t location : vui.chromaLocations)
            bits.PutExpGolomb(location);
    }
}

void PutVui(CBitWriter& bits, const SAvcVuiParameters& vui) {
    PutDisplayInformation(bits, vui);
    if (PutFlag(bits, vui.hasTiming)) {
        bits.PutBits(vui.unitsInTick, 32);
        bits.PutBits(vui.timeScale, 32);
        bits.PutBit(vui.hasFixedFrameRate);
    }
    // Both descriptions are written from the same fields, so a stream that has the two announces
    // equal buffers for them.
    if (PutFlag(bits, vui.hasNalHrd))
        PutHrd(bits, vui);
    if (PutFlag(bits, vui.hasVclHrd))
        PutHrd(bits, vui);
    // This bit stands once behind both descriptions, and is left out if there is neither.
    if (vui.hasNalHrd || vui.hasVclHrd)
        bits.PutBit(vui.isLowDelay);
    bits.PutBit(vui.hasPictureStructure);
    if (PutFlag(bits, vui.hasRestrictions)) {
        bits.PutBit(vui.vectorsCrossBoundaries);
        for (const uint8_t value : {vui.maxBytesPerPictureDenominator,
                 vui.maxBitsPerMacroblockDenominator, vui.log2MaxVectorLengths[0],
                 vui.log2MaxVectorLengths[1], vui.reorderedFrames, vui.bufferedFrames})
            bits.PutExpGolomb(value);
    }
}

// Type 2 needs nothing beyond the type itself, since its order follows from the frame numbers.
void PutOrderCounting(CBitWriter& bits, const SAvcSequenceParameters& sequence) {
    bits.PutExpGolomb(sequence.orderCountType);
    if (sequence.orderCountType == 0) {
        bits.PutExpGolomb(sequence.log2MaxOrderCountLsbMinus4);
    } else if (sequence.orderCountType == 1) {
        bits.PutBit(sequence.deltaOrderAlwaysZero);
        bits.PutSignedExpGolomb(sequence.offsetForNonReference);
        bits.PutSignedExpGolomb(sequence.offsetForBottomField);
        bits.PutExpGolomb(sequence.orderCycleLength);
        for (uint32_t i = 0; i < sequence.orderCycleLength; ++i)
            bits.PutSignedExpGolomb(sequence.offsetsForReferences[i]);
    }
}

void PutFrameSize(CBitWriter& bits, const SAvcSequenceParameters& sequence) {
    const SEncodeGeometry size = GetAvcGeometry(sequence);
    bits.PutExpGolomb(size.widthInMbs - 1);
    // Streams that may have fields count the height in pairs of macroblock rows, so theirs must be
    // even: 68 rows are written as 33, but as 67 if there are only frames.
    bits.PutExpGolomb(size.heightInMbs / (sequence.frameMacroblocksOnly ? 1 : 2) - 1);
    if (!PutFlag(bits, sequence.frameMacroblocksOnly))
        bits.PutBit(false); // no frame mixes frame and field macroblocks
    bits.PutBit(sequence.direct8x8Inference);
    if (PutFlag(bits, sequence.hasCropping)) {
        // The values go out as they stand, so they must already be in the standard's cropping
        // units. For 4:2:0 frames that is two rows: 1088 rows are cut to 1080 by a bottom value of
        // 4.
        for (const uint16_t crop :
            {sequence.cropLeft, sequence.cropRight, sequence.cropTop, sequence.cropBottom})
            bits.PutExpGolomb(crop);
    }
}

} // namespace

void PutAvcStartCode(CBitWriter& bits, bool isReference, EAvcUnit unit) {
    bits.Align();
    // Parameter sets and delimiters need the longer start code with one more zero byte; slices do
    // with three bytes.
    bits.PutBits(1, unit >= EAvcUnit::Sequence ? 32 : 24);
    // The reference flag lands in the low bit of a two-bit field: a sequence set gets 0x27, a
    // delimiter 0x09.
    bits.PutBits(isReference << 5 | uint32_t(unit), 8);
}

void PutAvcDelimiter(CBitWriter& bits, EPictureType type) {
    PutAvcStartCode(bits, false, EAvcUnit::Delimiter);
    bits.PutBits(uint32_t(type) - 1, 3);
    PutTrailingBits(bits);
}

void PutAvcSequenceSet(CBitWriter& bits, const SAvcSequenceParameters& sequence,
    const SAvcMatrices& lists, const SAvcVuiParameters& vui) {
    PutAvcStartCode(bits, true, EAvcUnit::Sequence);
    bits.PutBits(sequence.profile, 8);
    bits.PutBits(0, 8); // no constraints
    bits.PutBits(sequence.level, 8);
    bits.PutExpGolomb(sequence.id);
    // Decoders look for these fields only in the high profiles. For the others they assume 4:2:0
    // with eight bits, so writing them there would shift all that follows.
    if (sequence.profile == kAvcHigh) {
        bits.PutExpGolomb(sequence.chromaFormat);
        bits.PutExpGolomb(0); // eight bits of luma
        bits.PutExpGolomb(0); // eight bits of chroma, too
        bits.PutBit(false);   // never lossless
        if (PutFlag(bits, sequence.hasMatrices))
            PutScalingLists(bits, lists, sequence.hasLists, true);
    }
    bits.PutExpGolomb(sequence.log2MaxFrameNumMinus4);
    PutOrderCounting(bits, sequence);
    bits.PutExpGolomb(GetMostHeldFrames(sequence, vui));
    bits.PutBit(false); // no gaps in the frame numbers
    PutFrameSize(bits, sequence);
    if (PutFlag(bits, sequence.hasVui))
        PutVui(bits, vui);
    PutTrailingBits(bits);
}

void PutAvcPictureSet(CBitWriter& bits, const SAvcSequenceParameters& sequence,
    const SAvcPictureParameters& picture, const SAvcMatrices& lists) {
    constexpr int32_t kMiddleQp = 26;
    PutAvcStartCode(bits, true, EAvcUnit::Picture);
    bits.PutExpGolomb(picture.id);
    bits.PutExpGolomb(picture.sequenceId);
    bits.PutBit(picture.usesCabac);
    bits.PutBit(picture.hasBottomFieldOrder);
    bits.PutExpGolomb(0); // one slice group
    for (const uint8_t count : picture.defaultCountsMinusOne)
        bits.PutExpGolomb(count);
    bits.PutBit(picture.isWeighted);
    bits.PutBits(picture.weightedBipredIdc, 2);
    // The QP is sent relative to 26: 30 gives 4, and 20 gives -6.
    bits.PutSignedExpGolomb(picture.qp - kMiddleQp);
    bits.PutSignedExpGolomb(0); // the QP of switching slices
    bits.PutSignedExpGolomb(picture.chromaQpOffset);
    bits.PutBit(true); // slices control the deblocking filter
    bits.PutBit(picture.constrainedIntra);
    bits.PutBit(false); // no redundant pictures
    // A decoder notices this tail by there being more data before the stop bit. Without it the 8x8
    // transform is off and the second chroma offset equals the first.
    if (sequence.profile == kAvcHigh) {
        bits.PutBit(picture.transform8x8);
        if (PutFlag(bits, picture.hasMatrices))
            PutScalingLists(bits, lists, picture.hasLists, picture.transform8x8);
        bits.PutSignedExpGolomb(picture.secondChromaQpOffset);
    }
    PutTrailingBits(bits);
}

} // namespace Media
