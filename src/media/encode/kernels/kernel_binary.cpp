#include "media/encode/kernels/kernel_binary.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/results.h"

namespace Media {

HRESULT CKernelBinary::Load(CMediaDevice& device, std::span<const uint8_t> binary,
    uint32_t countLimit, uint32_t offsetCount) {
    uint32_t count;
    if (binary.size() < sizeof count + offsetCount * sizeof offsets_[0])
        return E_FAIL;
    std::memcpy(&count, binary.data(), sizeof count);
    if (count > countLimit)
        return E_FAIL;

    COwnedSurface memory;
    if (memory.CreateBuffer(device, binary.size()) < 0)
        return E_OUTOFMEMORY;
    const CResourceLock lock(memory, D3d::kLockWriteOnly);
    if (!lock)
        return E_OUTOFMEMORY;
    std::ranges::copy(binary, lock.GetBytes().begin());

    memory_ = std::move(memory);
    count_ = count;
    std::memcpy(offsets_.data(), &binary[sizeof count], offsetCount * sizeof offsets_[0]);
    return S_OK;
}

} // namespace Media
