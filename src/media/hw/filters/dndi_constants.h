// What the denoise and deinterlace kernels read before their blocks. The tuning that belongs into
// the other words is not known here: they are 0.
#pragma once

#include "commands/field.h"
#include "media/hw/common/surface_format.h"

namespace Media {

// 0 for a format that isn't packed.
constexpr uint32_t GetPackedOrderBytes(EMediaFormat format) {
    const SPackedOrder order = MediaHw_GetPlaneOrder(format).value_or(SPackedOrder{});
    return order.y | order.u << 8 | order.v << 16;
}

struct DndiConstants : V6HDL::Record<48> {
    static constexpr V6HDL::Field<> kHalfHistoryPitch{6, 15, 0};
    static constexpr V6HDL::Field<> kQuarterHistoryHeight{6, 31, 16};
    static constexpr V6HDL::Field<> kTopFieldFirst{7, 7, 0};
    static constexpr V6HDL::Flag kEnhances{12, 0};
    static constexpr V6HDL::Offset kEnhancementState{12, 31, 5};
    static constexpr V6HDL::Field<> kOutputOrder{15, 23, 0};
    static constexpr V6HDL::Field<> kSourceOrder{24, 23, 0};
};

struct Vorn5DndiConstants : V6HDL::Record<32> {
    static constexpr V6HDL::Field<> kSourceOrder{1, 23, 0};
    static constexpr V6HDL::Field<> kOutputOrder{2, 23, 0};
    static constexpr V6HDL::Field<> kHalfHistoryPitch{5, 15, 0};
    static constexpr V6HDL::Field<> kTopFieldFirst{6, 31, 24};
};

} // namespace Media
