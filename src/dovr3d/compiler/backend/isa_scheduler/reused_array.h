// An array that is emptied for each basic block and keeps its memory from one to the next.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"

namespace Dovr3D::ISAScheduler {

template <class T>
class CReusedArray {
public:
    void Clear() { size_ = 0; }
    // Append, Resize and Reserve answer false when memory ran out.
    bool Append(const T& element) { return elements_.SetElement(size_, element) && ++size_; }
    const T& RemoveLast() { return elements_.begin()[--size_]; }
    // Elements that come in by growing have no defined value.
    bool Resize(uint32_t size) {
        if (!Reserve(size))
            return false;
        size_ = size;
        return true;
    }
    // Makes room: up to this size Append cannot fail.
    bool Reserve(uint32_t size) { return size <= elements_.GetSize() || elements_.Resize(size); }

    uint32_t GetSize() const { return size_; }
    T& operator[](uint32_t index) { return elements_.begin()[index]; }
    const T& operator[](uint32_t index) const { return elements_.begin()[index]; }
    T* begin() { return elements_.begin(); }
    T* end() { return elements_.begin() + size_; }
    const T* begin() const { return elements_.begin(); }
    const T* end() const { return elements_.begin() + size_; }

private:
    Ktl::CDynamicArray<T, CAllocator> elements_;
    uint32_t size_ = 0;
};

} // namespace Dovr3D::ISAScheduler
