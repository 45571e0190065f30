/*
 * Keeps the placed nodes in a list linked both ways by cycle, and finds gaps between them through
 * a tree of maxima. Begin must come first; after that a node enters through Append, behind the
 * last one, or through Insert, at a slot from FindSlot. A gap counts for the page of the node
 * behind it, even if it begins pages earlier. Append and Insert update the tree at once, as the
 * next search relies on it.
 */
#include "dovr3d/compiler/backend/isa_scheduler/issue_timeline.h"

#include <algorithm>
#include <bit>

namespace Dovr3D::ISAScheduler {

bool CIssueTimeline::Begin(uint32_t nodeCount, uint32_t cycleLimit) {
    first_ = last_ = kNone;
    // The limit itself has a page, too, and rounding up makes the tree complete: a limit of 200
    // gives 200 / 64 + 1 = 4 pages and 8 tree entries.
    pageCount_ = std::bit_ceil(cycleLimit / kPageCycles + 1);
    if (!places_.Resize(nodeCount) || !firstInPage_.Resize(pageCount_) ||
        !longestGaps_.Resize(2 * pageCount_))
        return false;
    std::fill(firstInPage_.begin(), firstInPage_.end(), kNone);
    std::fill(longestGaps_.begin(), longestGaps_.end(), 0);
    return true;
}

bool CIssueTimeline::FindSlot(uint32_t earliest, uint32_t length, SSlot& slot) const {
    const auto needed = static_cast<int32_t>(length);
    const uint32_t page = earliest / kPageCycles;
    uint32_t next = FindInPage(page, earliest, needed);
    if (next == kNone) {
        const uint32_t later = FindPage(page + 1, needed);
        if (later == kNone)
            return false;
        next = FindInPage(later, earliest, needed);
    }
    const SPlace& previous = places_[places_[next].previous];
    slot = {previous.cycle < earliest ? earliest : previous.end, next};
    return true;
}

uint32_t CIssueTimeline::FindInPage(uint32_t page, uint32_t earliest, int32_t length) const {
    if (page >= pageCount_ || longestGaps_[pageCount_ + page] < length)
        return kNone;
    const uint32_t end = (page + 1) * kPageCycles;
    for (uint32_t node = firstInPage_[page]; node != kNone; node = places_[node].next) {
        const SPlace& place = places_[node];
        if (place.cycle >= end)
            break;
        if (place.cycle > earliest && GetGapBefore(place) >= length)
            return node;
    }
    return kNone;
}

uint32_t CIssueTimeline::FindPage(uint32_t first, int32_t length) const {
    if (first >= pageCount_)
        return kNone;
    uint32_t branch = pageCount_ + first;
    // With four pages, a search from page 1 starts at entry 5. If that is too short, it climbs to
    // 2 and steps to 3, which covers pages 2 and 3. At the right edge the climb ends in 0.
    while (longestGaps_[branch] < length) {
        // The search goes on at the branch that begins where this one ends.
        while (branch & 1)
            branch /= 2;
        if (branch == 0)
            return kNone;
        ++branch;
    }
    while (branch < pageCount_) {
        branch *= 2;
        // If the left branch is too short, the right one must have the gap, as their parent holds
        // the maximum of both.
        if (longestGaps_[branch] < length)
            ++branch;
    }
    return branch - pageCount_;
}

void CIssueTimeline::Append(uint32_t node, uint32_t cycle, uint32_t length) {
    places_[node] = {cycle, cycle + length, last_, kNone};
    (last_ == kNone ? first_ : places_[last_].next) = node;
    last_ = node;

    const uint32_t page = cycle / kPageCycles;
    if (firstInPage_[page] == kNone)
        firstInPage_[page] = node;
    const int32_t gap = GetGapBefore(places_[node]);
    // A new gap can only raise the maxima, so the climb stops at the first branch that is already
    // as long.
    for (uint32_t branch = pageCount_ + page; branch && longestGaps_[branch] < gap; branch /= 2)
        longestGaps_[branch] = gap;
}

void CIssueTimeline::Insert(uint32_t node, SSlot slot, uint32_t length) {
    SPlace& next = places_[slot.next];
    places_[node] = {slot.cycle, slot.cycle + length, next.previous, slot.next};
    places_[next.previous].next = node;
    next.previous = node;

    const uint32_t page = slot.cycle / kPageCycles;
    uint32_t& firstInPage = firstInPage_[page];
    if (firstInPage == kNone || slot.cycle < places_[firstInPage].cycle)
        firstInPage = node;
    UpdatePage(page);
    // The gap before `next` shrank, and it may count for another page: when a gap from 10 to 100
    // gets a node at 20 with length 4, page 0 has 10 free cycles and page 1 has 76.
    UpdatePage(next.cycle / kPageCycles);
}

void CIssueTimeline::UpdatePage(uint32_t page) {
    int32_t longest = 0;
    const uint32_t end = (page + 1) * kPageCycles;
    for (uint32_t node = firstInPage_[page]; node != kNone && places_[node].cycle < end;
         node = places_[node].next)
        longest = std::max(longest, GetGapBefore(places_[node]));

    uint32_t branch = pageCount_ + page;
    if (longestGaps_[branch] == longest)
        return;
    longestGaps_[branch] = longest;
    // The maximum may have fallen, so both branches are compared again at each step.
    while (branch /= 2)
        longestGaps_[branch] = std::max(longestGaps_[2 * branch], longestGaps_[2 * branch + 1]);
}

} // namespace Dovr3D::ISAScheduler
