// The decoders that the driver knows, and those that an adapter offers.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "media/decode/codec_type.h"
#include "platform/d3dddi_types.h"

enum class EAdapterFlag : uint32_t;
struct SAdapterInfo;

namespace Media {

// The buffers that a mode takes. The first two stand for parameters, macroblocks and residuals.
namespace DecodeBuffers {
inline constexpr uint32_t kMpeg = 1 << 0;
inline constexpr uint32_t kAvc = 1 << 1;
inline constexpr uint32_t kDeblocking = 1 << 2;
inline constexpr uint32_t kSlices = 1 << 3;
inline constexpr uint32_t kBitstream = 1 << 4;
inline constexpr uint32_t kMatrices = 1 << 5;
inline constexpr uint32_t kVc1Extension = 1 << 6;
inline constexpr uint32_t kBitplanes = 1 << 7;
inline constexpr uint32_t kVectors = 1 << 8;
inline constexpr uint32_t kFilmGrain = 1 << 9;
inline constexpr uint32_t kMultiview = 1 << 10;
} // namespace DecodeBuffers

struct SDecodeMode {
    // Whether the adapter has it. The registry has no say in this.
    bool IsSupported(const SAdapterInfo& adapter) const;
    // None where the adapter lacks it.
    uint32_t GetBuffers(const SAdapterInfo& adapter) const;

    const GUID& guid;
    ECodecType type;
    std::optional<EAdapterFlag> feature;
    uint32_t buffers;
};

// Null for a GUID that is none of MPEG-2, VC-1 and AVC.
const SDecodeMode* FindDecodeMode(const GUID& guid);

struct SPictureSize {
    uint32_t width;
    uint32_t height;
};
SPictureSize GetLargestPicture(uint32_t generation, ECodecStandard standard);

struct SDecodeGuids {
    std::array<GUID, 25> guids{};
    uint32_t count = 0;
    // What an application is told to make room for. It may be more: the rest are null.
    uint32_t announcedCount = 0;
    // Whether short AVC slices are offered; no answer where the registry has turned AVC bitstreams
    // off.
    std::optional<bool> offersShortSlices;
};

// As adapter and registry allow. The last is always that of the list of largest pictures.
SDecodeGuids CodecHal_GetDecodeGuids(const SAdapterInfo& adapter);
D3DDDIFORMAT CodecHal_GetDecodeRtFormat(ECodecStandard standard, const SAdapterInfo& adapter);

} // namespace Media
