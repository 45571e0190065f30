// The parameters that an application gives the AVC encoder.
#pragma once

#include <cstddef>
#include <cstdint>

#include "media/encode/encode_picture.h"

namespace Media {

// Names a surface, or in a slice's lists a position in the picture's list of references.
struct SAvcPictureEntry {
    static constexpr uint8_t kNone = 127;

    uint8_t index : 7;
    // In the picture's list this marks a long-term reference, elsewhere the bottom field.
    uint8_t flag : 1;
};
static_assert(sizeof(SAvcPictureEntry) == 1);

enum EAvcProfile : uint8_t { kAvcBaseline = 66, kAvcMain = 77, kAvcHigh = 100 };

enum class ERateMethod : uint8_t {
    Constant = 1,
    Variable = 2,
    FixedQp = 3,
    Average = 4,
    Conference = 100,
};

struct SAvcSequenceParameters {
    static constexpr uint32_t kIdCount = 6;

    uint16_t width;
    uint16_t height;
    uint8_t profile;
    uint8_t level;
    uint16_t gopLength;
    uint8_t referenceDistance;
    uint8_t unread9;
    uint8_t targetUsage;
    ERateMethod rateMethod;
    uint16_t targetKbps;
    uint16_t maxKbps;
    uint16_t unread16;
    uint16_t framesPer100Seconds;
    uint32_t initialFullness;
    uint32_t bufferSize;
    uint8_t referenceCount;
    uint8_t id;
    uint8_t chromaFormat;
    uint8_t unread31[2];
    uint8_t log2MaxFrameNumMinus4;
    uint8_t orderCountType;
    uint8_t log2MaxOrderCountLsbMinus4;
    uint8_t orderCycleLength;
    int32_t offsetForNonReference;
    int32_t offsetForBottomField;
    int32_t offsetsForReferences[256];
    uint16_t cropLeft;
    uint16_t cropRight;
    uint16_t cropTop;
    uint16_t cropBottom;
    uint16_t hasMatrices : 1;
    uint16_t hasLists : 1;
    uint16_t deltaOrderAlwaysZero : 1;
    uint16_t frameMacroblocksOnly : 1;
    uint16_t direct8x8Inference : 1;
    uint16_t hasVui : 1;
    uint16_t hasCropping : 1;
    uint16_t unreadFlags : 9;
    uint16_t unread1082;
    uint32_t resetsRateControl : 1;
    uint32_t secondResetFlag : 1;
    uint32_t unreadResetFlags : 30;
    uint32_t maxFrameSize;
    // Accuracy and convergence only count for ERateMethod::Average.
    uint16_t accuracy;
    uint16_t convergence;
};
static_assert(sizeof(SAvcSequenceParameters) == 1096);
static_assert(offsetof(SAvcSequenceParameters, referenceCount) == 28);
static_assert(offsetof(SAvcSequenceParameters, offsetForNonReference) == 40);
static_assert(offsetof(SAvcSequenceParameters, cropLeft) == 1072);
static_assert(offsetof(SAvcSequenceParameters, maxFrameSize) == 1088);

struct SAvcPictureParameters {
    static constexpr uint32_t kIdCount = 12;
    static constexpr uint32_t kReferenceCount = 16;
    static constexpr uint32_t kLeastSize = 194;
    // Bits of `coding`.
    static constexpr uint8_t kField = 0x01;
    static constexpr uint8_t kUnsupportedCoding = 0x32;
    // Bits of `control`, whose bits 2 to 6 are for the kernels.
    static constexpr uint32_t kSearchesSourcePictures = 1;
    static constexpr uint32_t kOmitsHeaders = 2;

    SAvcPictureEntry source;
    SAvcPictureEntry reconstructed;
    EPictureType type;
    uint8_t coding;
    uint8_t sliceCount;
    int8_t qp;
    SAvcPictureEntry references[kReferenceCount];
    uint8_t unread22[6];
    int32_t orderCounts[2];
    int32_t referenceOrderCounts[kReferenceCount][2];
    uint16_t frameNum;
    uint16_t unread166;
    uint32_t endsSequence;
    uint32_t endsStream;
    uint32_t control;
    uint32_t feedbackNumber;
    uint8_t isIdr;
    uint8_t id;
    uint8_t sequenceId;
    uint8_t defaultCountsMinusOne[2];
    int8_t chromaQpOffset;
    int8_t secondChromaQpOffset;
    uint8_t unread191;
    uint16_t usesCabac : 1;
    uint16_t hasBottomFieldOrder : 1;
    uint16_t isWeighted : 1;
    uint16_t weightedBipredIdc : 2;
    uint16_t constrainedIntra : 1;
    uint16_t transform8x8 : 1;
    uint16_t hasMatrices : 1;
    uint16_t hasLists : 1;
    uint16_t isReference : 1;
    uint16_t unreadFlags : 6;
    uint16_t unread194;
};
static_assert(sizeof(SAvcPictureParameters) == 196);
static_assert(offsetof(SAvcPictureParameters, orderCounts) == 28);
static_assert(offsetof(SAvcPictureParameters, frameNum) == 164);
static_assert(offsetof(SAvcPictureParameters, isIdr) == 184);

enum class EAvcSliceClass : uint8_t { P, B, I };

struct SAvcWeight {
    int16_t weight;
    int16_t offset;
};

struct SAvcSliceParameters {
    static constexpr uint32_t kListLength = 32;

    EAvcSliceClass GetClass() const { return EAvcSliceClass(type % 5); }
    uint32_t GetListCount() const {
        return GetClass() == EAvcSliceClass::B ? 2 : GetClass() == EAvcSliceClass::P;
    }

    uint16_t macroblockCount;
    SAvcPictureEntry lists[2][kListLength];
    SAvcWeight weights[2][kListLength][3]; // luma, Cb and Cr
    uint16_t firstMacroblock;
    uint8_t type;
    uint8_t pictureId;
    uint16_t spatialDirect : 1;
    uint16_t overridesCounts : 1;
    uint16_t becomesLongTerm : 1;
    uint16_t unreadFlags : 13;
    uint16_t idrId;
    uint16_t orderCountLsb;
    int32_t deltaOrderCountBottom;
    int32_t deltaOrderCounts[2];
    uint8_t countsMinusOne[2];
    uint8_t lumaLog2Denominator;
    uint8_t chromaLog2Denominator;
    uint8_t cabacInitIdc;
    int8_t qpDelta;
    uint8_t disableDeblockingIdc;
    int8_t alphaOffset;
    int8_t betaOffset;
    uint8_t unread865;
    uint16_t id;
};
static_assert(sizeof(SAvcSliceParameters) == 868);
static_assert(offsetof(SAvcSliceParameters, firstMacroblock) == 834);
static_assert(offsetof(SAvcSliceParameters, deltaOrderCountBottom) == 844);
static_assert(offsetof(SAvcSliceParameters, disableDeblockingIdc) == 862);

// The matrices of intra Y, Cb and Cr, then of inter; the large ones are of luma alone.
struct SAvcMatrices {
    uint8_t lists4x4[6][16];
    uint8_t lists8x8[2][64];
};

// The head of the buffer of matrices, whose lists are in zig-zag order.
struct SAvcMatrixParameters {
    uint32_t isForPicture; // else for a sequence
    uint8_t id;
    SAvcMatrices lists;
};
static_assert(offsetof(SAvcMatrixParameters, lists) == 5);

struct SAvcVuiParameters {
    static constexpr uint32_t kMostBuffers = 32;

    uint16_t hasAspectRatio : 1;
    uint16_t hasOverscan : 1;
    uint16_t overscanIsAppropriate : 1;
    uint16_t hasSignalType : 1;
    uint16_t isFullRange : 1;
    uint16_t hasColourDescription : 1;
    uint16_t hasChromaLocation : 1;
    uint16_t hasTiming : 1;
    uint16_t hasFixedFrameRate : 1;
    uint16_t hasNalHrd : 1;
    uint16_t hasVclHrd : 1;
    uint16_t isLowDelay : 1;
    uint16_t hasPictureStructure : 1;
    uint16_t hasRestrictions : 1;
    uint16_t vectorsCrossBoundaries : 1;
    uint16_t unreadFlag : 1;
    uint16_t sampleWidth;
    uint16_t sampleHeight;
    uint8_t aspectRatioIdc;
    uint8_t videoFormat;
    uint8_t colourPrimaries;
    uint8_t transferCharacteristics;
    uint8_t matrixCoefficients;
    uint8_t chromaLocations[2];
    uint8_t maxBytesPerPictureDenominator;
    uint8_t maxBitsPerMacroblockDenominator;
    uint8_t log2MaxVectorLengths[2];
    uint8_t reorderedFrames;
    uint8_t bufferedFrames;
    uint8_t bufferCountMinusOne;
    uint8_t bitRateScale;
    uint8_t bufferSizeScale;
    uint32_t unitsInTick;
    uint32_t timeScale;
    uint32_t bitRatesMinusOne[kMostBuffers];
    uint32_t bufferSizesMinusOne[kMostBuffers];
    uint32_t constantRateBits;
    uint8_t initialRemovalDelayLengthMinusOne;
    uint8_t removalDelayLengthMinusOne;
    uint8_t outputDelayLengthMinusOne;
    uint8_t timeOffsetLength;
};
static_assert(sizeof(SAvcVuiParameters) == 296 && offsetof(SAvcVuiParameters, unitsInTick) == 24);

} // namespace Media
