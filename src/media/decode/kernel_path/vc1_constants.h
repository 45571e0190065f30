// What the VC-1 kernels are told of a picture.
#pragma once

#include "commands/field.h"
#include "media/decode/picture_parameters.h"

namespace Media {

// How the brightness of a reference is changed before it is used, for the top and for the bottom
// field.
struct SIntensityCompensation {
    std::array<int16_t, 2> scales{};
    std::array<int16_t, 2> offsets{};
    std::array<int16_t, 2> weights{};
};

struct SVc1Constants {
    struct SFlags : V6HDL::Record<1> {
        static constexpr V6HDL::Field<> kRoundingControl{0, 7, 0};
        static constexpr V6HDL::Flag kFastChromaMotion{0, 8};
        static constexpr V6HDL::Field<> kVectorMode{0, 11, 10};
        static constexpr V6HDL::Flag kTransformsItself{0, 12};
        static constexpr V6HDL::Field<> kRangeChange{0, 14, 13};
        static constexpr V6HDL::Flag kDeblocksByControlData{0, 15};
        // Two bits each for the latest, the earlier and the backward compensation: the fields that
        // the compensation is for.
        static constexpr V6HDL::Field<> kCompensatedFields{0, 21, 16};
        static constexpr V6HDL::Field<> kIntraBias{0, 31, 24};
    };

    // To be called once for each picture, as it notes a new compensation with the reference.
    static SVc1Constants Make(const SMpegPicture& picture, EDecodeLevel level);
    bool IsCompensated() const { return flags.Get(flags.kCompensatedFields); }

    SIntensityCompensation latest;
    SFlags flags;
    std::array<uint8_t, 12> roundings = {31, 7, 31, 15, 3, 15, 3, 0, 3, 15, 3, 15};
    std::array<uint32_t, 8> filters = {0x08040201, 0xFC3512FD, 0xFF0909FF, 0xFD1235FC, 0x05060406,
        0x01030503, 0x05030503, 0x80402010};
    // The height of the forward and of the backward reference; all bits are set for a progressive
    // one.
    std::array<uint16_t, 2> referenceHeights = {0xFFFF, 0xFFFF};
    SIntensityCompensation earlier;
    SIntensityCompensation backward;
    uint32_t fieldOffset = 0;
    uint32_t unused = 0;
};
static_assert(sizeof(SVc1Constants) == 96 && offsetof(SVc1Constants, earlier) == 64);

} // namespace Media
