// The array whose size is settled when it is made. No caller reaches this.
#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>

#include "containers/object.h"

namespace Ktl {

// Owns its store, zeroed at first and aligned to the element's size; what an element points to
// stays with the array's owner.
template <class T, class Allocator>
class CStaticArray : public CObject<Allocator> {
    static_assert(std::is_trivially_copyable_v<T>, "elements are plain bytes");

public:
    // The size is 0 when memory ran out.
    explicit CStaticArray(uint32_t size) {
        const uint64_t bytes = uint64_t{size} * sizeof(T);
        store_ = static_cast<T*>(Allocator::AllocateAlignedStorage(bytes, sizeof(T)));
        if (!store_)
            return;
        std::memset(static_cast<void*>(store_), 0, bytes);
        size_ = size;
    }
    ~CStaticArray() override { Allocator::FreeAlignedStorage(store_); }

    CStaticArray(const CStaticArray&) = delete;
    CStaticArray& operator=(const CStaticArray&) = delete;

    // An index past the end stores nothing and answers false.
    [[nodiscard]] bool SetElement(uint32_t index, const T& element) {
        if (index >= size_)
            return false;
        store_[index] = element;
        return true;
    }

    // Past the end the reference designates a spare element, which the next such read clears again.
    T& GetElement(uint32_t index) {
        if (index < size_) [[likely]]
            return store_[index];
        std::memset(static_cast<void*>(&nullElement_), 0, sizeof(T));
        return nullElement_;
    }

    uint32_t GetSize() const { return size_; }

    T* begin() { return store_; }
    T* end() { return store_ + size_; }

private:
    T nullElement_{};
    T* store_ = nullptr;
    uint32_t size_ = 0;
};

} // namespace Ktl
