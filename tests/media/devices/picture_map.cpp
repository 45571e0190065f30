#include "media/devices/picture_map.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ranges>

#include "media/hw/common/compositing_kernel.h"
#include "media/hw/common/dndi_kernel.h"
#include "media/vp/passes/object_walk.h"
#include "media/vp/passes/surface_binding.h"
#include "support/media/pass_kernels.h"

namespace Media {

namespace {

using SPoint = CPictureMap::SPoint;

enum class ELayer : uint32_t { Video, Subtitle };

struct SSource {
    const sim::SBoundSurface* surface;
    SPoint point;
};

template <class Value>
Value ReadAt(std::span<const uint8_t> bytes, size_t offset) {
    Value value{};
    if (offset < bytes.size())
        std::memcpy(&value, &bytes[offset], std::min(sizeof value, bytes.size() - offset));
    return value;
}

bool IsWritten(const sim::SMediaDispatch& kernel, uint32_t entry) {
    return kernel.surfaces.contains(entry) && kernel.surfaces.at(entry).isWritten;
}

// Positions are fractions of what the state tells, which may be every second row.
SPoint ToPixels(const sim::SBoundSurface& surface, double x, double y) {
    const double centre = surface.isMediaForm ? 0 : 0.5;
    // The sampler clamps.
    const double column = std::clamp(x * surface.width - centre, 0.0, surface.width - 1.0);
    const double row =
        std::isnan(y) ? y : std::clamp(y * surface.height - centre, 0.0, surface.height - 1.0);
    const bool isField = !surface.isMediaForm && surface.words[0] >> 12 & 1,
               isBottomField = surface.words[0] >> 11 & 1;
    return {column, isField ? 2 * row + isBottomField : row};
}

// A compositing kernel has an object for each block, with a mask for each layer.
std::optional<SSource> FindComposed(
    const sim::SMediaDispatch& kernel, ELayer which, const SPoint& pixel) {
    constexpr double kBlock = 16;
    const uint32_t layer = uint32_t(which);
    const auto surface = kernel.surfaces.find(kEntriesOfLayer * layer);
    const auto constants = ReadAt<MediaCompositorConstants>(kernel.constants, 0);
    for (const std::vector<uint32_t>& object : kernel.objects) {
        const auto words = std::span(object).subspan(constants.isStretched ? kLayersInPhase : 0);
        const double column = pixel.x - (words[0] & 0xFFFF), row = pixel.y - (words[0] >> 16);
        if (column < 0 || column >= kBlock || row < 0 || row >= kBlock)
            continue;
        const uint32_t mask = words[1 + layer];
        if (surface == kernel.surfaces.end() ||
            !(mask >> int(column) & mask >> (16 + int(row)) & 1))
            return std::nullopt;
        const float step = std::bit_cast<float>(words[4]);
        const double x = constants.isStretched
                             ? std::bit_cast<float>(object[layer]) +
                                   column * step * constants.horizontalSteps[layer]
                             : constants.horizontalOrigins[layer] +
                                   pixel.x * step * constants.horizontalSteps[layer];
        const double y = constants.isStretched
                             ? NAN
                             : constants.verticalOrigins[layer] +
                                   pixel.y * step * constants.verticalSteps[layer];
        return SSource{&surface->second, ToPixels(surface->second, x, y)};
    }
    return std::nullopt;
}

// The kernels of a pass write whole groups of pixels, so a block begins with its group.
std::optional<SSource> FindInPass(
    const sim::SMediaDispatch& kernel, ELayer which, const SPoint& pixel) {
    constexpr int32_t kWidth = 16, kHeight = 8;
    constexpr size_t kStepY = 0x18, kPictureStepX = 0x44, kPictureStepY = 0x48, kOffset = 0x54;
    const bool isSubtitle = which == ELayer::Subtitle;
    const auto surface = kernel.surfaces.find(isSubtitle ? kSubpictureEntry : kSourceEntry);
    if (surface == kernel.surfaces.end())
        return std::nullopt;
    const sim::SBoundSurface& target = kernel.surfaces.at(kTargetEntry);
    const std::string_view name = GetPassKernelName(kernel);
    const bool isPacked = name.ends_with("PA") || name.ends_with("422CP");
    const bool isScaled = name.find("Scaling") != name.npos || name.find("AVS") != name.npos;
    const auto constantAt = [&](size_t offset) { return ReadAt<float>(kernel.constants, offset); };
    for (const std::vector<uint32_t>& words : kernel.objects) {
        SBlockObject object;
        std::memcpy(&object, words.data(), sizeof object);
        const int32_t blocksDown = object.blockCount / object.blocksAcross;
        const double column = pixel.x - (object.x - (isPacked ? object.x % 2 : 0));
        const double row = pixel.y - object.y;
        if (column < 0 || column >= kWidth * object.blocksAcross || row < 0 ||
            row >= kHeight * blocksDown || pixel.y >= target.height ||
            pixel.x >= target.width * (isPacked ? 2 : 1))
            continue;
        if (isSubtitle) {
            if (!(object.subpictureColumns >> int(column) % kWidth &
                    object.subpictureRows >> int(row) % kHeight & 1))
                return std::nullopt;
            const double stepX = constantAt(kPictureStepX) * (isScaled ? object.stepX : 1);
            return SSource{
                &surface->second, ToPixels(surface->second, object.subpictureX + column * stepX,
                                      object.subpictureY + row * constantAt(kPictureStepY))};
        }
        if (isScaled) {
            SPoint place = ToPixels(surface->second, object.sourceX + column * object.stepX,
                object.sourceY + row * constantAt(kStepY));
            // Without a filter the whole pixel counts.
            constexpr uint32_t kSourceSampler = 4, kFilters = 0x3F << 14;
            if (!surface->second.isMediaForm && !(kernel.samplers[kSourceSampler] & kFilters))
                place = {std::floor(place.x + 0.5), std::floor(place.y + 0.5)};
            return SSource{&surface->second, place};
        }
        const auto offsets = ReadAt<std::array<int16_t, 2>>(kernel.constants, kOffset);
        return SSource{&surface->second, {pixel.x + offsets[0], pixel.y + offsets[1]}};
    }
    return std::nullopt;
}

std::optional<SSource> Find(const sim::SMediaDispatch& kernel, ELayer layer, const SPoint& pixel) {
    // The filters have a history of the motion, and move nothing.
    const auto history = kernel.surfaces.find(kDndiEntries.history);
    const bool filters = history != kernel.surfaces.end() && history->second.isMediaForm &&
                         kernel.surfaces.contains(kDndiEntries.newHistory);
    if (filters)
        return std::nullopt;
    if (IsWritten(kernel, kCompositionTargetEntry))
        return FindComposed(kernel, layer, pixel);
    return IsWritten(kernel, kTargetEntry) ? FindInPass(kernel, layer, pixel) : std::nullopt;
}

} // namespace

std::optional<SPoint> CPictureMap::FindVideo(SPoint pixel) const {
    std::optional<SPoint> found;
    for (const sim::SMediaDispatch& kernel : kernels_ | std::views::reverse) {
        if (const std::optional<SSource> place = Find(kernel, ELayer::Video, found.value_or(pixel)))
            found = place->point;
    }
    return found;
}

std::optional<SPoint> CPictureMap::FindSubtitle(SPoint pixel) const {
    for (const sim::SMediaDispatch& kernel : kernels_ | std::views::reverse) {
        if (const std::optional<SSource> place = Find(kernel, ELayer::Subtitle, pixel))
            return place->point;
    }
    return std::nullopt;
}

} // namespace Media
