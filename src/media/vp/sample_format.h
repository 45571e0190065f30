// The word with which an application describes a sample, and the application's numbers with 16
// fractional bits.
#pragma once

#include <cstdint>

#include "media/hw/common/colour_matrix.h"
#include "platform/d3dddi_video.h"

namespace Media {

enum class ESampleFormat : uint8_t {
    Unknown,
    Progressive = 2,
    EvenFieldFirst,
    OddFieldFirst,
    SingleEvenField,
    SingleOddField,
    SubStream,
};

inline constexpr uint32_t kTransferMatrixShift = 15;

constexpr ESampleFormat GetSampleFormat(DXVADDI_EXTENDEDFORMAT format) {
    return ESampleFormat(format.Value & 0xFF);
}
constexpr ETransferMatrix GetTransferMatrix(DXVADDI_EXTENDEDFORMAT format) {
    return ETransferMatrix{format.Value >> kTransferMatrixShift & 7};
}
constexpr DXVADDI_EXTENDEDFORMAT MakeSampleFormat(
    ESampleFormat format, ETransferMatrix matrix = ETransferMatrix::Unknown) {
    return {uint32_t(format) | uint32_t(matrix) << kTransferMatrixShift};
}
// Whether the sample says what it is. Only such samples get filters.
constexpr bool IsDescribed(ESampleFormat format) {
    return format != ESampleFormat::Unknown && format <= ESampleFormat::SubStream;
}

// The middle between two times, which may be any numbers.
constexpr int64_t GetMidpoint(int64_t start, int64_t end) {
    return int64_t(uint64_t(start) + uint64_t(end)) / 2;
}

constexpr float ToFloat(DXVADDI_FIXED32 value) {
    return float(value.ll) / 65536;
}
constexpr int32_t GetIntegerPart(DXVADDI_FIXED32 value) {
    return value.ll >> 16;
}

} // namespace Media
