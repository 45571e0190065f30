// The values of an allocation that may find no register, since too many others live beside them.
// The first of them costs least to keep in memory instead.
//
// A heap that knows where each value stands in it, because the weights sink all the time: choosing
// the smallest among thousands for each value that is placed would take longer than all the rest.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"

namespace Dovr3D {

class CSpillCandidates {
public:
    // Empties the heap. False when memory ran out.
    bool Initialize(uint32_t valueCount);

    bool IsEmpty() const { return count_ == 0; }
    bool IsMember(uint32_t value) const { return places_.GetElement(value) != 0; }
    uint32_t GetFirst() const { return heap_.GetElement(0).value; }

    // Of equal weights the smaller number comes first. A member's weight may only sink.
    void SetWeight(uint32_t value, uint64_t weight);
    void Remove(uint32_t value);

private:
    struct SEntry {
        uint64_t weight;
        uint32_t value;

        auto operator<=>(const SEntry&) const = default;
    };

    void Put(uint32_t place, const SEntry& entry);
    void MoveUp(uint32_t place, const SEntry& entry);
    void MoveDown(uint32_t place, const SEntry& entry);

    Ktl::CDynamicArray<SEntry, CAllocator> heap_;
    uint32_t count_ = 0;
    // Where each value stands in the heap, counted from 1; 0 for values that are not in it.
    Ktl::CDynamicArray<uint32_t, CAllocator> places_;
};

} // namespace Dovr3D
