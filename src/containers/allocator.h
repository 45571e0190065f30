// The two allocator classes. Each template and each reference-counted class takes one of them and
// reaches memory through it alone: the Direct3D 9 front end through D3d::CAllocator, the hardware
// layer and the shader compiler through Dovr3D::CAllocator. They hold no state and are never
// instantiated.
#pragma once

#include <cstdint>

#include "services/program_allocator.h"

namespace Ktl {

// Storage of elements, which is the same for both allocator classes.
class CStorageAllocator {
public:
    CStorageAllocator() = delete;

    static void* AllocateStorage(uint64_t size) noexcept { return AllocateMemory(0, size); }
    static void FreeStorage(void* storage) noexcept { FreeMemory(storage); }
};

} // namespace Ktl

namespace D3d {

class CAllocator : public Ktl::CStorageAllocator {
public:
    static constexpr uint32_t kObjectAlignment = 4;

    static void* AllocateObject(uint64_t size) noexcept {
        return AllocateAlignedMemory(0, size, kObjectAlignment);
    }
    static void FreeObject(void* object) noexcept { FreeAlignedMemory(object); }
};

} // namespace D3d

namespace Dovr3D {

class CAllocator : public Ktl::CStorageAllocator {
public:
    static void* AllocateObject(uint64_t size) noexcept { return AllocateMemory(0, size); }
    static void FreeObject(void* object) noexcept { FreeMemory(object); }

    // The storage begins at the first multiple of the alignment strictly above the block's address
    // + 8; the eight bytes before it hold that address. An alignment of 0 asks for none.
    // No caller reaches this, nor the next function.
    static void* AllocateAlignedStorage(uint64_t size, uint32_t alignment) noexcept;
    static void FreeAlignedStorage(void* storage) noexcept;
};

} // namespace Dovr3D
