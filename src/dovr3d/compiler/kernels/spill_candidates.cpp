/*
 * A binary heap in an array, with the least entry at place 0 and the children of place p at 2p + 1
 * and 2p + 2. Put stores an entry together with its place, which keeps heap_ and places_ in step;
 * the two Move functions shift others aside and store the moving entry last.
 */
#include "dovr3d/compiler/kernels/spill_candidates.h"

#include <algorithm>

namespace Dovr3D {

bool CSpillCandidates::Initialize(uint32_t valueCount) {
    count_ = 0;
    if (!heap_.Resize(valueCount) || !places_.Resize(valueCount))
        return false;
    std::fill(places_.begin(), places_.end(), 0u);
    return true;
}

// A new value starts behind the last entry. Entries only rise here, so a greater weight would
// break the order.
void CSpillCandidates::SetWeight(uint32_t value, uint64_t weight) {
    const uint32_t place = IsMember(value) ? places_.GetElement(value) - 1 : count_++;
    MoveUp(place, {weight, value});
}

// The value must be a member. The last entry fills the gap, and may have to rise, as it can come
// from another branch.
void CSpillCandidates::Remove(uint32_t value) {
    const uint32_t place = places_.GetElement(value) - 1;
    places_.GetElement(value) = 0;
    const SEntry last = heap_.GetElement(--count_);
    if (place == count_)
        return;
    if (last < heap_.GetElement(place))
        MoveUp(place, last);
    else
        MoveDown(place, last);
}

void CSpillCandidates::Put(uint32_t place, const SEntry& entry) {
    heap_.GetElement(place) = entry;
    places_.GetElement(entry.value) = place + 1;
}

void CSpillCandidates::MoveUp(uint32_t place, const SEntry& entry) {
    while (place && entry < heap_.GetElement((place - 1) / 2)) {
        const uint32_t parent = (place - 1) / 2;
        Put(place, heap_.GetElement(parent));
        place = parent;
    }
    Put(place, entry);
}

void CSpillCandidates::MoveDown(uint32_t place, const SEntry& entry) {
    for (uint32_t child = 2 * place + 1; child < count_; child = 2 * place + 1) {
        if (child + 1 < count_ && heap_.GetElement(child + 1) < heap_.GetElement(child))
            ++child;
        if (!(heap_.GetElement(child) < entry))
            break;
        Put(place, heap_.GetElement(child));
        place = child;
    }
    Put(place, entry);
}

} // namespace Dovr3D
