#include "media/encode/mpeg2/header_writer.h"

namespace Media {

namespace {

enum EStartCode : uint32_t { kPicture = 0, kSequence = 0xB3, kExtension = 0xB5, kGroup = 0xB8 };
enum class EExtension : uint32_t { Sequence = 1, SequenceDisplay = 2, PictureCoding = 8 };

constexpr uint32_t kBitRateUnit = 400;
constexpr uint32_t kUnusedFCode = 15;

void PutStartCode(CBitWriter& bits, uint32_t code) {
    bits.Align();
    bits.PutBits(0x100 | code, 32);
}

void PutExtensionStart(CBitWriter& bits, EExtension extension) {
    PutStartCode(bits, kExtension);
    bits.PutBits(uint32_t(extension), 4);
}

void PutMarker(CBitWriter& bits) {
    bits.PutBit(1);
}

uint32_t GetBitRateValue(const SMpeg2SequenceParameters& sequence) {
    return (uint64_t{sequence.bitRate} + kBitRateUnit - 1) / kBitRateUnit;
}

void PutSequenceExtension(CBitWriter& bits, const SMpeg2SequenceParameters& sequence) {
    PutExtensionStart(bits, EExtension::Sequence);
    bits.PutBits((sequence.profile & 0x70) | (sequence.level & 0x0F), 8);
    bits.PutBit(sequence.isProgressive);
    bits.PutBits(sequence.chromaFormat, 2);
    bits.PutBits(sequence.width >> 12, 2);
    bits.PutBits(sequence.height >> 12, 2);
    bits.PutBits(GetBitRateValue(sequence) >> 18, 12);
    PutMarker(bits);
    bits.PutBits(sequence.bufferSize >> 10, 8);
    bits.PutBit(sequence.isLowDelay);
    bits.PutBits(sequence.frameRateExtensionN, 2);
    bits.PutBits(sequence.frameRateExtensionD, 5);
}

void PutPictureCodingExtension(CBitWriter& bits, const SMpeg2PictureParameters& picture) {
    const bool hasVectors[] = {picture.type != EPictureType::I || picture.hasConcealmentVectors,
        picture.type == EPictureType::B};
    PutExtensionStart(bits, EExtension::PictureCoding);
    for (uint32_t which = 0; which < 4; ++which)
        bits.PutBits(hasVectors[which / 2] ? picture.GetFCode(which) : kUnusedFCode, 4);
    bits.PutBits(picture.intraDcPrecision, 2);
    bits.PutBits(uint32_t(EEncodeStructure::Frame), 2);
    bits.PutBit(picture.IsTopFieldFirst());
    bits.PutBit(picture.HasFramePredictionOnly());
    bits.PutBit(picture.hasConcealmentVectors);
    bits.PutBit(picture.quantiserScaleType);
    bits.PutBit(picture.intraVlcFormat);
    bits.PutBit(picture.alternateScan);
    bits.PutBit(picture.repeatsFirstField);
    bits.PutBit(picture.IsProgressive()); // chroma_420_type
    bits.PutBit(picture.IsProgressive());
    bits.PutBit(picture.hasCompositeDisplay);
    if (picture.hasCompositeDisplay) {
        bits.PutBit(picture.vAxis);
        bits.PutBits(picture.fieldSequence, 3);
        bits.PutBit(picture.subCarrier);
        bits.PutBits(picture.burstAmplitude, 7);
        bits.PutBits(picture.subCarrierPhase, 8);
    }
}

} // namespace

void CodecHal_Mpeg2WriteSequenceHeader(
    CBitWriter& bits, const SMpeg2SequenceParameters& sequence, const SMpeg2Matrices& matrices) {
    PutStartCode(bits, kSequence);
    bits.PutBits(sequence.width, 12);
    bits.PutBits(sequence.height, 12);
    bits.PutBits(sequence.aspectRatio, 4);
    bits.PutBits(sequence.frameRateCode, 4);
    bits.PutBits(GetBitRateValue(sequence), 18);
    PutMarker(bits);
    bits.PutBits(sequence.bufferSize, 10);
    bits.PutBit(0); // constrained_parameters_flag
    for (const auto& matrix : matrices) {
        bits.PutBit(matrix.has_value());
        for (uint32_t i = 0; matrix && i < matrix->size(); ++i)
            bits.PutBits((*matrix)[i], 8);
    }
    PutSequenceExtension(bits, sequence);
}

void CodecHal_Mpeg2WriteSequenceDisplayExtension(
    CBitWriter& bits, const SMpeg2DisplayParameters& display) {
    PutExtensionStart(bits, EExtension::SequenceDisplay);
    bits.PutBits(display.videoFormat, 3);
    bits.PutBit(display.hasColourDescription);
    if (display.hasColourDescription) {
        bits.PutBits(display.colourPrimaries, 8);
        bits.PutBits(display.transferCharacteristics, 8);
        bits.PutBits(display.matrixCoefficients, 8);
    }
    bits.PutBits(display.width, 14);
    PutMarker(bits);
    bits.PutBits(display.height, 14);
}

void CodecHal_Mpeg2WriteGopHeader(CBitWriter& bits, const SMpeg2PictureParameters& picture) {
    PutStartCode(bits, kGroup);
    bits.PutBit(picture.dropsFrames);
    bits.PutBits(picture.hours, 5);
    bits.PutBits(picture.minutes, 6);
    PutMarker(bits);
    bits.PutBits(picture.seconds, 6);
    bits.PutBits(picture.pictures, 6);
    bits.PutBits(picture.isClosedGop, 1);
    bits.PutBit(0); // broken_link
}

void CodecHal_Mpeg2WritePictureHeader(CBitWriter& bits, const SMpeg2PictureParameters& picture) {
    // MPEG-1's fields for the vectors of one direction must have these bits in MPEG-2.
    constexpr uint32_t kRangeIsInExtension = 0b0111;
    PutStartCode(bits, kPicture);
    bits.PutBits(picture.temporalReference, 10);
    bits.PutBits(uint32_t(picture.type), 3);
    bits.PutBits(picture.bufferDelay, 16);
    for (uint32_t direction = 0; direction < picture.GetReferenceCount(); ++direction)
        bits.PutBits(kRangeIsInExtension, 4);
    bits.PutBit(0); // extra_bit_picture
    PutPictureCodingExtension(bits, picture);
}

SBitRun CodecHal_Mpeg2WriteSliceHeader(
    CBitWriter& bits, const SMpeg2SliceParameters& slice, uint32_t pictureHeight) {
    constexpr uint32_t kTallestWithoutExtension = 2800;
    const uint32_t offset = bits.BeginRun();
    if (pictureHeight > kTallestWithoutExtension) {
        PutStartCode(bits, slice.row % 128 + 1);
        bits.PutBits(slice.row / 128, 3);
    } else {
        PutStartCode(bits, (slice.row + 1) & 0xFF);
    }
    bits.PutBits(slice.quantiserScaleCode, 5);
    bits.PutBit(1); // intra_slice_flag
    bits.PutBits(slice.isIntra, 1);
    bits.PutBits(0, 7);
    bits.PutBit(0); // extra_bit_slice
    return bits.EndRun(offset);
}

} // namespace Media
