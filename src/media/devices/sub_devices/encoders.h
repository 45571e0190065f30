// The two sub-devices that encode video.
#pragma once

#include "media/devices/sub_devices/single_format_table.h"
#include "media/encode/encoder_setup.h"

namespace Media {

class CEncoderTable final : public CSingleFormatTable<D3DDDIFORMAT(EEncodeBuffer::Reconstructed)> {
public:
    constexpr explicit CEncoderTable(EEncodeCodec codec) : codec_(codec) {}

    const GUID& GetGuid() const override;
    bool IsSupported(CMediaDevice& device) const override;
    HRESULT GetOutputFormats(CMediaDevice&, DXVADDI_PRIVATEDATA& block) const override {
        return Answer(block, D3DDDIFMT_P8) >= 0 ? S_OK : S_FALSE;
    }
    HRESULT GetCaps(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const override;
    HRESULT Create(CMediaDevice& device, DXVADDI_PRIVATEDATA& parameters,
        std::unique_ptr<IDecodeDevice>& created) const override;

private:
    EEncodeCodec codec_;
};

inline constexpr CEncoderTable kAvcEncoder(EEncodeCodec::Avc);
inline constexpr CEncoderTable kMpeg2Encoder(EEncodeCodec::Mpeg2);

} // namespace Media
