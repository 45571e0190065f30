// The numbers by which surface states and vertex elements name their formats.
#pragma once

#include <cstdint>

namespace V6HDL::HardwareFormat {

enum : uint32_t {
#define SURFACE_FORMAT(name, hardwareNumber, ...) k##name = hardwareNumber,
#include "commands/surface_format_list.inc"
#undef SURFACE_FORMAT

    // Formats that only video surfaces have. `Second` are indices into the second palette.
    kV8U8Y8A8 = 250,
    kSecondP8 = 333,
    kSecondP4A4 = 334,
    kSecondA4P4 = 335,
    kPlanar420 = 421,

    // A buffer's bytes, which the kernel itself makes sense of.
    kRaw = 511,
};

} // namespace V6HDL::HardwareFormat
