#include "containers/allocator.h"

#include <cstring>

namespace Dovr3D {

namespace {

constexpr uint64_t kBlockAddressSize = sizeof(void*);

} // namespace

void* CAllocator::AllocateAlignedStorage(uint64_t size, uint32_t alignment) noexcept {
    if (size > UINT32_MAX)
        return nullptr;
    auto* block = static_cast<uint8_t*>(AllocateMemory(0, size + alignment + kBlockAddressSize));
    if (!block)
        return nullptr;
    uint8_t* storage = block + kBlockAddressSize;
    if (alignment)
        storage += alignment - reinterpret_cast<uintptr_t>(storage) % alignment;
    std::memcpy(storage - kBlockAddressSize, &block, kBlockAddressSize);
    return storage;
}

void CAllocator::FreeAlignedStorage(void* storage) noexcept {
    if (!storage)
        return;
    void* block;
    std::memcpy(&block, static_cast<uint8_t*>(storage) - kBlockAddressSize, kBlockAddressSize);
    FreeMemory(block);
}

} // namespace Dovr3D
