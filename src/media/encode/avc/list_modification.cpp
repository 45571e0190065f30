#include "media/encode/avc/list_modification.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

namespace Media {

namespace {

// A frame or a field, as a decoder numbers it.
struct SNumbered {
    bool operator==(const SNumbered&) const = default;

    bool isLongTerm = false;
    int32_t number = 0;
};

// Room for both fields of each reference and for the first field of the picture's own frame.
template <class Value>
struct SShortList {
    void Add(const Value& value) { values[count++] = value; }
    Value* begin() { return values.data(); }
    Value* end() { return values.data() + count; }

    std::array<Value, 2 * SAvcPictureParameters::kReferenceCount + 2> values;
    uint32_t count = 0;
};

struct SFrame {
    SNumbered numbered;
    uint8_t fields;
};

class CNumbering {
public:
    explicit CNumbering(const SAvcEncodedPicture& picture)
        : picture_(picture), isField_(picture.common->IsField()),
          isBottom_(picture.common->IsBottomField()),
          frameCount_(16 << picture.sequence->log2MaxFrameNumMinus4),
          current_(picture.parameters->frameNum % frameCount_) {}

    int32_t GetCount() const { return frameCount_ << isField_; }
    int32_t GetCurrent() const { return Of(SNumbered{false, current_}, isBottom_).number; }

    SNumbered Of(const SAvcReference& reference, bool isBottom) const {
        return Of(OfFrame(reference), isBottom);
    }

    // Short-term frames, the latest first, then the long-term ones.
    SShortList<SNumbered> GetDefaultOrder() const {
        SShortList<SNumbered> order;
        for (const bool isLongTerm : {false, true}) {
            SShortList<SFrame> frames = GetFrames(isLongTerm);
            if (isField_)
                AddFields(frames, order);
            for (const SFrame& frame : frames) {
                if (!isField_ && frame.fields == 3)
                    order.Add(frame.numbered);
            }
        }
        return order;
    }

private:
    SNumbered OfFrame(const SAvcReference& reference) const {
        const int32_t number = reference.frameNum % frameCount_;
        return {reference.isLongTerm, number > current_ ? number - frameCount_ : number};
    }
    SNumbered Of(SNumbered frame, bool isBottom) const {
        if (isField_)
            frame.number = 2 * frame.number + (isBottom == isBottom_);
        return frame;
    }

    SShortList<SFrame> GetFrames(bool isLongTerm) const {
        SShortList<SFrame> frames;
        const auto add = [&](SFrame frame) {
            if (frame.numbered.isLongTerm == isLongTerm &&
                !std::ranges::count(frames, frame.numbered, &SFrame::numbered))
                frames.Add(frame);
        };
        bool namesOwnFrame = false;
        for (const SAvcReference& reference : picture_.references) {
            if (!reference.exists)
                continue;
            add({OfFrame(reference), reference.codedFields});
            namesOwnFrame |= OfFrame(reference).number == current_;
        }
        // A decoder has the first field, whether the caller names it or not.
        if (!picture_.common->isNewFrame && picture_.parameters->isReference && !namesOwnFrame)
            add({{false, current_}, uint8_t(isBottom_ ? 1 : 2)});
        std::ranges::sort(frames, std::greater(), [](SFrame f) { return f.numbered.number; });
        return frames;
    }

    // The parities take turns, the picture's own first; when one has run out, the other goes on.
    void AddFields(SShortList<SFrame>& frames, SShortList<SNumbered>& order) const {
        const SFrame* next[2] = {frames.begin(), frames.begin()};
        for (uint32_t turn = 0; turn < 2 * frames.count; ++turn) {
            const bool isBottom = isBottom_ != (turn % 2 == 1);
            const SFrame*& frame = next[isBottom];
            while (frame != frames.end() && !(frame->fields >> isBottom & 1))
                ++frame;
            if (frame != frames.end())
                order.Add(Of((frame++)->numbered, isBottom));
        }
    }

    const SAvcEncodedPicture& picture_;
    const bool isField_;
    const bool isBottom_;
    const int32_t frameCount_;
    const int32_t current_;
};

// As a decoder does it: the list keeps its length, and names the picture only once from there on.
void MoveTo(SShortList<SNumbered>& list, uint32_t place, SNumbered moved, uint32_t length) {
    list.count = std::remove(list.begin() + place, list.end(), moved) - list.begin();
    list.Add(moved);
    std::rotate(list.begin() + place, list.end() - 1, list.end());
    list.count = std::min(list.count, length);
}

} // namespace

SListModification GetListModification(
    const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice) {
    const CNumbering numbering(picture);
    const uint32_t length = slice.countsMinusOne[0] + 1;
    SShortList<SNumbered> wanted;
    for (const SAvcPictureEntry entry : std::span(slice.lists[0], length)) {
        const SAvcReference* reference = picture.FindReference(entry);
        if (!reference)
            break;
        wanted.Add(numbering.Of(*reference, entry.flag));
    }
    SShortList<SNumbered> list = numbering.GetDefaultOrder();
    list.count = std::min(list.count, length);

    SListModification modification;
    int32_t predicted = numbering.GetCurrent();
    for (const SNumbered next : wanted) {
        if (next.isLongTerm || std::ranges::mismatch(wanted, list).in1 == wanted.end())
            break;
        // The same picture again lies a whole round away.
        const int32_t distance = std::abs(next.number - predicted);
        modification.commands[modification.count] = {next.number > predicted,
            uint32_t(distance - 1 + numbering.GetCount()) % numbering.GetCount()};
        MoveTo(list, modification.count++, next, length);
        predicted = next.number;
    }
    return modification;
}

} // namespace Media
