// The sub-device that does nothing but answer: whether video processing pays for given sizes, and
// in which mode the next video processor is to work.
#pragma once

#include "media/os/sub_device_table.h"

namespace Media {

class CProcessingPolicyTable final : public MediaSubDeviceTable {
public:
    const GUID& GetGuid() const override;
    bool IsSupported(CMediaDevice&) const override { return true; }
    HRESULT GetInputFormatCount(CMediaDevice&, DXVADDI_PRIVATEDATA& block) const override {
        return Answer(block, uint32_t{0});
    }
    HRESULT GetInputFormats(CMediaDevice&, DXVADDI_PRIVATEDATA& block) const override {
        return AnswerList(block, std::span<const D3DDDIFORMAT>());
    }
    HRESULT GetOutputFormatCount(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override {
        return GetInputFormatCount(device, block);
    }
    HRESULT GetOutputFormats(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override {
        return GetInputFormats(device, block);
    }
    HRESULT GetCaps(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT Create(CMediaDevice&, DXVADDI_PRIVATEDATA&,
        std::unique_ptr<IDecodeDevice>& created) const override;
};

inline constexpr CProcessingPolicyTable kProcessingPolicy;

} // namespace Media
