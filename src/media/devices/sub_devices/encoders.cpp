#include "media/devices/sub_devices/encoders.h"

#include "media/encode/avc/parameter_records.h"
#include "media/encode/encoder.h"
#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EAdapterFlag;

// Bits of the coding limits that only later generations have.
constexpr uint32_t kLaterAvcTools = 1 << 22 | 1 << 25;
constexpr uint32_t kLaterMpeg2Tools = 1 << 22;

SEncodeCaps GetAvcCaps(const CMediaDevice& device) {
    const uint32_t later = device.GetGeneration() >= Dovr3D::kGeneration7 ? kLaterAvcTools : 0;
    return {0x1FA5FB | later,
        SEncodeCreateParameters::kSearches | SEncodeCreateParameters::kDoesBothAtOnce,
        kLargestEncodeWidth, kLargestEncodeHeight, 1, SAvcSequenceParameters::kIdCount,
        SAvcPictureParameters::kIdCount, 0};
}

SEncodeCaps GetMpeg2Caps(const CMediaDevice& device) {
    const uint32_t later = device.GetGeneration() >= Dovr3D::kGeneration7_5 ? kLaterMpeg2Tools : 0;
    const uint32_t both = device.IsSet(Mpeg2Encode) ? SEncodeCreateParameters::kDoesBothAtOnce : 0;
    return {0x3BA5FD | later, SEncodeCreateParameters::kSearches | both, kLargestEncodeWidth,
        kLargestEncodeHeight, 1, 1, 1, 0};
}

bool IsSwitchedOn(const char* name) {
    return MediaOs_ReadRegistryDword(name, 1, kUserKey | kMachineKey) & 1;
}

} // namespace

const GUID& CEncoderTable::GetGuid() const {
    return codec_ == EEncodeCodec::Avc ? kAvcEncoderGuid : kMpeg2EncoderGuid;
}

bool CEncoderTable::IsSupported(CMediaDevice& device) const {
    if (codec_ == EEncodeCodec::Avc)
        return device.IsSet(AvcEncode) && IsSwitchedOn("AVC Encode");
    return (device.IsSet(Mpeg2Encode) || device.IsSet(Mpeg2SearchOnly)) &&
           IsSwitchedOn("MPEG2 Encode");
}

HRESULT CEncoderTable::GetCaps(CMediaDevice& device, DXVADDI_PRIVATEDATA& block) const {
    const HRESULT result =
        Answer(block, codec_ == EEncodeCodec::Avc ? GetAvcCaps(device) : GetMpeg2Caps(device));
    block.DataSize = sizeof(SEncodeCaps);
    return result;
}

HRESULT CEncoderTable::Create(CMediaDevice& device, DXVADDI_PRIVATEDATA& parameters,
    std::unique_ptr<IDecodeDevice>& created) const {
    if (!IsSupported(device))
        return E_FAIL;
    SEncodeCreateParameters request;
    if (!ReadRecord(GetBytes(&parameters), request))
        return E_INVALIDARG;
    SEncoderSetup setup;
    if (const HRESULT result = MakeEncoderSetup(device, codec_, request, setup); result < 0)
        return result;
    auto* encoder = new CEncoder(device, setup);
    created.reset(encoder);
    return encoder ? encoder->Initialize() : E_OUTOFMEMORY;
}

} // namespace Media
