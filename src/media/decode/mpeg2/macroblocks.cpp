#include "media/decode/mpeg2/macroblocks.h"

#include <numeric>

namespace Media {

namespace {

// What the motion types mean in a frame picture. In a field picture the second stands for two
// halves.
constexpr uint32_t kFieldMotion = 1;
constexpr uint32_t kFrameMotion = 2;
constexpr uint32_t kDualPrime = 3;

} // namespace

CMpeg2Macroblocks::SVectors CMpeg2Macroblocks::GetVectors(uint32_t index) const {
    if (picture_.IsIntra())
        return {};
    const DXVA_MBctrl_P& record = buffer_.GetRecords<DXVA_MBctrl_P>()[index];
    if (record.wMBtype & record.kIntra || !(record.wMBtype & (record.kForward | record.kBackward)))
        return {};
    const uint32_t type = record.GetMotionType();
    const bool isFieldInFrame = !picture_.IsField() && (type == kFieldMotion || type == kDualPrime);
    const auto pack = [&](uint32_t which) {
        const DXVA_MVvalue vector = record.MVector[which];
        return uint32_t(uint16_t(vector.vert >> isFieldInFrame)) << 16 | uint16_t(vector.horz);
    };
    if (!isFieldInFrame && !(picture_.IsField() && type == kFrameMotion))
        return {pack(0), pack(1)};
    return {pack(0), pack(1), pack(type == kDualPrime ? 0 : 2), pack(3)};
}

uint32_t CMpeg2Macroblocks::GetCoefficientBytes(const DXVA_MBctrl_I& record) {
    return 4 * std::accumulate(std::begin(record.bNumCoef), std::end(record.bNumCoef), 0u);
}

} // namespace Media
