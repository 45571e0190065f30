// A bit for each pair of a kernel's registers.
//
// A register meets few others, and most of them have numbers near its own. So a row consists of
// pages, which are made when one of their bits is set: the whole matrix of a long shader would take
// gigabytes.
#pragma once

#include <bit>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/dynamic_array.h"

namespace Dovr3D {

class CRegisterMatrix {
public:
    CRegisterMatrix() = default;
    ~CRegisterMatrix();
    CRegisterMatrix(const CRegisterMatrix&) = delete;
    CRegisterMatrix& operator=(const CRegisterMatrix&) = delete;

    // To be called once. False when memory ran out.
    [[nodiscard]] bool Initialize(uint32_t size);
    void Clear();
    // Whether a bit could not be set for lack of memory.
    bool HasFailed() const { return hasFailed_; }

    bool IsSet(uint32_t row, uint32_t column) const {
        const SPage& page = GetPage(GetPageNumber(row, column / kPageBits));
        return Ktl::IsBitSet(page.words, column % kPageBits);
    }
    // Sets all bits that `bits` has in one word of the row.
    void SetBits(uint32_t row, uint32_t word, uint32_t bits) {
        uint32_t& page = pageNumbers_[size_t{row} * pagesPerRow_ + word / kPageWords];
        if (!page && !AddPage(page)) [[unlikely]]
            return;
        SPage& place = GetPage(page);
        place.words[word % kPageWords] |= bits;
        place.usedWords |= 1u << word % kPageWords;
    }
    void SetBit(uint32_t row, uint32_t column) {
        SetBits(row, Ktl::GetWordIndex(column), Ktl::GetBitMask(column));
    }
    uint32_t GetWord(uint32_t row, uint32_t word) const {
        return GetPage(GetPageNumber(row, word / kPageWords)).words[word % kPageWords];
    }

    // Calls visit(word, bits) in ascending order for each word that isn't empty in all of these
    // rows; `bits` is what they have together. Bits that are set meanwhile may be noticed or not.
    template <class Visit>
    void ForEachWord(uint32_t row, uint32_t rowCount, Visit visit) const;
    // How many words of a row have ever got a bit.
    uint32_t CountUsedWords(uint32_t row) const;

private:
    static constexpr uint32_t kPageWords = Ktl::kBitsPerWord;
    static constexpr uint32_t kPageBits = kPageWords * Ktl::kBitsPerWord;
    static constexpr uint32_t kPagesPerBlock = 256;

    struct SPage {
        uint32_t words[kPageWords];
        uint32_t usedWords; // a bit for each word that isn't empty
    };

    uint32_t GetPageNumber(uint32_t row, uint32_t page) const {
        return pageNumbers_[size_t{row} * pagesPerRow_ + page];
    }
    SPage& GetPage(uint32_t page) const {
        return blocks_.begin()[page / kPagesPerBlock][page % kPagesPerBlock];
    }
    bool AddPage(uint32_t& page);

    uint32_t size_ = 0;
    uint32_t pagesPerRow_ = 0;
    // The page numbers of each row. Page 0 stands for all empty pages.
    uint32_t* pageNumbers_ = nullptr;
    // Pages are allocated in blocks, so that they stay where they are when others are made.
    Ktl::CDynamicArray<SPage*, CAllocator> blocks_;
    uint32_t pageCount_ = 0;
    bool hasFailed_ = false;
};

template <class Visit>
void CRegisterMatrix::ForEachWord(uint32_t row, uint32_t rowCount, Visit visit) const {
    for (uint32_t i = 0; i < pagesPerRow_; ++i) {
        uint32_t used = 0;
        for (uint32_t k = 0; k < rowCount; ++k)
            used |= GetPage(GetPageNumber(row + k, i)).usedWords;
        for (; used; used &= used - 1) {
            const uint32_t word = std::countr_zero(used);
            uint32_t bits = 0;
            for (uint32_t k = 0; k < rowCount; ++k)
                bits |= GetPage(GetPageNumber(row + k, i)).words[word];
            if (bits)
                visit(i * kPageWords + word, bits);
        }
    }
}

} // namespace Dovr3D
