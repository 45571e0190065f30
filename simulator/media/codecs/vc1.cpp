#include <algorithm>

#include "simulator/gpu/bits.h"
#include "simulator/media/codecs/picture.h"
#include "simulator/media/codecs/vc1/commands.h"
#include "simulator/media/codecs/vc1/intensity.h"
#include "simulator/media/software_decoder.h"

namespace sim {
namespace {

using namespace vc1;

constexpr uint32_t kVectorLine = 64;

std::shared_ptr<const SCodedFrame> MakeRepeatingFrame(
    const SSequence& sequence, bool isInterlaced) {
    auto frame = std::make_shared<SCodedFrame>();
    frame->sequence = sequence;
    SPicture& header = frame->first.emplace().header;
    // The main profile has no type for a skipped frame, so its macroblocks are all skipped.
    header.frameType = sequence.isAdvanced ? EType::Skipped : EType::P;
    if (!sequence.isAdvanced)
        header.skipped.bits.assign(sequence.Columns() * sequence.Rows(), true);
    header.coding = isInterlaced ? ECoding::InterlacedFrame : ECoding::Progressive;
    return frame;
}

class CVc1Decoding {
public:
    CVc1Decoding(const SVideoPicture& commands, CLeftData& leftData)
        : commands_(commands), surface_(commands.Surface()), leftData_(leftData) {}

    void Run() {
        const uint32_t target = commands_.Target();
        const bool isSecond = IsSecondField();
        std::shared_ptr<SCodedFrame> frame;
        if (isSecond)
            frame = std::dynamic_pointer_cast<SCodedFrame>(leftData_.targets[target]);
        const bool knowsFirst = frame && frame->first && !frame->second;
        if (!knowsFirst)
            frame = std::make_shared<SCodedFrame>();
        SCommandedPicture read = ReadCommands(commands_, knowsFirst ? &*frame->first : nullptr);
        if (read.field.slices.empty()) {
            leftData_.targets[target] = std::make_shared<SCodedFrame>();
            return;
        }
        frame->sequence = read.sequence;
        // The commands say how the intensity of references is changed, and by how much, so the
        // stream must not say it again.
        read.field.header.DropCompensation();
        const SPicture& header = read.field.header;
        isRangeReduced_ = header.isRangeReduced;
        (isSecond ? frame->second : frame->first) = read.field;
        leftData_.targets[target] = frame;

        SCodedFrame current;
        current.sequence = read.sequence;
        (isSecond ? current.second : current.first) = read.field;
        Decode(current, header);
        LeaveVectors(header, frame);
    }

private:
    bool IsSecondField() const {
        if (const SVideoCommand* picture = commands_.Find("Vc1ShortPicture"))
            return Bit((*picture)[2], 3);
        return Bit(commands_.Need("Vc1Picture")[2], commands_.IsGeneration6() ? 5 : 3);
    }

    void Decode(SCodedFrame& current, const SPicture& header) {
        const ERows own = !header.IsField()   ? ERows::All
                          : header.IsBottom() ? ERows::Bottom
                                              : ERows::Top;
        std::shared_ptr<const SCodedFrame> anchor;
        if (header.Type() == EType::B) {
            const std::shared_ptr<const SCodedFrame> backward = FindBackwardReference();
            // A damaged backward reference has left no vectors, so the picture can't be decoded.
            if (backward && !backward->first)
                return;
            if (backward)
                current.sequence.hasOverlap = backward->sequence.hasOverlap;
            anchor = FindVectors(header, backward);
            if (!anchor)
                anchor = MakeRepeatingFrame(current.sequence, HasInterlacedReference(header, true));
        }
        CSoftwareDecoder decoder(
            current.sequence.isAdvanced ? ESoftwareCodec::Vc1 : ESoftwareCodec::Wmv3,
            WriteSequence(current.sequence), current.sequence.width, current.sequence.height);
        // The decoder only takes pictures between references if there are two of these, even
        // pictures that don't refer to any.
        if (header.Type() == EType::Bi) {
            for (int i = 0; i < 2; ++i)
                decoder.Decode(WriteEmptyFrame(current.sequence, header.coding));
        }
        if (!header.IsIntra()) {
            const SPicture& next = anchor ? anchor->first->header : header;
            LoadReference(
                SendForwardReference(decoder, current.sequence, header, next), false, own);
        }
        if (anchor) {
            if (HasInterlacedReference(header, true) !=
                (anchor->first->header.coding != ECoding::Progressive))
                Refuse("the backward reference's edges are those of another kind of frame");
            SCodedFrame vectors = *anchor;
            vectors.sequence = current.sequence;
            if (header.isRangeReduced)
                TellCompensation(vectors.first->header);
            LoadReference(decoder.Decode(WriteFrame(vectors)), true, ERows::All);
        } else if (header.isRangeReduced) {
            TellCompensation(current.first->header);
        }
        const SPicturePlanes decoded =
            decoder.Decode(WriteFrame(current), [&](const SPicturePlanes& planes) {
                // The other field of the frame to which this field belongs is a reference, too.
                const ERows other = own == ERows::Top ? ERows::Bottom : ERows::Top;
                if (header.isSecondField && !header.IsIntra())
                    LoadRows(planes, false, other, other);
            });
        if (decoded.planes.empty())
            Refuse("the software decoder finds no picture");
        surface_.Store(commands_.memory.From(commands_.Target(), "the target"), decoded, own);
    }

    // Sends a frame in whose place the reference's pixels are put. `next` is the picture that the
    // decoder gets after this frame.
    SPicturePlanes SendForwardReference(CSoftwareDecoder& decoder, const SSequence& sequence,
        const SPicture& header, const SPicture& next) const {
        const ECoding coding =
            HasInterlacedReference(header, false) ? ECoding::InterlacedFrame : ECoding::Progressive;
        const SPicturePlanes intra = decoder.Decode(WriteEmptyFrame(sequence, coding));
        // The main profile doesn't say how a picture rounds. Behind an intra picture, predicted
        // ones take turns, and the first of them rounds up.
        if (sequence.isAdvanced || header.roundsDown != (next.Type() == EType::P))
            return intra;
        return decoder.Decode(WriteEmptyFrame(sequence, coding, EType::P));
    }

    // Whether the reference is interlaced: then each of its fields is continued at its edges by
    // itself.
    bool HasInterlacedReference(const SPicture& header, bool isBackward) const {
        const uint32_t word = commands_.Need("Vc1Prediction")[1];
        const uint32_t stores = (commands_.IsGeneration6() ? word >> 8 : word >> 4) >> isBackward;
        const bool top = Bit(stores, 0), bottom = Bit(stores, 2);
        if (isBackward || !header.isSecondField) {
            if (top != bottom)
                Refuse("the two fields of a reference have different edges");
            return top;
        }
        if (!(header.IsBottom() ? top : bottom))
            Refuse("the frame's first field has a frame's edges");
        return header.IsBottom() ? bottom : top;
    }

    // Loads both fields of a reference. A second field refers to one field of the frame before,
    // whose edges may be those of the frame.
    void LoadReference(const SPicturePlanes& planes, bool isBackward, ERows own) const {
        for (const ERows rows : {ERows::Top, ERows::Bottom})
            LoadRows(planes, isBackward, rows, IsSecondField() && !isBackward ? own : rows);
    }

    // Loads some rows of a reference. Their address and intensity are those that the commands tell
    // for `toldField`, which may be another field than the one that is loaded.
    void LoadRows(
        const SPicturePlanes& planes, bool isBackward, ERows rows, ERows toldField) const {
        const bool isBottom = toldField == ERows::Bottom;
        const uint32_t address = commands_.Reference(2 * isBottom + isBackward);
        surface_.Load(commands_.memory.From(address, "a reference"), planes, rows);
        if (isRangeReduced_)
            return;
        const SVideoCommand& prediction = commands_.Need("Vc1Prediction");
        const uint32_t flags = CompensationFlags();
        const auto change = [&](uint32_t word, uint32_t firstFlag) {
            const uint32_t both = prediction[word] >> 8 * isBottom;
            if (Bit(flags, firstFlag + isBottom))
                Compensate(planes, rows, {Bits(both, 5, 0), Bits(both, 21, 16)});
        };
        if (isBackward) {
            change(4, 0);
        } else {
            change(3, 6);
            change(2, 2);
        }
    }

    // Tells the decoder the change of intensity. It halves a reference's range before that change,
    // so it has to do both.
    void TellCompensation(SPicture& header) const {
        const uint32_t values = commands_.Need("Vc1Prediction")[2];
        if (Bit(CompensationFlags(), 2))
            header.AddCompensation({Bits(values, 5, 0), Bits(values, 21, 16)});
    }
    uint32_t CompensationFlags() const {
        const SVideoCommand& prediction = commands_.Need("Vc1Prediction");
        return commands_.IsGeneration6() ? prediction[6] : prediction[1] >> 8;
    }

    SRegion VectorsAt(uint32_t word) const {
        return commands_.memory.From(
            Above(commands_.Need("Vc1DirectMode")[word], 6), "the direct vectors");
    }
    uint32_t VectorBytes(const SCodedFrame& frame, bool isField) const {
        return frame.sequence.Columns() * frame.sequence.Rows(isField) *
               (commands_.IsGeneration6() ? 8 : 64);
    }

    std::shared_ptr<const SCodedFrame> FindBackwardReference() const {
        const auto found = leftData_.targets.find(commands_.Reference(1));
        return found == leftData_.targets.end()
                   ? nullptr
                   : std::dynamic_pointer_cast<const SCodedFrame>(found->second);
    }

    std::shared_ptr<const SCodedFrame> FindVectors(
        const SPicture& header, const std::shared_ptr<const SCodedFrame>& backward) const {
        const bool isWide = commands_.Need("Vc1DirectMode").words.size() == 7;
        const SRegion memory = VectorsAt(isWide ? 4 : 2);
        // Vectors that are all zero stand for a frame that repeats the one before.
        if (std::ranges::count(memory.bytes.first(kVectorLine), 0) == kVectorLine)
            return nullptr;
        // The software decoder can't use the vectors of fields for a frame, or those of a frame for
        // fields.
        const bool isOtherKind = backward && backward->first->header.IsField() != header.IsField();
        if (!isOtherKind && leftData_.Find<SCodedFrame>(memory, kVectorLine) != backward)
            Refuse("the direct vectors are not those of the backward reference");
        if (backward)
            CompareAnchor(header, *backward);
        return backward;
    }

    // Checks what the commands tell of the backward reference: whether it was predicted, for only
    // such pictures have left vectors. Lower fields may go without those of a frame.
    void CompareAnchor(const SPicture& header, const SCodedFrame& backward) const {
        const SVideoCommand* const picture = commands_.Find("Vc1Picture");
        const bool isSecond =
            backward.second && backward.second->header.IsBottom() == header.IsBottom();
        const SPicture& anchor = (isSecond ? backward.second : backward.first)->header;
        const bool isPredicted = anchor.Type() == EType::P;
        if (!picture || (isPredicted && header.IsBottom() && !anchor.IsField()))
            return;
        if (Bit((*picture)[commands_.IsGeneration6() ? 5 : 2],
                commands_.IsGeneration6() ? 13 : 15) != isPredicted)
            Refuse("the backward reference is not of the type that is told");
    }

    void LeaveVectors(const SPicture& header, std::shared_ptr<const SCodedFrame> frame) {
        if (header.Type() == EType::P || header.Type() == EType::I)
            leftData_.Leave(VectorsAt(1), VectorBytes(*frame, header.IsField()), frame);
    }

    const SVideoPicture& commands_;
    const CPictureSurface surface_;
    CLeftData& leftData_;
    bool isRangeReduced_ = false;
};

} // namespace

void DecodeVc1Picture(const SVideoPicture& picture, CLeftData& leftData) {
    // Macroblocks that the application has parsed are checked, but not decoded.
    const bool isInverseTransformOnly = Bit(picture.Need("PipeMode")[1], 16);
    if (isInverseTransformOnly || (!picture.Find("Vc1ShortPicture") && !picture.Find("Vc1Picture")))
        return;
    CVc1Decoding(picture, leftData).Run();
}

} // namespace sim
