#include "simulator/media/codecs/avc_replay.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace sim {
namespace {

bool AreSame(const SAvcReference& a, const SAvcReference& b) {
    if (a.identity != b.identity || a.address != b.address)
        return false;
    for (uint32_t parity = 0; parity < 2; ++parity) {
        if (a.isNamed[parity] && b.isNamed[parity] &&
            a.orderCounts[parity] != b.orderCounts[parity])
            return false;
    }
    return true;
}

CSoftwareDecoder& TakeDecoder() {
    thread_local std::optional<CSoftwareDecoder> decoder;
    // A decoder that has found damage is replaced: what the damaged stream has left in it may
    // outlive a restart.
    if (!decoder || decoder->HasFoundDamage())
        decoder.emplace(ESoftwareCodec::Avc);
    else
        decoder->Restart();
    return *decoder;
}

} // namespace

CAvcReplay::CAvcReplay(const SVideoPicture& picture) : picture_(picture), decoder_(TakeDecoder()) {
    greySet_.id = 1;
}

SPicturePlanes CAvcReplay::Decode(const SAvcCodedPicture& coded) {
    sequence_ = coded.sequence;
    knowsMbaff_ = !coded.isField;
    baseCount_ = coded.orderCounts[coded.isBottom];
    Collect(coded, true);
    AppendAvcUnit(stream_, WriteAvcSequence(sequence_).Bytes());
    AppendAvcUnit(stream_, WriteAvcPictureSet(greySet_).Bytes());
    // The stream begins with an IDR picture, so that none of the others need be one.
    WriteGrey({}, {});
    nextNumber_ = 1;

    SFrame lone;
    SFrame* current = &lone;
    for (SFrame& frame : frames_) {
        if (coded.isField && frame.isShown && frame.reference.address == coded.address &&
            !frame.reference.isNamed[coded.isBottom])
            current = &frame; // the frame whose first field has been decoded already
    }
    for (const bool parity : {false, true}) {
        if (!coded.isField || parity == coded.isBottom)
            current->reference.orderCounts[parity] = coded.orderCounts[parity];
    }
    WriteReferences(coded, *current);
    if (current == &lone)
        lone.number = nextNumber_;
    else
        WriteFrame(*current, coded.isBottom);
    const uint8_t* const before = newest_.planes.at(0).pixels;
    WriteCoded(coded, *current);
    return current != &lone || newest_.planes[0].pixels != before ? newest_ : SPicturePlanes{};
}

void CAvcReplay::Collect(const SAvcCodedPicture& coded, bool isShown) {
    for (const SAvcReference& reference : coded.references) {
        SFrame& frame = FindFrame(reference);
        frame.isShown |= isShown;
        ++frame.useCount;
        frame.shortTermUseCount += !reference.isLongTerm;
        frameOf_[&reference] = &frame;
    }
    for (const SAvcReference& reference : coded.references) {
        for (uint32_t parity = 0; parity < 2; ++parity) {
            const auto& vectors = reference.vectors[parity];
            auto& known = frameOf_[&reference]->reference.vectors[parity];
            if (!vectors || known || !CanReplay(*vectors))
                continue;
            const bool isNew = frameOf_[&reference]->reference.vectors[!parity] != vectors;
            known = vectors;
            if (isNew)
                Collect(*vectors, false);
        }
    }
}

CAvcReplay::SFrame& CAvcReplay::FindFrame(const SAvcReference& reference) {
    const auto found = std::ranges::find_if(
        frames_, [&](const SFrame& frame) { return AreSame(frame.reference, reference); });
    if (found == frames_.end()) {
        SFrame& frame = frames_.emplace_back();
        frame.reference = reference;
        frame.reference.vectors = {};
        return frame;
    }
    for (uint32_t parity = 0; parity < 2; ++parity) {
        if (reference.isNamed[parity] && !std::exchange(found->reference.isNamed[parity], true))
            found->reference.orderCounts[parity] = reference.orderCounts[parity];
    }
    return *found;
}

// Whether the small stream that was begun can hold this picture, too. Pictures of a damaged video
// may change in size or kind without a new beginning.
bool CAvcReplay::CanReplay(const SAvcCodedPicture& coded) {
    const SAvcSequence& other = coded.sequence;
    if (!coded.isField && !std::exchange(knowsMbaff_, true))
        sequence_.isMbaff = other.isMbaff;
    return other.widthInMbs == sequence_.widthInMbs && other.heightInMbs == sequence_.heightInMbs &&
           other.hasFramesOnly == sequence_.hasFramesOnly &&
           other.chromaFormat == sequence_.chromaFormat &&
           other.infersDirect8x8 == sequence_.infersDirect8x8 &&
           (coded.isField || other.isMbaff == sequence_.isMbaff);
}

void CAvcReplay::WriteReferences(const SAvcCodedPicture& coded, const SFrame& itself) {
    // Frames that need others as references are written first, while the decoder has room for those
    // others.
    for (const bool isCoded : {true, false}) {
        for (const SAvcReference& reference : coded.references) {
            SFrame& frame = *frameOf_[&reference];
            const auto& vectors = frame.reference.vectors;
            if (&frame != &itself && isCoded == (vectors[0] || vectors[1]))
                WriteFrame(frame);
        }
    }
    KeepForLongTerm(coded, itself);
}

// Makes long-term references of frames that earlier pictures knew as short-term ones. Only the
// header of a further picture can tell the decoder so; that picture is written here, too.
void CAvcReplay::KeepForLongTerm(const SAvcCodedPicture& coded, const SFrame& itself) {
    for (const SAvcReference& reference : coded.references) {
        SFrame& frame = *frameOf_[&reference];
        if (&frame == &itself || !reference.isLongTerm || std::exchange(frame.isLongTerm, true))
            continue;
        frame.longTermIndex = longTermCount_++;
        becomeLongTerm_.push_back(&frame);
    }
    if (becomeLongTerm_.empty())
        return;
    SFrame& messenger = frames_.emplace_back();
    messenger.number = nextNumber_++;
    WriteGrey(messenger, {});
    unneeded_.push_back(&messenger);
}

void CAvcReplay::WriteFrame(SFrame& frame, std::optional<bool> lacksBottom) {
    if (std::exchange(frame.isWritten, true))
        return;
    const auto& vectors = frame.reference.vectors;
    std::array<const SAvcCodedPicture*, 2> fields{vectors[0].get(), vectors[1].get()};
    const SAvcCodedPicture* whole = nullptr;
    for (const SAvcCodedPicture*& field : fields) {
        if (!field)
            continue;
        WriteReferences(*field, frame);
        if (!field->isField)
            whole = std::exchange(field, nullptr);
    }
    frame.number = nextNumber_++;
    frame.isLongTerm = !frame.shortTermUseCount;
    if (frame.isLongTerm)
        frame.longTermIndex = longTermCount_++;

    if (whole && !lacksBottom) {
        WriteCoded(*whole, frame);
    } else if (!fields[0] && !fields[1] && !lacksBottom) {
        WriteGrey(frame, {});
    } else {
        // The field that was decoded later may refer to the other one.
        const auto refersToFrame = [&](const SAvcCodedPicture& field) {
            return std::ranges::any_of(field.references,
                [&](const SAvcReference& reference) { return frameOf_[&reference] == &frame; });
        };
        const bool bottomIsLater = fields[1] && (!fields[0] || refersToFrame(*fields[1]));
        for (const bool isBottom : {!bottomIsLater, bottomIsLater}) {
            if (isBottom == lacksBottom)
                continue;
            if (fields[isBottom])
                WriteCoded(*fields[isBottom], frame);
            else
                WriteGrey(frame, {true, isBottom});
        }
    }
    if (frame.isShown)
        picture_.Surface().Load(
            picture_.memory.From(frame.reference.address, "a reference"), newest_);
}

void CAvcReplay::WriteCoded(const SAvcCodedPicture& coded, const SFrame& frame) {
    // Marks references that no later picture needs, so that the decoder can forget them. `isOwn`
    // chooses the frame to which this field belongs; otherwise it is the other references.
    const auto release = [&](bool isOwn) {
        for (const SAvcReference& reference : coded.references) {
            SFrame& used = *frameOf_[&reference];
            if ((&used == &frame) == isOwn && --used.useCount == 0)
                unneeded_.push_back(&used);
        }
    };
    release(false);
    AppendAvcUnit(stream_, WriteAvcPictureSet(coded.set).Bytes());
    for (const SAvcCodedSlice& slice : coded.slices) {
        SAvcSliceHeader header = slice.header;
        // The number of the set written here, not the original set's.
        header.pictureSet = coded.set.id;
        Describe(header, frame, {coded.isField, coded.isBottom});
        for (uint32_t list = 0; list < header.ListCount(); ++list) {
            header.modifications[list] = OrderList(coded, slice.lists[list], frame.number);
        }
        CBitWriter bits = WriteAvcSliceHeader(header, sequence_, coded.set);
        if (coded.set.isCabac)
            bits.AlignWithOnes();
        const uint32_t skipped = coded.set.isCabac && slice.firstBit ? 1 : 0;
        bits.Append(std::span(slice.data).subspan(skipped), skipped ? 0 : slice.firstBit);
        AppendAvcUnit(stream_, bits.Bytes());
    }
    SendUnit();
    release(true);
}

void CAvcReplay::WriteGrey(const SFrame& frame, SShape shape) {
    // The bits of a grey macroblock. It repeats its mean over sixteen by sixteen pixels, does the
    // same for the colours if there are any, and has no coefficients.
    constexpr uint32_t kGreyMacroblock = 0b00100'1'1'1, kWithoutColours = kGreyMacroblock >> 1;
    constexpr uint32_t kNoDeblocking = 1;
    SAvcSliceHeader header;
    header.pictureSet = greySet_.id;
    header.deblockingMode = kNoDeblocking;
    Describe(header, frame, shape);
    CBitWriter bits = WriteAvcSliceHeader(header, sequence_, greySet_);
    const uint32_t count = sequence_.widthInMbs * sequence_.heightInMbs / (shape.isField ? 2 : 1);
    for (uint32_t macroblock = 0; macroblock < count; ++macroblock) {
        if (sequence_.isMbaff && !shape.isField && macroblock % 2 == 0)
            bits.Put(0, 1); // a pair of frame macroblocks
        if (sequence_.chromaFormat)
            bits.Put(kGreyMacroblock, 8);
        else
            bits.Put(kWithoutColours, 7);
    }
    bits.Close();
    AppendAvcUnit(stream_, bits.Bytes());
    SendUnit();
}

void CAvcReplay::SendUnit() {
    newest_ = decoder_.Decode(stream_);
    stream_.clear();
    unneeded_.clear();
    becomeLongTerm_.clear();
}

void CAvcReplay::Describe(SAvcSliceHeader& header, const SFrame& frame, SShape shape) const {
    const auto& counts = frame.reference.orderCounts;
    header.unit = nextNumber_ ? EAvcUnit::Slice : EAvcUnit::IdrSlice;
    header.isReference = true;
    header.frameNum = frame.number;
    header.isField = shape.isField;
    header.isBottom = shape.isBottom;
    header.orderCount = OrderCountOf(counts[shape.isBottom]);
    header.bottomOrderDelta = int32_t(OrderCountOf(counts[1]) - header.orderCount);
    header.markings = MarkReferences(frame, shape);
}

// Says which references the decoder may forget, because it has room for sixteen frames only.
std::vector<SAvcSliceHeader::SStep> CAvcReplay::MarkReferences(
    const SFrame& frame, SShape shape) const {
    enum : uint32_t {
        kForgetShortTerm = 1,
        kForgetLongTerm,
        kKeepForLongTerm,
        kAllowLongTerm,
        kBecomeLongTerm = 6
    };
    constexpr uint32_t kFrames = 16;
    std::vector<SAvcSliceHeader::SStep> steps;
    for (const SFrame* unneeded : unneeded_) {
        // The header of a field names the two fields of a forgotten frame one by one.
        for (uint32_t field = 0; field < (shape.isField ? 2 : 1); ++field) {
            if (unneeded->isLongTerm)
                steps.push_back({kForgetLongTerm,
                    shape.isField ? 2 * unneeded->longTermIndex + field : unneeded->longTermIndex});
            else if (shape.isField)
                steps.push_back({kForgetShortTerm, 2 * (frame.number - unneeded->number) - field});
            else
                steps.push_back({kForgetShortTerm, frame.number - unneeded->number - 1});
        }
    }
    if (frame.isLongTerm || !becomeLongTerm_.empty())
        steps.push_back({kAllowLongTerm, kFrames});
    for (const SFrame* kept : becomeLongTerm_)
        steps.push_back({kKeepForLongTerm, frame.number - kept->number - 1, kept->longTermIndex});
    if (frame.isLongTerm)
        steps.push_back({kBecomeLongTerm, frame.longTermIndex});
    return steps;
}

// Makes modifications that name every entry of the list, from the first to the last.
std::vector<SAvcSliceHeader::SStep> CAvcReplay::OrderList(const SAvcCodedPicture& coded,
    std::span<const SAvcCodedSlice::SEntry> list, uint32_t number) const {
    enum : uint32_t { kBack, kForth, kLongTerm };
    const auto numberOf = [&](uint32_t frame, bool isBottom) {
        return coded.isField ? 2 * frame + (isBottom == coded.isBottom) : frame;
    };
    const int32_t limit = (coded.isField ? 2 : 1) << sequence_.log2MaxFrameNum;
    std::vector<SAvcSliceHeader::SStep> steps;
    int32_t last = numberOf(number, coded.isBottom);
    for (const SAvcCodedSlice::SEntry& entry : list) {
        const SFrame& frame = *frameOf_.at(&coded.references[entry.reference]);
        if (frame.isLongTerm) {
            steps.push_back({kLongTerm, numberOf(frame.longTermIndex, entry.isBottom)});
            continue;
        }
        const int32_t next = numberOf(frame.number, entry.isBottom);
        // A distance of 0 can't be written. To name the same picture twice in a row, the distance
        // goes once through all numbers and back to it.
        const int32_t distance = next == last ? limit : last - next;
        steps.push_back({distance > 0 ? kBack : kForth, uint32_t(std::abs(distance) - 1)});
        last = next;
    }
    return steps;
}

// Answers an order count so near to that of the picture that its lower bits are enough to tell it.
// For predictions, pictures that are farther away count no differently.
uint32_t CAvcReplay::OrderCountOf(int32_t count) const {
    constexpr int64_t kOwn = 1 << 14, kFarthest = kOwn - 1;
    return kOwn + std::clamp(int64_t{count} - baseCount_, -kFarthest, kFarthest);
}

} // namespace sim
