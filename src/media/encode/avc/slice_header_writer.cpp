/*
 * Writes the header of one AVC slice in the order of the standard's syntax. Nothing in the stream
 * marks which fields are present, so each condition must agree with the parameter sets that a
 * decoder has read; one bit too many or too few shifts all that follows. PutAvcSliceHeader starts
 * the unit and calls the helpers in turn. HasExplicitWeights also serves the slice commands, so
 * that the header has a weight table just when the engine gets one.
 */
#include "media/encode/avc/slice_header_writer.h"

#include <algorithm>

#include "media/encode/avc/list_modification.h"
#include "media/encode/avc/parameter_set_writer.h"

namespace Media {

namespace {

void PutPictureIdentity(
    CBitWriter& bits, const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice) {
    const SAvcSequenceParameters& sequence = *picture.sequence;
    const SAvcPictureParameters& parameters = *picture.parameters;
    const bool isField = picture.common->IsField();
    // The width comes from the sequence: a stored 0 means 4 bits, which hold 0 to 15.
    bits.PutBits(parameters.frameNum, sequence.log2MaxFrameNumMinus4 + 4);
    // A decoder looks for the bottom field bit only after a field flag of 1, so a field needs a
    // sequence that allows more than frame macroblocks.
    if (!sequence.frameMacroblocksOnly)
        bits.PutBit(isField);
    if (isField)
        bits.PutBit(picture.common->IsBottomField());
    if (parameters.isIdr)
        bits.PutExpGolomb(slice.idrId);

    // A field has just one order count, so the difference to the bottom field is sent for frames
    // alone.
    const bool tellsOfBottomField = parameters.hasBottomFieldOrder && !isField;
    // For order count type 2 neither branch writes anything, because a decoder derives the order
    // from the frame number.
    if (sequence.orderCountType == 0) {
        bits.PutBits(slice.orderCountLsb, sequence.log2MaxOrderCountLsbMinus4 + 4);
        if (tellsOfBottomField)
            bits.PutSignedExpGolomb(slice.deltaOrderCountBottom);
    } else if (sequence.orderCountType == 1 && !sequence.deltaOrderAlwaysZero) {
        bits.PutSignedExpGolomb(slice.deltaOrderCounts[0]);
        if (tellsOfBottomField)
            bits.PutSignedExpGolomb(slice.deltaOrderCounts[1]);
    }
}

// Without commands this is a single 0 bit. One command gives a 1 bit, its kind, its value and then
// End, which a decoder needs to stop reading.
void PutListModification(CBitWriter& bits, const SListModification& modification) {
    bits.PutBit(modification.count > 0);
    for (const auto& command : std::span(modification.commands.data(), modification.count)) {
        bits.PutExpGolomb(uint32_t(command.kind));
        bits.PutExpGolomb(command.value);
    }
    if (modification.count > 0)
        bits.PutExpGolomb(uint32_t(SListModification::EKind::End));
}

void PutLists(
    CBitWriter& bits, const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice) {
    if (slice.GetClass() == EAvcSliceClass::B)
        bits.PutBit(slice.spatialDirect);
    bits.PutBit(slice.overridesCounts);
    // Without an override no counts are written, and a decoder takes those of the picture's
    // parameter set.
    for (uint32_t list = 0; slice.overridesCounts && list < slice.GetListCount(); ++list)
        bits.PutExpGolomb(slice.countsMinusOne[list]);
    for (uint32_t list = 0; list < slice.GetListCount(); ++list)
        PutListModification(bits, GetListModification(picture, slice, list));
}

// Writes the weights of luma, or of both kinds of chroma.
void PutWeights(CBitWriter& bits, std::span<const SAvcWeight> weights, uint32_t log2Denominator) {
    // A decoder assumes this weight when the flag is 0: with a denominator of 5 it is 32 with
    // offset 0. Both kinds of chroma share one flag, so if either differs, both are sent.
    const bool isNeutral = std::ranges::all_of(weights,
        [&](SAvcWeight each) { return each.weight == 1 << log2Denominator && each.offset == 0; });
    bits.PutBit(!isNeutral);
    for (const SAvcWeight each : weights.first(isNeutral ? 0 : weights.size())) {
        bits.PutSignedExpGolomb(each.weight);
        bits.PutSignedExpGolomb(each.offset);
    }
}

void PutWeightTable(CBitWriter& bits, const SAvcSliceParameters& slice, bool hasChroma) {
    bits.PutExpGolomb(slice.lumaLog2Denominator);
    if (hasChroma)
        bits.PutExpGolomb(slice.chromaLog2Denominator);
    for (uint32_t list = 0; list < slice.GetListCount(); ++list) {
        for (uint32_t entry = 0; entry <= slice.countsMinusOne[list]; ++entry) {
            // Luma's weight comes first in each entry and the two of chroma last.
            const std::span weights(slice.weights[list][entry]);
            PutWeights(bits, weights.first(1), slice.lumaLog2Denominator);
            if (hasChroma)
                PutWeights(bits, weights.last(2), slice.chromaLog2Denominator);
        }
    }
}

// A picture that is neither IDR nor a reference writes nothing here. The reference store reads
// becomesLongTerm from the first slice only, so the slices of a picture must agree on it.
void PutMarking(
    CBitWriter& bits, const SAvcPictureParameters& picture, const SAvcSliceParameters& slice) {
    if (picture.isIdr) {
        bits.PutBit(false); // earlier pictures are still shown
        bits.PutBit(slice.becomesLongTerm);
    } else if (picture.isReference) {
        bits.PutBit(false); // the oldest reference makes room
    }
}

} // namespace

bool HasExplicitWeights(const SAvcPictureParameters& picture, const SAvcSliceParameters& slice) {
    return slice.GetClass() == EAvcSliceClass::B
               ? picture.weightedBipredIdc == 1
               : slice.GetClass() == EAvcSliceClass::P && picture.isWeighted;
}

void PutAvcSliceHeader(
    CBitWriter& bits, const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice) {
    const SAvcPictureParameters& parameters = *picture.parameters;
    const bool isPredicted = slice.GetClass() != EAvcSliceClass::I;
    // The slice may be the first unit of its picture, whose start code has four bytes.
    if (parameters.control & parameters.kOmitsHeaders)
        bits.PutBits(0, 8);
    PutAvcStartCode(
        bits, parameters.isReference, parameters.isIdr ? EAvcUnit::IdrSlice : EAvcUnit::Slice);
    bits.PutExpGolomb(slice.firstMacroblock);
    // The type goes out as it was given, while the choices below go by GetClass.
    bits.PutExpGolomb(slice.type);
    bits.PutExpGolomb(slice.pictureId);
    PutPictureIdentity(bits, picture, slice);
    if (isPredicted)
        PutLists(bits, picture, slice);
    // A chroma format of 0 is monochrome, and its table has no chroma part.
    if (HasExplicitWeights(parameters, slice))
        PutWeightTable(bits, slice, picture.sequence->chromaFormat != 0);
    PutMarking(bits, parameters, slice);
    if (parameters.usesCabac && isPredicted)
        bits.PutExpGolomb(slice.cabacInitIdc);
    bits.PutSignedExpGolomb(slice.qpDelta);
    bits.PutExpGolomb(slice.disableDeblockingIdc);
    // A value of 1 turns deblocking off for the slice, and the syntax then has no offsets.
    if (slice.disableDeblockingIdc != 1) {
        bits.PutSignedExpGolomb(slice.alphaOffset);
        bits.PutSignedExpGolomb(slice.betaOffset);
    }
}

} // namespace Media
