// How far has the GPU come with the last pieces of work? It writes marks into a record for each, in
// memory that stays mapped; the ring remembers of which ones nobody has been told yet.
//
//   struct SMemory {
//       uint32_t reachedTag; // where all records share one mark
//       SRecord records[512];
//   };
//   CProgressRing<SMemory> ring;
//   ring.GetRecord() = {..., ring.GetTag()}; // the GPU writes that tag behind the work
//   ring.Commit();                           // once the work is on its way
#pragma once

#include <atomic>
#include <bit>
#include <bitset>
#include <new>
#include <utility>

#include "media/os/os_resource.h"

namespace Media {

template <class Memory>
class CProgressRing {
public:
    static constexpr uint32_t kRecordCount = std::extent_v<decltype(Memory::records)>;
    static_assert(std::has_single_bit(kRecordCount), "places go on where the count begins anew");
    using SRecord = std::remove_extent_t<decltype(Memory::records)>;

    // Takes the buffer over. Where it can't be mapped the ring stays empty, and the answer is
    // false.
    bool Map(COwnedSurface buffer) {
        buffer_ = std::move(buffer);
        lock_ = CResourceLock(buffer_, 0);
        if (lock_.GetBytes().size() >= sizeof(Memory))
            memory_ = new (lock_.GetBytes().data()) Memory{};
        return memory_;
    }
    explicit operator bool() const { return memory_; }

    const MediaOsResource& GetBuffer() const { return buffer_; }
    Memory& GetMemory() const { return *memory_; }
    uint32_t GetOffset(const void* member) const {
        return static_cast<const uint8_t*>(member) - lock_.GetBytes().data();
    }

    // The record and the tag of the work that comes next. Work that fails leaves them to the work
    // after it.
    SRecord& GetRecord() const { return memory_->records[count_ % kRecordCount]; }
    uint32_t GetTag() const { return count_ + 1; }
    // The oldest record makes room for the next one, whether somebody was told of it or not.
    void Commit() {
        isWaiting_[count_ % kRecordCount] = true;
        isWaiting_[++count_ % kRecordCount] = false;
    }

    bool HasReached(uint32_t tag) const { return IsReached(memory_->reachedTag, tag); }
    // Whether the GPU has come as far as `tag`, by a mark that the memory has in place of
    // `reachedTag`.
    static bool IsReached(uint32_t& mark, uint32_t tag) {
        return int32_t(std::atomic_ref(mark).load() - tag) >= 0;
    }
    // Calls `tell` with at most so many records and their numbers from 0 on, the newest first, and
    // answers how many there were. A record for which it returns true, as finished, is not told
    // again.
    template <class Tell>
    uint32_t TellNewest(size_t most, const Tell& tell) {
        uint32_t told = 0;
        for (uint32_t age = 1; age < kRecordCount && told < most; ++age) {
            const uint32_t place = (count_ - age) % kRecordCount;
            if (isWaiting_[place])
                isWaiting_[place] = !tell(told++, memory_->records[place]);
        }
        return told;
    }

private:
    COwnedSurface buffer_;
    CResourceLock lock_;
    Memory* memory_ = nullptr;
    uint32_t count_ = 0;
    std::bitset<kRecordCount> isWaiting_;
};

} // namespace Media
