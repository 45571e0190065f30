// The sub-device through which a client reaches a kernel device (media/decode/kernel_device).
#pragma once

#include "media/devices/sub_devices/single_format_table.h"
#include "platform/d3dddi_types.h"

namespace Media {

enum class EKernelQuery : uint32_t {
    InterfaceVersion,
    Surface2DTable,
    Caps,
    DeviceVersion,
    Generation,
    Configuration,
    FirstAdapterWord,
    SecondAdapterWord,
};

// The output block of the hub's function 7, once the sub-device is open.
struct SKernelQuery {
    EKernelQuery query;
    alignas(8) uint8_t answer[56];
};
static_assert(sizeof(SKernelQuery) == 64);

class CKernelExecutionTable final : public CSingleFormatTable<FourCc("YUY2")> {
public:
    const GUID& GetGuid() const override;
    bool IsSupported(CMediaDevice& device) const override;
    // Unlike those of other sub-devices, GetInputFormats and GetOutputFormats answer with a count
    // in place of the size.
    HRESULT GetInputFormats(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT GetOutputFormats(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT GetCaps(CMediaDevice&, DXVADDI_PRIVATEDATA&) const override { return E_FAIL; }
    HRESULT Create(CMediaDevice& device, DXVADDI_PRIVATEDATA& parameters,
        std::unique_ptr<IDecodeDevice>& created) const override;
};

inline constexpr CKernelExecutionTable kKernelExecution;

} // namespace Media
