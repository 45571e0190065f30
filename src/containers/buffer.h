// A linear allocator that owns its range: one aligned block of memory, zeroed when it is made. What
// was taken from it, read from its first byte on, is the buffer's content.
#pragma once

#include <cstdint>
#include <cstring>

#include "containers/linear_allocator.h"
#include "services/block_copy.h"

namespace Ktl {

template <class Allocator>
class CBuffer : public CLinearAllocator<Allocator> {
    using Base = CLinearAllocator<Allocator>;

public:
    CBuffer() : Base(0, 0) {}
    ~CBuffer() override { Allocator::FreeStorage(block_); }

    CBuffer(const CBuffer&) = delete;
    CBuffer& operator=(const CBuffer&) = delete;

    // Takes the next piece of the block.
    using Base::Allocate;

    // Gives the buffer a new block, at any alignment (0 for none), in place of the old one and its
    // content. False, and no block at all, when memory ran out or the size is 0.
    [[nodiscard]] bool Allocate(uint32_t size, uint32_t alignment) {
        Delete();
        return size != 0 && ReplaceBlock(size, alignment);
    }

    // Makes the block larger by so many bytes and keeps the others, which move to a new place.
    // False when memory ran out; the buffer is then as it was.
    [[nodiscard]] bool Reallocate(uint32_t additionalSize, uint32_t alignment) {
        const uint64_t size = uint64_t{this->GetSize()} + additionalSize;
        return size != 0 && ReplaceBlock(size, alignment);
    }

    void Delete() {
        Allocator::FreeStorage(block_);
        block_ = nullptr;
        this->SetRange(0, 0);
        this->Clear();
    }

    uint8_t* GetData() const { return reinterpret_cast<uint8_t*>(this->GetBase()); }

private:
    // Grow and SetSize are hidden from users of the buffer: they only move the limit, so that
    // Allocate would hand out memory beyond the block.
    using Base::Grow;
    using Base::SetSize;

    bool ReplaceBlock(uint64_t size, uint32_t alignment);

    void* block_ = nullptr;
};

template <class Allocator>
bool CBuffer<Allocator>::ReplaceBlock(uint64_t size, uint32_t alignment) {
    void* block = Allocator::AllocateStorage(size + alignment);
    if (!block)
        return false;
    const auto address = reinterpret_cast<uint64_t>(block);
    const uint64_t base = address + GetPadding(address, alignment);
    auto* data = reinterpret_cast<uint8_t*>(base);
    const uint32_t keptSize = this->GetSize();
    FastMemCopy(data, GetData(), keptSize);
    std::memset(data + keptSize, 0, size - keptSize);

    Allocator::FreeStorage(block_);
    block_ = block;
    this->SetRange(base, static_cast<uint32_t>(size));
    return true;
}

} // namespace Ktl
