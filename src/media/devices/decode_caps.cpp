// The answers of GetCaps about decoders: which there are, and what each needs.

#include <algorithm>
#include <atomic>

#include "d3d9/device/adapter/adapter_info.h"
#include "media/decode/caps/buffer_caps.h"
#include "media/devices/caps_answer.h"
#include "media/devices/media_entries.h"
#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using SConfiguration = DXVADDI_CONFIGPICTUREDECODE;

// Whether the list of decoders that was last asked for, of whichever adapter, offered short slices.
std::atomic<bool> offersShortSlices;

void NoteListed(const SDecodeGuids& list) {
    if (list.offersShortSlices)
        offersShortSlices = *list.offersShortSlices;
}

HRESULT AnswerDecoders(const SAdapterInfo& adapter, std::span<uint8_t> output) {
    const SDecodeGuids list = CodecHal_GetDecodeGuids(adapter);
    const HRESULT result =
        AnswerList(output, list.guids.data(), list.announcedCount, list.announcedCount);
    if (result >= 0)
        NoteListed(list);
    return result;
}

bool IsKnown(const GUID& guid) {
    return FindDecodeMode(guid) || guid == kJpegGuid || guid == kSubDeviceHubGuid;
}

bool IsRestricted(const SAdapterInfo& adapter) {
    return adapter.IsSet(EAdapterFlag::FewThreads);
}

struct SFormatList {
    std::array<D3DDDIFORMAT, 6> formats;
    uint32_t count;
};

SFormatList GetTargetFormats(const SAdapterInfo& adapter, const GUID& guid) {
    if (guid == kJpegGuid) {
        // On generation 6 the JPEG decoder can't write the other formats of later generations.
        if (adapter.GetGeneration() < Dovr3D::kGeneration7)
            return {{FourCc("IMC3"), FourCc("400P")}, 2};
        return {{FourCc("IMC3"), FourCc("422H"), FourCc("422V"), FourCc("411P"), FourCc("444P"),
                    FourCc("400P")},
            6};
    }
    if (guid == kSubDeviceHubGuid)
        return {{FourCc("YUY2")}, 1};
    return {{CodecHal_GetDecodeRtFormat(FindDecodeMode(guid)->standard, adapter)}, 1};
}

SBufferList GetBuffers(const SAdapterInfo& adapter, const DXVADDI_DECODEINPUT& input) {
    const SPictureSize size{input.VideoDesc.SampleWidth, input.VideoDesc.SampleHeight};
    if (const SDecodeMode* mode = FindDecodeMode(*input.pGuid)) {
        return CodecHal_GetCompressedBufferInfo(size,
            GetLargestPicture(adapter.GetGeneration(), mode->standard), mode->GetBuffers(adapter));
    }
    if (*input.pGuid == kJpegGuid)
        return GetJpegBufferInfo(size);
    SBufferList list;
    list.Add(D3DDDIFMT_MACROBLOCKDATA, 4096, 1);
    return list;
}

// `mode` is null for the hub.
SConfiguration MediaCaps_FillDecodeConfig(const SDecodeMode* mode) {
    const std::array<uint8_t, 12> row = mode ? mode->configuration : std::array<uint8_t, 12>{1};
    return {DXVA_NoEncrypt, DXVA_NoEncrypt, DXVA_NoEncrypt, row[0], row[1], row[2], row[3], row[4],
        row[5], row[6], row[7], row[8], row[9], row[10], row[11], 0, 0};
}

// Whether the decoder is offered with long slices and with short ones.
bool MediaCaps_HasAvcShortSliceConfig(const SAdapterInfo& adapter, const SDecodeMode* mode) {
    constexpr uint32_t kAbsent = ~0u;
    return mode && mode->IsPublicAvc() && adapter.IsSet(EAdapterFlag::DecodeAvcLongSlices) &&
           adapter.IsSet(EAdapterFlag::DecodeAvcShortSlices) &&
           MediaOs_ReadRegistryDword("AVC Decode Mode", kAbsent, kUserKey | kMachineKey) == kAbsent;
}

UINT CountConfigurations(const SAdapterInfo& adapter, const GUID& guid) {
    if (guid == kResolutionListGuid)
        return CodecHal_GetDecodeGuids(adapter).announcedCount - 1;
    const SDecodeMode* mode = FindDecodeMode(guid);
    if (mode && !mode->IsSupported(adapter))
        return 0;
    return 1 + MediaCaps_HasAvcShortSliceConfig(adapter, mode);
}

// The largest picture that a decoder takes. 0 by 0 for a GUID that is no decoder's.
SPictureSize GetLargestPictureOf(const SAdapterInfo& adapter, const GUID& guid) {
    if (!IsKnown(guid))
        return {};
    const SDecodeMode* mode = FindDecodeMode(guid);
    const ECodecStandard standard = mode                ? mode->standard
                                    : guid == kJpegGuid ? ECodecStandard::Avc
                                                        : ECodecStandard::Mpeg2;
    return GetLargestPicture(adapter.GetGeneration(), standard);
}

// The list of largest pictures, in the place of configurations: each decoder with the product and
// its largest picture.
HRESULT MediaCaps_GetDecodeResolutionList(const SAdapterInfo& adapter, std::span<uint8_t> output) {
    const SDecodeGuids list = CodecHal_GetDecodeGuids(adapter);
    NoteListed(list);
    const size_t count =
        std::min<size_t>(list.announcedCount - 1, output.size() / sizeof(SConfiguration));
    for (size_t i = 0; i < count; ++i) {
        const GUID guid = list.guids[i] == kResolutionListGuid ? GUID{} : list.guids[i];
        const SPictureSize largest = GetLargestPictureOf(adapter, guid);
        WriteRecord(output, guid);
        WriteRecord(output.subspan(offsetof(SConfiguration, ConfigBitstreamRaw)),
            std::array{adapter.GetProductCode(), largest.width, largest.height});
        output = output.subspan(sizeof(SConfiguration));
    }
    return S_OK;
}

HRESULT AnswerConfigurations(
    const SAdapterInfo& adapter, const GUID& guid, std::span<uint8_t> output) {
    constexpr UINT kShortSlices = 2;
    if (output.size() < sizeof(SConfiguration))
        return E_INVALIDARG;
    if (guid == kResolutionListGuid)
        return MediaCaps_GetDecodeResolutionList(adapter, output);
    if (!IsKnown(guid) || (IsRestricted(adapter) && (guid == kJpegGuid || guid == DXVA2_ModeVC1_D)))
        return E_INVALIDARG;
    // JPEG has a record of its own, which ends with the largest picture.
    if (guid == kJpegGuid)
        return Answer(output, std::array<UINT, 4>{1, 3, 4096, 4096});

    const SDecodeMode* mode = FindDecodeMode(guid);
    const SConfiguration usual = MediaCaps_FillDecodeConfig(mode);
    SConfiguration both[] = {usual, usual};
    if (mode && (mode->IsPublicAvc() || guid == kAvcVldVariantGuid) && offersShortSlices &&
        !IsRestricted(adapter))
        both[0].ConfigBitstreamRaw = kShortSlices;
    return AnswerList(output, both, 1 + MediaCaps_HasAvcShortSliceConfig(adapter, mode), 1);
}

HRESULT AnswerAboutDecoder(const SAdapterInfo& adapter, D3DDDICAPS_TYPE type,
    const DXVADDI_DECODEINPUT& input, std::span<uint8_t> output) {
    if (!input.pGuid)
        return E_INVALIDARG;
    if (type == D3DDDICAPS_GETDECODECONFIGURATIONCOUNT)
        return Answer(output, CountConfigurations(adapter, *input.pGuid));
    if (type == D3DDDICAPS_GETDECODECONFIGURATIONS)
        return AnswerConfigurations(adapter, *input.pGuid, output);
    if (!IsKnown(*input.pGuid))
        return E_INVALIDARG;
    const SBufferList list = GetBuffers(adapter, input);
    return type == D3DDDICAPS_GETDECODECOMPRESSEDBUFFERINFOCOUNT
               ? Answer(output, list.count)
               : AnswerList(output, list.entries.data(), list.count, list.count);
}

} // namespace

std::optional<HRESULT> GetDecodeCaps(
    const SAdapterInfo& adapter, const D3DDDIARG_GETCAPS& request) {
    const std::span<uint8_t> output = GetOutput(request);
    switch (request.Type) {
    case D3DDDICAPS_GETDECODEGUIDCOUNT:
        return Answer(output, CodecHal_GetDecodeGuids(adapter).announcedCount);
    case D3DDDICAPS_GETDECODEGUIDS:
        return AnswerDecoders(adapter, output);
    case D3DDDICAPS_GETDECODERTFORMATCOUNT:
    case D3DDDICAPS_GETDECODERTFORMATS: {
        const auto* guid = static_cast<const GUID*>(request.pInfo);
        if (!guid || !IsKnown(*guid))
            return E_INVALIDARG;
        const SFormatList list = GetTargetFormats(adapter, *guid);
        return request.Type == D3DDDICAPS_GETDECODERTFORMATCOUNT
                   ? Answer(output, list.count)
                   : AnswerList(output, list.formats.data(), list.count, list.count);
    }
    case D3DDDICAPS_GETDECODECOMPRESSEDBUFFERINFOCOUNT:
    case D3DDDICAPS_GETDECODECOMPRESSEDBUFFERINFO:
    case D3DDDICAPS_GETDECODECONFIGURATIONCOUNT:
    case D3DDDICAPS_GETDECODECONFIGURATIONS: {
        const auto* input = static_cast<const DXVADDI_DECODEINPUT*>(request.pInfo);
        return input ? AnswerAboutDecoder(adapter, request.Type, *input, output) : E_INVALIDARG;
    }
    default:
        return std::nullopt;
    }
}

} // namespace Media
