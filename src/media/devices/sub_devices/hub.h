// The decode device that decodes nothing: through it an application lists the sub-devices, asks
// about them and opens one. From then on every call goes to the opened sub-device, which the hub
// owns.
#pragma once

#include <memory>

#include "media/os/sub_device_table.h"

namespace Media {

enum class EHubFunction : UINT {
    GetSubDeviceCount = 1,
    GetSubDevices,
    GetInputFormatCount,
    GetInputFormats,
    GetOutputFormatCount,
    GetOutputFormats,
    GetCaps,
    Create,
};

class SubDeviceHub final : public IDecodeDevice {
public:
    explicit SubDeviceHub(CMediaDevice& device) : device_(device) {}

    HRESULT Close() override;
    HRESULT SetRenderTarget(const D3DDDIARG_SETDECODERENDERTARGET& arguments) override {
        return opened_ ? opened_->SetRenderTarget(arguments) : S_OK;
    }
    HRESULT BeginFrame(D3DDDIARG_DECODEBEGINFRAME& arguments) override {
        return opened_ ? opened_->BeginFrame(arguments) : S_OK;
    }
    HRESULT EndFrame(D3DDDIARG_DECODEENDFRAME& arguments) override {
        return opened_ ? opened_->EndFrame(arguments) : S_OK;
    }
    HRESULT Execute(const D3DDDIARG_DECODEEXECUTE& arguments) override {
        return opened_ ? opened_->Execute(arguments) : S_OK;
    }
    HRESULT ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) override;

private:
    HRESULT CountSubDevices(DXVADDI_PRIVATEDATA& output) const;
    HRESULT ListSubDevices(DXVADDI_PRIVATEDATA& output) const;
    HRESULT Ask(
        const MediaSubDeviceTable& kind, EHubFunction function, DXVADDI_PRIVATEDATA& output);

    CMediaDevice& device_;
    std::unique_ptr<IDecodeDevice> opened_;
};

} // namespace Media
