#include "media/decode/decoder_setup.h"

#include "media/hw/common/large_frame.h"
#include "media/os/dxva_registry.h"
#include "media/os/guids.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EAdapterFlag;

constexpr uint32_t kBothKeys = kUserKey | kMachineKey;

struct SCacheSetting {
    const char* name;
    bool isRowStore = false;
};

constexpr SCacheSetting kCacheSettings[] = {
    {"PreDeblocking"},
    {"PostDeblocking"},
    {"OriginalUncompressedPicture"},
    {"StreamOutData"},
    {"IntraRowStoreScratchBuffer", true},
    {"DeblockingFilterRowStoreScratchBuffer", true},
    {"ReferencePicture"},
    {"MacroblockStatusBuffer"},
    {"MfxIndirectBitstreamObject"},
    {"MfxIndirectMvObject"},
    {"MfdIndirectItCoeffObject"},
    {"MfcIndirectPakBseObject"},
    {"BsdMpcRowStoreScratchBuffer", true},
    {"MprRowStoreScratchBuffer", true},
    {"BitplaneReadBuffer"},
    {"AacsBitVectorSurface"},
    {"DirectMvBuffer"},
    {"DirectMvWriteBuffer"},
    {"DirectMvReadBuffer"},
};
static_assert(std::size(kCacheSettings) == uint32_t(EDecodeBuffer::Count));

void ReadBufferSettings(SDecoderSetup& setup) {
    constexpr uint32_t kCached = 2;
    const bool cachesRowStores = !setup.IsSet(UncachedRowStores);
    for (uint32_t kind = 0; const SCacheSetting& setting : kCacheSettings) {
        const uint32_t value = MediaOs_ReadRegistryDword(
            setting.name, setting.isRowStore && cachesRowStores ? kCached : 0, kUserKey);
        setup.cacheSettings[kind++] = value <= kCached ? value : 0;
    }
}

void ReadCodecSettings(SDecoderSetup& setup) {
    if (setup.standard == ECodecStandard::Avc) {
        setup.avcPicIdRemapMode = MediaOs_ReadRegistryDword("AVC PICID REMAP Mode", 0, kBothKeys);
        setup.deblockingMode = MediaOs_ReadRegistryDword("AVC ILDB Mode", 3, kBothKeys);
        setup.hasAvcHwScoreboard = setup.IsSet(AlwaysAvcScoreboard) ||
                                   MediaOs_ReadRegistryDword("AVC HW Scoreboard", 0, kUserKey) == 0;
    } else if (setup.standard == ECodecStandard::Vc1) {
        setup.deblockingMode = MediaOs_ReadRegistryDword(
            "VC1 ILDB Mode", setup.IsSet(Vc1DeblocksReferencesOnly) ? 2 : 1, kBothKeys);
    }
}

bool AllowsMediaReset(const SDecoderSetup& setup) {
    return setup.IsSet(MediaResetSetting) && !setup.IsSet(NoDecodeReset) &&
           setup.FillsBatchesForEngine() &&
           MediaOs_ReadRegistryDword("Media Reset", 1, kBothKeys) == 1;
}

} // namespace

SDecoderSetup::SDecoderSetup(
    CMediaDevice& owner, const D3DDDIARG_CREATEDECODEDEVICE& arguments, const SDecodeMode& mode)
    : SDecodeMode(mode), device(owner), width(arguments.VideoDesc.SampleWidth),
      height(arguments.VideoDesc.SampleHeight), widthInMbs((width + 15) / 16),
      heightInMbs((height + 15) / 16), caps(MediaHw_InitCaps(device.GetAdapterInfo())),
      usesMfx(IsSet(VideoEngineContext) && IsSet(MultiFormatEngine)),
      hasVc1OddHeight(usesMfx && IsSet(PadOddVc1Fields) && heightInMbs % 2 && TransformsVc1()),
      reportsStatus(
          IsSet(DecodeStatusReports) && MediaOs_ReadRegistryDword("Status Reporting", 1, kUserKey)),
      usesCodecLayer(usesMfx && CodecHal_IsAvcVld() &&
                     !MediaOs_ReadRegistryDword("CodecHal Disable", 1, kUserKey)) {
    const uint32_t rawBitstream = arguments.pConfig ? arguments.pConfig->ConfigBitstreamRaw : 0;
    usesShortSlices = (type == ECodecType::AvcVld && rawBitstream == 2) ||
                      type == ECodecType::AvcMultiviewVld ||
                      (guid == DXVA2_ModeVC1_D && rawBitstream == 1);
    batchFlags.isLargePicture =
        IsSet(LargeVideoHandling) && IsLargeFrame(width, height) && family != EDecoderFamily::None;
    batchFlags.allowsMediaReset = AllowsMediaReset(*this);
    ReadCodecSettings(*this);
    ReadBufferSettings(*this);
}

} // namespace Media
