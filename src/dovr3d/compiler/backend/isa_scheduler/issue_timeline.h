// The nodes of a block that have their place in the new order, by the cycle in which they issue.
//
// Most are put at the end. One that comes late but could have issued earlier goes into the first
// gap that is long enough for it. To find that gap without looking at every node, the cycles are
// cut into pages, and a tree over the pages knows the longest gap below each of its branches.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/isa_scheduler/reused_array.h"

namespace Dovr3D::ISAScheduler {

class CIssueTimeline {
public:
    static constexpr uint32_t kNone = UINT32_MAX;

    struct SSlot {
        uint32_t cycle;
        uint32_t next; // the node behind the gap
    };

    // Empties the timeline. The nodes will have numbers below `nodeCount`, and the last one issues
    // before `cycleLimit`. Answers false when memory ran out.
    bool Begin(uint32_t nodeCount, uint32_t cycleLimit);

    // Finds the first gap after `earliest` that has `length` free cycles. There are no gaps before
    // the first node and behind the last one.
    bool FindSlot(uint32_t earliest, uint32_t length, SSlot& slot) const;

    void Append(uint32_t node, uint32_t cycle, uint32_t length);
    void Insert(uint32_t node, SSlot slot, uint32_t length);

    // GetFirst and GetNext walk through the nodes in the order of their cycles; kNone ends the
    // walk.
    uint32_t GetFirst() const { return first_; }
    uint32_t GetNext(uint32_t node) const { return places_[node].next; }
    // Answers the cycle in which a node behind the last one could issue.
    uint32_t GetEnd() const { return last_ == kNone ? 0 : places_[last_].end; }

private:
    static constexpr uint32_t kPageCycles = 64;

    struct SPlace {
        uint32_t cycle;
        uint32_t end;
        uint32_t previous;
        uint32_t next;
    };

    // Counts the free cycles between a node and the one before it. A node that was put into the
    // middle of a gap may reach into the next one: then the number is negative.
    int32_t GetGapBefore(const SPlace& place) const {
        return place.previous == kNone
                   ? 0
                   : static_cast<int32_t>(place.cycle - places_[place.previous].end);
    }
    uint32_t FindInPage(uint32_t page, uint32_t earliest, int32_t length) const;
    uint32_t FindPage(uint32_t first, int32_t length) const;
    void UpdatePage(uint32_t page);

    CReusedArray<SPlace> places_; // indexed by node
    uint32_t first_ = kNone;
    uint32_t last_ = kNone;

    uint32_t pageCount_ = 0; // a power of two
    CReusedArray<uint32_t> firstInPage_;
    // A binary tree over the pages: entry n has the branches 2n and 2n + 1, and entry 1 is the
    // root. Each entry knows the longest gap that ends below it; the last `pageCount_` entries are
    // the pages themselves.
    CReusedArray<int32_t> longestGaps_;
};

} // namespace Dovr3D::ISAScheduler
