#include "media/hw/common/batch_buffer.h"

#include "media/os/media_device.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

uint32_t GetBatchPadding(const CMediaDevice& device) {
    return device.IsSet(EAdapterFlag::PadMediaBatches) ? 512 : 0;
}

HRESULT CBatchBuffer::Allocate(CMediaDevice& device, uint32_t size) {
    Release();
    padding_ = GetBatchPadding(device);
    return size > UINT32_MAX - padding_ ? E_OUTOFMEMORY
                                        : surface_.CreateBuffer(device, size + padding_);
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
    static_cast<CCommandWriter&>(*this) = CCommandWriter(lock_.GetBytes().first(surface_.width));
    return S_OK;
}

HRESULT CBatchBuffer::Unlock() {
    const bool isWhole = lock_ && WriteZeros(padding_);
    static_cast<CCommandWriter&>(*this) = {};
    lock_ = {};
    return isWhole ? S_OK : E_FAIL;
}

void CBatchBuffer::MarkSubmitted(uint32_t tag) {
    tag_ = tag;
    wasSubmitted_ = true;
}

} // namespace Media
