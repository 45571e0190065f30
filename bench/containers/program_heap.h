// Lets a standard container draw on the program's own heap, as ours must: what then remains between
// the two is the container's own doing.
#pragma once

#include <cstddef>
#include <new>

#include "services/program_allocator.h"

template <class T>
struct CProgramHeap {
    using value_type = T;

    CProgramHeap() = default;
    template <class Other>
    CProgramHeap(const CProgramHeap<Other>&) {}

    T* allocate(size_t count) {
        void* block = AllocateMemory(0, count * sizeof(T));
        return block ? static_cast<T*>(block) : throw std::bad_alloc();
    }
    void deallocate(T* block, size_t) { FreeMemory(block); }

    bool operator==(const CProgramHeap&) const = default;
};
