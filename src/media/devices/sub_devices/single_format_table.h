// The format queries of a sub-device that takes and gives one format.
#pragma once

#include "media/os/sub_device_table.h"

namespace Media {

template <D3DDDIFORMAT format>
class CSingleFormatTable : public MediaSubDeviceTable {
public:
    HRESULT GetInputFormatCount(CMediaDevice&, DXVADDI_PRIVATEDATA& block) const override {
        return Answer(block, uint32_t{1});
    }
    HRESULT GetOutputFormatCount(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override {
        return GetInputFormatCount(device, block);
    }
    HRESULT GetInputFormats(CMediaDevice&, DXVADDI_PRIVATEDATA& block) const override {
        return Answer(block, format) >= 0 ? S_OK : E_FAIL;
    }
    HRESULT GetOutputFormats(CMediaDevice&, DXVADDI_PRIVATEDATA& block) const override {
        return Answer(block, format) >= 0 ? S_OK : S_FALSE;
    }

protected:
    ~CSingleFormatTable() = default;
};

} // namespace Media
