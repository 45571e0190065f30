#include "media/vp/composition/feature_selection.h"

#include <algorithm>

#include "media/hw/common/large_frame.h"
#include "media/hw/common/rectangles.h"
#include "media/hw/common/saturate.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum VpSurface::EFlag;

constexpr uint32_t kDeinterlace = kAdvancedDeinterlace;
constexpr uint32_t kOneField = kDeinterlace | kSingleField;
constexpr uint32_t kFilters = kDenoise | kFilmMode;
constexpr uint32_t kTwoSpeedProduct = 9;

// Which filters generation 5 can afford for a large frame: with up to two layers, with three and
// with four.
struct SBudget {
    uint32_t flags[3];
};
struct SBudgets {
    SBudget plain;
    SBudget besideDecoder; // for video of one of the two kinds that are costly to decode
};
constexpr SBudgets kSlowBudgets = {
    {{kOneField | kFilters | kPreviousField, kOneField, kOneField}}, {{kOneField, kOneField, 0}}};
constexpr SBudgets kFastBudgets = {{{kOneField | kFilters | kPreviousField,
                                       kOneField | kPreviousField, kOneField | kPreviousField}},
    {{kOneField | kFilters, kOneField, kOneField}}};
constexpr SBudgets kBothFieldsBudgets = {
    {{kDeinterlace | kFilters | kPreviousField, 0, 0}}, {{kDeinterlace, 0, 0}}};

uint32_t GetBudget(const CMediaDevice& device, bool showsBothFields, VpBltParams& blt) {
    const auto layerCount = std::ranges::count_if(blt.layers, [](const auto& layer) {
        return layer && layer->layerNumber >= kVideoRole && layer->layerNumber < kGraphicsRole;
    });
    const VpSurface* second = blt.Find(kSecondVideoRole);
    if (layerCount > 4 || (second && second->decodeKind))
        return 0;
    const bool isFast =
        device.GetAdapterInfo().GetProductCode() == kTwoSpeedProduct && HasFastMemory(device);
    const SBudgets& budgets = showsBothFields ? kBothFieldsBudgets
                              : isFast        ? kFastBudgets
                                              : kSlowBudgets;
    const uint32_t decodeKind = blt.Find(kVideoRole)->decodeKind;
    return (decodeKind == 1 || decodeKind == 3 ? budgets.besideDecoder : budgets.plain)
        .flags[std::max<ptrdiff_t>(layerCount - 2, 0)];
}

uint32_t SelectForVorn5(
    VpProcessorState& state, SFeatureModes modes, bool showsBothFields, VpBltParams& blt) {
    const CMediaDevice& device = state.device;
    const MediaSettings& settings = state.settings.Get();
    const VpSurface& video = *blt.Find(kVideoRole);
    if (!blt.previous || !video.Has(kInterleavedFields))
        return 0;
    blt.used.deinterlaceMode = state.report.deinterlaceLevel;

    uint32_t flags =
        kDeinterlace | kFilters | (showsBothFields ? 0 : kSingleField | kPreviousField);
    if (!(modes.adiMode & modes.kIgnoresCost) && IsLargeFrame(video.width, video.height))
        flags = GetBudget(device, showsBothFields, blt);
    if (modes.fastCompositingMode & modes.kKeepsDenoise)
        flags |= kDenoise;
    if (modes.fastCompositingMode & modes.kKeepsFilmMode)
        flags |= kFilmMode;

    const bool isSlowModel =
        device.GetAdapterInfo().GetProductCode() == kTwoSpeedProduct && !HasFastMemory(device);
    if (isSlowModel || !device.IsSet(EAdapterFlag::PreviousFieldDeinterlace))
        flags &= ~kPreviousField;
    if (flags & kPreviousField)
        flags |= kSingleField;
    if (!settings.NoiseReductionEnabledAlways)
        flags &= ~kDenoise;
    if (!settings.EnableFMD)
        flags &= ~kFilmMode;
    if (state.report.deinterlaceLevel != EDeinterlaceMode::Advanced)
        flags &= ~kDeinterlace;
    if (!(flags & kDeinterlace))
        blt.previous.reset();
    return flags;
}

} // namespace

void VpSelectFeatures(
    VpProcessorState& state, SFeatureModes modes, bool showsBothFields, VpBltParams& blt) {
    const CMediaDevice& device = state.device;
    const MediaSettings& settings = state.settings.Get();
    blt.used = {EDeinterlaceMode::None, state.report.allowsAdvancedScaling};
    VpSurface* video = blt.Find(kVideoRole);
    if (!video)
        return;
    const auto add = [video](
                         uint32_t flags, bool isWanted) { video->flags |= isWanted ? flags : 0; };
    if (device.GetGeneration() == Dovr3D::kGeneration5)
        return add(SelectForVorn5(state, modes, showsBothFields, blt), true);

    if (video->Has(kInterleavedFields))
        blt.used.deinterlaceMode = state.report.GetReferenceLevel();
    if (blt.used.deinterlaceMode == EDeinterlaceMode::Advanced) {
        add(showsBothFields ? kDeinterlace : kOneField, true);
        add(kFilmMode, device.IsSet(EAdapterFlag::FilmModeDetection) && settings.EnableFMD);
    }
    add(kDenoise,
        device.IsSet(EAdapterFlag::SamplerDenoise) && settings.NoiseReductionEnabledAlways);
    if (device.GetGeneration() == Dovr3D::kGeneration5_75)
        return;
    add(kSkinTones, settings.EnableSTE);
    add(kAdaptiveContrast, settings.EnableACE);
    add(kColourControl, settings.EnableTCC);
}

void VpDecideAvsScaling(VpProcessorState& state, VpSurface& video, bool& usesAdvancedScaling) {
    using enum EAdapterFlag;
    constexpr int64_t kStrongestReduction = 16;
    constexpr uint16_t kSharpest = 63;
    const CMediaDevice& device = state.device;
    const bool hasMediaForm = video.format == EMediaFormat::NV12 ||
                              video.format == EMediaFormat::YUY2 || IsRgb32(video.format);
    usesAdvancedScaling &=
        device.IsSet(AdaptiveScaler) && device.GetGeneration() != Dovr3D::kGeneration5 &&
        hasMediaForm && !video.yPlane.IsInsideTile() && !video.Has(kFieldLayout) &&
        !(video.Has(kLumaKey) && device.IsSet(NoScalerWithLumaKey)) &&
        GetHeight(video.destinationRect) * kStrongestReduction > GetHeight(video.sourceRect);
    if (!usesAdvancedScaling)
        return;
    video.flags |= kAdaptiveScaling;

    const MediaSettings& settings = state.settings.Get();
    if (settings.SharpnessEnabledAlways == 1 && settings.SharpnessFactor > 0) {
        video.flags |= kSharpness;
        video.sharpness = SaturateTo<uint16_t>(settings.SharpnessFactor);
    }
    video.sharpness = std::min(video.sharpness, kSharpest);
    if (IsRgb(video.format) || !device.IsSet(ScalerSharpness) ||
        (IsLargeFrame(video.width, video.height) && !device.IsSet(LargeFrameSharpness)))
        video.flags &= ~kSharpness;
}

bool HasFastMemory(const CMediaDevice& device) {
    constexpr uint32_t kFastClock = 800;
    return device.GetAdapterInfo().mediaWords[0] >= kFastClock;
}

} // namespace Media
