/*
 * Stores the bits in pages, reached through a table with a row of page numbers for each register.
 * Page 0 is made first, stays blank and is shared, so reading needs no test for a missing page.
 * The first write to a region that still points to page 0 gives it a page of its own.
 */
#include "dovr3d/compiler/passes/registers/register_matrix.h"

#include <algorithm>

namespace Dovr3D {

CRegisterMatrix::~CRegisterMatrix() {
    CAllocator::FreeStorage(pageNumbers_);
    for (SPage* block : blocks_)
        CAllocator::FreeStorage(block);
}

bool CRegisterMatrix::Initialize(uint32_t size) {
    size_ = size;
    pagesPerRow_ = (size + kPageBits - 1) / kPageBits;
    const uint64_t count = uint64_t{size} * pagesPerRow_;
    pageNumbers_ = static_cast<uint32_t*>(CAllocator::AllocateStorage(count * sizeof(uint32_t)));
    uint32_t empty = 0;
    if (!pageNumbers_ || !AddPage(empty))
        return false;
    Clear();
    return true;
}

void CRegisterMatrix::Clear() {
    std::fill_n(pageNumbers_, size_t{size_} * pagesPerRow_, 0u);
    // Keeps page 0 and all blocks, so AddPage takes new memory only when these are used up.
    pageCount_ = 1;
}

bool CRegisterMatrix::AddPage(uint32_t& page) {
    if (pageCount_ / kPagesPerBlock == blocks_.GetSize()) {
        auto* const block =
            static_cast<SPage*>(CAllocator::AllocateStorage(kPagesPerBlock * sizeof(SPage)));
        if (!block || !blocks_.Append(block)) {
            CAllocator::FreeStorage(block);
            hasFailed_ = true;
            return false;
        }
    }
    page = pageCount_++;
    // After Clear the page may still hold bits from its earlier use.
    GetPage(page) = {};
    return true;
}

uint32_t CRegisterMatrix::CountUsedWords(uint32_t row) const {
    uint32_t count = 0;
    for (uint32_t i = 0; i < pagesPerRow_; ++i)
        count += std::popcount(GetPage(GetPageNumber(row, i)).usedWords);
    return count;
}

} // namespace Dovr3D
