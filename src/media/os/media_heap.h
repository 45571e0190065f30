// The memory of the media side: always zero-filled, and null when memory ran out.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>
#include <utility>

#include "services/program_allocator.h"

namespace Media {

inline void* MediaOs_AllocMemory(uint64_t size) {
    return AllocateMemory(kAllocateZeroFilled, size);
}
inline void MediaOs_FreeMemory(void* block) {
    FreeMemory(block);
}

// The base of classes whose objects are made with `new`, which answers null when memory ran out. A
// std::unique_ptr may hold such an object.
struct CMediaObject {
    static void* operator new(size_t size) noexcept { return MediaOs_AllocMemory(size); }
    static void operator delete(void* object) noexcept { MediaOs_FreeMemory(object); }
};

// Owns a row of plain values.
template <class Value>
class CHeapArray {
    static_assert(std::is_trivially_copyable_v<Value>);

public:
    CHeapArray() = default;
    CHeapArray(CHeapArray&& other) noexcept : values_(std::exchange(other.values_, {})) {}
    CHeapArray& operator=(CHeapArray other) noexcept {
        std::swap(values_, other.values_);
        return *this;
    }
    ~CHeapArray() { MediaOs_FreeMemory(values_.data()); }

    // Drops the old values and takes `count` zeroed ones. False, and empty, when memory ran out.
    bool Allocate(uint32_t count) {
        *this = {};
        if (void* block = count ? MediaOs_AllocMemory(uint64_t{count} * sizeof(Value)) : nullptr)
            values_ = {static_cast<Value*>(block), count};
        return values_.size() == count;
    }

    Value* data() const { return values_.data(); }
    uint32_t size() const { return values_.size(); }
    bool empty() const { return values_.empty(); }
    Value* begin() const { return data(); }
    Value* end() const { return data() + size(); }
    Value& operator[](uint32_t index) const { return values_[index]; }

private:
    std::span<Value> values_;
};

using CHeapBlock = CHeapArray<uint8_t>;

} // namespace Media
