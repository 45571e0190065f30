// A JPEG picture whose parameters have been checked, and where its planes lie in the target.
#pragma once

#include <array>
#include <optional>

#include "commands/video_jpeg.h"
#include "media/decode/jpeg/jpeg_records.h"
#include "media/os/os_resource.h"

namespace Media {

class CJpegPicture {
public:
    static constexpr uint32_t kPlaneCount = 3;

    // Checks the application's parameters. Answers nothing when they are refused.
    static std::optional<CJpegPicture> From(const SJpegParameters& parameters);

    // The parameters, with the size rounded up to whole blocks.
    const SJpegParameters& GetParameters() const { return parameters_; }
    std::optional<uint32_t> FindPlane(uint8_t componentId) const;
    // In which rows of the target the planes begin: where the surface has them if the engine can
    // write there, or else one behind the other. Nothing for a target that can't hold them, nor for
    // a linear one, which the engine doesn't write. A surface of an odd height is linear, for
    // instance.
    using SFirstRows = std::array<uint32_t, kPlaneCount>;
    std::optional<SFirstRows> PlaceIn(const MediaOsSurface& target) const;

    V6HDL::VideoSurface DescribeSurface(uint32_t pitch, const SFirstRows& firstRows) const;
    V6HDL::JpegPicture Describe() const;

private:
    SJpegParameters parameters_{};
    // The size in pixels, rounded up to whole MCUs.
    uint32_t width_ = 0;
    uint32_t height_ = 0;
};

} // namespace Media
