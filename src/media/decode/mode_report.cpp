#include "media/decode/mode_report.h"

#include "media/decode/decoder_setup.h"
#include "media/os/dxva_registry.h"
#include "media/os/guids.h"

namespace Media {

namespace {

constexpr uint32_t kPrivateMode = 0x10;
constexpr uint32_t kPublicVc1Mode = 0x20;
constexpr uint32_t kLongSlices = 0x40;
constexpr uint32_t kShortSlices = 0x80;
constexpr uint32_t kAvcVariant = 0x100;
constexpr uint32_t kSeveralViews = 0x200;

uint32_t GetAvcBits(const SDecoderSetup& setup) {
    if (setup.guid == DXVA2_ModeH264_E || setup.guid == DXVA2_ModeH264_F)
        return setup.usesShortSlices ? kShortSlices : kLongSlices;
    if (setup.guid == kAvcVldVariantGuid)
        return kAvcVariant;
    return setup.type > ECodecType::AvcVld ? kSeveralViews : kPrivateMode;
}

} // namespace

void ReportDecodeMode(const SDecoderSetup& setup) {
    const uint32_t levelBit = 1u << (uint32_t(setup.level) - 1);
    switch (setup.standard) {
    case ECodecStandard::Mpeg2:
        return MediaOs_WriteReportValue("MPEG2 Decode Mode", levelBit);
    case ECodecStandard::Vc1: {
        const bool isPrivate = setup.guid == kPrivateVc1Guid || setup.guid == kSecondPrivateVc1Guid;
        return MediaOs_WriteReportValue(
            "WMV9/VC1 Decode Mode", levelBit | (isPrivate ? kPrivateMode : kPublicVc1Mode));
    }
    case ECodecStandard::Avc:
        return MediaOs_WriteReportValue("AVC Decode Mode", levelBit | GetAvcBits(setup));
    }
}

} // namespace Media
