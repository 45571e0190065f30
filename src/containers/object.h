// The base of every container and of every reference-counted object.
//
// An object begins with a count of 0; whoever creates it and hands it out takes the first
// reference. The count is plain: the hardware layer and the compiler change it on the thread that
// owns the object. Containers are owned by one holder and never use it.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Ktl {

template <class Allocator>
class CObject {
public:
    using AllocatorType = Allocator;

    CObject() = default;
    // A copy is an object of its own: nobody holds it yet.
    CObject(const CObject&) noexcept {}
    CObject& operator=(const CObject&) noexcept { return *this; }
    virtual ~CObject() = default;

    void IncRefCount() { ++refCount_; }
    // Neither tests for 0 nor deletes; that is SafeRelease's part.
    void DecRefCount() { --refCount_; }
    uint32_t GetRefCount() const { return refCount_; }

    // `new` answers null when memory runs out, and no constructor runs: test the pointer.
    static void* operator new(size_t size) noexcept { return Allocator::AllocateObject(size); }
    static void* operator new[](size_t size) noexcept { return Allocator::AllocateObject(size); }
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void* object) noexcept { Allocator::FreeObject(object); }
    static void operator delete[](void* objects) noexcept { Allocator::FreeObject(objects); }

private:
    uint32_t refCount_ = 0;
};

} // namespace Ktl
