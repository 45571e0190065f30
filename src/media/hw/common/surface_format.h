// What follows from a surface's format alone: its family, and how it is cut into the planes that
// kernels read and write.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "media/os/media_format.h"
#include "platform/types.h"

namespace Media {

constexpr bool IsRgb32(EMediaFormat format) {
    using enum EMediaFormat;
    return format == A8R8G8B8 || format == X8R8G8B8 || format == AnyRgb;
}
constexpr bool IsRgb(EMediaFormat format) {
    return IsRgb32(format) || format == EMediaFormat::R5G6B5 || format == EMediaFormat::AnyRgb32;
}
constexpr bool IsPackedYuv(EMediaFormat format) {
    using enum EMediaFormat;
    return format == AnyPackedYuv || (format >= YUY2 && format <= VYUY);
}
constexpr bool HasTwoPlanes(EMediaFormat format) {
    using enum EMediaFormat;
    return format == AnyTwoPlanes || (format >= NV12 && format <= P208);
}
constexpr bool HasThreePlanes(EMediaFormat format) {
    using enum EMediaFormat;
    return format == AnyThreePlanes || (format >= IMC1 && format <= YVU9);
}
// AYUV is sampled like RGB, and doesn't count.
constexpr bool IsYuv(EMediaFormat format) {
    return IsPackedYuv(format) || HasTwoPlanes(format) || HasThreePlanes(format) ||
           format == EMediaFormat::Planar400;
}
constexpr bool Is420(EMediaFormat format) {
    using enum EMediaFormat;
    return format == NV12 || (format >= IMC1 && format <= IMC4) ||
           (format >= I420 && format <= YV12);
}
// Whether the picture must be given more chroma than it has, even in its own size. Between formats
// with equally little chroma it is copied as it is.
constexpr bool WidensChroma(EMediaFormat source, EMediaFormat target) {
    return IsYuv(source) && !(IsPackedYuv(source) && IsPackedYuv(target)) &&
           !(Is420(source) && Is420(target));
}
constexpr bool IsPaletted(EMediaFormat format) {
    return format >= EMediaFormat::AI44 && format <= EMediaFormat::P8;
}

// Moves a source rectangle so that it begins with a sample of chroma.
constexpr void AlignToChroma(RECT& source, EMediaFormat format) {
    const bool sharesColumns = IsPackedYuv(format) || HasTwoPlanes(format);
    const bool sharesRows = HasThreePlanes(format) || format == EMediaFormat::NV12;
    const LONG x = sharesColumns ? source.left & 1 : 0, y = sharesRows ? source.top & 1 : 0;
    source = {source.left - x, source.top - y, source.right - x, source.bottom - y};
}

// Which bytes of a packed pair of pixels have Y, U and V.
struct SPackedOrder {
    uint8_t y = 0;
    uint8_t u = 0;
    uint8_t v = 0;
};

constexpr std::optional<SPackedOrder> MediaHw_GetPlaneOrder(EMediaFormat format) {
    switch (format) {
    case EMediaFormat::YVYU:
        return SPackedOrder{0, 3, 1};
    case EMediaFormat::UYVY:
        return SPackedOrder{1, 0, 2};
    case EMediaFormat::VYUY:
        return SPackedOrder{1, 2, 0};
    default:
        return IsPackedYuv(format) ? std::optional(SPackedOrder{0, 1, 3}) : std::nullopt;
    }
}

// Where Y, U and V lie in a packed pair of pixels, as three bytes; 0 for a format that isn't
// packed.
constexpr uint32_t GetPackedOrderBytes(EMediaFormat format) {
    const SPackedOrder order = MediaHw_GetPlaneOrder(format).value_or(SPackedOrder{});
    return order.y | order.u << 8 | order.v << 16;
}

enum class EPlaneKind : uint8_t { Whole, Luma, FirstChroma, SecondChroma };

struct SPlaneLayout {
    EPlaneKind kind;
    uint8_t widthDivisor;
    uint8_t heightDivisor;
    uint8_t widthAlignment;
    uint8_t heightAlignment;
    uint8_t pixelsInWord;
    // One of V6HDL::HardwareFormat, or a number of the media form's own.
    uint16_t hardwareFormat;

    bool IsChroma() const { return kind >= EPlaneKind::FirstChroma; }
};

struct SPlaneChoice {
    bool isAlphaForced = false; // X8R8G8B8 is written like A8R8G8B8
    bool usesSecondPalette = false;
    bool samplesNv12AsOne = false; // generation 7.5 can
    bool keepsThreePlanes = false; // the media form of 4:2:0 has one plane otherwise
};

// The planes of a format as plain surfaces, and in the media form. Empty for a format that has no
// such form.
std::span<const SPlaneLayout> GetPlainPlanes(
    EMediaFormat format, uint32_t generation, SPlaneChoice choice = {});
std::span<const SPlaneLayout> GetMediaPlanes(
    EMediaFormat format, uint32_t generation, SPlaneChoice choice = {});

} // namespace Media
