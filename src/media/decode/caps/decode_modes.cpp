#include "media/decode/caps/decode_modes.h"

#include <algorithm>

#include "d3d9/device/adapter/adapter_info.h"
#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EAdapterFlag;
using enum ECodecType;
using namespace DecodeBuffers;

constexpr uint32_t kVc1Slices = kMpeg | kSlices | kBitstream;
constexpr uint32_t kAvcMacroblocks = kAvc | kDeblocking | kSlices | kVectors;
constexpr uint32_t kAvcSlices = kAvc | kDeblocking | kSlices | kBitstream | kMatrices;

constexpr SDecodeMode kModes[] = {
    {DXVA2_ModeMPEG2_MoComp, Mpeg2MoComp, DecodeMpeg2MoComp, kMpeg},
    {kPrivateMpeg2Guid, Mpeg2MoComp, std::nullopt, 0},
    {DXVA2_ModeMPEG2_IDCT, Mpeg2Idct, DecodeMpeg2Idct, kMpeg},
    {DXVA2_ModeMPEG2_VLD, Mpeg2Vld, DecodeMpeg2Vld, kMpeg | kSlices | kBitstream | kMatrices},
    {DXVA2_ModeWMV9_B, Vc1MoComp, DecodeWmv9MoComp, kMpeg | kDeblocking},
    {DXVA2_ModeVC1_B, Vc1MoComp, DecodeVc1MoComp, kMpeg | kDeblocking},
    {DXVA2_ModeWMV9_C, Vc1Idct, DecodeWmv9Idct, kMpeg | kDeblocking},
    {DXVA2_ModeVC1_C, Vc1Idct, DecodeVc1Idct, kMpeg | kDeblocking},
    {DXVA2_ModeVC1_D, Vc1Vld, DecodeVc1Vld, kVc1Slices},
    {kSecondPrivateVc1Guid, Vc1Vld, DecodeSecondPrivateVc1,
        kVc1Slices | kVc1Extension | kBitplanes},
    {kPrivateVc1Guid, Vc1Vld, DecodePrivateVc1, kVc1Slices | kVc1Extension | kBitplanes},
    {kAvcMoCompGuid, AvcMoComp, DecodeAvcMoComp, kAvcMacroblocks},
    {kAvcMoCompFilmGrainGuid, AvcMoComp, DecodeAvcMoComp, kAvcMacroblocks | kFilmGrain},
    {kAvcIdctGuid, AvcIdct, DecodeAvcIdct, kAvcMacroblocks | kMatrices},
    {kAvcIdctFilmGrainGuid, AvcIdct, DecodeAvcIdct, kAvcMacroblocks | kMatrices | kFilmGrain},
    {kAvcVldGuid, AvcVld, DecodePrivateAvcVld, kAvcSlices},
    {kAvcVldFilmGrainGuid, AvcVld, DecodePrivateAvcVld, kAvcSlices | kFilmGrain},
    {DXVA2_ModeH264_E, AvcVld, DecodeAvcLongSlices, kAvcSlices},
    {DXVA2_ModeH264_F, AvcVld, DecodeAvcLongSlices, kAvcSlices | kFilmGrain},
    {kAvcVldVariantGuid, AvcVld, DecodeAvcVariant, kAvcSlices | kMultiview},
    {DXVA_ModeH264_VLD_Stereo_NoFGT, AvcStereoVld, DecodeAvcLongSlices, kAvcSlices},
    {DXVA_ModeH264_VLD_Stereo_Progressive_NoFGT, AvcMultiviewVld, DecodeAvcMultiview, kAvcSlices},
    {DXVA_ModeH264_VLD_Multiview_NoFGT, AvcMultiviewVld, DecodeAvcMultiview, kAvcSlices},
};

// The bits of the registry's modes. The first three are every codec's.
constexpr uint32_t kAllowMoComp = 1 << 0;
constexpr uint32_t kAllowIdct = 1 << 1;
constexpr uint32_t kAllowVld = 1 << 2;
constexpr uint32_t kAllowFilmGrain = 1 << 3;
constexpr uint32_t kHidePublic = 1 << 4;
constexpr uint32_t kHidePrivate = 1 << 5;
constexpr uint32_t kPreferLongSlices = 1 << 6;
constexpr uint32_t kAllowShortSlices = 1 << 7;
constexpr uint32_t kHideSeveralViews = 1 << 8;
constexpr uint32_t kHideVariant = 1 << 9;

struct SAllowedModes {
    uint32_t mpeg2;
    uint32_t wmv9;
    uint32_t vc1;
    uint32_t avc;
    uint32_t jpeg;
};

SAllowedModes CodecHal_GetDecodeModes(const SAdapterInfo& adapter) {
    constexpr uint32_t kAll = kAllowMoComp | kAllowIdct | kAllowVld;
    const auto unless = [&](EAdapterFlag flag, uint32_t bit) {
        return adapter.IsSet(flag) ? 0 : bit;
    };
    const auto read = [](const char* name, uint32_t fallback) {
        return MediaOs_ReadRegistryDword(name, fallback, kUserKey | kMachineKey);
    };
    return {read("MPEG2 Decode Mode", kAll), read("WMV9 Decode Mode", kAllowMoComp | kAllowIdct),
        read("VC1 Decode Mode", kAllowMoComp | kAllowIdct | unless(HideVc1Vld, kAllowVld)),
        read("AVC Decode Mode", kAllowMoComp | unless(HideAvcIdct, kAllowIdct) |
                                    unless(HideAvcVld, kAllowVld) | kPreferLongSlices |
                                    kAllowShortSlices | kHideSeveralViews | kHideVariant),
        read("JPEG Decode Mode", 0)};
}

// The variant and the decoders of several views are counted by a looser rule than they are listed:
// hiding both kinds hides neither, and nothing depends on short slices.
uint32_t CountAvcExtensions(const SAdapterInfo& adapter, uint32_t avc) {
    const bool hidesVariant = avc & kHideVariant;
    const bool hidesViews = avc & kHideSeveralViews;
    uint32_t count = 0;
    if (!hidesVariant || hidesViews)
        count += adapter.IsSet(DecodeAvcVariant);
    if (!hidesViews || hidesVariant)
        count += adapter.IsSet(DecodeAvcLongSlices) + 2 * adapter.IsSet(DecodeAvcMultiview);
    return count;
}

} // namespace

bool SDecodeMode::IsSupported(const SAdapterInfo& adapter) const {
    const bool takesShortSlices = guid == DXVA2_ModeH264_E || guid == DXVA2_ModeH264_F;
    return !feature || adapter.IsSet(*feature) ||
           (takesShortSlices && adapter.IsSet(DecodeAvcShortSlices));
}

uint32_t SDecodeMode::GetBuffers(const SAdapterInfo& adapter) const {
    return (buffers & kFilmGrain ? adapter.IsSet(DecodeAvcFilmGrain) : IsSupported(adapter))
               ? buffers
               : 0;
}

const SDecodeMode* FindDecodeMode(const GUID& guid) {
    const auto* found =
        std::ranges::find_if(kModes, [&](const auto& mode) { return mode.guid == guid; });
    return found == std::end(kModes) ? nullptr : found;
}

SPictureSize GetLargestPicture(uint32_t generation, ECodecStandard standard) {
    if (generation < Dovr3D::kGeneration7 || generation > Dovr3D::kGeneration7_5 + 1)
        return {1920, 1200};
    return standard == ECodecStandard::Mpeg2 ? SPictureSize{2048, 2048} : SPictureSize{4096, 4096};
}

SDecodeGuids CodecHal_GetDecodeGuids(const SAdapterInfo& adapter) {
    const auto [mpeg2, wmv9, vc1, avc, jpeg] = CodecHal_GetDecodeModes(adapter);
    SDecodeGuids list;
    const auto offer = [&](const GUID& guid, bool isAllowed) {
        const SDecodeMode* mode = FindDecodeMode(guid);
        if (!isAllowed || (mode && !mode->IsSupported(adapter)))
            return false;
        list.guids[list.count++] = guid;
        return true;
    };
    const auto offerAvc = [&](const GUID& plain, const GUID& withFilmGrain, bool isAllowed) {
        const bool isOffered = offer(plain, isAllowed);
        offer(
            withFilmGrain, isOffered && avc & kAllowFilmGrain && adapter.IsSet(DecodeAvcFilmGrain));
        return isOffered;
    };

    offer(DXVA2_ModeMPEG2_VLD, mpeg2 & kAllowVld);
    offer(DXVA2_ModeMPEG2_IDCT, mpeg2 & kAllowIdct);
    offer(DXVA2_ModeMPEG2_MoComp, mpeg2 & kAllowMoComp);
    if (vc1 & kAllowVld) {
        offer(DXVA2_ModeVC1_D, !(vc1 & kHidePublic));
        offer(kSecondPrivateVc1Guid, !(vc1 & kHidePrivate));
        offer(kPrivateVc1Guid, !(vc1 & kHidePrivate));
    }
    uint32_t unlisted = 0;
    if (avc & kAllowVld) {
        const bool parsesHeaders = adapter.IsSet(DecodeAvcShortSlices);
        offerAvc(kAvcVldGuid, kAvcVldFilmGrainGuid, !(avc & kHidePrivate));
        const bool hasPublic = offerAvc(DXVA2_ModeH264_E, DXVA2_ModeH264_F, !(avc & kHidePublic));
        const uint32_t beforeExtensions = list.count;
        const bool hasVariant = offer(kAvcVldVariantGuid, parsesHeaders && !(avc & kHideVariant));
        list.offersShortSlices =
            hasVariant ||
            (hasPublic && parsesHeaders && (!(avc & kPreferLongSlices) || avc & kAllowShortSlices));
        if (!(avc & kHideSeveralViews)) {
            offer(DXVA_ModeH264_VLD_Stereo_NoFGT, true);
            offer(DXVA_ModeH264_VLD_Stereo_Progressive_NoFGT, parsesHeaders);
            offer(DXVA_ModeH264_VLD_Multiview_NoFGT, parsesHeaders);
        }
        unlisted = CountAvcExtensions(adapter, avc) - (list.count - beforeExtensions);
    }
    offer(kJpegGuid, jpeg & kAllowVld && adapter.IsSet(DecodeJpeg));
    offer(kSubDeviceHubGuid, true);
    offer(DXVA2_ModeWMV9_B, wmv9 & kAllowMoComp);
    offer(DXVA2_ModeWMV9_C, wmv9 & kAllowIdct);
    offer(DXVA2_ModeVC1_B, vc1 & kAllowMoComp);
    offer(DXVA2_ModeVC1_C, vc1 & kAllowIdct);
    offerAvc(kAvcMoCompGuid, kAvcMoCompFilmGrainGuid, avc & kAllowMoComp);
    offerAvc(kAvcIdctGuid, kAvcIdctFilmGrainGuid, avc & kAllowIdct);
    offer(kResolutionListGuid, true);
    list.announcedCount = list.count + unlisted;
    return list;
}

D3DDDIFORMAT CodecHal_GetDecodeRtFormat(ECodecStandard standard, const SAdapterInfo& adapter) {
    const bool hasNv12 = standard == ECodecStandard::Mpeg2 ? adapter.IsSet(Mpeg2DecodesToNv12)
                         : standard == ECodecStandard::Vc1
                             ? adapter.IsSet(Vc1DecodesToNv12) && !adapter.IsSet(NoVc1Nv12Kernels)
                             : true;
    if (hasNv12 || adapter.IsSet(DecodesToNv12))
        return FourCc("NV12");
    return adapter.IsSet(DecodesToImc3) ? FourCc("IMC3") : FourCc("IMC4");
}

} // namespace Media
