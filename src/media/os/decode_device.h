// What stands behind the runtime's decode handle: a decoder, the hub, or the sub-device that the
// hub has opened. The entries have tested the handle and the argument record for null, nothing
// else.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>

#include "media/os/media_heap.h"
#include "platform/d3dddi_video.h"
#include "platform/results.h"

namespace Media {

class IDecodeDevice : public CMediaObject {
public:
    static IDecodeDevice* FromHandle(HANDLE handle) { return static_cast<IDecodeDevice*>(handle); }

    virtual ~IDecodeDevice() = default;

    // Called once, before the object is deleted. Its result is that of DestroyDecodeDevice.
    virtual HRESULT Close() { return S_OK; }
    virtual HRESULT SetRenderTarget(const D3DDDIARG_SETDECODERENDERTARGET&) { return S_OK; }
    virtual HRESULT BeginFrame(D3DDDIARG_DECODEBEGINFRAME&) { return S_OK; }
    virtual HRESULT EndFrame(D3DDDIARG_DECODEENDFRAME&) { return S_OK; }
    virtual HRESULT Execute(const D3DDDIARG_DECODEEXECUTE&) { return S_OK; }
    virtual HRESULT ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE&) { return S_OK; }
};

// The block's bytes; empty when the block or its data is missing.
inline std::span<uint8_t> GetBytes(const DXVADDI_PRIVATEDATA* block) {
    return block && block->pData ? std::span(static_cast<uint8_t*>(block->pData), block->DataSize)
                                 : std::span<uint8_t>();
}

// A client's record may lie at any address, so it is copied. ReadRecord and WriteRecord are false,
// and do nothing, when the record doesn't fit.
template <class Record>
bool ReadRecord(std::span<const uint8_t> bytes, Record& record) {
    return bytes.size() >= sizeof record && std::memcpy(&record, bytes.data(), sizeof record);
}
template <class Record>
bool WriteRecord(std::span<uint8_t> bytes, const Record& record) {
    return bytes.size() >= sizeof record && std::memcpy(bytes.data(), &record, sizeof record);
}

} // namespace Media
