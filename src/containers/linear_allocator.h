// Hands out consecutive pieces of one range, front to back. Single pieces never come back: Clear
// makes the whole range free again.
//
// It neither owns the range nor touches it, so the range may as well be one of offsets into GPU
// memory. Such a range must not begin at 0, the answer that reports failure.
#pragma once

#include <concepts>
#include <cstdint>
#include <type_traits>

#include "containers/object.h"

namespace Ktl {

// The next multiple of an alignment that is a power of two.
template <std::unsigned_integral T>
constexpr T Align(T value, std::type_identity_t<T> alignment) {
    return (value + alignment - 1) & ~(alignment - 1);
}

// The distance from an address up to the next multiple of any alignment; 0 asks for none.
constexpr uint32_t GetPadding(uint64_t address, uint32_t alignment) {
    if ((alignment & (alignment - 1)) == 0)
        return alignment ? static_cast<uint32_t>(-address & (alignment - 1)) : 0;
    const auto remainder = static_cast<uint32_t>(address % alignment);
    return remainder ? alignment - remainder : 0;
}

template <class Allocator>
class CLinearAllocator : public CObject<Allocator> {
public:
    CLinearAllocator(uint64_t base, uint32_t size) : size_(size), base_(base) {}

    // SetSize and Grow keep what was handed out: never shrink the range below it.
    virtual void SetSize(uint32_t size) { size_ = size; }
    void Grow(uint32_t size) { size_ += size; }

    // Takes the next piece of the range. Answers null, with nothing taken, when it doesn't fit.
    void* Allocate(uint32_t size) {
        if (size > GetAvailableSize())
            return nullptr;
        const uint64_t address = base_ + used_;
        used_ += size;
        return reinterpret_cast<void*>(address);
    }
    // Takes a piece that begins at a multiple of the alignment. The bytes skipped before it stay
    // taken.
    uint64_t Allocate(uint32_t size, uint32_t alignment) {
        const uint64_t address = base_ + used_;
        const uint32_t padding = GetPadding(address, alignment);
        if (uint64_t{padding} + size > GetAvailableSize())
            return 0;
        used_ += padding + size;
        return address + padding;
    }

    uint64_t GetBase() const { return base_; }
    uint32_t GetSize() const { return size_; }
    uint32_t GetAvailableSize() const { return size_ - used_; }
    uint32_t GetUsedSize() const { return used_; }

    void Clear() { used_ = 0; }

protected:
    // Gives the allocator another range. As many bytes as were taken of the old one count as taken.
    void SetRange(uint64_t base, uint32_t size) {
        base_ = base;
        size_ = size;
    }

private:
    uint32_t size_;
    uint64_t base_;
    uint32_t used_ = 0;
};

} // namespace Ktl
