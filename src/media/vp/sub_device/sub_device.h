// The sub-device through which players and encoders reach video processing without the runtime's
// interfaces for it.
#pragma once

#include "media/os/sub_device_table.h"

namespace Media {

// Clients of this sub-device ask for the formats of targets first, and then for those of the video.
class CVideoProcessingTable final : public MediaSubDeviceTable {
public:
    const GUID& GetGuid() const override;
    bool IsSupported(CMediaDevice& device) const override;
    HRESULT GetInputFormatCount(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT GetInputFormats(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT GetOutputFormatCount(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT GetOutputFormats(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT GetCaps(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT Create(CMediaDevice& device, DXVADDI_PRIVATEDATA& parameters,
        std::unique_ptr<IDecodeDevice>& created) const override;
};

inline constexpr CVideoProcessingTable kVideoProcessing;

} // namespace Media
