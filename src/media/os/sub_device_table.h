// A kind of sub-device, such as the encoder. An application finds and opens it through the hub
// (media/devices/sub_devices/hub.h).
//
// There is one constant object of each kind. The block of every query is the application's output
// block: it has data and a size above 0, and the answer may set the size.
#pragma once

#include <memory>
#include <span>

#include "media/os/decode_device.h"

namespace Media {

class CMediaDevice;

class MediaSubDeviceTable {
public:
    virtual const GUID& GetGuid() const = 0;
    virtual bool IsSupported(CMediaDevice& device) const = 0;

    // These queries are the hub's functions 3 to 7, in this order.
    virtual HRESULT GetInputFormatCount(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const = 0;
    virtual HRESULT GetInputFormats(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const = 0;
    virtual HRESULT GetOutputFormatCount(
        CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const = 0;
    virtual HRESULT GetOutputFormats(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const = 0;
    virtual HRESULT GetCaps(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const = 0;
    // The parameters, too, come in the application's output block. After a success the hub keeps
    // the device in `created`.
    virtual HRESULT Create(CMediaDevice& device, DXVADDI_PRIVATEDATA& parameters,
        std::unique_ptr<IDecodeDevice>& created) const = 0;

protected:
    ~MediaSubDeviceTable() = default;

    // Answer and AnswerList set the block's size, or answer E_INVALIDARG for a block that is too
    // short.
    template <class Record>
    static HRESULT Answer(DXVADDI_PRIVATEDATA& block, const Record& record) {
        return AnswerList(block, std::span(&record, 1));
    }
    template <class Record, size_t count>
    static HRESULT AnswerList(DXVADDI_PRIVATEDATA& block, std::span<const Record, count> records) {
        if (block.DataSize < records.size_bytes())
            return E_INVALIDARG;
        block.DataSize = records.size_bytes();
        if (!records.empty())
            std::memcpy(block.pData, records.data(), records.size_bytes());
        return S_OK;
    }
};

} // namespace Media
