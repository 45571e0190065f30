#include "media/vp/sub_device/caps.h"

#include <algorithm>

#include "media/os/media_device.h"
#include "media/vp/context_renderer.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using namespace Dovr3D;
using enum EStreamKind;
using Formats = VpCaps::Formats;

constexpr D3DDDIFORMAT kArgb = D3DDDIFMT_A8R8G8B8, kXrgb = D3DDDIFMT_X8R8G8B8;
constexpr D3DDDIFORMAT kYuy2 = FourCc("YUY2"), kNv12 = FourCc("NV12");
constexpr D3DDDIFORMAT kAi44 = FourCc("AI44"), kIa44 = FourCc("IA44");

constexpr D3DDDIFORMAT kVideoFormats[] = {kYuy2, kNv12, kArgb, kXrgb};
constexpr D3DDDIFORMAT kSubStreamFormats[] = {
    kAi44, kIa44, D3DDDIFMT_P8, FourCc("AYUV"), kArgb, kXrgb};
constexpr D3DDDIFORMAT kVorn5SubStreamFormats[] = {kAi44, kIa44, D3DDDIFMT_P8, kArgb, kXrgb};
constexpr D3DDDIFORMAT kTargetFormats[] = {kArgb, kXrgb, kYuy2};
constexpr D3DDDIFORMAT kRgbFormats[] = {kArgb, kXrgb};

// The variant of generation 6 knows the first six video formats and the first target format.
// Without a hardware context no kernel makes YUV of RGB, or reads the formats behind IMC3.
constexpr D3DDDIFORMAT kVariantFormats[] = {kArgb, kXrgb, kYuy2, kNv12, FourCc("I420"),
    FourCc("YV12"), FourCc("IMC3"), FourCc("400P"), FourCc("411P"), FourCc("422H"), FourCc("422V"),
    FourCc("444P")};
constexpr D3DDDIFORMAT kVariantTargetFormats[] = {kNv12, kXrgb};
constexpr D3DDDIFORMAT kVariantSubStreamFormats[] = {kAi44, kIa44};

VpCaps MakeCompositingCaps(const CMediaDevice& device, uint32_t width, uint32_t height) {
    const bool isVorn5 = device.GetGeneration() == kGeneration5;
    const uint32_t gamut =
        !isVorn5 && device.IsSet(EAdapterFlag::XvyccOutput) ? VpStreamCaps::kExtendedGamut : 0;
    return {.sources = {0, 2, {Video, 7, 0, 0, gamut, width, height, {1, 0}},
                {SecondVideo, 1, 3, 1, 1, width, height}, {SubStream, 0, 3, 1, 0, width, height},
                {Graphics, 0, 3, 1, 0, width, height}, width, height},
        .features = {8, 1},
        .background = {Background, 0, 0, 0, 0, width, height},
        .target = {Target, 0, 0, 0, 0, width, height},
        .videoFormats = kVideoFormats,
        .subStreamFormats = isVorn5 ? Formats(kVorn5SubStreamFormats) : kSubStreamFormats,
        .targetFormats = isVorn5 ? Formats(kRgbFormats) : kTargetFormats,
        .backgroundFormats = kRgbFormats,
        .announcesMatrix = !isVorn5};
}

// The variant of generation 5.75 only copies.
VpCaps MakeVariantCaps(const CMediaDevice& device, uint32_t width, uint32_t height) {
    constexpr uint32_t kRgbCount = 2, kPassCount = 7;
    const uint32_t generation = device.GetGeneration();
    VpCaps caps;
    caps.sources.video = {Video, 0x201, 0, 0, 0, width, height};
    caps.sources.largestWidth = width;
    caps.sources.largestHeight = height;
    caps.features = {8, 0x103};
    caps.target = {Target, 0, 0, 0, 0, width, height};
    caps.videoFormats = caps.targetFormats = Formats(kVariantTargetFormats).first(1);
    if (generation == kGeneration5_75)
        return caps;

    caps.sources.mostSubStreams = 1;
    caps.sources.video = {Video, 0x31F, 0, 0, 0, width, height, {1, 0}};
    caps.sources.subStream = {SubStream, 0, 1, 0, 0, width, height};
    caps.features = {8, 0xFF03};
    caps.subStreamFormats = kVariantSubStreamFormats;
    caps.videoFormats = Formats(kVariantFormats).first(6);
    if (generation != kGeneration6) {
        caps.videoFormats = kVariantFormats;
        caps.targetFormats = kVariantTargetFormats;
    }
    if (!CContextRenderer::IsWanted(device.GetAdapterInfo())) {
        const uint32_t end = std::min<uint32_t>(caps.videoFormats.size(), kPassCount);
        caps.videoFormats = caps.videoFormats.first(end).subspan(kRgbCount);
    }
    return caps;
}

} // namespace

const VpStreamCaps& VpCaps::GetStream(EStreamKind kind) const {
    const VpStreamCaps* streams[] = {&background, &sources.video, &sources.secondVideo,
        &sources.subStream, &sources.graphics, &target};
    return *streams[int32_t(kind) + 1];
}

Formats VpCaps::GetFormats(EStreamKind kind) const {
    return kind == Background ? backgroundFormats : GetLists()[int32_t(kind)];
}

bool VpCaps::Accepts(EStreamKind kind, D3DDDIFORMAT format) const {
    return std::ranges::count(GetFormats(kind), format);
}

std::optional<VpCaps> VpGetCaps(const CMediaDevice& device, VpCreateDesc::EKind kind) {
    const uint32_t generation = device.GetGeneration();
    if (generation < kGeneration5 || generation > kGeneration7_5)
        return std::nullopt;
    const uint32_t width = generation >= kGeneration7 ? 4096 : 1920;
    const uint32_t height = generation >= kGeneration7 ? 4096 : 1200;
    if (kind == VpCreateDesc::EKind::Compositing)
        return MakeCompositingCaps(device, width, height);
    const bool hasVariant =
        (generation >= kGeneration5_75 && device.IsSet(EAdapterFlag::FastCopy)) ||
        (generation >= kGeneration6 && device.IsSet(EAdapterFlag::PreProcessing));
    if (kind != VpCreateDesc::EKind::PreProcessing || !hasVariant)
        return std::nullopt;
    return MakeVariantCaps(device, width, height);
}

} // namespace Media
