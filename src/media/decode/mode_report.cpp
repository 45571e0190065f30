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

uint32_t GetKindBit(const SDecoderSetup& setup) {
    if (setup.IsPublicAvc())
        return setup.usesShortSlices ? kShortSlices : kLongSlices;
    if (setup.guid == kAvcVldVariantGuid)
        return kAvcVariant;
    if (setup.HasSeveralViews())
        return kSeveralViews;
    const bool isPrivate = setup.standard == ECodecStandard::Avc || setup.guid == kPrivateVc1Guid ||
                           setup.guid == kSecondPrivateVc1Guid;
    return isPrivate ? kPrivateMode : kPublicVc1Mode;
}

} // namespace

void ReportDecodeMode(const SDecoderSetup& setup) {
    const uint32_t levelBit = 1u << (uint32_t(setup.level) - 1);
    if (setup.standard == ECodecStandard::Mpeg2)
        MediaOs_WriteReportValue("MPEG2 Decode Mode", levelBit);
    else
        MediaOs_WriteReportValue(
            setup.standard == ECodecStandard::Vc1 ? "WMV9/VC1 Decode Mode" : "AVC Decode Mode",
            levelBit | GetKindBit(setup));
}

} // namespace Media
