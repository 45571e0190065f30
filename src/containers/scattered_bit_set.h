// A set of numbers from a wide range that has few members at a time, such as the registers that are
// alive at one point of a long shader. Walking and emptying it takes time by its members and hardly
// by its range.
#pragma once

#include <bit>
#include <cstdint>
#include <iterator>

#include "containers/bit_set.h"

namespace Ktl {

// Walks the members in ascending order. Each word is read when the walk reaches it.
class CScatteredBitIterator {
public:
    using difference_type = ptrdiff_t;
    using value_type = uint32_t;

    CScatteredBitIterator() = default;
    CScatteredBitIterator(const uint32_t* words, CSetBitIterator usedWords)
        : words_(words), usedWords_(usedWords) {
        FindWord();
    }

    uint32_t operator*() const { return firstBit_ + std::countr_zero(bits_); }
    CScatteredBitIterator& operator++() {
        bits_ &= bits_ - 1;
        if (!bits_) {
            ++usedWords_;
            FindWord();
        }
        return *this;
    }
    CScatteredBitIterator operator++(int) {
        CScatteredBitIterator before = *this;
        ++*this;
        return before;
    }
    bool operator==(const CScatteredBitIterator&) const = default;
    bool operator==(std::default_sentinel_t) const { return bits_ == 0; }

private:
    // Steps to the next word with members. One that lost its last member during the walk may still
    // be among the used ones.
    void FindWord() {
        for (; usedWords_ != std::default_sentinel; ++usedWords_) {
            firstBit_ = *usedWords_ * kBitsPerWord;
            bits_ = words_[*usedWords_];
            if (bits_)
                return;
        }
    }

    const uint32_t* words_ = nullptr;
    CSetBitIterator usedWords_;
    // The set bits of the current word that the walk has yet to reach.
    uint32_t bits_ = 0;
    uint32_t firstBit_ = 0;
};

template <class Allocator>
class CPackedBitSet;

template <class Allocator>
class CScatteredBitSet {
public:
    CScatteredBitSet() = default;
    CScatteredBitSet(const CScatteredBitSet&) = delete;
    CScatteredBitSet& operator=(const CScatteredBitSet&) = delete;

    // Sets the number of bits; new ones are clear. False when memory ran out; the set is then as it
    // was.
    [[nodiscard]] bool Resize(uint32_t size);
    uint32_t GetSize() const { return bits_.GetSize(); }

    // Grows the set when the bit lies past its end, and does nothing when that fails. The highest
    // number, which stands for "none" in register fields, is ignored.
    void SetBit(uint32_t bit) {
        if (bit >= GetSize() && (bit == UINT32_MAX || !Resize(bit + 1)))
            return;
        bits_.SetBit(bit);
        usedWords_.SetBit(GetWordIndex(bit));
    }
    // Adds all members of another set, of whatever kind. False when memory ran out.
    template <class Members>
    [[nodiscard]] bool SetBits(const Members& members) {
        for (const uint32_t bit : members) {
            SetBit(bit);
            if (!IsSet(bit))
                return false;
        }
        return true;
    }
    [[nodiscard]] bool SetBits(const CPackedBitSet<Allocator>& members);
    void ClearBit(uint32_t bit) {
        if (!IsSet(bit))
            return;
        bits_.ClearBit(bit);
        // A long walk leaves single members all over the range: their words must not pile up.
        if (const uint32_t word = GetWordIndex(bit); !bits_.GetWords()[word])
            usedWords_.ClearBit(word);
    }
    bool IsSet(uint32_t bit) const { return bits_.IsSet(bit); }

    void Clear() {
        for (const uint32_t word : usedWords_)
            bits_.ClearWord(word);
        usedWords_.Clear();
    }
    bool IsEmpty() const { return begin() == end(); }

    // The members as a plain bit set, for those who only ask whether some numbers are among them.
    const CBitSet<Allocator>& GetBits() const { return bits_; }
    // The words of GetBits that are worth a look, a bit for each: all that are not empty, and some
    // that are.
    const CBitSet<Allocator>& GetUsedWords() const { return usedWords_; }

    CScatteredBitIterator begin() const { return {bits_.GetWords(), usedWords_.begin()}; }
    std::default_sentinel_t end() const { return {}; }

private:
    CBitSet<Allocator> bits_;
    // Has at least one bit for each word of bits_, and none set for a word behind its end.
    CBitSet<Allocator> usedWords_;
};

template <class Allocator>
bool CScatteredBitSet<Allocator>::Resize(uint32_t size) {
    const uint32_t wordCount = GetWordCount(size);
    if (usedWords_.GetSize() < wordCount && !usedWords_.Resize(wordCount))
        return false;
    if (!bits_.Resize(size))
        return false;
    for (const uint32_t word : usedWords_) {
        if (word >= wordCount)
            usedWords_.ClearBit(word);
    }
    return true;
}

} // namespace Ktl
