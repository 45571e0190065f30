// Hands out the few frame stores, or buffers of direct-mode vectors, that the hardware has.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

namespace Media {

// The id kCount stands for none, and is ignored.
template <uint32_t kCount>
class CIdPool {
public:
    // Answers an id that was never used, else a free one, else the oldest that is not of a
    // long-term reference.
    uint32_t Take() {
        uint32_t id = handedOut_ < kCount ? handedOut_++ : FindFree();
        if (id == kCount) {
            const auto age = [](const SEntry& entry) {
                return std::pair(entry.isLongTerm, entry.lastUse);
            };
            const bool hasShortTerm = !std::ranges::all_of(entries_, &SEntry::isLongTerm);
            id = (hasShortTerm ? std::ranges::min_element(entries_, {}, age)
                               : std::ranges::min_element(entries_, {}, &SEntry::lastUse)) -
                 entries_.begin();
            entries_[id].isReassigned = true;
        }
        entries_[id].isUsed = true;
        entries_[id].lastUse = ++clock_;
        return id;
    }
    // An id that has gone to another picture meanwhile stays with that.
    void Release(uint32_t id) {
        if (id < kCount && !std::exchange(entries_[id].isReassigned, false))
            entries_[id].isUsed = entries_[id].isLongTerm = false;
    }
    void SetLongTerm(uint32_t id, bool isLongTerm) {
        if (id < kCount)
            entries_[id].isLongTerm = isLongTerm;
    }

    // ---- For an application whose lists say which pictures are still needed

    void ReleaseAll() {
        for (SEntry& entry : entries_)
            entry.isUsed = false;
    }
    void MarkUsed(uint32_t id) {
        if (id < kCount)
            entries_[id].isUsed = true;
    }
    uint32_t TakeLowestFree() {
        const uint32_t id = FindFree();
        MarkUsed(id);
        return id;
    }

private:
    struct SEntry {
        bool isUsed = false;
        bool isLongTerm = false;
        bool isReassigned = false;
        uint64_t lastUse = 0;
    };

    uint32_t FindFree() const {
        return std::ranges::find(entries_, false, &SEntry::isUsed) - entries_.begin();
    }

    std::array<SEntry, kCount> entries_;
    uint32_t handedOut_ = 0;
    uint64_t clock_ = 0;
};

} // namespace Media
