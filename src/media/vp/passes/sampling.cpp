#include "media/vp/passes/sampling.h"

namespace Media {

namespace {

using namespace RenderFlag;

// Keeps a whole position from being rounded into the pixel before.
constexpr float kNudge = 1.0f / 64;

// The rows of a field lie a quarter of their distance beside those of a frame of that height.
float GetFieldOffset(const VpPassParams& pass) {
    return !pass.Has(kOneField) ? 0 : pass.field.isBottomField ? -0.25f : 0.25f;
}

bool ReadsHalfTheRows(const VpPassParams& pass) {
    return pass.Has(kOneField) ? pass.field.hasBothFields : pass.Has(kBothFields);
}

SExtent GetSourceSize(const VpPassParams& pass) {
    const SExtent unit = VpGetChromaSubsampling(pass.source.format);
    const RECT& rect = pass.source.rect;
    const uint32_t rows = ReadsHalfTheRows(pass) ? std::max(rect.bottom / 2, 1) : rect.bottom;
    return {(rect.right + unit.width - 1) & -unit.width, (rows + unit.height - 1) & -unit.height};
}

SSamplingGrid PlaceForSampler(const VpPassParams& pass, const SSampling& sampling, float phase) {
    const RECT& source = pass.source.rect;
    const float centre = pass.Has(kPointSampling | kAdaptiveScaler) ? 0 : 0.5f;
    const float rowScale = ReadsHalfTheRows(pass) ? 0.5f : 1;
    const int64_t frameRows = GetHeight(pass.target.rect);
    const float rows = pass.Has(kBothFields) && !pass.Has(kOneField)
                           ? std::max<int64_t>(frameRows / 2, 1)
                           : frameRows;
    const float width = sampling.sourceSize.width;
    const float height = sampling.sourceSize.height;
    const float trimX = sampling.stretch.horizontalTrim;
    const float trimY = sampling.stretch.verticalTrim;

    SSamplingGrid grid;
    grid.stepX = (GetWidth(source) - trimX) / GetWidth(pass.target.rect) / width;
    grid.stepY = (GetHeight(source) - trimY) * rowScale / rows / height;
    grid.originX = (source.left + trimX * 0.5f + kNudge) / width + (centre - phase) * grid.stepX;
    grid.originY = (source.top * rowScale + GetFieldOffset(pass) + trimY * 0.5f + kNudge) / height +
                   centre * grid.stepY;
    return grid;
}

SSamplingGrid PlaceInPixels(const VpPassParams& pass, float phase) {
    const RECT& source = pass.source.rect;
    const float rowScale = ReadsHalfTheRows(pass) ? 0.5f : 1;
    SSamplingGrid grid;
    grid.stepX = float(GetWidth(source)) / GetWidth(pass.target.rect);
    grid.stepY = GetHeight(source) * rowScale / GetHeight(pass.target.rect);
    grid.originX = source.left - 0.5f + (0.5f - phase) * grid.stepX;
    grid.originY = source.top * rowScale + GetFieldOffset(pass) + (grid.stepY - 1) * 0.5f;
    return grid;
}

// Answers where the subpicture is sampled for the block in which it begins.
SSamplingGrid PlaceSubpicture(
    const VpPassParams& pass, const VpKernelEntry& kernel, int32_t phase) {
    const VpSubpicture& picture = *pass.subpicture;
    const RECT& destination = picture.destination;
    const RECT& target = pass.target.rect;
    const float centre = pass.IsSubpictureScaled() ? 0.5f : 0;
    const int32_t column = destination.left > target.left
                               ? (phase + destination.left - target.left) % kernel.blockWidth
                               : 0;
    const int32_t row =
        destination.top > target.top ? (destination.top - target.top) % kernel.blockHeight : 0;

    SSamplingGrid grid;
    grid.stepX = float(GetWidth(picture.rect)) / GetWidth(destination) / picture.width;
    grid.stepY = float(GetHeight(picture.rect)) / GetHeight(destination) / picture.height;
    grid.originX = (centre - column) * grid.stepX + (picture.rect.left + kNudge) / picture.width;
    grid.originY = (centre - row) * grid.stepY + (picture.rect.top + kNudge) / picture.height;
    return grid;
}

} // namespace

int32_t GetWriteGrouping(EMediaFormat target) {
    if (IsPlanar(target))
        return target == EMediaFormat::NV11 ? 16 : 8;
    return IsRgb32(target) ? 1 : 2;
}

SSampling VpComputeSampling(
    const VpPassParams& pass, const VpKernelEntry& kernel, bool compensatesPhase) {
    // The enhancement unit takes pairs of pixels, whatever it makes of them.
    const int32_t group = pass.Has(kEnhancementUnit) ? 2 : GetWriteGrouping(pass.target.format);
    SSampling sampling;
    sampling.phase = pass.target.rect.left % group;
    if (pass.Has(kFill))
        return sampling;

    const float phase = compensatesPhase ? sampling.phase : 0;
    sampling.sourceSize = GetSourceSize(pass);
    if (pass.Has(kSampledScaling)) {
        if (pass.stretch)
            sampling.stretch =
                MediaHw_SetupNonLinearScaling(pass.source.rect, pass.target.rect, *pass.stretch);
        sampling.source = PlaceForSampler(pass, sampling, phase);
    } else if (pass.Has(kHighQuality)) {
        sampling.source = PlaceInPixels(pass, phase);
    }
    if (pass.Has(kAnyBlend))
        sampling.subpicture = PlaceSubpicture(pass, kernel, sampling.phase);
    return sampling;
}

} // namespace Media
