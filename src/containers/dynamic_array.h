// The growable array in which the program keeps most of its data.
//
// It owns its store and copies elements in and out as plain bytes; what an element points to stays
// with the array's owner. Reading past the end gives a zeroed element, so owners may look up any
// index without a test of their own.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "containers/object.h"

namespace Ktl {

template <class T, class Allocator>
class CDynamicArray : public CObject<Allocator> {
    static_assert(std::is_trivially_copyable_v<T>, "elements are moved as plain bytes");

public:
    // Compare GetSize() with what was asked for: it is 0 when memory ran out.
    explicit CDynamicArray(uint32_t size = 0) { (void)CDynamicArray::Resize(size); }
    ~CDynamicArray() override { FreeStore(); }

    CDynamicArray(const CDynamicArray&) = delete;
    CDynamicArray& operator=(const CDynamicArray&) = delete;

    // Sets the size. A store that grows is zeroed; within the capacity no element changes, so those
    // cut off earlier show again. A size of 0 is ignored: Delete empties an array. False when
    // memory ran out; the array is then as it was.
    [[nodiscard]] virtual bool Resize(uint32_t size);

    // Replaces the store by one of exactly this many elements, at least one, that keeps what fits.
    // False when memory ran out; the array is then as it was.
    [[nodiscard]] bool ResizeExact(uint32_t size);

    void Delete() {
        FreeStore();
        size_ = ECount{};
    }

    // Grows the array when the index lies past its end. False when that fails.
    [[nodiscard]] bool SetElement(uint32_t index, const T& element) {
        if (index >= GetMaxSize()) [[unlikely]]
            return GrowAndSet(index, element);
        store_[index] = element;
        if (index >= GetSize())
            size_ = ECount{index + 1};
        return true;
    }
    [[nodiscard]] bool Append(const T& element) { return SetElement(GetSize(), element); }

    // The reference is valid until the array grows. For an index past the end it leads to a spare
    // element, which the next read past the end clears again.
    T& GetElement(uint32_t index) { return Find(index); }
    const T& GetElement(uint32_t index) const { return Find(index); }

    bool IsValidIndex(uint32_t index) const { return index < GetSize(); }
    uint32_t GetSize() const { return uint32_t(size_); }
    uint32_t GetMaxSize() const { return uint32_t(capacity_); }

    T* begin() { return store_; }
    T* end() { return store_ + GetSize(); }
    const T* begin() const { return store_; }
    const T* end() const { return store_ + GetSize(); }

private:
    static constexpr uint32_t kGrowthStep = 32;

    // The type of the counts is one that no element has: the compiler then knows that storing an
    // element leaves the counts alone, and keeps them in registers while a loop runs over the
    // array.
    enum class ECount : uint32_t {};

    T& Find(uint32_t index) const {
        if (index < GetSize()) [[likely]]
            return store_[index];
        std::memset(static_cast<void*>(&nullElement_), 0, sizeof(T));
        return nullElement_;
    }

    bool GrowAndSet(uint32_t index, const T& element);
    bool Reallocate(uint64_t capacity, uint32_t elementsKept);

    // Frees the memory of the elements, but doesn't change the size: that is left to the caller.
    void FreeStore() {
        Allocator::FreeStorage(store_);
        store_ = nullptr;
        capacity_ = ECount{};
    }

    mutable T nullElement_{};
    T* store_ = nullptr;
    ECount size_{};
    ECount capacity_{};
};

template <class T, class Allocator>
bool CDynamicArray<T, Allocator>::Resize(uint32_t size) {
    if (size == 0)
        return true;
    if (size > GetMaxSize()) {
        uint64_t capacity = uint64_t{GetMaxSize()} * 2;
        if (size > capacity)
            capacity = (uint64_t{size} + kGrowthStep - 1) / kGrowthStep * kGrowthStep;
        if (!Reallocate(capacity, GetSize()))
            return false;
    }
    size_ = ECount{size};
    return true;
}

template <class T, class Allocator>
bool CDynamicArray<T, Allocator>::ResizeExact(uint32_t size) {
    if (!Reallocate(size, std::min(GetMaxSize(), size)))
        return false;
    size_ = ECount{size};
    return true;
}

template <class T, class Allocator>
bool CDynamicArray<T, Allocator>::GrowAndSet(uint32_t index, const T& element) {
    // The element may lie in the store that Resize frees.
    const T copy = element;
    if (index == UINT32_MAX || !Resize(index + 1))
        return false;
    store_[index] = copy;
    return true;
}

template <class T, class Allocator>
bool CDynamicArray<T, Allocator>::Reallocate(uint64_t capacity, uint32_t elementsKept) {
    auto* store = static_cast<T*>(Allocator::AllocateStorage(capacity * sizeof(T)));
    if (!store)
        return false;
    std::copy_n(store_, elementsKept, store);
    std::memset(static_cast<void*>(store + elementsKept), 0, (capacity - elementsKept) * sizeof(T));
    FreeStore();
    store_ = store;
    capacity_ = ECount(capacity);
    return true;
}

} // namespace Ktl
