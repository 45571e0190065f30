#include "simulator/media/codecs/vc1/headers.h"

#include <algorithm>

#include "simulator/media/codecs/start_codes.h"
#include "simulator/media/codecs/vc1/plane.h"

namespace sim::vc1 {
namespace {

constexpr uint32_t kCompensationCode = 3;
constexpr uint32_t kBiFraction = 22;
// Up to this quantiser, the header says whether half a step is added.
constexpr uint32_t kSmallQuantiser = 8;
constexpr uint32_t kImplicit = 0;
constexpr uint32_t kExplicit = 1;

// Codes an element of one or two bits, whose values are 0, 10 and 11.
template <class Coder>
void CodeOneOfThree(Coder& coder, uint32_t& value) {
    coder.Run(value, false, 2);
}

template <class Coder>
void CodeFraction(Coder& coder, uint32_t& fraction) {
    constexpr uint32_t kLong = 7;
    uint32_t head = std::min(fraction, kLong), tail = fraction - head;
    coder.Fixed(head, 3);
    if (head == kLong)
        coder.Fixed(tail, 4);
    fraction = head + (head == kLong ? tail : 0);
}

template <class Coder>
void CodeQuantiser(Coder& coder, const SSequence& sequence, SPicture& picture) {
    coder.Fixed(picture.quantiserIndex, 5);
    if (picture.quantiserIndex <= kSmallQuantiser)
        coder.Fixed(picture.hasHalfStep, 1);
    if (sequence.quantiserChoice == kExplicit)
        coder.Fixed(picture.isUniform, 1);
    else
        picture.isUniform = sequence.quantiserChoice == kImplicit
                                ? picture.quantiserIndex <= kSmallQuantiser
                                : sequence.quantiserChoice != 2;
}

template <class Coder>
void CodeMacroblockQuantisers(Coder& coder, const SSequence& sequence, SPicture& picture) {
    constexpr uint32_t kTwoEdges = 1, kAllMacroblocks = 3, kLongDifference = 7;
    if (!sequence.macroblockQuantisers)
        return;
    if (sequence.macroblockQuantisers != 2) {
        coder.Fixed(picture.variesQuantiser, 1);
        if (!picture.variesQuantiser)
            return;
        coder.Fixed(picture.quantiserProfile, 2);
        if (picture.quantiserProfile == kAllMacroblocks) {
            coder.Fixed(picture.hasTwoQuantisers, 1);
            if (!picture.hasTwoQuantisers)
                return;
        } else if (picture.quantiserProfile >= kTwoEdges) {
            coder.Fixed(picture.quantiserEdge, 2);
        }
    }
    coder.Fixed(picture.quantiserDifference, 3);
    if (picture.quantiserDifference == kLongDifference)
        coder.Fixed(picture.alternateQuantiser, 5);
}

template <class Coder>
void CodeTransforms(Coder& coder, const SSequence& sequence, SPicture& picture) {
    if (!sequence.hasVariableTransforms)
        return;
    coder.Fixed(picture.hasOneTransform, 1);
    if (picture.hasOneTransform)
        coder.Fixed(picture.transform, 2);
}

template <class Coder>
void CodeIntensity(Coder& coder, SIntensity& intensity) {
    coder.Fixed(intensity.scale, 6);
    coder.Fixed(intensity.shift, 6);
}

template <class Coder>
class CPictureCoder {
public:
    CPictureCoder(Coder& coder, const SSequence& sequence, SPicture& picture)
        : coder_(coder), sequence_(sequence), picture_(picture) {}

    void CodeFrame() {
        if (!sequence_.isAdvanced)
            return CodeMainFrame();
        if (sequence_.isInterlaced)
            CodeAs(picture_.coding, [&](uint32_t& value) { CodeOneOfThree(coder_, value); });
        if (picture_.IsField())
            coder_.Fixed(picture_.fieldTypes, 3);
        else
            CodeAs(picture_.frameType, [&](uint32_t& type) { coder_.Run(type, false, 4); });
        if (sequence_.hasFrameCounter)
            coder_.Fixed(picture_.frameCounter, 8);
        if (sequence_.hasPulldown) {
            if (!sequence_.isInterlaced || sequence_.hasSegmentedFrames) {
                coder_.Fixed(picture_.repeatedFrames, 2);
            } else {
                coder_.Fixed(picture_.isTopFieldFirst, 1);
                coder_.Fixed(picture_.repeatsFirstField, 1);
            }
        }
        if (picture_.Type() == EType::Skipped)
            return;
        coder_.Fixed(picture_.roundsDown, 1);
        if (sequence_.isInterlaced)
            coder_.Fixed(picture_.hasFieldChroma, 1);
        const bool isBetween = picture_.IsField() && picture_.fieldTypes >= 4;
        if (picture_.IsField() && !isBetween && sequence_.hasReferenceDistance)
            CodeReferenceDistance();
        if (picture_.coding == ECoding::Progressive && sequence_.hasInterpolation)
            coder_.Fixed(picture_.isInterpolated, 1);
        if (isBetween ||
            (picture_.coding == ECoding::Progressive && picture_.frameType == EType::B))
            CodeFraction(coder_, picture_.fraction);
        if (!picture_.IsField() && picture_.frameType == EType::B &&
            picture_.fraction == kBiFraction)
            picture_.frameType = EType::Bi;
        CodeRest();
    }

    // Codes the elements that each field has for itself.
    void CodeRest() {
        CodeQuantiser(coder_, sequence_, picture_);
        if (sequence_.hasPostprocessing)
            coder_.Fixed(picture_.postprocessing, 2);
        switch (picture_.Type()) {
        case EType::P:
            CodePredicted();
            break;
        case EType::B:
            CodeBidirectional();
            break;
        default:
            CodeIntra();
        }
        CodeTables();
        if (picture_.IsIntra())
            CodeMacroblockQuantisers(coder_, sequence_, picture_);
    }

private:
    template <class Enum, class Code>
    static void CodeAs(Enum& value, Code code) {
        uint32_t number = uint32_t(value);
        code(number);
        value = Enum(number);
    }

    void CodePlane(SPlane& plane) {
        vc1::CodePlane(coder_, plane, sequence_.Columns(), sequence_.Rows(picture_.IsField()));
    }

    void CodeReferenceDistance() {
        constexpr uint32_t kLong = 3;
        uint32_t head = std::min(picture_.referenceDistance, kLong);
        uint32_t tail = picture_.referenceDistance - head;
        coder_.Fixed(head, 2);
        if (head == kLong)
            coder_.Run(tail, false, 14);
        picture_.referenceDistance = head + (head == kLong ? tail : 0);
    }

    void CodeMainFrame() {
        if (sequence_.hasInterpolation)
            coder_.Fixed(picture_.isInterpolated, 1);
        coder_.Fixed(picture_.frameCounter, 2);
        if (sequence_.hasRangeReduction)
            coder_.Fixed(picture_.isRangeReduced, 1);
        if (picture_.frameType == EType::Bi)
            // In the main profile such a picture is coded as a B picture with this fraction.
            picture_.fraction = kBiFraction;
        bool isPredicted = picture_.frameType == EType::P;
        bool isIntra = picture_.frameType == EType::I;
        coder_.Fixed(isPredicted, 1);
        if (!isPredicted && sequence_.mostBFrames)
            coder_.Fixed(isIntra, 1);
        else
            isIntra = !isPredicted;
        picture_.frameType = isPredicted ? EType::P : isIntra ? EType::I : EType::B;
        if (picture_.frameType == EType::B) {
            CodeFraction(coder_, picture_.fraction);
            if (picture_.fraction == kBiFraction)
                picture_.frameType = EType::Bi;
        }
        uint32_t fullness = 0;
        if (picture_.IsIntra())
            coder_.Fixed(fullness, 7);
        CodeQuantiser(coder_, sequence_, picture_);
        if (sequence_.hasExtendedVectors)
            coder_.Run(picture_.vectorRange, false, 3);
        if (sequence_.hasResolutions && picture_.frameType != EType::B)
            coder_.Fixed(picture_.resolution, 2);
        if (picture_.frameType == EType::P) {
            CodeVectorMode();
            CodeProgressivePredicted();
        } else if (picture_.frameType == EType::B) {
            coder_.Fixed(picture_.vectorCode, 1);
            CodeProgressiveBidirectional();
        }
        CodeTables();
    }

    void CodeIntra() {
        if (picture_.coding == ECoding::InterlacedFrame)
            CodePlane(picture_.fieldTransforms);
        CodePlane(picture_.acPredictions);
        if (sequence_.hasOverlap && picture_.Quantiser(sequence_) <= kSmallQuantiser) {
            CodeOneOfThree(coder_, picture_.overlapCondition);
            if (picture_.overlapCondition == 2)
                CodePlane(picture_.overlaps);
        }
    }

    void CodeRanges() {
        if (sequence_.hasExtendedVectors)
            coder_.Run(picture_.vectorRange, false, 3);
        // The range of differential vectors: predicted progressive frames have it, too, but not
        // those between references.
        if (sequence_.isInterlaced && sequence_.hasExtendedDifferentialVectors &&
            (picture_.Type() == EType::P || picture_.coding != ECoding::Progressive))
            coder_.Run(picture_.differentialRange, false, 3);
    }

    void CodeVectorMode() {
        coder_.Run(picture_.vectorCode, true, 4);
        if (picture_.vectorCode != kCompensationCode)
            return;
        coder_.Run(picture_.compensatedVectorCode, true, 3);
        if (!picture_.IsField())
            return CodeIntensity(coder_, picture_.intensities[0]);
        coder_.Run(picture_.compensatedFields, true, 2);
        if (picture_.compensatedFields != 1)
            CodeIntensity(coder_, picture_.intensities[0]);
        if (picture_.compensatedFields != 2)
            CodeIntensity(coder_, picture_.intensities[1]);
    }

    void CodePredicted() {
        if (picture_.IsField()) {
            coder_.Fixed(picture_.hasTwoReferences, 1);
            if (!picture_.hasTwoReferences)
                coder_.Fixed(picture_.refersToFartherField, 1);
        }
        CodeRanges();
        if (picture_.coding == ECoding::InterlacedFrame) {
            coder_.Fixed(picture_.hasFourVectorSwitch, 1);
            coder_.Fixed(picture_.compensatesFrame, 1);
            if (picture_.compensatesFrame)
                CodeIntensity(coder_, picture_.intensities[0]);
            CodePlane(picture_.skipped);
            CodeInterlacedTables(picture_.hasFourVectorSwitch);
        } else {
            CodeVectorMode();
            if (!picture_.IsField())
                return CodeProgressivePredicted();
            coder_.Fixed(picture_.modeTable, 3);
            coder_.Fixed(picture_.vectorTable, 2 + picture_.hasTwoReferences);
            CodeFieldPatterns();
        }
        CodeMacroblockQuantisers(coder_, sequence_, picture_);
        CodeTransforms(coder_, sequence_, picture_);
    }

    void CodeProgressivePredicted() {
        if (picture_.VectorMode(sequence_) == EVectorMode::Mixed)
            CodePlane(picture_.fourVectors);
        CodePlane(picture_.skipped);
        CodeProgressiveTables();
    }

    void CodeBidirectional() {
        if (picture_.coding == ECoding::InterlacedFrame)
            CodeFraction(coder_, picture_.fraction);
        CodeRanges();
        if (picture_.IsField()) {
            coder_.Run(picture_.vectorCode, true, 3);
            CodePlane(picture_.forward);
            coder_.Fixed(picture_.modeTable, 3);
            coder_.Fixed(picture_.vectorTable, 3);
            CodeFieldPatterns();
        } else if (picture_.coding == ECoding::InterlacedFrame) {
            coder_.Fixed(picture_.compensatesFrame, 1);
            CodePlane(picture_.direct);
            CodePlane(picture_.skipped);
            CodeInterlacedTables(true);
        } else {
            coder_.Fixed(picture_.vectorCode, 1);
            return CodeProgressiveBidirectional();
        }
        CodeMacroblockQuantisers(coder_, sequence_, picture_);
        CodeTransforms(coder_, sequence_, picture_);
    }

    void CodeProgressiveBidirectional() {
        CodePlane(picture_.direct);
        CodePlane(picture_.skipped);
        CodeProgressiveTables();
    }

    void CodeProgressiveTables() {
        coder_.Fixed(picture_.vectorTable, 2);
        coder_.Fixed(picture_.patternTable, 2);
        CodeMacroblockQuantisers(coder_, sequence_, picture_);
        CodeTransforms(coder_, sequence_, picture_);
    }

    void CodeInterlacedTables(bool hasFourVectors) {
        coder_.Fixed(picture_.modeTable, 2);
        coder_.Fixed(picture_.vectorTable, 2);
        coder_.Fixed(picture_.patternTable, 3);
        coder_.Fixed(picture_.twoVectorTable, 2);
        if (hasFourVectors)
            coder_.Fixed(picture_.fourVectorTable, 2);
    }

    void CodeFieldPatterns() {
        coder_.Fixed(picture_.patternTable, 3);
        if (picture_.VectorMode(sequence_) == EVectorMode::Mixed)
            coder_.Fixed(picture_.fourVectorTable, 2);
    }

    void CodeTables() {
        CodeOneOfThree(coder_, picture_.chromaAcTable);
        if (picture_.IsIntra())
            CodeOneOfThree(coder_, picture_.lumaAcTable);
        coder_.Fixed(picture_.dcTable, 1);
    }

    Coder& coder_;
    const SSequence& sequence_;
    SPicture& picture_;
};

} // namespace

EType SFrameElements::Type() const {
    if (!IsField())
        return frameType;
    const bool isSecondKind = fieldTypes >> (isSecondField ? 0 : 1) & 1;
    if (fieldTypes & 4)
        return isSecondKind ? EType::Bi : EType::B;
    return isSecondKind ? EType::P : EType::I;
}

uint32_t SPicture::Quantiser(const SSequence& sequence) const {
    constexpr uint8_t kImplicitQuantisers[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 6, 7, 8, 9, 10, 11, 12,
        13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 27, 29, 31};
    return sequence.quantiserChoice == kImplicit ? kImplicitQuantisers[quantiserIndex & 31]
                                                 : quantiserIndex;
}

bool SPicture::Compensates() const {
    return Type() == EType::P &&
           (coding == ECoding::InterlacedFrame ? compensatesFrame
                                               : vectorCode == kCompensationCode);
}

EVectorMode SPicture::VectorMode(const SSequence& sequence) const {
    using enum EVectorMode;
    if (coding == ECoding::InterlacedFrame)
        return One;
    if (Type() == EType::B && !IsField())
        return vectorCode ? One : OneHalfBilinear;
    const bool isFine = Quantiser(sequence) <= 12;
    uint32_t code = vectorCode;
    if (Type() == EType::P) {
        // With a compensation, the code of the vectors stands behind the compensation's own.
        code = code == kCompensationCode ? compensatedVectorCode : std::min(code, 3u);
    }
    constexpr EVectorMode kModes[2][4] = {
        {OneHalfBilinear, One, OneHalf, Mixed}, {One, Mixed, OneHalf, OneHalfBilinear}};
    return kModes[isFine][code & 3];
}

void SPicture::DropCompensation() {
    if (Compensates() && coding != ECoding::InterlacedFrame)
        vectorCode = compensatedVectorCode == 3 ? 4 : compensatedVectorCode;
    compensatesFrame = false;
}

void SPicture::AddCompensation(SIntensity intensity) {
    compensatedVectorCode = std::min(vectorCode, 3u);
    vectorCode = kCompensationCode;
    intensities[0] = intensity;
}

SPicture ReadPicture(CBitReader& bits, const SSequence& sequence) {
    SPicture picture;
    CPictureCoder(bits, sequence, picture).CodeFrame();
    return picture;
}

SPicture ReadSecondField(CBitReader& bits, const SSequence& sequence, const SFrameElements& first) {
    SPicture picture;
    static_cast<SFrameElements&>(picture) = first;
    picture.isSecondField = true;
    CPictureCoder(bits, sequence, picture).CodeRest();
    return picture;
}

void WritePicture(CBitWriter& bits, const SSequence& sequence, SPicture picture) {
    CPictureCoder coder(bits, sequence, picture);
    if (picture.isSecondField)
        coder.CodeRest();
    else
        coder.CodeFrame();
}

std::vector<uint8_t> WriteSequence(const SSequence& from) {
    CBitWriter bits;
    if (!from.isAdvanced) {
        constexpr uint32_t kMainProfile = 4;
        bits.Put(kMainProfile, 4);
        bits.Put(0, 8);
        bits.Put(from.hasLoopFilter, 1);
        bits.Put(0, 1);
        bits.Put(from.hasResolutions, 1);
        bits.Put(1, 1);
        bits.Put(from.hasFastChroma, 1);
        bits.Put(from.hasExtendedVectors, 1);
        bits.Put(from.macroblockQuantisers, 2);
        bits.Put(from.hasVariableTransforms, 1);
        bits.Put(0, 1);
        bits.Put(from.hasOverlap, 1);
        bits.Put(from.hasSyncMarkers, 1);
        bits.Put(from.hasRangeReduction, 1);
        bits.Put(from.mostBFrames, 3);
        bits.Put(from.quantiserChoice, 2);
        bits.Put(from.hasInterpolation, 1);
        bits.Put(1, 1);
        std::vector<uint8_t> header = bits.Close();
        header.pop_back();
        return header;
    }
    constexpr uint32_t kAdvancedProfile = 3, kLevel = 2, k420 = 1;
    bits.Put(kAdvancedProfile, 2);
    bits.Put(kLevel, 3);
    bits.Put(k420, 2);
    bits.Put(0, 8);
    bits.Put(from.hasPostprocessing, 1);
    // Damage may leave a width or height of 1.
    bits.Put(std::max(from.width / 2, 1u) - 1, 12);
    bits.Put(std::max(from.height / 2, 1u) - 1, 12);
    bits.Put(from.hasPulldown, 1);
    bits.Put(from.isInterlaced, 1);
    bits.Put(from.hasFrameCounter, 1);
    bits.Put(from.hasInterpolation, 1);
    bits.Put(1, 1);
    bits.Put(from.hasSegmentedFrames, 1);
    bits.Put(0, 2); // no elements about the display or buffers
    std::vector<uint8_t> header;
    AppendUnit(header, EUnit::Sequence, bits.Close());

    bits = {};
    bits.Put(0b01, 2); // a closed entry
    bits.Put(from.hasPanScan, 1);
    bits.Put(from.hasReferenceDistance, 1);
    bits.Put(from.hasLoopFilter, 1);
    bits.Put(from.hasFastChroma, 1);
    bits.Put(from.hasExtendedVectors, 1);
    bits.Put(from.macroblockQuantisers, 2);
    bits.Put(from.hasVariableTransforms, 1);
    bits.Put(from.hasOverlap, 1);
    bits.Put(from.quantiserChoice, 2);
    bits.Put(0, 1); // pictures have the sequence's size
    if (from.hasExtendedVectors)
        bits.Put(from.hasExtendedDifferentialVectors, 1);
    bits.Put(0, 2); // no range mapping
    AppendUnit(header, EUnit::EntryPoint, bits.Close());
    return header;
}

void AppendUnit(std::vector<uint8_t>& stream, EUnit unit, std::span<const uint8_t> bytes) {
    stream.insert(stream.end(), {0, 0, 1, uint8_t(unit)});
    const std::vector<uint8_t> escaped = Escape(bytes);
    stream.insert(stream.end(), escaped.begin(), escaped.end());
}

} // namespace sim::vc1
