#include "media/devices/sub_devices/hub.h"

#include <algorithm>

#include "media/devices/sub_devices/desktop_compositor.h"
#include "media/devices/sub_devices/encoders.h"
#include "media/devices/sub_devices/kernel_execution.h"
#include "media/devices/sub_devices/processing_policy.h"
#include "media/vp/sub_device/sub_device.h"

namespace Media {

namespace {

// The sub-devices in the order in which they are listed.
constexpr const MediaSubDeviceTable* kSubDevices[] = {
    &kVideoProcessing,
    &kAvcEncoder,
    &kMpeg2Encoder,
    &kProcessingPolicy,
    &kKernelExecution,
    &kDesktopCompositor,
};

} // namespace

HRESULT SubDeviceHub::Close() {
    if (opened_)
        opened_->Close();
    return S_OK;
}

HRESULT SubDeviceHub::ExtensionExecute(const D3DDDIARG_DECODEEXTENSIONEXECUTE& arguments) {
    if (opened_)
        return opened_->ExtensionExecute(arguments);
    if (GetBytes(arguments.pPrivateOutput).empty())
        return E_INVALIDARG;
    const EHubFunction function{arguments.Function};
    if (function == EHubFunction::GetSubDeviceCount)
        return CountSubDevices(*arguments.pPrivateOutput);
    if (function == EHubFunction::GetSubDevices)
        return ListSubDevices(*arguments.pPrivateOutput);

    const std::span<const uint8_t> input = GetBytes(arguments.pPrivateInput);
    GUID guid;
    if (input.size() != sizeof guid || !ReadRecord(input, guid))
        return E_INVALIDARG;
    const auto* kind = std::ranges::find(kSubDevices, guid, &MediaSubDeviceTable::GetGuid);
    return kind != std::end(kSubDevices) ? Ask(**kind, function, *arguments.pPrivateOutput)
                                         : E_INVALIDARG;
}

HRESULT SubDeviceHub::CountSubDevices(DXVADDI_PRIVATEDATA& output) const {
    const uint32_t count = std::ranges::count_if(
        kSubDevices, [&](const MediaSubDeviceTable* kind) { return kind->IsSupported(device_); });
    return output.DataSize == sizeof count && WriteRecord(GetBytes(&output), count) ? S_OK
                                                                                    : E_INVALIDARG;
}

HRESULT SubDeviceHub::ListSubDevices(DXVADDI_PRIVATEDATA& output) const {
    uint32_t written = 0;
    for (const MediaSubDeviceTable* kind : kSubDevices) {
        if (!kind->IsSupported(device_))
            continue;
        if (!WriteRecord(GetBytes(&output).subspan(written), kind->GetGuid())) {
            output.DataSize = UINT32_MAX;
            return E_INVALIDARG;
        }
        written += sizeof(GUID);
    }
    output.DataSize = written;
    return S_OK;
}

HRESULT SubDeviceHub::Ask(
    const MediaSubDeviceTable& kind, EHubFunction function, DXVADDI_PRIVATEDATA& output) {
    switch (function) {
    case EHubFunction::GetInputFormatCount:
        return kind.GetInputFormatCount(device_, output);
    case EHubFunction::GetInputFormats:
        return kind.GetInputFormats(device_, output);
    case EHubFunction::GetOutputFormatCount:
        return kind.GetOutputFormatCount(device_, output);
    case EHubFunction::GetOutputFormats:
        return kind.GetOutputFormats(device_, output);
    case EHubFunction::GetCaps:
        return kind.GetCaps(device_, output);
    case EHubFunction::Create: {
        const HRESULT result = kind.Create(device_, output, opened_);
        if (result < 0)
            opened_.reset();
        return result;
    }
    default:
        return E_INVALIDARG;
    }
}

} // namespace Media
