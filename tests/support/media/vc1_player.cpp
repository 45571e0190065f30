/*
 * Turns a coded VC-1 frame into one call for each picture, with parameters, slices and data, and
 * hands these to a decoder callback. Advanced streams are cut at their start codes, where a frame
 * or field unit opens a call and slice units join the last one; a main profile frame becomes a
 * single call. The references, the picture count, the rounding and the bilinear flag carry over
 * from frame to frame, so frames must be played in decoding order.
 */
#include "support/media/vc1_player.h"

#include <algorithm>

#include "simulator/media/codecs/start_codes.h"

using namespace sim;
using namespace sim::vc1;

namespace {

constexpr uint16_t kNone = 0xFFFF;

struct SUnit {
    EUnit kind;
    std::span<const uint8_t> bytes; // with the start code
};

// A unit runs from its start code to the next one or to the end; bytes before the first start code
// are dropped. The units are views, so the frame's bytes must outlive them.
std::vector<SUnit> Split(std::span<const uint8_t> bytes) {
    std::vector<size_t> starts;
    for (size_t at = 0; at + kStartCodeBytes <= bytes.size(); ++at) {
        if (bytes[at] == 0 && bytes[at + 1] == 0 && bytes[at + 2] == 1)
            starts.push_back(at);
    }
    std::vector<SUnit> units;
    for (size_t i = 0; i < starts.size(); ++i) {
        const size_t end = i + 1 < starts.size() ? starts[i + 1] : bytes.size();
        units.push_back({EUnit{bytes[starts[i] + 3]}, bytes.subspan(starts[i], end - starts[i])});
    }
    return units;
}

// The call's header must be set already, as its type decides the offset. The location is taken
// before the bytes are appended: slices of 100 and 60 bytes lie at 0 and 100.
void AddSlice(
    SVc1Call& call, std::span<const uint8_t> bytes, uint32_t row, uint64_t macroblockBit) {
    DXVA_SliceInfo& slice = call.slices.emplace_back();
    slice.wVerticalPosition = row;
    slice.dwSliceBitsInBuffer = 8 * bytes.size();
    slice.dwSliceDataLocation = call.data.size();
    slice.wMBbitOffset = call.header.Type() == EType::Skipped ? kNone : macroblockBit;
    call.data.insert(call.data.end(), bytes.begin(), bytes.end());
}

} // namespace

uint32_t CVc1Player::Play(const SVc1Frame& frame,
    const std::function<void(uint32_t surface, const SVc1Call& call)>& decode) {
    // The one that has been shown for the longest time.
    uint32_t surface = pictureCount_ % kSurfaceCount;
    // Ends after two steps at most, since two references can't fill five surfaces. With 7 pictures
    // played and references 2 and 3, it goes from 2 to 4.
    while (std::ranges::count(references_, surface))
        surface = (surface + 1) % kSurfaceCount;
    ++pictureCount_;

    std::vector<SVc1Call> calls;
    for (const SUnit& unit : sequence_.isAdvanced ? Split(frame.bytes) : std::vector<SUnit>()) {
        const std::vector<uint8_t> plain = Unescape(unit.bytes.subspan(kStartCodeBytes));
        CBitReader bits(plain);
        uint32_t row = 0;
        if (unit.kind == EUnit::Frame) {
            calls.emplace_back().header = ReadPicture(bits, sequence_);
        } else if (unit.kind == EUnit::Field) {
            // The first field's header must be read before emplace_back makes the new, empty call
            // the last one.
            const SPicture header = ReadSecondField(bits, sequence_, calls.back().header);
            calls.emplace_back().header = header;
            row = sequence_.Rows(true);
        } else {
            row = bits.Get(9);
            // The repeated header is read only to move `bits` on to the first macroblock.
            if (bits.Get(1))
                ReadPicture(bits, sequence_);
        }
        // The offset counts from the start code in bits of the unescaped unit, while the data keep
        // their escapes.
        AddSlice(calls.back(), unit.bytes, row, 8 * kStartCodeBytes + bits.At());
    }
    if (!sequence_.isAdvanced)
        calls.push_back(ReadMainFrame(frame));

    const bool isReference = !calls[0].header.IsBetween();
    for (SVc1Call& call : calls) {
        call.parameters = Describe(call.header, surface);
        decode(surface, call);
    }
    // Only now, so that both fields are described with the same references: {3, 4} and surface 0
    // become {4, 0}.
    if (isReference)
        references_ = {references_[1], uint16_t(surface)};
    return surface;
}

// Without start codes. How it rounds is not said: predicted ones take turns.
SVc1Call CVc1Player::ReadMainFrame(const SVc1Frame& frame) {
    SVc1Call call;
    CBitReader bits(frame.bytes);
    call.header = ReadPicture(bits, sequence_);
    // I, P, P, B, P give true, false, true, true, false: a B frame keeps the last value.
    if (call.header.IsIntra())
        roundsDown_ = true;
    else if (call.header.Type() == EType::P)
        roundsDown_ = !roundsDown_;
    call.header.roundsDown = roundsDown_;
    AddSlice(call, frame.bytes, 0, bits.At());
    return call;
}

void CVc1Player::Jump() {
    references_ = {kNone, kNone};
}

// After a jump the older slot is filled only by the second reference, so it alone tells whether
// both are there.
bool CVc1Player::CanPlay(const SVc1Frame& frame) const {
    return !frame.elements.IsBetween() || references_[0] != kNone;
}

DXVA_PictureParameters CVc1Player::Describe(const SPicture& header, uint32_t surface) {
    DXVA_PictureParameters parameters{};
    const bool isBidirectional = header.Type() == EType::B;
    parameters.wDecodedPictureIndex = parameters.wDeblockedPictureIndex = surface;
    // With references {3, 4} a P picture gets 4, the later one; a B picture gets 3 here and 4 as
    // its backward one.
    parameters.wForwardRefPictureIndex = header.IsIntra()  ? kNone
                                         : isBidirectional ? references_[0]
                                                           : references_[1];
    parameters.wBackwardRefPictureIndex = isBidirectional ? references_[1] : kNone;
    parameters.wPicWidthInMBminus1 =
        (sequence_.isAdvanced ? sequence_.width : sequence_.Columns()) - 1;
    parameters.wPicHeightInMBminus1 =
        (sequence_.isAdvanced ? sequence_.height : sequence_.Rows()) - 1;
    parameters.bMacroblockWidthMinus1 = parameters.bMacroblockHeightMinus1 = 15;
    parameters.bBlockWidthMinus1 = parameters.bBlockHeightMinus1 = parameters.bBPPminus1 = 7;
    parameters.bPicStructure = !header.IsField() ? 3 : header.IsBottom() ? 2 : 1;
    parameters.bSecondField = header.isSecondField;
    parameters.bPicIntra = header.IsIntra();
    parameters.bPicBackwardPrediction = isBidirectional;
    parameters.bChromaFormat = 1;
    // The low 16 bits of the count go over two bytes: 300 is sent as 1 and 44. Both fields of a
    // frame carry the same number.
    parameters.bPicScanFixed = pictureCount_ >> 8;
    parameters.bPicScanMethod = pictureCount_;
    DescribeTools(parameters, header);
    return parameters;
}

// May change isBilinear_, so it must run for each picture in decoding order. Where the flag is set
// anew, intensity compensation clears it even in bilinear mode.
void CVc1Player::DescribeTools(DXVA_PictureParameters& parameters, const SPicture& header) {
    const EVectorMode mode = header.VectorMode(sequence_);
    // Predicted interlaced frames don't say it, and players leave what the picture before has said.
    if (!header.IsIntra() &&
        (header.coding != ECoding::InterlacedFrame || header.Type() == EType::B))
        isBilinear_ = mode == EVectorMode::OneHalfBilinear && !header.Compensates();
    const bool isHalf = mode == EVectorMode::OneHalf || mode == EVectorMode::OneHalfBilinear;
    const bool compensates = header.Compensates();
    parameters.bBidirectionalAveragingMode = 1 << 7 | compensates << 4 | sequence_.isAdvanced << 3;
    parameters.bMVprecisionAndChromaRelation = isBilinear_ << 3 | 1 << 2 | isHalf;
    parameters.bRcontrol = header.roundsDown;
    parameters.bPicSpatialResid8 = sequence_.hasPanScan << 7 | sequence_.hasReferenceDistance << 6 |
                                   sequence_.hasLoopFilter << 5 | sequence_.hasFastChroma << 4 |
                                   sequence_.hasExtendedVectors << 3 |
                                   sequence_.macroblockQuantisers << 1 |
                                   sequence_.hasVariableTransforms;
    parameters.bPicOverflowBlocks = sequence_.quantiserChoice << 6 | sequence_.hasResolutions << 5 |
                                    sequence_.hasSyncMarkers << 4 |
                                    sequence_.hasRangeReduction << 3 | sequence_.mostBFrames;
    parameters.bPicExtrapolation = header.coding == ECoding::Progressive ? 1 : 2;
    parameters.bPicDeblocked = (sequence_.hasOverlap && header.Type() != EType::B) << 6 |
                               header.isRangeReduced << 5 | sequence_.hasLoopFilter << 1;
    parameters.bPicDeblockConfined =
        sequence_.hasPostprocessing << 7 | sequence_.hasPulldown << 6 |
        sequence_.isInterlaced << 5 | sequence_.hasFrameCounter << 4 |
        sequence_.hasInterpolation << 3 | (header.Type() != EType::B) << 2 |
        sequence_.hasSegmentedFrames << 1 | sequence_.hasExtendedDifferentialVectors;
    parameters.bPic4MVallowed = mode == EVectorMode::Mixed;
    parameters.bMV_RPS =
        header.IsField() && header.Type() == EType::B ? header.referenceDistance + 9 : 0;
    parameters.bReservedBits = header.Quantiser(sequence_);
    // Of a field picture the top field's values are the upper bytes.
    const bool isField = header.IsField();
    // A value of 1 in compensatedFields leaves out the top field, 2 the bottom one; the one left
    // out gets the default intensity.
    const SIntensity none,
        top = compensates && header.compensatedFields != 1 ? header.intensities[0] : none,
        bottom = compensates && header.compensatedFields != 2 ? header.intensities[1] : none;
    // Scales 32 and 40 of a field picture make 32 * 256 + 40 = 8232.
    parameters.wBitstreamFcodes = isField ? top.scale << 8 | bottom.scale : top.scale;
    parameters.wBitstreamPCEelements = isField ? top.shift << 8 | bottom.shift : top.shift;
}
