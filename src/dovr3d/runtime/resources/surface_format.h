// The hardware layer's formats of texels, vertex elements and indices.
#pragma once

#include <cstdint>

namespace Dovr3D {

enum class ESurfaceFormat : uint32_t {
#define SURFACE_FORMAT(name, ...) name,
#include "commands/surface_format_list.inc"
#undef SURFACE_FORMAT
};

struct SFormatDescription {
    // The format's number in the GPU's commands, one of V6HDL::HardwareFormat.
    uint16_t hardwareFormat;
    // 0 for compressed and for video formats.
    uint16_t bitsPerElement;
    uint8_t componentCount;
    bool isInteger;
};

// A number that is no format is described as ESurfaceFormat::Unknown.
SFormatDescription DescribeFormat(ESurfaceFormat format);

inline uint32_t GetBitsPerElement(ESurfaceFormat format) {
    return DescribeFormat(format).bitsPerElement;
}

} // namespace Dovr3D
