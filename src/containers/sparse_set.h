// A set of numbers below a growing limit in which adding, removing and testing take constant time
// and emptying is one store. The members lie side by side, in the order in which they were added
// until one is removed: the last one then takes its place.
#pragma once

#include <algorithm>
#include <cstdint>

#include "containers/object.h"

namespace Ktl {

template <class Allocator>
class CSparseSet : public CObject<Allocator> {
public:
    // Compare GetSize() with what was asked for: it is 0 when memory ran out.
    explicit CSparseSet(uint32_t size = 0) { (void)Resize(size); }
    ~CSparseSet() override { Allocator::FreeStorage(members_); }
    CSparseSet(const CSparseSet&) = delete;
    CSparseSet& operator=(const CSparseSet&) = delete;

    // Sets the limit that all members lie below. A lower limit than before empties the set. False
    // when memory ran out; the set is then as it was.
    [[nodiscard]] bool Resize(uint32_t size);
    void Delete() { (void)Resize(0); } // That takes no memory.

    // Add and Remove raise the limit when the value doesn't lie below it, and do nothing when that
    // fails. The highest number, which stands for "none" in register fields, is ignored.
    void Add(uint32_t value) {
        if (!HasRoomFor(value) || IsMember(value))
            return;
        positions_[value] = count_;
        members_[count_++] = value;
    }
    void Remove(uint32_t value) {
        if (!HasRoomFor(value) || !IsMember(value))
            return;
        const uint32_t position = positions_[value];
        const uint32_t last = members_[--count_];
        members_[position] = last;
        positions_[last] = position;
    }

    // The position of a former member is left where it was, so each position is checked against the
    // list.
    bool IsMember(uint32_t value) const {
        return value < size_ && positions_[value] < count_ && members_[positions_[value]] == value;
    }

    void Clear() { count_ = 0; }
    bool IsEmpty() const { return count_ == 0; }
    uint32_t GetCount() const { return count_; }
    uint32_t GetSize() const { return size_; }

    // The member at a place in the list, 0 past its end.
    uint32_t GetMember(uint32_t place) const { return place < count_ ? members_[place] : 0; }

    const uint32_t* begin() const { return members_; }
    const uint32_t* end() const { return members_ + count_; }

private:
    bool HasRoomFor(uint32_t value) {
        return value < size_ || (value != UINT32_MAX && Resize(value + 1));
    }

    // One block: room for every number as a member, then the place in that list of each.
    uint32_t* members_ = nullptr;
    uint32_t* positions_ = nullptr;
    uint32_t size_ = 0;
    uint32_t count_ = 0;
};

template <class Allocator>
bool CSparseSet<Allocator>::Resize(uint32_t size) {
    if (size == size_)
        return true;
    uint32_t* members = nullptr;
    if (size) {
        const uint64_t storageSize = uint64_t{size} * 2 * sizeof(*members);
        members = static_cast<uint32_t*>(Allocator::AllocateStorage(storageSize));
        if (!members)
            return false;
    }
    uint32_t* const positions = members + size;
    if (size < size_)
        count_ = 0;
    const uint32_t keptPositions = count_ ? size_ : 0;
    std::copy_n(members_, count_, members);
    std::copy_n(positions_, keptPositions, positions);
    std::fill_n(positions + keptPositions, size - keptPositions, 0u);
    Allocator::FreeStorage(members_);
    members_ = members;
    positions_ = positions;
    size_ = size;
    return true;
}

} // namespace Ktl
