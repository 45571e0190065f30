#include "simulator/media/codecs/vc1/intensity.h"

#include <algorithm>

namespace sim::vc1 {

void Compensate(const SPicturePlanes& planes, ERows rows, SIntensity intensity) {
    constexpr int32_t kOne = 64, kMiddle = 128;
    // A picture's header gives a shift, which is signed, and a scale: 0 inverts the intensity, and
    // other values are added to one half.
    const int32_t shift = int32_t(intensity.shift) - (intensity.shift > 31 ? kOne : 0);
    const bool isInverted = !intensity.scale;
    const int32_t scale = isInverted ? -kOne : int32_t(intensity.scale) + 32;
    const int32_t offset = isInverted ? (255 - 2 * shift) * kOne : shift * kOne;
    const auto round = [](int32_t value) { return uint8_t(std::clamp((value + 32) >> 6, 0, 255)); };
    for (size_t i = 0; i < planes.planes.size(); ++i) {
        const SPicturePlanes::SPlane& plane = planes.planes[i];
        const uint32_t step = rows == ERows::All ? 1 : 2;
        for (uint32_t y = rows == ERows::Bottom; y < plane.height; y += step) {
            for (uint8_t& pixel : std::span(plane.Row(y), plane.width))
                pixel = i ? round(scale * (pixel - kMiddle) + kMiddle * kOne)
                          : round(scale * pixel + offset);
        }
    }
}

} // namespace sim::vc1
