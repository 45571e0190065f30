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
        uint32_t next; // the node that will come behind
    };

    // Empties the timeline. The nodes have numbers below `nodeCount`, the last one issues before
    // `cycleLimit`. False when memory ran out.
    bool Begin(uint32_t nodeCount, uint32_t cycleLimit);

    // The first gap after `earliest` that has `length` free cycles. None lies before the first node
    // or behind the last one.
    bool FindSlot(uint32_t earliest, uint32_t length, SSlot& slot) const;

    void Append(uint32_t node, uint32_t cycle, uint32_t length);
    void Insert(uint32_t node, SSlot slot, uint32_t length);

    // In order of their cycles, up to kNone.
    uint32_t GetFirst() const { return first_; }
    uint32_t GetNext(uint32_t node) const { return places_[node].next; }
    // When the node behind the last one can issue.
    uint32_t GetEnd() const { return last_ == kNone ? 0 : places_[last_].end; }

private:
    static constexpr uint32_t kPageCycles = 64;

    struct SPlace {
        uint32_t cycle;
        uint32_t end;
        uint32_t previous;
        uint32_t next;
    };

    // Between a node and the one before it. A node that was put into the middle of a gap may reach
    // into the next one: then there are less than none.
    int32_t GetGapBefore(const SPlace& place) const {
        return place.previous == kNone
                   ? 0
                   : static_cast<int32_t>(place.cycle - places_[place.previous].end);
    }
    uint32_t FindInPage(uint32_t page, uint32_t earliest, int32_t length) const;
    uint32_t FindPage(uint32_t first, int32_t length) const;
    void UpdatePage(uint32_t page);

    CReusedArray<SPlace> places_; // by node
    uint32_t first_ = kNone;
    uint32_t last_ = kNone;

    uint32_t pageCount_ = 0; // a power of two
    CReusedArray<uint32_t> firstInPage_;
    // The longest gap that ends in each page, behind those of the branches: entry n has the
    // branches 2n and 2n + 1, and entry 1 is the root.
    CReusedArray<int32_t> longestGaps_;
};

} // namespace Dovr3D::ISAScheduler
