// Where the compiler's many small objects live: instructions and their operand arrays while a
// kernel is compiled, nodes and edges while it is scheduled.
//
// CMultiPoolAllocator keeps one pool for each size class. A pool cuts equal blocks out of large
// chunks and hands freed blocks out again, the last freed first. Chunks go back to the heap only
// with the allocator, and with them whatever was still alive: it must outlive every object made
// from it. No destructor runs then, so such an object owns nothing outside the allocator.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <new>
#include <span>
#include <utility>

#include "containers/allocator.h"
#include "containers/object.h"

namespace Dovr3D {

class CMultiPoolAllocator {
public:
    // Requests above this size go to the heap.
    static constexpr uint32_t kLargestPoolBlock = 1024;
    static constexpr uint32_t kBlocksPerChunk = 127;
    static constexpr uint32_t kBlockAlignment = 16;

    // `sizes` are those of the objects that will be allocated most; similar sizes share a pool.
    explicit CMultiPoolAllocator(std::span<const uint32_t> sizes) { Initialize(sizes); }
    ~CMultiPoolAllocator();
    CMultiPoolAllocator(const CMultiPoolAllocator&) = delete;
    CMultiPoolAllocator& operator=(const CMultiPoolAllocator&) = delete;

    static void* operator new(size_t size) noexcept { return CAllocator::AllocateObject(size); }
    static void operator delete(void* object) noexcept { CAllocator::FreeObject(object); }

    // Answers false when the pools could not be made; every later request then answers null.
    bool IsInitialized() const { return poolCount_ != 0; }

    void* AllocateBlock(uint64_t size) noexcept;
    // Ignores null.
    void FreeBlock(void* block) noexcept;

private:
    static constexpr uint32_t kMostPools = 32;

    struct SChunk;
    struct SFreeBlock;
    struct SHeapBlock;

    struct SPool {
        uint32_t blockSize = 0;
        // The distance between two blocks, each with the header that stands before it.
        uint32_t stride = 0;
        SChunk* chunks = nullptr;
        SFreeBlock* freed = nullptr;
        // The first of those blocks in the newest chunk that were never handed out.
        uint8_t* unused = nullptr;
        uint32_t unusedCount = 0;
    };

    void Initialize(std::span<const uint32_t> sizes);
    bool AddChunk(SPool& pool) noexcept;

    void* AllocateFromHeap(uint64_t size) noexcept;
    void FreeToHeap(void* block) noexcept;

    std::array<SPool, kMostPools> pools_;
    // The blocks from the heap that are in use, in a list.
    SHeapBlock* heapBlocks_ = nullptr;
    uint32_t poolCount_ = 0;
    std::array<uint8_t, kLargestPoolBlock + 1> poolOfSize_{};
};

// The pool for the compiler's low-level instructions and their operand arrays. It knows their
// sizes.
class CLIRPool : public CMultiPoolAllocator {
public:
    CLIRPool();
};

// An object from a pool. It remembers the pool and goes back there with its last reference. Derive
// from it first: the block begins where this part begins.
template <class Base = Ktl::CObject<CAllocator>>
class CObjectLocalAlloc : public Base {
public:
    // Drops one reference and answers how many are left; the last one ends the object.
    uint32_t Release() {
        this->DecRefCount();
        const uint32_t left = this->GetRefCount();
        if (left == 0) {
            CMultiPoolAllocator* pool = pool_;
            this->~CObjectLocalAlloc();
            pool->FreeBlock(this);
        }
        return left;
    }

    CMultiPoolAllocator& GetPool() const { return *pool_; }

    // Only creators make these objects, in a block of the pool.
    static void* operator new(size_t size) = delete;
    static void* operator new(size_t, void* place) noexcept { return place; }
    static void operator delete(void*) noexcept {}

protected:
    explicit CObjectLocalAlloc(CMultiPoolAllocator& pool) : pool_(&pool) {}

private:
    CMultiPoolAllocator* pool_;
};

// Makes an object in a block of the pool and takes its first reference. Answers null when memory
// runs out.
template <class T, class... Arguments>
T* NewFromPool(CMultiPoolAllocator& pool, Arguments&&... arguments) {
    void* block = pool.AllocateBlock(sizeof(T));
    if (!block)
        return nullptr;
    T* object = ::new (block) T(pool, std::forward<Arguments>(arguments)...);
    object->IncRefCount();
    return object;
}

// Releases an object from a pool. The holder's pointer is null afterwards in every case.
template <class T>
void SafeReleaseToPool(T*& object) {
    if (object)
        object->Release();
    object = nullptr;
}

} // namespace Dovr3D
