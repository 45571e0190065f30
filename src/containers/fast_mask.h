// A set of numbers below a fixed size that hands out its members as a list, such as the shader
// constants written since the last upload.
//
// CFastMask<0> lists them in the order in which they were added, CFastMask<1> in ascending order. A
// mask takes its memory once. When there was none its size is 0, and it has no members ever.
//
// No caller reaches this.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <span>

#include "containers/bit_set.h"
#include "services/program_allocator.h"

namespace Ktl {

template <int N>
class CFastMask {
    static_assert(N == 0 || N == 1);

public:
    explicit CFastMask(uint32_t size);
    ~CFastMask() { FreeMemory(list_); }
    CFastMask(const CFastMask&) = delete;
    CFastMask& operator=(const CFastMask&) = delete;

    static void* operator new(size_t size) noexcept { return AllocateMemory(0, size); }
    static void operator delete(void* mask) noexcept { FreeMemory(mask); }

    // Numbers that are not below the size are ignored.
    void Set(uint32_t value) {
        if (value >= size_ || IsBitSet(members_, value))
            return;
        SetBit(members_, value);
        list_[count_++] = value;
        needsSort_ = N == 1;
    }
    // Adds `count` numbers from `first` on. Adds nothing when they run past the highest number.
    void SetRange(uint32_t first, uint32_t count) {
        for (uint32_t value = first; value < first + count && value < size_; ++value)
            Set(value);
    }
    bool IsSet(uint32_t value) const { return value < size_ && IsBitSet(members_, value); }

    // The list holds until the mask changes.
    std::span<const uint32_t> GetList() {
        if (needsSort_) {
            std::ranges::copy(
                CSetBitIterator(members_, GetWordCount(size_)), std::default_sentinel, list_);
            needsSort_ = false;
        }
        return {list_, count_};
    }
    uint32_t GetCount() const { return count_; }
    uint32_t GetSize() const { return size_; }

    void Clear() {
        std::fill_n(members_, GetWordCount(size_), 0u);
        count_ = 0;
        needsSort_ = false;
    }

private:
    // One block of memory: the list, with room for every number, and behind it one bit for each
    // number that tells whether it is a member.
    uint32_t* list_;
    uint32_t* members_ = nullptr;
    uint32_t size_ = 0;
    uint32_t count_ = 0;
    bool needsSort_ = false;
};

template <int N>
CFastMask<N>::CFastMask(uint32_t size)
    : list_(static_cast<uint32_t*>(
          AllocateMemory(0, (uint64_t{size} + GetWordCount(size)) * sizeof(uint32_t)))) {
    if (!list_)
        return;
    members_ = list_ + size;
    size_ = size;
    Clear();
}

} // namespace Ktl
