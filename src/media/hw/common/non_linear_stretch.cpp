#include "media/hw/common/non_linear_stretch.h"

#include "media/hw/common/block_coverage.h"
#include "media/hw/common/rectangles.h"
#include "media/hw/common/saturate.h"

namespace Media {

namespace {

bool HasAspect(const RECT& rect, float least, float most) {
    const float aspect = IsEmpty(rect) ? 0 : float(GetWidth(rect)) / GetHeight(rect);
    return aspect >= least && aspect <= most;
}

int32_t RoundUpToBlock(int64_t pixels) {
    constexpr int64_t kWidest = 0xFFF0; // positions have 16 bits
    return (std::clamp<int64_t>(pixels, 0, kWidest) + kBlockSize - 1) & -kBlockSize;
}

// The centre leaves whole blocks on both sides, and has at least one itself.
int32_t GetCentreWidth(int32_t width, float wanted) {
    int32_t centre = std::min(RoundUpToBlock(SaturateTo<int32_t>(wanted)), width - kBlockSize);
    if ((width - centre) % (2 * kBlockSize))
        centre -= kBlockSize;
    return centre > 0 ? centre : 2 * kBlockSize - width % (2 * kBlockSize);
}

} // namespace

bool IsWorthStretching(const RECT& source, const RECT& destination) {
    return HasAspect(source, 1.2012012f, 1.5037594f) && HasAspect(destination, 1.6f, 2.0f);
}

SNonLinearStretch MediaHw_SetupNonLinearScaling(
    const RECT& source, const RECT& destination, const SStretchOptions& options) {
    const int64_t sourceWidth = GetWidth(source);
    const float sourceHeight = GetHeight(source);
    const float height = GetHeight(destination);
    const float crop = ClampFloat(options.nonLinearCrop, 0, 1);
    const float ratio = GetWidth(destination) * sourceHeight *
                        ClampFloat(options.linearRegion, 0, 1) / (height * sourceWidth);
    const int32_t width = RoundUpToBlock(GetWidth(destination));
    const int32_t centre = GetCentreWidth(width, height / sourceHeight * sourceWidth * ratio);

    SNonLinearStretch stretch;
    stretch.horizontalTrim = (1 - ratio) * sourceWidth * crop;
    stretch.verticalTrim = sourceHeight * ClampFloat(options.verticalCrop, 0, 0.9999f);
    stretch.centreBegin = (width - centre) / 2;
    stretch.centreEnd = stretch.centreBegin + centre;
    if (stretch.centreBegin == 0) {
        stretch.centreStep = stretch.rightStep = 1.0f / centre;
        return stretch;
    }

    const float side = stretch.centreBegin;
    const int64_t sourceCentre = centre * GetHeight(source) / GetHeight(destination);
    const float sourceSide = std::max(
        0.0001f, float(std::max<int64_t>(sourceWidth - sourceCentre, 0) / 2) / sourceWidth);
    const float kept = 1 - std::min(crop, 0.999f);
    const float evenStep = (1 - 2 * sourceSide) / centre;
    const float slope = side * evenStep / (kept * sourceSide);
    const float bend =
        evenStep > sourceSide / side ? ClampFloat(slope - 1, 0, 1) : -ClampFloat(1 - slope, 0, 1);
    // Where a column of the left side lies in the source; the right side mirrors it.
    const auto position = [&](float x) {
        const float u = x / side;
        return (kept * bend * u * u + (1 - bend) * kept * u + crop) * sourceSide;
    };
    stretch.growth =
        (position(2 * kBlockSize) - 2 * position(kBlockSize) + position(0)) / kBlockSize;
    stretch.leftStep = (position(kBlockSize) - position(0)) / kBlockSize;
    stretch.centreStep = (1 - 2 * position(side)) / centre;
    stretch.rightStep = (position(side) - position(side - kBlockSize)) / kBlockSize;
    return stretch;
}

float SNonLinearStretch::GetStep(int32_t x) const {
    if (x < centreBegin)
        return std::max(x / kBlockSize * growth + leftStep, 0.0f);
    if (x >= centreEnd)
        return std::max(rightStep - (x - centreEnd) / kBlockSize * growth, 0.0f);
    return std::max(centreStep, 0.0f);
}

} // namespace Media
