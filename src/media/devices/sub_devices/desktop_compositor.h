// The sub-device through which a wireless display's client has the kernel-mode driver compose the
// desktop into a surface.
//
// The client first proves itself: it asks for a challenge of 16 bytes and answers with the first 16
// bytes of the SHA-256 digest of the shared key (compositor_key.h) followed by the challenge.
#pragma once

#include "media/devices/sub_devices/single_format_table.h"

namespace Media {

enum class ECompositorFunction : UINT {
    GetListSizes = 256,
    GetLists,
    GetChallenge,
    AnswerChallenge,
    Compose,
};

class CDesktopCompositorTable final : public CSingleFormatTable<FourCc("NV12")> {
public:
    const GUID& GetGuid() const override;
    bool IsSupported(CMediaDevice& device) const override;
    HRESULT GetCaps(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT Create(CMediaDevice& device, DXVADDI_PRIVATEDATA& parameters,
        std::unique_ptr<IDecodeDevice>& created) const override;
};

inline constexpr CDesktopCompositorTable kDesktopCompositor;

} // namespace Media
