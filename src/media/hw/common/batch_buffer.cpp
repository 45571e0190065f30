#include "media/hw/common/batch_buffer.h"

#include "platform/results.h"

namespace Media {

HRESULT CBatchBuffer::Allocate(CMediaDevice& device, uint32_t size) {
    Release();
    return surface_.CreateBuffer(device, size);
}

HRESULT CBatchBuffer::Reserve(CMediaDevice& device, uint32_t size) {
    return size <= GetSize() ? S_OK : Allocate(device, size);
}

void CBatchBuffer::Release() {
    Unlock();
    surface_.Destroy();
    wasSubmitted_ = false;
    tag_ = 0;
}

HRESULT CBatchBuffer::Lock() {
    if (lock_ || !(lock_ = CResourceLock(surface_, D3d::kLockWriteOnly)))
        return E_FAIL;
    static_cast<CCommandWriter&>(*this) = CCommandWriter(lock_.GetBytes().first(GetSize()));
    return S_OK;
}

HRESULT CBatchBuffer::Unlock() {
    const bool isWhole = lock_ && Fits();
    static_cast<CCommandWriter&>(*this) = {};
    lock_ = {};
    return isWhole ? S_OK : E_FAIL;
}

void CBatchBuffer::MarkSubmitted(uint32_t tag) {
    tag_ = tag;
    wasSubmitted_ = true;
}

} // namespace Media
