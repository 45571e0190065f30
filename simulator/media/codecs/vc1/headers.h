// Describes the headers of a VC-1 stream, and reads and writes them.
#pragma once

#include <array>

#include "simulator/media/codecs/vc1/plane.h"

namespace sim::vc1 {

// The elements of the sequence and its entry points. Without `isAdvanced` the profile is the main
// one.
struct SSequence {
    uint32_t Columns() const { return (width + 15) / 16; }
    uint32_t Rows(bool ofField = false) const {
        const uint32_t rows = (height + 15) / 16;
        return ofField ? (rows + 1) / 2 : rows;
    }

    bool isAdvanced = true;
    uint32_t width = 0;
    uint32_t height = 0;
    bool hasLoopFilter = false;
    bool hasFastChroma = false;
    bool hasExtendedVectors = false;
    uint32_t macroblockQuantisers = 0; // DQUANT
    bool hasVariableTransforms = false;
    bool hasOverlap = false;
    // How the quantiser is chosen: implicitly, explicitly, non-uniform, or uniform.
    uint32_t quantiserChoice = 0;
    bool hasInterpolation = false;

    // These elements exist in the advanced profile.
    bool hasPostprocessing = false;
    bool hasPulldown = false;
    bool isInterlaced = false;
    bool hasFrameCounter = false;
    bool hasSegmentedFrames = false;
    bool hasPanScan = false;
    bool hasReferenceDistance = false;
    bool hasExtendedDifferentialVectors = false;

    // These elements exist in the main profile.
    bool hasResolutions = false;
    bool hasSyncMarkers = false;
    bool hasRangeReduction = false;
    uint32_t mostBFrames = 0;
};

enum class ECoding : uint32_t { Progressive, InterlacedFrame, Fields };
enum class EType : uint32_t { P, B, I, Bi, Skipped };
enum class EVectorMode { Mixed, One, OneHalf, OneHalfBilinear, Compensation };

struct SIntensity {
    bool operator==(const SIntensity&) const = default;

    uint32_t scale = 32;
    uint32_t shift = 0;
};

// The header elements that both fields of a frame share.
struct SFrameElements {
    bool IsField() const { return coding == ECoding::Fields; }
    bool IsBottom() const { return IsField() && isTopFieldFirst == isSecondField; }
    EType Type() const;
    bool IsIntra() const { return Type() == EType::I || Type() == EType::Bi; }
    // Whether the picture lies between two references, and is none itself.
    bool IsBetween() const { return Type() == EType::B || Type() == EType::Bi; }

    ECoding coding = ECoding::Progressive;
    EType frameType = EType::I;
    uint32_t fieldTypes = 0;
    bool isSecondField = false;
    uint32_t frameCounter = 0;
    uint32_t repeatedFrames = 0;
    bool isTopFieldFirst = true;
    bool repeatsFirstField = false;
    bool roundsDown = false;
    bool hasFieldChroma = false;
    uint32_t referenceDistance = 0;
    uint32_t fraction = 0; // the code that tells where a B picture lies between its references
    bool isInterpolated = false;
    bool isRangeReduced = false;
};

// The header of a frame, or of one of its fields.
struct SPicture : SFrameElements {
    uint32_t Quantiser(const SSequence& sequence) const;
    // Answers how many motion vectors a macroblock may have, and how fine they are, also where
    // `vectorCode` only says that the reference's intensity changes.
    EVectorMode VectorMode(const SSequence& sequence) const;
    bool Compensates() const;
    void DropCompensation();
    // Adds a change of intensity to a progressive picture.
    void AddCompensation(SIntensity intensity);

    uint32_t quantiserIndex = 1;
    bool hasHalfStep = false;
    bool isUniform = false;
    uint32_t postprocessing = 0;
    uint32_t resolution = 0;

    SPlane fieldTransforms;
    SPlane acPredictions;
    // Where blocks are smoothed at their edges: nowhere, everywhere, or in marked macroblocks.
    uint32_t overlapCondition = 0;
    SPlane overlaps;
    SPlane fourVectors;
    SPlane skipped;
    SPlane direct;
    SPlane forward;

    bool hasTwoReferences = false;
    bool refersToFartherField = false;
    uint32_t vectorRange = 0;
    uint32_t differentialRange = 0;
    bool hasFourVectorSwitch = false;
    uint32_t vectorCode = 0;
    uint32_t compensatedVectorCode = 0;
    // A code for the fields whose intensity changes: both, the bottom one, or the top one.
    uint32_t compensatedFields = 0;
    // The changes for the top field or the whole frame, and for the bottom field.
    std::array<SIntensity, 2> intensities;
    // Whether an interlaced frame changes the intensity of its reference.
    bool compensatesFrame = false;

    uint32_t modeTable = 0;
    uint32_t vectorTable = 0;
    uint32_t patternTable = 0;
    uint32_t twoVectorTable = 0;
    uint32_t fourVectorTable = 0;

    bool variesQuantiser = false;
    // A code for where the other quantiser is used: all edges, two, one, or all macroblocks.
    uint32_t quantiserProfile = 0;
    uint32_t quantiserEdge = 0;
    bool hasTwoQuantisers = false;
    uint32_t quantiserDifference = 0;
    uint32_t alternateQuantiser = 1;

    bool hasOneTransform = false;
    uint32_t transform = 0;
    uint32_t chromaAcTable = 0;
    uint32_t lumaAcTable = 0;
    bool dcTable = false;
};

// The next functions read and write a picture's header, up to the first macroblock.
SPicture ReadPicture(CBitReader& bits, const SSequence& sequence);
SPicture ReadSecondField(CBitReader& bits, const SSequence& sequence, const SFrameElements& first);
void WritePicture(CBitWriter& bits, const SSequence& sequence, SPicture picture);

// Writes the headers before the first picture, as a decoder wants them.
std::vector<uint8_t> WriteSequence(const SSequence& sequence);

// The last byte of a start code, which tells what kind of unit follows.
enum class EUnit : uint8_t { Slice = 0x0B, Field, Frame, EntryPoint, Sequence };
void AppendUnit(std::vector<uint8_t>& stream, EUnit unit, std::span<const uint8_t> bytes);

} // namespace sim::vc1
