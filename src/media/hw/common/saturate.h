// Brings floats into range that may be anything, as the registry and applications give them.
#pragma once

#include <limits>

namespace Media {

// Rounds towards zero and into the type's range; 0 for what is no number.
template <class Integer>
constexpr Integer SaturateTo(double value) {
    using Limits = std::numeric_limits<Integer>;
    if (value >= double(Limits::max()))
        return Limits::max();
    if (value <= double(Limits::min()))
        return Limits::min();
    return value == value ? Integer(value) : 0;
}

// Answers `low` for what is no number.
constexpr float ClampFloat(float value, float low, float high) {
    return value > high ? high : value >= low ? value : low;
}

} // namespace Media
