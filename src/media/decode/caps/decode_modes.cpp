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
using enum ECodecStandard;
using enum EDecodeLevel;
using Family = EDecoderFamily;
using namespace DecodeBuffers;

constexpr SCodec kMpeg2MoComp = {
    Mpeg2MoComp, Mpeg2, MotionCompensation, Family::Mpeg2, {0, 1, 1, 0, 0, 1}};
constexpr SCodec kPrivateMpeg2MoComp = {
    Mpeg2MoComp, Mpeg2, MotionCompensation, Family::None, {0, 1, 1, 0, 0, 1}};
constexpr SCodec kMpeg2Idct = {
    Mpeg2Idct, Mpeg2, InverseTransform, Family::Mpeg2, {0, 0, 0, 0, 0, 0, 0, 0, 1, 1}};
constexpr SCodec kMpeg2Vld = {Mpeg2Vld, Mpeg2, Bitstream, Family::Mpeg2, {1}};
constexpr SCodec kVc1MoComp = {
    Vc1MoComp, Vc1, MotionCompensation, Family::Vc1, {0, 1, 1, 0, 0, 0, 0, 1}};
constexpr SCodec kVc1Idct = {
    Vc1Idct, Vc1, InverseTransform, Family::Vc1, {0, 1, 0, 0, 0, 0, 0, 0, 1, 1}};
constexpr SCodec kVc1Vld = {Vc1Vld, Vc1, Bitstream, Family::Vc1, {1, 1}};
constexpr SCodec kAvcMoComp = {
    AvcMoComp, Avc, MotionCompensation, Family::Avc, {0, 1, 1, 0, 0, 0, 0, 0, 0, 1, 0, 1}};
constexpr SCodec kAvcIdct = {
    AvcIdct, Avc, InverseTransform, Family::Avc, {0, 1, 0, 0, 0, 0, 0, 0, 1, 1, 2, 1}};
constexpr SCodec kAvcVld = {AvcVld, Avc, Bitstream, Family::Avc, {1, 0, 0, 0, 0, 0, 0, 0, 1, 1, 2}};
constexpr SCodec kAvcStereoVld = {
    AvcStereoVld, Avc, Bitstream, Family::AvcStereo, {3, 0, 0, 0, 0, 0, 0, 0, 1, 1, 2}};
constexpr SCodec kAvcMultiviewVld = {
    AvcMultiviewVld, Avc, Bitstream, Family::AvcMultiview, {4, 0, 0, 0, 0, 0, 0, 0, 1, 1, 2}};

constexpr uint32_t kVc1Macroblocks = kMpeg | kDeblocking;
constexpr uint32_t kVc1Slices = kMpeg | kSlices | kBitstream;
constexpr uint32_t kPrivateVc1Slices = kVc1Slices | kVc1Extension | kBitplanes;
constexpr uint32_t kAvcMacroblocks = kAvc | kDeblocking | kSlices | kVectors;
constexpr uint32_t kAvcSlices = kAvc | kDeblocking | kSlices | kBitstream | kMatrices;

constexpr SDecodeMode kModes[] = {
    {kMpeg2MoComp, DXVA2_ModeMPEG2_MoComp, DecodeMpeg2MoComp, kMpeg},
    {kPrivateMpeg2MoComp, kPrivateMpeg2Guid, std::nullopt, 0},
    {kMpeg2Idct, DXVA2_ModeMPEG2_IDCT, DecodeMpeg2Idct, kMpeg},
    {kMpeg2Vld, DXVA2_ModeMPEG2_VLD, DecodeMpeg2Vld, kMpeg | kSlices | kBitstream | kMatrices},
    {kVc1MoComp, DXVA2_ModeWMV9_B, DecodeWmv9MoComp, kVc1Macroblocks},
    {kVc1MoComp, DXVA2_ModeVC1_B, DecodeVc1MoComp, kVc1Macroblocks},
    {kVc1Idct, DXVA2_ModeWMV9_C, DecodeWmv9Idct, kVc1Macroblocks},
    {kVc1Idct, DXVA2_ModeVC1_C, DecodeVc1Idct, kVc1Macroblocks},
    {kVc1Vld, DXVA2_ModeVC1_D, DecodeVc1Vld, kVc1Slices},
    {kVc1Vld, kSecondPrivateVc1Guid, DecodeSecondPrivateVc1, kPrivateVc1Slices},
    {kVc1Vld, kPrivateVc1Guid, DecodePrivateVc1, kPrivateVc1Slices},
    {kAvcMoComp, kAvcMoCompGuid, DecodeAvcMoComp, kAvcMacroblocks},
    {kAvcMoComp, kAvcMoCompFilmGrainGuid, DecodeAvcMoComp, kAvcMacroblocks | kFilmGrain},
    {kAvcIdct, kAvcIdctGuid, DecodeAvcIdct, kAvcMacroblocks | kMatrices},
    {kAvcIdct, kAvcIdctFilmGrainGuid, DecodeAvcIdct, kAvcMacroblocks | kMatrices | kFilmGrain},
    {kAvcVld, kAvcVldGuid, DecodePrivateAvcVld, kAvcSlices},
    {kAvcVld, kAvcVldFilmGrainGuid, DecodePrivateAvcVld, kAvcSlices | kFilmGrain},
    {kAvcVld, DXVA2_ModeH264_E, DecodeAvcLongSlices, kAvcSlices},
    {kAvcVld, DXVA2_ModeH264_F, DecodeAvcLongSlices, kAvcSlices | kFilmGrain},
    {kAvcVld, kAvcVldVariantGuid, DecodeAvcVariant, kAvcSlices | kMultiview},
    {kAvcStereoVld, DXVA_ModeH264_VLD_Stereo_NoFGT, DecodeAvcLongSlices, kAvcSlices},
    {kAvcMultiviewVld, DXVA_ModeH264_VLD_Stereo_Progressive_NoFGT, DecodeAvcMultiview, kAvcSlices},
    {kAvcMultiviewVld, DXVA_ModeH264_VLD_Multiview_NoFGT, DecodeAvcMultiview, kAvcSlices},
};

// The bits of the registry's modes. Every codec has the first three.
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

// How many of the AVC variant and the decoders of several views go into the number of GUIDs that an
// application is told. This number is not as exact as the list of GUIDs: when the registry hides
// both kinds, both still count, and short slices play no part.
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

bool SDecodeMode::IsPublicAvc() const {
    return guid == DXVA2_ModeH264_E || guid == DXVA2_ModeH264_F;
}

bool SDecodeMode::IsSupported(const SAdapterInfo& adapter) const {
    return !feature || adapter.IsSet(*feature) ||
           (IsPublicAvc() && adapter.IsSet(DecodeAvcShortSlices));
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

bool CanDecodeToNv12(ECodecStandard standard, const SAdapterInfo& adapter) {
    if (standard == Mpeg2)
        return adapter.IsSet(Mpeg2DecodesToNv12);
    return standard == Avc || (adapter.IsSet(Vc1DecodesToNv12) && !adapter.IsSet(NoVc1Nv12Kernels));
}

SPictureSize GetLargestPicture(uint32_t generation, ECodecStandard standard) {
    if (generation < Dovr3D::kGeneration7 || generation > Dovr3D::kGeneration7_5 + 1)
        return {1920, 1200};
    return standard == Mpeg2 ? SPictureSize{2048, 2048} : SPictureSize{4096, 4096};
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
    if (CanDecodeToNv12(standard, adapter) || adapter.IsSet(DecodesToNv12))
        return FourCc("NV12");
    return adapter.IsSet(DecodesToImc3) ? FourCc("IMC3") : FourCc("IMC4");
}

} // namespace Media
