// Where each pixel of a blt's target comes from, as its kernels were told.
#pragma once

#include <optional>
#include <span>

#include "simulator/media/media_engine.h"

namespace Media {

class CPictureMap {
public:
    // In pixels; 0 is the middle of the first one. How a compositing kernel goes down in video that
    // it stretches is not known: then y is no number.
    struct SPoint {
        double x = 0;
        double y = 0;
    };

    explicit CPictureMap(std::span<const sim::SMediaDispatch> kernels) : kernels_(kernels) {}

    // In the application's surface, through whatever surfaces the kernels put in between. Nothing
    // where there is none.
    std::optional<SPoint> FindVideo(SPoint pixel) const;
    std::optional<SPoint> FindSubtitle(SPoint pixel) const;

private:
    std::span<const sim::SMediaDispatch> kernels_;
};

} // namespace Media
