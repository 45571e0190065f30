#include "support/media/vc1_stream.h"

#include "simulator/media/codecs/vc1/coded_frame.h"
#include "simulator/media/codecs/vc1/long_picture.h"
#include "support/media/vc1_trial.h"

using namespace sim;
using namespace sim::vc1;

namespace {

// Draws all random numbers of a stream. Which of its frames serve is judged by CVc1Trial.
class CStreamMaker {
public:
    CStreamMaker(std::mt19937& random, const SVc1Wishes& wishes)
        : random_(random), wishes_(wishes) {
        const auto maybe = [&] { return Choose(2) == 1; };
        SSequence& sequence = stream_.sequence;
        sequence.isAdvanced = wishes.isAdvanced;
        sequence.mostBFrames = wishes.isAdvanced ? 0 : 7;
        sequence.width = wishes.width;
        sequence.height = wishes.height;
        sequence.hasLoopFilter = maybe();
        sequence.hasFastChroma = maybe();
        sequence.hasExtendedVectors = maybe();
        sequence.macroblockQuantisers = Choose(wishes.hasRareChoices ? 3 : 2);
        sequence.hasVariableTransforms = maybe();
        sequence.hasOverlap = maybe();
        sequence.quantiserChoice = Choose(4);
        sequence.hasInterpolation = maybe();
        sequence.hasPostprocessing = maybe();
        sequence.hasPulldown = maybe();
        sequence.isInterlaced = wishes.isInterlaced;
        sequence.hasFrameCounter = maybe();
        sequence.hasReferenceDistance = maybe();
        sequence.hasExtendedDifferentialVectors = sequence.hasExtendedVectors && maybe();
        sequence.hasRangeReduction = !wishes.isAdvanced && wishes.hasRareChoices;
    }

    SVc1Stream Make() {
        while (stream_.frames.size() < wishes_.frameCount) {
            SVc1Frame frame;
            frame.bytes =
                wishes_.isAdvanced ? MakeFrame(frame.elements) : MakeMainFrame(frame.elements);
            if (CVc1Trial(stream_, frame).Run())
                stream_.frames.push_back(std::move(frame));
        }
        return std::move(stream_);
    }

private:
    uint32_t Choose(uint32_t count) { return random_() % count; }

    std::vector<uint8_t> FillUp(CBitWriter bits) {
        const uint32_t macroblocks = stream_.sequence.Columns() * stream_.sequence.Rows();
        for (uint32_t i = 0; i < 200 * macroblocks; ++i)
            bits.Put(random_(), 8);
        return bits.Close();
    }
    // Answers the unit without its start code and the escapes.
    std::vector<uint8_t> AddRandomUnit(std::vector<uint8_t>& bytes, EUnit unit, CBitWriter bits) {
        const std::vector<uint8_t> plain = FillUp(std::move(bits));
        AppendUnit(bytes, unit, plain);
        return plain;
    }

    void AddSlices(std::vector<uint8_t>& bytes, uint32_t firstRow, uint32_t endRow) {
        for (uint32_t row = firstRow + 1; row < endRow; ++row) {
            if (Choose(4))
                continue;
            CBitWriter bits;
            bits.Put(row, 9);
            bits.Put(0, 1);
            AddRandomUnit(bytes, EUnit::Slice, bits);
        }
    }

    SFrameElements GetLastReference() const {
        SFrameElements reference;
        for (const SVc1Frame& frame : stream_.frames) {
            if (!frame.elements.IsBetween())
                reference = frame.elements;
        }
        return reference;
    }

    // Direct prediction takes vectors from the later reference. The decoder has none of references
    // that are not predicted themselves, and none of frames for fields.
    bool MayBePredictedFromBoth(const SFrameElements& elements) const {
        const SFrameElements reference = GetLastReference();
        return reference.IsField() ? reference.fieldTypes == 3
                                   : !elements.IsField() && reference.frameType == EType::P;
    }

    // Where a second field has compensated the intensity of the first, this decoder does the same
    // to a skipped frame that repeats the two, and other decoders don't.
    static bool MayBeRepeated(const SFrameElements& reference) {
        return !reference.IsField() || reference.fieldTypes % 2 == 0;
    }

    std::vector<uint8_t> MakeFrame(SFrameElements& elements) {
        const bool isFirst = stream_.frames.empty();
        const bool mayBeBetween = stream_.frames.size() > 1;
        CBitWriter bits;
        elements.coding = wishes_.isInterlaced ? ECoding(Choose(3)) : ECoding::Progressive;
        if (wishes_.isInterlaced)
            bits.Run(uint32_t(elements.coding), false, 2);
        if (elements.IsField()) {
            elements.fieldTypes = isFirst ? Choose(2) : Choose(mayBeBetween ? 8 : 4);
            bits.Put(elements.fieldTypes, 3);
        } else {
            elements.frameType = isFirst ? EType::I : EType(Choose(5));
            if (!mayBeBetween &&
                (elements.frameType == EType::B || elements.frameType == EType::Bi))
                elements.frameType = EType::P;
            bits.Run(uint32_t(elements.frameType), false, 4);
        }
        const bool isBoth = elements.IsField() ? elements.fieldTypes >= 4 && elements.fieldTypes < 7
                                               : elements.frameType == EType::B;
        if ((isBoth && !MayBePredictedFromBoth(elements)) ||
            (elements.Type() == EType::Skipped && !MayBeRepeated(GetLastReference())))
            return MakeFrame(elements);
        std::vector<uint8_t> bytes;
        const std::vector<uint8_t> frame = AddRandomUnit(bytes, EUnit::Frame, bits);
        const uint32_t rows = stream_.sequence.Rows(elements.IsField());
        AddSlices(bytes, 0, rows);
        if (elements.IsField()) {
            const std::vector<uint8_t> field = AddRandomUnit(bytes, EUnit::Field, {});
            CBitReader firstBits(frame), secondBits(field);
            const SPicture first = ReadPicture(firstBits, stream_.sequence);
            const SPicture second = ReadSecondField(secondBits, stream_.sequence, first);
            // A frame says by its fraction that it is a BI picture; fields can't.
            if (elements.IsBetween() && first.fraction >= kScaleFactors.size())
                return MakeFrame(elements);
            // The first frame's fields have only each other to refer to. Decoders may differ where
            // vectors lead beyond the edges of a progressive reference and its fields have
            // different intensities.
            if (isFirst ? second.Type() == EType::P &&
                              (second.hasTwoReferences || second.refersToFartherField)
                        : (first.Compensates() || second.Compensates()) &&
                              GetLastReference().coding == ECoding::Progressive)
                return MakeFrame(elements);
            AddSlices(bytes, rows, 2 * rows);
        }
        return bytes;
    }

    std::vector<uint8_t> MakeMainFrame(SFrameElements& elements) {
        const bool isIntra = stream_.frames.empty() || Choose(4) == 0;
        const bool isBetween = !isIntra && stream_.frames.size() > 1 && Choose(2);
        const uint32_t bitsBeforeType =
            2 + stream_.sequence.hasInterpolation + stream_.sequence.hasRangeReduction;
        std::vector<uint8_t> bytes;
        SPicture header;
        do {
            CBitWriter bits;
            bits.Put(random_(), bitsBeforeType);
            bits.Put(!isIntra && !isBetween, 1);
            if (isIntra || isBetween)
                bits.Put(isIntra, 1);
            bytes = FillUp(std::move(bits));
            CBitReader reader(bytes);
            header = ReadPicture(reader, stream_.sequence);
            // Few P frames would change the intensity by chance, so most others are left out.
        } while (header.Type() == EType::P && !header.Compensates() && Choose(16));
        elements = header;
        if (elements.Type() == EType::B && !MayBePredictedFromBoth(elements))
            return MakeMainFrame(elements);
        // No header says how a frame rounds: predicted frames take turns.
        const bool before = !stream_.frames.empty() && stream_.frames.back().elements.roundsDown;
        elements.roundsDown = elements.IsIntra() || before != (elements.Type() == EType::P);
        return bytes;
    }

    std::mt19937& random_;
    const SVc1Wishes wishes_;
    SVc1Stream stream_;
};

} // namespace

SVc1Stream MakeVc1Stream(std::mt19937& random, const SVc1Wishes& wishes) {
    return CStreamMaker(random, wishes).Make();
}
