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

// A short list with room for both fields of each frame, and for one more while it is moved.
template <class Value, uint32_t kMost>
struct SShortList {
    void Add(const Value& value) { values[count++] = value; }
    Value* begin() { return values.data(); }
    Value* end() { return values.data() + count; }

    std::array<Value, kMost> values;
    uint32_t count = 0;
};
using SFrames = SShortList<const SAvcHeldFrame*, CAvcHeldFrames::kMostFrames>;
using SList = SShortList<SNumbered, 2 * CAvcHeldFrames::kMostFrames + 1>;

// The order of references that a decoder begins with.
class CDefaultOrder {
public:
    explicit CDefaultOrder(const SAvcEncodedPicture& picture)
        : picture_(picture), isField_(picture.common->IsField()),
          isBottom_(picture.common->IsBottomField()),
          frameCount_(16 << picture.sequence->log2MaxFrameNumMinus4),
          current_(picture.parameters->frameNum % frameCount_) {}

    int32_t GetCount() const { return frameCount_ << isField_; }
    int32_t GetCurrent() const { return isField_ ? 2 * current_ + 1 : current_; }

    SNumbered Of(const SAvcHeldFrame& frame, bool isBottom) const {
        int32_t number = frame.isLongTerm ? 0 : GetFrameNumber(frame);
        if (isField_)
            number = 2 * number + (isBottom == isBottom_);
        return {frame.isLongTerm, number};
    }

    SList GetOfP() const {
        SFrames frames = GetFrames(false);
        std::ranges::sort(
            frames, std::greater(), [&](const auto* frame) { return GetFrameNumber(*frame); });
        return MakeList(frames);
    }

    // The order of references in a B picture: list 0 begins with the nearest picture before this
    // one, list 1 with the nearest one behind it.
    SList GetOfB(uint32_t list) const {
        SList order = GetByOrderCount(list == 1);
        if (list == 1 && order.count > 1 && std::ranges::equal(order, GetByOrderCount(false)))
            std::swap(order.values[0], order.values[1]);
        return order;
    }

private:
    int32_t GetFrameNumber(const SAvcHeldFrame& frame) const {
        const int32_t number = frame.frameNum % frameCount_;
        return number > current_ ? number - frameCount_ : number;
    }

    SFrames GetFrames(bool isLongTerm) const {
        SFrames frames;
        for (const SAvcHeldFrame& frame : picture_.held) {
            if (frame.isLongTerm == isLongTerm && (isField_ || frame.fields == 3))
                frames.Add(&frame);
        }
        return frames;
    }

    // The order count of a frame is that of the earlier of its fields.
    static int32_t GetOrderCount(const SAvcHeldFrame& frame) {
        return frame.fields == 3 ? std::ranges::min(frame.orderCounts)
                                 : frame.orderCounts[frame.fields - 1];
    }

    SList GetByOrderCount(bool beginsBehind) const {
        const auto& counts = picture_.parameters->orderCounts;
        const int32_t current = isField_ ? counts[isBottom_] : std::ranges::min(counts);
        SFrames frames = GetFrames(false);
        std::ranges::sort(frames, std::less(), [&](const auto* frame) {
            const int64_t distance = int64_t{GetOrderCount(*frame)} - current;
            const bool isBehind = distance > 0;
            return std::pair(isBehind != beginsBehind, std::abs(distance));
        });
        return MakeList(frames);
    }

    SList MakeList(SFrames& shortTerm) const {
        SFrames longTerm = GetFrames(true);
        SList list;
        for (SFrames* frames : {&shortTerm, &longTerm}) {
            if (isField_)
                AddFields(*frames, list);
            for (uint32_t i = 0; !isField_ && i < frames->count; ++i)
                list.Add(Of(*frames->values[i], false));
        }
        return list;
    }

    // The list takes fields of the two parities in turns, the picture's own parity first; when one
    // parity has run out, the other goes on.
    void AddFields(SFrames& frames, SList& list) const {
        const SAvcHeldFrame** next[2] = {frames.begin(), frames.begin()};
        for (uint32_t turn = 0; turn < 2 * frames.count; ++turn) {
            const bool isBottom = isBottom_ != (turn % 2 == 1);
            const SAvcHeldFrame**& frame = next[isBottom];
            while (frame != frames.end() && !((*frame)->fields >> isBottom & 1))
                ++frame;
            if (frame != frames.end())
                list.Add(Of(**frame++, isBottom));
        }
    }

    const SAvcEncodedPicture& picture_;
    const bool isField_;
    const bool isBottom_;
    const int32_t frameCount_;
    const int32_t current_;
};

// Moves a picture as a decoder does it: the list keeps its length, and names the picture only once
// from there on.
void MoveTo(SList& list, uint32_t place, SNumbered moved, uint32_t length) {
    list.count = std::remove(list.begin() + place, list.end(), moved) - list.begin();
    list.Add(moved);
    std::rotate(list.begin() + place, list.end() - 1, list.end());
    list.count = std::min(list.count, length);
}

} // namespace

SListModification GetListModification(
    const SAvcEncodedPicture& picture, const SAvcSliceParameters& slice, uint32_t listIndex) {
    using enum SListModification::EKind;
    const CDefaultOrder order(picture);
    const uint32_t length = slice.countsMinusOne[listIndex] + 1;
    SList wanted;
    for (const SAvcPictureEntry entry : std::span(slice.lists[listIndex], length)) {
        const SAvcReference* reference = picture.FindReference(entry);
        if (!reference)
            break;
        wanted.Add(order.Of(*reference->held, entry.flag));
    }
    SList list = slice.GetClass() == EAvcSliceClass::B ? order.GetOfB(listIndex) : order.GetOfP();
    list.count = std::min(list.count, length);

    // The caller's own headers may have a decoder hold fewer frames than ours do, and so begin with
    // another order.
    const bool isOrderKnown = !(picture.parameters->control & SAvcPictureParameters::kOmitsHeaders);
    SListModification modification;
    int32_t predicted = order.GetCurrent();
    for (const SNumbered next : wanted) {
        if (isOrderKnown && std::ranges::mismatch(wanted, list).in1 == wanted.end())
            break;
        SListModification::SCommand& command = modification.commands[modification.count];
        if (next.isLongTerm) {
            command = {LongTermNumber, uint32_t(next.number)};
        } else {
            // To name the same picture again, the number must go a whole round.
            const int32_t distance = std::abs(next.number - predicted);
            command = {next.number > predicted ? NumberAbove : NumberBelow,
                uint32_t(distance - 1 + order.GetCount()) % order.GetCount()};
            predicted = next.number;
        }
        MoveTo(list, modification.count++, next, length);
    }
    return modification;
}

} // namespace Media
