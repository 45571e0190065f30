// The parameters that an application gives the MPEG-2 encoder.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "media/encode/encode_picture.h"

namespace Media {

struct SMpeg2SequenceParameters {
    uint16_t width;
    uint16_t height;
    // Profile and level, as the stream's profile_and_level_indication has them.
    uint8_t profile;
    uint8_t level;
    uint8_t chromaFormat;
    uint8_t rateMethod; // the caller controls the rate, whatever this says
    uint16_t aspectRatio : 4;
    uint16_t frameRateCode : 4;
    uint16_t frameRateExtensionN : 2;
    uint16_t unreadBit : 1;
    uint16_t frameRateExtensionD : 5;
    uint16_t unread10;
    uint32_t bitRate;    // a second
    uint32_t bufferSize; // in 16 Kibit
    uint8_t isProgressive : 1;
    uint8_t isLowDelay : 1;
    uint8_t unreadFlags : 6;
    uint8_t unread21[3];
};
static_assert(sizeof(SMpeg2SequenceParameters) == 24);
static_assert(offsetof(SMpeg2SequenceParameters, bitRate) == 12);

struct SMpeg2PictureEntry {
    static constexpr uint8_t kNone = 127;

    uint8_t index : 7;
    uint8_t unreadBit : 1;
};

struct SMpeg2PictureParameters {
    bool IsProgressive() const { return !isField && !isInterlaced; }
    bool IsTopFieldFirst() const { return !isBottomFieldFirst; }
    // A progressive frame has no other prediction than that of frames.
    bool HasFramePredictionOnly() const { return IsProgressive() || framePredictionOnly; }
    // `which` is forward horizontal, forward vertical, backward horizontal or backward vertical.
    uint32_t GetFCode(uint32_t which) const { return fCodes >> 4 * which & 15; }
    uint32_t GetReferenceCount() const { return uint32_t(type) - 1; }

    SMpeg2PictureEntry source;
    SMpeg2PictureEntry reconstructed;
    EPictureType type;
    uint8_t isField : 1;
    uint8_t isInterlaced : 1;
    uint8_t unreadCoding : 2;
    uint8_t isBottomFieldFirst : 1;
    uint8_t unsupportedCoding : 1;
    uint8_t unreadMoreCoding : 2;
    uint8_t unread4[3];
    uint8_t allowsFourVectors;
    SMpeg2PictureEntry references[2]; // forward and backward
    uint8_t unread10[2];
    // When this is set, the references are source pictures, not reconstructed ones.
    uint32_t lastPictureInGop;
    uint32_t feedbackNumber;
    uint32_t alternateScan : 1;
    uint32_t intraVlcFormat : 1;
    uint32_t quantiserScaleType : 1;
    uint32_t hasConcealmentVectors : 1;
    uint32_t framePredictionOnly : 1;
    uint32_t unreadBit : 1;
    uint32_t intraDcPrecision : 2;
    uint32_t fCodes : 16;
    uint32_t unreadBits : 8;
    uint32_t endsSequence;
    uint32_t beginsGop;
    uint8_t unread32[3];
    uint8_t isClosedGop;
    uint32_t dropsFrames : 1;
    uint32_t hours : 5;
    uint32_t minutes : 6;
    uint32_t unreadMarker : 1;
    uint32_t seconds : 6;
    uint32_t pictures : 6;
    uint32_t unreadTime : 7;
    uint16_t temporalReference;
    uint16_t bufferDelay;
    uint32_t repeatsFirstField : 1;
    uint32_t hasCompositeDisplay : 1;
    uint32_t vAxis : 1;
    uint32_t fieldSequence : 3;
    uint32_t subCarrier : 1;
    uint32_t burstAmplitude : 7;
    uint32_t subCarrierPhase : 8;
    uint32_t unreadDisplay : 10;
};
static_assert(sizeof(SMpeg2PictureParameters) == 48);
static_assert(offsetof(SMpeg2PictureParameters, references) == 8);
static_assert(offsetof(SMpeg2PictureParameters, endsSequence) == 24);
static_assert(offsetof(SMpeg2PictureParameters, temporalReference) == 40);

struct SMpeg2SliceParameters {
    uint16_t macroblockCount;
    uint16_t column;
    uint16_t row;
    uint16_t isIntra;
    uint8_t quantiserScaleCode;
    uint8_t unread9;
};
static_assert(sizeof(SMpeg2SliceParameters) == 10);

struct SMpeg2DisplayParameters {
    uint8_t videoFormat : 3;
    uint8_t unreadBits : 4;
    uint8_t hasColourDescription : 1;
    uint8_t colourPrimaries;
    uint8_t transferCharacteristics;
    uint8_t matrixCoefficients;
    uint16_t width;
    uint16_t height;
};
static_assert(sizeof(SMpeg2DisplayParameters) == 8);

// The head of the buffer of matrices: first that of intra blocks, then that of the others.
struct SMpeg2MatrixParameters {
    uint8_t unread0[5];
    uint8_t isLoaded[2];
    uint8_t unread7[2];
    // The values are in zig-zag order, of 16 bits each: the low byte, then the high one.
    uint8_t values[2][64][2];
};
static_assert(offsetof(SMpeg2MatrixParameters, values) == 9);

} // namespace Media
