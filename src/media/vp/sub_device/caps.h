// What the two kinds of processor in the sub-device can do, on each generation.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "media/vp/layer_builder.h"
#include "media/vp/sub_device/requests.h"

namespace Media {

class CMediaDevice;

struct VpStreamCaps {
    // Bits of `deinterlace`, `alpha` and `colour`.
    static constexpr uint32_t kFields = 1, kAdvancedDeinterlace = 2;
    static constexpr uint32_t kPixelAlpha = 1, kAlternateAlpha = 2;
    static constexpr uint32_t kLumaKey = 1, kExtendedGamut = 2;

    SStreamFeatures GetFeatures() const {
        return {bool(alpha & kPixelAlpha), bool(planarAlpha & 1), bool(colour & kLumaKey)};
    }

    EStreamKind kind;
    uint32_t deinterlace = 0;
    uint32_t alpha = 0;
    uint32_t planarAlpha = 0;
    uint32_t colour = 0;
    uint32_t largestWidth = 0;
    uint32_t largestHeight = 0;
    uint32_t further[2] = {};
};

// The record as the client gets it.
struct VpSourceCaps {
    uint32_t unused = 0;
    uint32_t mostSubStreams = 0;
    VpStreamCaps video{EStreamKind::Video};
    VpStreamCaps secondVideo{EStreamKind::SecondVideo};
    VpStreamCaps subStream{EStreamKind::SubStream};
    VpStreamCaps graphics{EStreamKind::Graphics};
    uint32_t largestWidth = 0;
    uint32_t largestHeight = 0;
};
static_assert(sizeof(VpSourceCaps) == sizeof(VpQueryRecord::payload));

struct VpCaps {
    using Formats = std::span<const D3DDDIFORMAT>;
    static constexpr uint32_t kListCount = 6;

    // `kind` must be one that there is.
    const VpStreamCaps& GetStream(EStreamKind kind) const;
    Formats GetFormats(EStreamKind kind) const;
    bool Accepts(EStreamKind kind, D3DDDIFORMAT format) const;
    // The lists in the order in which the client asks for them.
    std::array<Formats, kListCount> GetLists() const {
        return {videoFormats, videoFormats, subStreamFormats, subStreamFormats, targetFormats,
            backgroundFormats};
    }

    VpSourceCaps sources;
    std::array<uint32_t, 2> features{};
    VpStreamCaps background{EStreamKind::Background};
    VpStreamCaps target{EStreamKind::Target};
    Formats videoFormats, subStreamFormats, targetFormats, backgroundFormats;
    // whether the display is told when the target's matrix changes
    bool announcesMatrix = false;
};

// Answers nothing where the adapter has no such processor.
std::optional<VpCaps> VpGetCaps(const CMediaDevice& device, VpCreateDesc::EKind kind);

} // namespace Media
