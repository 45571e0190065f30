/*
 * Builds the reference lists of an H.264 slice in two passes. Build first sorts the stored frames
 * into starting lists, by number for P slices and by display order for B slices, with short-term
 * frames before long-term ones. Modify then cuts a list to the header's count and carries out the
 * header's steps, which look up their entries through Find. The P order and Find share
 * FrameNumWrap, so they agree when the frame counter has wrapped.
 */
#include "simulator/media/codecs/avc_lists.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <iterator>

namespace sim {
namespace {

using SList = std::vector<SAvcListEntry>;

class CListBuilder {
public:
    CListBuilder(const SAvcSliceHeader& header, const SAvcSequence& sequence,
        std::span<const SAvcStoredFrame> frames, int32_t orderCount)
        : header_(header), frames_(frames), orderCount_(orderCount),
          frameNumLimit_(1 << sequence.log2MaxFrameNum) {}

    std::array<SList, 2> Build() const {
        std::array<SList, 2> lists;
        if (header_.type == EAvcSlice::B) {
            for (const bool isSecond : {false, true})
                lists[isSecond] = BeginBidirectional(isSecond);
            // Equal lists would offer a B slice nothing new in the second, so its first two
            // entries change places: {0, 1} twice becomes {0, 1} and {1, 0}. The comparison sees
            // the full lists, before Modify cuts them.
            if (lists[0] == lists[1] && lists[1].size() > 1)
                std::swap(lists[1][0], lists[1][1]);
        } else if (header_.ListCount()) {
            // The minus sign sorts the highest wrapped number, the latest frame, to the front.
            lists[0] = Begin(Sort(false, [&](uint32_t frame) { return -FrameNumWrap(frame); }));
        }
        for (uint32_t list = 0; list < header_.ListCount(); ++list)
            Modify(lists[list], list);
        return lists;
    }

private:
    // Answers the frames from which entries may be taken, sorted by `key`.
    std::vector<uint32_t> Sort(bool isLongTerm, const std::function<int64_t(uint32_t)>& key) const {
        std::vector<uint32_t> order;
        for (uint32_t frame = 0; frame < frames_.size(); ++frame) {
            const SAvcStoredFrame& stored = frames_[frame];
            if (stored.isLongTerm == isLongTerm &&
                (header_.isField ? stored.isUsed[0] || stored.isUsed[1] : stored.HasBoth()))
                order.push_back(frame);
        }
        std::ranges::stable_sort(order, {}, key);
        return order;
    }

    // Makes a list that begins with these short-term references, and adds the long-term ones by
    // their index.
    SList Begin(const std::vector<uint32_t>& shortTerm) const {
        const auto longTerm =
            Sort(true, [&](uint32_t frame) { return int64_t{frames_[frame].frameNum}; });
        SList list = TakeFields(shortTerm);
        std::ranges::copy(TakeFields(longTerm), std::back_inserter(list));
        return list;
    }

    SList BeginBidirectional(bool isSecond) const {
        // The first list begins with the frames that are shown before the picture, the second with
        // those shown after it; the nearest frame comes first.
        std::vector<uint32_t> order = Sort(false, [&](uint32_t frame) {
            // The added 2^40 exceeds the distance of two 32-bit counts, so it moves one whole side
            // behind the other. For a picture at 8 and frames at 4, 6, 10 and 12, the first list
            // is 6, 4, 10, 12 and the second 10, 12, 6, 4.
            const int64_t distance = int64_t{OrderOf(frame)} - orderCount_;
            // In a field, a distance of 0 can come from the first field of the same frame, which
            // counts as earlier.
            const bool isBefore = distance < 0 || (distance == 0 && header_.isField);
            return std::abs(distance) + (isBefore == isSecond ? int64_t{1} << 40 : 0);
        });
        // The list of a P slice keeps such frames, and so their places in it.
        std::erase_if(order, [&](uint32_t frame) { return frames_[frame].isNonExisting; });
        return Begin(order);
    }

    // Makes entries of frames. A field's list takes their fields by turns, beginning with the
    // picture's own parity, as long as there are both.
    SList TakeFields(const std::vector<uint32_t>& order) const {
        SList list;
        if (!header_.isField) {
            for (const uint32_t frame : order)
                list.push_back({frame});
            return list;
        }
        std::array<SList, 2> parities;
        for (const uint32_t frame : order) {
            for (const bool isBottom : {false, true}) {
                if (frames_[frame].isUsed[isBottom])
                    parities[isBottom != header_.isBottom].push_back({frame, isBottom});
            }
        }
        const auto& [own, other] = parities;
        // When one parity runs out, the rest of the other follows: own a, b, c and other x give a,
        // x, b, c.
        for (size_t i = 0; i < std::max(own.size(), other.size()); ++i) {
            for (const SList& parity : parities) {
                if (i < parity.size())
                    list.push_back(parity[i]);
            }
        }
        return list;
    }

    void Modify(SList& list, uint32_t which) const {
        const size_t count = header_.counts[which];
        if (list.size() > count)
            list.resize(count);
        // Fields are numbered at twice the frame's rate, own parity odd: in frame 5 the current
        // field is 11, and a limit of 16 becomes 32.
        const int64_t limit = int64_t{frameNumLimit_} << header_.isField;
        const int64_t current =
            header_.isField ? 2 * int64_t{header_.frameNum} + 1 : int64_t{header_.frameNum};
        int64_t number = current;
        size_t at = 0;
        for (const SAvcSliceHeader::SStep& step : header_.modifications[which]) {
            constexpr uint32_t kForth = 1, kLongTerm = 2;
            const bool isLongTerm = step.kind == kLongTerm;
            if (!isLongTerm) {
                const int64_t distance = int64_t{step.value} + 1;
                // Numbers count modulo the limit, from the last short-term step. With a limit of
                // 16, current 3 and a step back by 5, 3 + 16 - 5 = 14; being above 3, it stands
                // for -2, which is what FrameNumWrap makes of a stored 14.
                number = (number + (step.kind == kForth ? distance : limit - distance)) % limit;
            }
            const int64_t wanted = isLongTerm         ? int64_t{step.value}
                                   : number > current ? number - limit
                                                      : number;
            // A step that finds nothing is skipped, but its number still is the base for the next.
            const std::optional<SAvcListEntry> entry = Find(isLongTerm, wanted);
            if (!entry || at >= count)
                continue;
            const auto place = list.begin() + std::min(at++, list.size());
            const auto rest = list.insert(place, *entry) + 1;
            // The entry's old place goes, so the list keeps its length. The search starts behind
            // the insertion, so entries placed by earlier steps stay, even equal ones.
            const auto again = std::find(rest, list.end(), *entry);
            if (again != list.end())
                list.erase(again);
            if (list.size() > count)
                list.resize(count);
        }
    }

    std::optional<SAvcListEntry> Find(bool isLongTerm, int64_t number) const {
        for (uint32_t frame = 0; frame < frames_.size(); ++frame) {
            const SAvcStoredFrame& stored = frames_[frame];
            const int64_t own = isLongTerm ? int64_t{stored.frameNum} : FrameNumWrap(frame);
            if (stored.isLongTerm != isLongTerm)
                continue;
            if (!header_.isField) {
                if (own == number && stored.HasBoth())
                    return SAvcListEntry{frame};
                continue;
            }
            for (const bool isBottom : {false, true}) {
                // With number 5, a field of the picture's own parity is 11 and the other 10;
                // long-term indices double the same way.
                if (stored.isUsed[isBottom] && 2 * own + (isBottom == header_.isBottom) == number)
                    return SAvcListEntry{frame, isBottom};
            }
        }
        return {};
    }

    int64_t FrameNumWrap(uint32_t frame) const {
        const int64_t number = frames_[frame].frameNum;
        // A number above the picture's was given out before the counter wrapped.
        return number > int64_t{header_.frameNum} ? number - frameNumLimit_ : number;
    }
    int32_t OrderOf(uint32_t frame) const {
        const SAvcStoredFrame& stored = frames_[frame];
        if (stored.HasBoth())
            return std::min(stored.orderCounts[0], stored.orderCounts[1]);
        // With one field in use, isUsed[1] picks it: index 1 for the bottom, 0 for the top.
        return stored.orderCounts[stored.isUsed[1]];
    }

    const SAvcSliceHeader& header_;
    const std::span<const SAvcStoredFrame> frames_;
    const int32_t orderCount_;
    const int32_t frameNumLimit_;
};

} // namespace

std::array<std::vector<SAvcListEntry>, 2> BuildAvcLists(const SAvcSliceHeader& header,
    const SAvcSequence& sequence, std::span<const SAvcStoredFrame> frames, int32_t orderCount) {
    return CListBuilder(header, sequence, frames, orderCount).Build();
}

} // namespace sim
