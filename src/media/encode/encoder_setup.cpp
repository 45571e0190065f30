#include "media/encode/encoder_setup.h"

#include <optional>

#include "media/os/dxva_registry.h"
#include "media/os/media_device.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EAdapterFlag;

uint32_t ReadSetting(const char* name) {
    return MediaOs_ReadRegistryDword(name, 1, kUserKey | kMachineKey);
}

// Only the lowest byte of a switch counts.
bool ReadSwitch(const char* name) {
    return uint8_t(ReadSetting(name));
}

std::optional<EEncodeMode> ChooseMode(
    const CMediaDevice& device, EEncodeCodec codec, uint32_t functions) {
    const bool searches = functions & SEncodeCreateParameters::kSearches;
    const bool packs = functions & SEncodeCreateParameters::kPacks;
    if (codec == EEncodeCodec::Mpeg2 && device.IsSet(Mpeg2SearchOnly))
        return searches ? std::optional(EEncodeMode::SearchOnly) : std::nullopt;
    if (functions & SEncodeCreateParameters::kDoesBothAtOnce)
        return EEncodeMode::Full;
    if (searches)
        return packs ? EEncodeMode::SearchThenPack : EEncodeMode::SearchOnly;
    return packs ? std::optional(EEncodeMode::PackOnly) : std::nullopt;
}

// Answers None where the encoder has no commands for the adapter.
EEncodeProductClass ClassifyProduct(const SAdapterInfo& adapter) {
    const auto of = [&](uint32_t generation, EEncodeProductClass productClass) {
        return adapter.GetGeneration() == generation ? productClass : EEncodeProductClass::None;
    };
    switch (adapter.GetProductCode()) {
    case 11:
        return of(Dovr3D::kGeneration6, EEncodeProductClass::Vorn6);
    case 12:
    case 14:
        return of(Dovr3D::kGeneration7, EEncodeProductClass::Vorn7);
    case 13:
        return of(Dovr3D::kGeneration7_5, EEncodeProductClass::Vorn7_5);
    default:
        return EEncodeProductClass::None;
    }
}

EEncodeProductClass ChooseKernels(
    const CMediaDevice& device, bool isAvc, EEncodeProductClass product) {
    if (device.IsSet(isAvc ? GenericAvcEncodeKernels : GenericMpeg2EncodeKernels))
        return EEncodeProductClass::None;
    if (isAvc && product != EEncodeProductClass::Vorn6 && device.IsSet(VariantAvcEncoder))
        return EEncodeProductClass::AvcVariant;
    return product;
}

void ReadKernelSettings(const CMediaDevice& device, SEncoderSetup& setup) {
    SEncodeSettings& settings = setup.settings;
    settings.usesScoreboard =
        ReadSwitch(setup.IsAvc() ? "AVC HW Scoreboard" : "MPEG2 Encode HW Scoreboard");
    settings.usesMultiPrediction = setup.IsAvc() && ReadSwitch("AVC Encode MultiPred");
    if (setup.IsAvc() && device.IsSet(EncodeWalker) && !setup.comesInParts &&
        ReadSwitch("Encode HW Walker"))
        settings.walker = device.IsSet(HalfConfiguration) ? EWalkerMode::Single : EWalkerMode::Dual;
    settings.usesHme = ReadSwitch("AVC Encode HME");
    settings.usesSuperHme =
        settings.usesHme && device.IsSet(SuperHme) && ReadSwitch("AVC Encode SuperHME");
    settings.cachesPictures =
        device.GetGeneration() >= Dovr3D::kGeneration7 && !device.IsSet(NoEncodeCacheControl);
    settings.usesNonStallingScoreboard = !device.IsSet(StallingEncodeScoreboard);
}

void ReadSettings(const CMediaDevice& device, SEncoderSetup& setup) {
    SEncodeSettings& settings = setup.settings;
    settings.allowsMediaReset = device.IsSet(MediaResetSetting) && ReadSetting("Media Reset") == 1;
    if (setup.Packs()) {
        settings.panicsOnOverflow = ReadSetting("RC Panic Mode");
        settings.usesTrellis = setup.IsAvc() && ReadSwitch("AVC Encode Trellis Quant");
    }
    if (setup.Searches())
        ReadKernelSettings(device, setup);
}

} // namespace

uint32_t SEncoderSetup::GetMacroblockCodeSize() const {
    const uint32_t count = widthInMbs * GetEvenRows();
    return IsAvc()
               ? RoundUpToPage((count + caps.IsVorn6() * kVorn6SpareCodes) * kMacroblockCodeSize)
               : count * kMacroblockCodeSize;
}

uint32_t SEncoderSetup::GetMacroblockDataSize() const {
    const uint32_t fieldVectors =
        IsAvc() ? widthInMbs * GetEvenRows() / 2 * kMacroblockVectorsSize : 0;
    return GetMacroblockCodeSize() + RoundUpToPage(fieldVectors) + fieldVectors;
}

HRESULT MakeEncoderSetup(const CMediaDevice& device, EEncodeCodec codec,
    const SEncodeCreateParameters& parameters, SEncoderSetup& setup) {
    if (!parameters.video)
        return E_INVALIDARG;
    const DXVADDI_VIDEODESC video = *parameters.video;
    const std::optional<EEncodeMode> mode = ChooseMode(device, codec, parameters.functions);
    if (!mode || video.SampleWidth == 0 || video.SampleWidth > kLargestEncodeWidth ||
        video.SampleHeight == 0 || video.SampleHeight > kLargestEncodeHeight)
        return E_INVALIDARG;
    const EEncodeProductClass product = ClassifyProduct(device.GetAdapterInfo());
    if (product == EEncodeProductClass::None)
        return E_FAIL;

    setup = {};
    setup.codec = codec;
    setup.mode = *mode;
    setup.productClass = ChooseKernels(device, setup.IsAvc(), product);
    setup.caps = MediaHw_InitCaps(device.GetAdapterInfo());
    // Generation 6 has no commands that pack MPEG-2.
    if (!setup.IsAvc() && setup.Packs() && setup.caps.IsVorn6())
        return E_INVALIDARG;

    setup.width = video.SampleWidth;
    setup.height = video.SampleHeight;
    setup.widthInMbs = CountMacroblocks(setup.width);
    setup.heightInMbs = CountMacroblocks(setup.height);
    const uint32_t parts = video.Reserved & parameters.kPartCountMask;
    setup.comesInParts = video.Reserved & parameters.kComesInParts &&
                         parameters.functions == parameters.kSearches && parts >= 1 &&
                         parts <= setup.heightInMbs;
    setup.partCount = setup.comesInParts ? parts : 1;
    ReadSettings(device, setup);
    return S_OK;
}

} // namespace Media
