#include "support/media/vc1_stream.h"

#include <algorithm>

#include "simulator/media/codecs/start_codes.h"
#include "simulator/media/codecs/vc1/coded_frame.h"
#include "simulator/media/codecs/vc1/long_picture.h"
#include "simulator/media/software_decoder.h"

using namespace sim;
using namespace sim::vc1;

namespace {

std::vector<uint8_t> CopyPixels(const sim::SPicturePlanes& picture) {
    std::vector<uint8_t> pixels;
    const auto& planes = picture.planes;
    for (uint32_t y = 0; y < planes[0].height; ++y)
        pixels.insert(pixels.end(), planes[0].Row(y), planes[0].Row(y) + planes[0].width);
    for (uint32_t y = 0; y < planes[1].height; ++y) {
        for (uint32_t x = 0; x < planes[1].width; ++x)
            pixels.insert(pixels.end(), {planes[1].Row(y)[x], planes[2].Row(y)[x]});
    }
    return pixels;
}

void PutPixels(const sim::SPicturePlanes& picture, const std::vector<uint8_t>& pixels) {
    const auto& planes = picture.planes;
    const uint8_t* from = pixels.data();
    for (uint32_t y = 0; y < planes[0].height; ++y, from += planes[0].width)
        std::copy_n(from, planes[0].width, planes[0].Row(y));
    for (uint32_t y = 0; y < planes[1].height; ++y) {
        for (uint32_t x = 0; x < planes[1].width; ++x) {
            planes[1].Row(y)[x] = *from++;
            planes[2].Row(y)[x] = *from++;
        }
    }
}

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
            if (Decode(frame))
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
    // Answers the unit without what sets it apart from others.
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

    // Direct prediction takes vectors from the later reference. The decoder has none of such as are
    // not predicted, nor from frames for fields.
    bool MayBePredictedFromBoth(const SFrameElements& elements) const {
        const SFrameElements reference = GetLastReference();
        return reference.IsField() ? reference.fieldTypes == 3
                                   : !elements.IsField() && reference.frameType == EType::P;
    }

    // Where a second field has compensated the intensity of the first, the decoder does the same to
    // the frame that repeats them, and others don't.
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
            // Of fields no fraction says that they are BI pictures.
            if (elements.IsBetween() && first.fraction >= kScaleFactors.size())
                return MakeFrame(elements);
            // There is no frame before the first. Where a whole one's edges lie between fields of
            // different intensities, decoders may differ.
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
            // Few would change the intensity by chance.
        } while (header.Type() == EType::P && !header.Compensates() && Choose(16));
        elements = header;
        if (elements.Type() == EType::B && !MayBePredictedFromBoth(elements))
            return MakeMainFrame(elements);
        // Nothing says how it rounds: predicted ones take turns.
        const bool before = !stream_.frames.empty() && stream_.frames.back().elements.roundsDown;
        elements.roundsDown = elements.IsIntra() || before != (elements.Type() == EType::P);
        return bytes;
    }

    sim::CSoftwareDecoder OpenDecoder() const {
        return sim::CSoftwareDecoder(
            wishes_.isAdvanced ? sim::ESoftwareCodec::Vc1 : sim::ESoftwareCodec::Wmv3,
            WriteSequence(stream_.sequence), wishes_.width, wishes_.height);
    }

    struct SDecoded {
        std::vector<uint8_t> pixels;
        bool isDamaged;
    };
    // The last of these pictures.
    SDecoded Decode(std::vector<std::span<const uint8_t>> frames) const {
        sim::CSoftwareDecoder decoder = OpenDecoder();
        sim::SPicturePlanes planes;
        for (const std::span<const uint8_t> frame : frames)
            planes = decoder.Decode(frame);
        if (planes.planes.empty())
            return {{}, true};
        return {CopyPixels(planes), decoder.HasFoundDamage()};
    }

    bool Decode(SVc1Frame& frame) const {
        std::vector<std::span<const uint8_t>> frames;
        for (const SVc1Frame& earlier : stream_.frames)
            frames.push_back(earlier.bytes);
        frames.push_back(frame.bytes);
        const SDecoded decoded = Decode(frames);
        if (decoded.isDamaged)
            return false;
        frame.pixels = decoded.pixels;
        // Bits by chance may lead the decoder to what other pictures have left in its memory.
        SFrameElements second = frame.elements;
        second.isSecondField = true;
        // Those between references are only decoded where there are two.
        const std::vector<uint8_t> empty = WriteEmptyFrame(stream_.sequence, ECoding::Progressive);
        if (frame.elements.IsIntra() && second.IsIntra())
            frames = {empty, empty, frame.bytes};
        else
            frames.insert(frames.begin(), 2, frame.bytes);
        return frame.pixels == Decode(frames).pixels &&
               (!frame.elements.IsField() || HasIndependentFields(frame)) &&
               (!frame.elements.IsBetween() || NeedsOnlyItsReferences(frame));
    }

    // Behind a damaged macroblock of a B picture the decoder goes on without complaint, and uses
    // what the last picture or field has left there. So the frame and its second field each come
    // behind other ones, too.
    bool NeedsOnlyItsReferences(const SVc1Frame& frame) const {
        sim::CSoftwareDecoder decoder = OpenDecoder();
        SendReferences(decoder);
        for (int i = 0; i < 2; ++i) {
            if (CopyPixels(decoder.Decode(frame.bytes)) != frame.pixels)
                return false;
        }
        return !frame.elements.IsField() || ShowsSecondFieldAlone(frame);
    }

    void SendReferences(sim::CSoftwareDecoder& decoder) const {
        std::vector<const SVc1Frame*> references;
        for (const SVc1Frame& earlier : stream_.frames) {
            if (!earlier.elements.IsBetween())
                references.push_back(&earlier);
        }
        decoder.Decode(WriteEmptyFrame(stream_.sequence, ECoding::Progressive));
        // Without it the turns would be taken the other way.
        if (!wishes_.isAdvanced && !references.back()->elements.roundsDown &&
            references.end()[-2]->elements.Type() == EType::P)
            decoder.Decode(WriteEmptyFrame(stream_.sequence, ECoding::Progressive, EType::P));
        for (const SVc1Frame* reference : std::span(references).last(2))
            PutPixels(decoder.Decode(reference->bytes), reference->pixels);
    }

    // Only the pixels of the first one are there.
    bool ShowsSecondFieldAlone(const SVc1Frame& frame) const {
        const std::vector<uint8_t> firstBytes =
            Unescape(GetFirstField(frame.bytes).subspan(kStartCodeBytes));
        CBitReader firstBits(firstBytes);
        SCodedFrame alone;
        alone.sequence = stream_.sequence;
        SPicture& header = alone.second.emplace().header;
        header = ReadPicture(firstBits, stream_.sequence);
        header.isSecondField = true;
        std::vector<uint8_t> bytes = WriteFrame(alone);
        bytes.resize(GetFirstField(bytes).size());
        std::ranges::copy(GetSecondField(frame.bytes), std::back_inserter(bytes));

        std::vector<uint8_t> firstPixels = frame.pixels;
        const uint32_t pitch = wishes_.width;
        for (size_t at = header.IsBottom() * pitch; at < firstPixels.size(); at += 2 * pitch)
            std::fill_n(&firstPixels[at], pitch, 0);
        sim::CSoftwareDecoder decoder = OpenDecoder();
        SendReferences(decoder);
        return CopyPixels(decoder.Decode(bytes, [&](const sim::SPicturePlanes& planes) {
            PutPixels(planes, firstPixels);
        })) == frame.pixels;
    }

    static std::span<const uint8_t> GetFirstField(std::span<const uint8_t> frame) {
        constexpr uint8_t kField[] = {0, 0, 1, uint8_t(EUnit::Field)};
        return {frame.begin(), std::ranges::search(frame, kField).begin()};
    }
    static std::span<const uint8_t> GetSecondField(std::span<const uint8_t> frame) {
        return frame.subspan(GetFirstField(frame).size());
    }

    // An intra field looks the same without the macroblocks of the other one, and without earlier
    // pictures.
    bool HasIndependentFields(const SVc1Frame& frame) const {
        const std::span first = GetFirstField(frame.bytes);
        const std::span second = GetSecondField(frame.bytes);
        const std::vector<uint8_t> firstBytes = Unescape(first.subspan(kStartCodeBytes));
        const std::vector<uint8_t> secondBytes = Unescape(second.subspan(kStartCodeBytes));
        CBitReader firstBits(firstBytes), secondBits(secondBytes);
        const SPicture firstHeader = ReadPicture(firstBits, stream_.sequence);
        const SPicture secondHeader = ReadSecondField(secondBits, stream_.sequence, firstHeader);
        const auto cut = [](EUnit unit, const std::vector<uint8_t>& bytes, const CBitReader& bits) {
            std::vector<uint8_t> header;
            AppendUnit(header, unit, std::span(bytes).first((bits.At() + 7) / 8));
            return header;
        };
        std::vector<uint8_t> firstAlone(first.begin(), first.end());
        std::ranges::copy(
            cut(EUnit::Field, secondBytes, secondBits), std::back_inserter(firstAlone));
        std::vector<uint8_t> secondAlone = cut(EUnit::Frame, firstBytes, firstBits);
        std::ranges::copy(second, std::back_inserter(secondAlone));
        return (!firstHeader.IsIntra() || ShowsField(frame, firstAlone, firstHeader)) &&
               (!secondHeader.IsIntra() || ShowsField(frame, secondAlone, secondHeader));
    }

    bool ShowsField(
        const SVc1Frame& frame, std::span<const uint8_t> bytes, const SFrameElements& field) const {
        const std::vector<uint8_t> empty =
            WriteEmptyFrame(stream_.sequence, ECoding::InterlacedFrame);
        const std::vector<uint8_t> pixels = Decode({empty, empty, bytes}).pixels;
        const uint32_t pitch = wishes_.width;
        for (size_t at = field.IsBottom() * pitch; at < pixels.size(); at += 2 * pitch) {
            if (!std::equal(&pixels[at], &pixels[at] + pitch, &frame.pixels[at]))
                return false;
        }
        return !pixels.empty();
    }

    std::mt19937& random_;
    const SVc1Wishes wishes_;
    SVc1Stream stream_;
};

} // namespace

SVc1Stream MakeVc1Stream(std::mt19937& random, const SVc1Wishes& wishes) {
    return CStreamMaker(random, wishes).Make();
}
