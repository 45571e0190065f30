// The decoders that the driver knows, what each is, and those that an adapter offers.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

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

// The tags of batches carry these values.
enum class ECodecType : uint32_t {
    Mpeg2MoComp = 0,
    Mpeg2Idct = 1,
    Mpeg2Vld = 2,
    Vc1MoComp = 3,
    Vc1Idct = 4,
    Vc1Vld = 5,
    AvcMoComp = 6,
    AvcIdct = 7,
    AvcVld = 8,
    AvcStereoVld = 9,
    AvcMultiviewVld = 10,
};
enum class ECodecStandard : uint32_t { Mpeg2 = 1, Vc1 = 2, Avc = 4 };
// How much of the work the application leaves to the decoder.
enum class EDecodeLevel : uint32_t { MotionCompensation = 1, InverseTransform, Bitstream };
// The families by which the kernel-mode driver is told of a decoder.
enum class EDecoderFamily : uint32_t { None, Mpeg2, Vc1, Avc, AvcStereo, AvcMultiview };

// What the modes of a type have in common.
struct SCodec {
    bool CodecHal_IsAvcVld() const {
        return standard == ECodecStandard::Avc && level == EDecodeLevel::Bitstream;
    }
    bool TransformsVc1() const {
        return standard == ECodecStandard::Vc1 && level != EDecodeLevel::MotionCompensation;
    }
    bool HasSeveralViews() const {
        return family == EDecoderFamily::AvcStereo || family == EDecoderFamily::AvcMultiview;
    }

    ECodecType type;
    ECodecStandard standard;
    EDecodeLevel level;
    EDecoderFamily family;
    // The runtime's record of a configuration, from ConfigBitstreamRaw to Config4GroupedCoefs.
    std::array<uint8_t, 12> configuration;
};

struct SDecodeMode : SCodec {
    // Whether this is one of the two AVC modes that applications of all makers know.
    bool IsPublicAvc() const;
    // Whether the adapter has the mode. The registry has no say in this.
    bool IsSupported(const SAdapterInfo& adapter) const;
    // No buffers where the adapter lacks the mode.
    uint32_t GetBuffers(const SAdapterInfo& adapter) const;

    const GUID& guid;
    std::optional<EAdapterFlag> feature;
    uint32_t buffers;
};

// Null for a GUID that is none of MPEG-2, VC-1 and AVC.
const SDecodeMode* FindDecodeMode(const GUID& guid);

// Whether the adapter decodes into NV12 surfaces.
bool CanDecodeToNv12(ECodecStandard standard, const SAdapterInfo& adapter);

struct SPictureSize {
    uint32_t width;
    uint32_t height;
};
SPictureSize GetLargestPicture(uint32_t generation, ECodecStandard standard);

struct SDecodeGuids {
    std::array<GUID, 25> guids{};
    uint32_t count = 0;
    // How many GUIDs an application is told to make room for. There may be more than `count`: the
    // rest are null.
    uint32_t announcedCount = 0;
    // Whether short AVC slices are offered; no answer where the registry has turned AVC bitstreams
    // off.
    std::optional<bool> offersShortSlices;
};

// The GUIDs that adapter and registry allow. The last is always that of the list of largest
// pictures.
SDecodeGuids CodecHal_GetDecodeGuids(const SAdapterInfo& adapter);
D3DDDIFORMAT CodecHal_GetDecodeRtFormat(ECodecStandard standard, const SAdapterInfo& adapter);

} // namespace Media
