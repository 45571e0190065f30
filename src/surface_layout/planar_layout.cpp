#include "surface_layout/planar_layout.h"

#include <algorithm>

#include "surface_layout/arithmetic.h"
#include "surface_layout/mip_level.h"
#include "surface_layout/platform_context.h"

namespace {

// Where chroma lies; the first chroma plane always begins right below luma.
enum class EChroma : uint8_t {
    Stacked,         // two planes of half the height, below each other
    SideBySide,      // two planes of half the height, beside each other
    Dense,           // two planes of smaller pitch, the second right behind the first
    Full,            // two planes as high as luma
    Interleaved,     // one plane of half the height
    InterleavedFull, // one plane as high as luma
};

struct SPlanarFormat {
    EChroma chroma;
    uint8_t firstPlane; // 2 or 3; of the interleaved formats both are the same
    // By how much the chroma pitch is smaller than that of luma. A surface where it is smaller is
    // always linear.
    uint8_t pitchDivisor;
};

constexpr SPlanarFormat kPlanarFormats[] = {
    {EChroma::Stacked, 3, 1},         // IMC1
    {EChroma::SideBySide, 3, 1},      // IMC2
    {EChroma::Stacked, 2, 1},         // IMC3
    {EChroma::SideBySide, 2, 1},      // IMC4
    {EChroma::Dense, 2, 2},           // I420
    {EChroma::Dense, 2, 2},           // IYUV
    {EChroma::Dense, 3, 2},           // YV12
    {EChroma::Dense, 3, 4},           // YVU9
    {EChroma::Full, 2, 1},            // 411P
    {EChroma::Stacked, 2, 1},         // 28, which has no name
    {EChroma::Full, 2, 1},            // 422H
    {EChroma::Stacked, 2, 1},         // 422V
    {EChroma::Full, 2, 1},            // 444P
    {EChroma::InterleavedFull, 2, 2}, // NV11
    {EChroma::Interleaved, 2, 1},     // NV12
    {EChroma::InterleavedFull, 2, 1}, // P208
};
static_assert(std::size(kPlanarFormats) == SarqFormat::kP208 - SarqFormat::kImc1 + 1);

const SPlanarFormat& GetPlanarFormat(uint32_t format) {
    return kPlanarFormats[format - SarqFormat::kImc1];
}

// Both dimensions of a dense chroma plane are smaller by the divisor.
uint64_t GetDensePlaneSize(uint64_t pitch, uint64_t height, uint32_t divisor) {
    return Sarq::RoundUp(pitch, divisor) * Sarq::RoundUp(height, divisor) / (divisor * divisor);
}

uint64_t CountRows(const SarqTexInfo& tex, uint64_t rowBytes, const SPlanarFormat& format) {
    const uint64_t height = tex.baseHeight;
    switch (format.chroma) {
    case EChroma::Stacked:
        return height + 2 * Sarq::HalfRoundedUp(height);
    case EChroma::SideBySide:
    case EChroma::Interleaved:
        return height + Sarq::HalfRoundedUp(height);
    case EChroma::Dense:
        return height + Sarq::DivideRoundedUp(
                            2 * GetDensePlaneSize(rowBytes, height, format.pitchDivisor), rowBytes);
    case EChroma::Full:
        return 3 * height;
    case EChroma::InterleavedFull:
        return 2 * height;
    }
    return 0;
}

void ChooseTiling(SarqTexInfo& tex, const SPlanarFormat& format) {
    const uint64_t chromaHeight = Sarq::HalfRoundedUp(tex.baseHeight);
    const bool mayTile = format.pitchDivisor == 1 && tex.baseHeight % 2 == 0 &&
                         (format.chroma != EChroma::Stacked || chromaHeight % 2 == 0);
    if (!mayTile)
        tex.flags.placement &= ~SarqPlacement::kTilings;
    tex.flags.placement |= SarqPlacement::kLinear;
}

void SarqFillPlanarOffsetAddress(SarqTexInfo& tex, const SPlanarFormat& format) {
    const uint32_t height = tex.baseHeight;
    const uint32_t pitch = tex.renderPitch;
    uint64_t column = 0;
    uint64_t row = height;
    switch (format.chroma) {
    case EChroma::Stacked:
        row += Sarq::HalfRoundedUp(height);
        break;
    case EChroma::SideBySide:
        column = pitch / 2;
        break;
    case EChroma::Dense: {
        const uint64_t planeSize = GetDensePlaneSize(pitch, height, format.pitchDivisor);
        column = planeSize % pitch;
        row += planeSize / pitch;
        break;
    }
    case EChroma::Full:
        row += height;
        break;
    case EChroma::Interleaved:
    case EChroma::InterleavedFull:
        break;
    }
    auto& planes = tex.offsets.planes;
    const uint32_t secondPlane = 5 - format.firstPlane;
    planes.columns[1] = planes.rows[1] = 0;
    planes.columns[format.firstPlane] = 0;
    planes.rows[format.firstPlane] = height;
    planes.columns[secondPlane] = static_cast<uint32_t>(column);
    planes.rows[secondPlane] = static_cast<uint32_t>(row);
}

// Both fields of a picture: luma of each, then chroma of each. Answers the number of rows.
uint64_t PlaceSeparateFields(SarqTexInfo& tex) {
    const uint64_t alignment = tex.verticalAlignment;
    const uint64_t height = tex.baseHeight;
    const bool baseLevelOnly = SarqGetGlobalContext().Generation() >= Dovr3D::kGeneration7;
    // The GPU sees the two fields as an array of two elements, and computes their distance as for
    // any other array.
    const auto getDistance = [&](uint64_t rows, uint64_t halfRows) {
        if (baseLevelOnly)
            return std::max(alignment, rows);
        return Sarq::RoundUp(std::max(rows, alignment), alignment) +
               Sarq::RoundUp(std::max(halfRows, alignment), alignment) + 11 * alignment;
    };
    const uint64_t luma = getDistance(height, height / 2);
    const uint64_t chroma = getDistance((height + 1) / 2, (height + 1) / 4);

    tex.arraySize = 2;
    tex.arraySpacingSingleLod = baseLevelOnly;
    auto& planes = tex.offsets.planes;
    planes = {};
    planes.rows[1] = static_cast<uint32_t>(luma);
    planes.rows[2] = static_cast<uint32_t>(2 * luma);
    planes.rows[3] = static_cast<uint32_t>(2 * luma + chroma);
    return 2 * (luma + chroma);
}

void RaisePitchLimits(SarqRestrictions& restrictions, uint32_t divisor) {
    constexpr uint32_t kLeast = 64;
    for (uint32_t SarqRestrictions::*limit :
        {&SarqRestrictions::pitchAlignment, &SarqRestrictions::renderPitchAlignment,
            &SarqRestrictions::lockPitchAlignment, &SarqRestrictions::minimumPitch})
        restrictions.*limit = std::max(restrictions.*limit, kLeast) * divisor;
}

SarqStatus PlaceArray(SarqTexInfo& tex) {
    tex.offsets.planes.arraySpacing = tex.renderSize;
    const uint64_t size = uint64_t{tex.arraySize} * tex.renderSize;
    if (size > Sarq::kLargestSurface)
        return SarqStatus::TooLarge;
    tex.lockSize = tex.renderSize = tex.allocationSize = static_cast<uint32_t>(size);
    return SarqStatus::Success;
}

} // namespace

SarqStatus SarqTexFillPlanar(SarqTexInfo& tex, SarqRestrictions& restrictions) {
    const SPlanarFormat& format = GetPlanarFormat(tex.format);
    const bool separateFields = SarqHasSeparateFields(tex);
    const uint64_t rowBytes = Sarq::GetRowBytes(tex, tex.baseWidth);
    uint64_t rows;
    if (separateFields) {
        tex.flags.placement |= SarqPlacement::kLinear;
        rows = PlaceSeparateFields(tex);
    } else {
        ChooseTiling(tex, format);
        rows = CountRows(tex, rowBytes, format);
    }
    SarqSetTilingInfo(tex);
    if (!tex.tile.size)
        RaisePitchLimits(restrictions, format.pitchDivisor);

    const SarqStatus status =
        SarqTexFillPitchAndSize(tex, rowBytes, Sarq::RoundUp(rows, 2), restrictions);
    if (status != SarqStatus::Success || separateFields)
        return status;
    SarqFillPlanarOffsetAddress(tex, format);
    return tex.arraySize >= 2 ? PlaceArray(tex) : status;
}

uint32_t SarqGetChromaPitchDivisor(uint32_t format) {
    return GetPlanarFormat(format).pitchDivisor;
}
