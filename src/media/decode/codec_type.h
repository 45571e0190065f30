// What a decoder decodes, and how much of the work the application leaves to it.
#pragma once

#include <cstdint>

namespace Media {

enum class ECodecType : uint32_t {
    Mpeg2MoComp,
    Mpeg2Idct,
    Mpeg2Vld,
    Vc1MoComp,
    Vc1Idct,
    Vc1Vld,
    AvcMoComp,
    AvcIdct,
    AvcVld,
    AvcStereoVld,
    AvcMultiviewVld,
};

enum class ECodecStandard : uint32_t { Mpeg2 = 1, Vc1 = 2, Avc = 4 };
enum class EDecodeLevel : uint32_t { MotionCompensation = 1, InverseTransform, Bitstream };

constexpr ECodecStandard GetStandard(ECodecType type) {
    if (type < ECodecType::Vc1MoComp)
        return ECodecStandard::Mpeg2;
    return type < ECodecType::AvcMoComp ? ECodecStandard::Vc1 : ECodecStandard::Avc;
}

constexpr bool CodecHal_IsAvcVld(ECodecType type) {
    return type >= ECodecType::AvcVld;
}

constexpr EDecodeLevel GetLevel(ECodecType type) {
    return CodecHal_IsAvcVld(type) ? EDecodeLevel::Bitstream : EDecodeLevel{uint32_t(type) % 3 + 1};
}

} // namespace Media
