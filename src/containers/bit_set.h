// A growing set of small numbers, one bit each, and how bits are found in a bare array of words.
//
// The set owns its words. It holds no more of them than its bits need, since every LIR instruction
// and every basic block carries such sets.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <iterator>

#include "containers/object.h"

namespace Ktl {

inline constexpr uint32_t kBitsPerWord = 32;

constexpr uint32_t GetWordIndex(uint32_t bit) {
    return bit / kBitsPerWord;
}
constexpr uint32_t GetBitIndex(uint32_t bit) {
    return bit % kBitsPerWord;
}
constexpr uint32_t GetBitMask(uint32_t bit) {
    return uint32_t{1} << GetBitIndex(bit);
}
constexpr uint32_t GetWordCount(uint32_t bitCount) {
    return GetWordIndex(bitCount) + (GetBitIndex(bitCount) != 0);
}
constexpr void SetBit(uint32_t* words, uint32_t bit) {
    words[GetWordIndex(bit)] |= GetBitMask(bit);
}
constexpr bool IsBitSet(const uint32_t* words, uint32_t bit) {
    return words[GetWordIndex(bit)] & GetBitMask(bit);
}

// Walks the numbers of the set bits in ascending order. Each word is read when the walk reaches it:
// bits changed in the current word are not noticed.
class CSetBitIterator {
public:
    using difference_type = ptrdiff_t;
    using value_type = uint32_t;

    CSetBitIterator() = default;
    CSetBitIterator(const uint32_t* words, uint32_t wordCount)
        : next_(words), end_(words + wordCount), firstBit_(0u - kBitsPerWord) {
        SkipEmptyWords();
    }

    uint32_t operator*() const { return firstBit_ + std::countr_zero(bits_); }
    CSetBitIterator& operator++() {
        bits_ &= bits_ - 1;
        SkipEmptyWords();
        return *this;
    }
    CSetBitIterator operator++(int) {
        CSetBitIterator before = *this;
        ++*this;
        return before;
    }
    bool operator==(const CSetBitIterator&) const = default;
    bool operator==(std::default_sentinel_t) const { return bits_ == 0; }

private:
    void SkipEmptyWords() {
        if (bits_)
            return;
        // Sets of a large kernel's registers are long and nearly empty.
        while (end_ - next_ >= kStride && IsStrideEmpty()) {
            next_ += kStride;
            firstBit_ += kStride * kBitsPerWord;
        }
        while (bits_ == 0 && next_ != end_) {
            bits_ = *next_++;
            firstBit_ += kBitsPerWord;
        }
    }

    bool IsStrideEmpty() const {
        uint64_t pairs[kStride / 2];
        std::memcpy(pairs, next_, sizeof(pairs));
        return (pairs[0] | pairs[1]) == 0;
    }

    static constexpr uint32_t kStride = 4; // words

    const uint32_t* next_ = nullptr;
    const uint32_t* end_ = nullptr;
    // The set bits of the current word that the walk has yet to reach.
    uint32_t bits_ = 0;
    uint32_t firstBit_ = 0;
};

template <class Allocator>
class CBitSet : public CObject<Allocator> {
public:
    CBitSet() = default;
    // Compare GetSize() with what was asked for: it is 0 when memory ran out.
    explicit CBitSet(uint32_t size) { (void)Resize(size); }
    ~CBitSet() override { Allocator::FreeStorage(words_); }
    CBitSet(const CBitSet&) = delete;

    // Sets the number of bits; new ones are clear. False when memory ran out; the set is then as it
    // was.
    [[nodiscard]] bool Resize(uint32_t size);
    void Delete() { (void)Resize(0); } // That takes no memory.

    // SetBit and ClearBit grow the set when the bit lies past its end, and do nothing when that
    // fails. The highest number, which stands for "none" in register fields, is ignored.
    void SetBit(uint32_t bit) {
        if (HasRoomFor(bit))
            Ktl::SetBit(words_, bit);
    }
    void ClearBit(uint32_t bit) {
        if (HasRoomFor(bit))
            words_[GetWordIndex(bit)] &= ~GetBitMask(bit);
    }
    // Whether the bit is set. Bits past the end of the set are clear.
    bool IsSet(uint32_t bit) const { return bit < size_ && IsBitSet(words_, bit); }

    void Clear() { std::fill_n(words_, GetWordCount(size_), 0u); }
    void SetAll() {
        std::fill_n(words_, GetWordCount(size_), ~0u);
        ClearTail();
    }
    bool IsEmpty() const { return begin() == end(); }

    // Union, Intersect and Subtract first grow this set to the size of the other one. Where this
    // set is the larger one, the words that the other lacks stay as they are, in an intersection
    // too.
    CBitSet& Union(const CBitSet& other) {
        Combine(other, [](uint32_t mine, uint32_t others) { return mine | others; });
        // If there was no memory to grow, the last word now has bits past the end.
        ClearTail();
        return *this;
    }
    CBitSet& Intersect(const CBitSet& other) {
        Combine(other, [](uint32_t mine, uint32_t others) { return mine & others; });
        return *this;
    }
    void Subtract(const CBitSet& other) {
        Combine(other, [](uint32_t mine, uint32_t others) { return mine & ~others; });
    }

    // Leaves this set as it was when there is no memory for the other's size: compare the sizes.
    CBitSet& operator=(const CBitSet& other) {
        if (this != &other && (size_ == other.size_ || Resize(other.size_)))
            std::copy_n(other.words_, GetWordCount(size_), words_);
        return *this;
    }
    bool operator==(const CBitSet& other) const {
        return size_ == other.size_ &&
               std::equal(words_, words_ + GetWordCount(size_), other.words_);
    }

    // The number of bits, set or not.
    uint32_t GetSize() const { return size_; }
    // Answers the words that hold the bits. In the last word, the bits past the end are clear.
    const uint32_t* GetWords() const { return words_; }
    // Clears the 32 bits of one word, or sets some of them. The set must have them.
    void ClearWord(uint32_t word) { words_[word] = 0; }
    void SetInWord(uint32_t word, uint32_t bits) { words_[word] |= bits; }

    // The set bits.
    CSetBitIterator begin() const { return {words_, GetWordCount(size_)}; }
    std::default_sentinel_t end() const { return {}; }

private:
    bool HasRoomFor(uint32_t bit) { return bit < size_ || (bit != UINT32_MAX && Resize(bit + 1)); }
    void ClearTail() {
        if (GetBitIndex(size_))
            words_[GetWordIndex(size_)] &= GetBitMask(size_) - 1;
    }
    template <class Operation>
    void Combine(const CBitSet& other, Operation operation);

    uint32_t size_ = 0;
    uint32_t* words_ = nullptr;
};

template <class Allocator>
bool CBitSet<Allocator>::Resize(uint32_t size) {
    const uint32_t oldCount = GetWordCount(size_);
    const uint32_t count = GetWordCount(size);
    if (count != oldCount) {
        uint32_t* words = nullptr;
        if (count) {
            words = static_cast<uint32_t*>(
                Allocator::AllocateStorage(uint64_t{count} * sizeof(*words)));
            if (!words)
                return false;
            const uint32_t keptCount = std::min(count, oldCount);
            std::copy_n(words_, keptCount, words);
            std::fill_n(words + keptCount, count - keptCount, 0u);
        }
        Allocator::FreeStorage(words_);
        words_ = words;
    }
    size_ = size;
    ClearTail();
    return true;
}

template <class Allocator>
template <class Operation>
void CBitSet<Allocator>::Combine(const CBitSet& other, Operation operation) {
    // When there is no memory to grow, the set keeps its size.
    if (size_ < other.size_)
        (void)Resize(other.size_);
    const uint32_t count = GetWordCount(std::min(size_, other.size_));
    // Copies of the pointers, so that the compiler need not fear that a word which is written is
    // one of the members.
    uint32_t* const words = words_;
    const uint32_t* const others = other.words_;
    for (uint32_t i = 0; i < count; ++i)
        words[i] = operation(words[i], others[i]);
}

} // namespace Ktl
