// What a CScatteredBitSet holds, put away: only the words with members take memory. For sets that
// are kept in great numbers, such as what is alive on entry to each block of a long shader.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <iterator>
#include <span>

#include "containers/scattered_bit_set.h"

namespace Ktl {

template <class Allocator>
class CPackedBitSet {
    struct SWord {
        uint32_t index;
        uint32_t bits; // never 0
    };

public:
    // The members in ascending order.
    class CIterator {
    public:
        using difference_type = ptrdiff_t;
        using value_type = uint32_t;

        CIterator() = default;
        explicit CIterator(std::span<const SWord> words) : words_(words) { ReadWord(); }

        uint32_t operator*() const {
            return words_.front().index * kBitsPerWord + std::countr_zero(bits_);
        }
        CIterator& operator++() {
            bits_ &= bits_ - 1;
            if (!bits_) {
                words_ = words_.subspan(1);
                ReadWord();
            }
            return *this;
        }
        CIterator operator++(int) {
            CIterator before = *this;
            ++*this;
            return before;
        }
        bool operator==(std::default_sentinel_t) const { return bits_ == 0; }

    private:
        void ReadWord() { bits_ = words_.empty() ? 0 : words_.front().bits; }

        std::span<const SWord> words_;
        uint32_t bits_ = 0;
    };

    CPackedBitSet() = default;
    ~CPackedBitSet() { Allocator::FreeStorage(words_); }
    CPackedBitSet(const CPackedBitSet&) = delete;
    CPackedBitSet& operator=(const CPackedBitSet&) = delete;

    // Assign replaces all members. False when memory ran out; the set is then as it was.
    [[nodiscard]] bool Assign(const CScatteredBitSet<Allocator>& members);
    [[nodiscard]] bool Assign(const CPackedBitSet& other) {
        if (!Reserve(other.count_))
            return false;
        count_ = other.count_;
        std::copy_n(other.words_, count_, words_);
        return true;
    }
    bool operator==(const CScatteredBitSet<Allocator>& members) const;

    // Removes all members, but keeps the memory for new ones.
    void Clear() { count_ = 0; }
    // Removes all members from this number on.
    void ClearFrom(uint32_t bit);
    bool IsEmpty() const { return count_ == 0; }
    bool IsSet(uint32_t bit) const {
        const SWord* const word = FindWord(bit);
        return word != GetEnd() && word->index == GetWordIndex(bit) &&
               (word->bits & GetBitMask(bit));
    }

    CIterator begin() const { return CIterator({words_, count_}); }
    std::default_sentinel_t end() const { return {}; }

private:
    friend class CScatteredBitSet<Allocator>;

    bool Reserve(uint32_t count);
    SWord* GetEnd() const { return words_ + count_; }
    // The word that holds the bit, or the next one behind when all bits there are clear.
    SWord* FindWord(uint32_t bit) const {
        return std::lower_bound(words_, GetEnd(), GetWordIndex(bit),
            [](const SWord& word, uint32_t index) { return word.index < index; });
    }

    SWord* words_ = nullptr;
    uint32_t count_ = 0;
    uint32_t capacity_ = 0;
};

template <class Allocator>
bool CPackedBitSet<Allocator>::Reserve(uint32_t count) {
    if (count <= capacity_)
        return true;
    auto* const words =
        static_cast<SWord*>(Allocator::AllocateStorage(uint64_t{count} * sizeof(SWord)));
    if (!words)
        return false;
    std::copy_n(words_, count_, words);
    Allocator::FreeStorage(words_);
    words_ = words;
    capacity_ = count;
    return true;
}

template <class Allocator>
bool CPackedBitSet<Allocator>::Assign(const CScatteredBitSet<Allocator>& members) {
    const uint32_t* const bits = members.GetBits().GetWords();
    uint32_t count = 0;
    for (const uint32_t word : members.GetUsedWords())
        count += bits[word] != 0;
    if (!Reserve(count))
        return false;
    count_ = 0;
    for (const uint32_t word : members.GetUsedWords()) {
        if (bits[word])
            words_[count_++] = {word, bits[word]};
    }
    return true;
}

template <class Allocator>
bool CPackedBitSet<Allocator>::operator==(const CScatteredBitSet<Allocator>& members) const {
    const uint32_t* const bits = members.GetBits().GetWords();
    const SWord* mine = words_;
    for (const uint32_t word : members.GetUsedWords()) {
        if (!bits[word])
            continue;
        if (mine == GetEnd() || mine->index != word || mine->bits != bits[word])
            return false;
        ++mine;
    }
    return mine == GetEnd();
}

template <class Allocator>
void CPackedBitSet<Allocator>::ClearFrom(uint32_t bit) {
    SWord* const word = FindWord(bit);
    const bool isShared = word != GetEnd() && word->index == GetWordIndex(bit) &&
                          (word->bits & (GetBitMask(bit) - 1));
    if (isShared)
        word->bits &= GetBitMask(bit) - 1;
    count_ = static_cast<uint32_t>(word - words_) + isShared;
}

// Word by word: these sets may have thousands of members, and each block of a shader adds some.
template <class Allocator>
bool CScatteredBitSet<Allocator>::SetBits(const CPackedBitSet<Allocator>& members) {
    if (members.IsEmpty())
        return true;
    const auto& last = members.words_[members.count_ - 1];
    const uint32_t size = last.index * kBitsPerWord + std::bit_width(last.bits);
    if (GetSize() < size && !Resize(size))
        return false;
    for (uint32_t i = 0; i < members.count_; ++i) {
        bits_.SetInWord(members.words_[i].index, members.words_[i].bits);
        usedWords_.SetBit(members.words_[i].index);
    }
    return true;
}

} // namespace Ktl
