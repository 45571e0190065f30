/*
 * Copies constants into the register array and records which of them are new. The setters turn a
 * number within a kind into the common numbering and cut the range to the registers that exist;
 * Store then compares, copies and marks.
 */
#include "d3d9/shaders/constants/constant_array.h"

#include <algorithm>
#include <cstring>

namespace D3d {

namespace {

// How many registers of the range exist.
uint32_t Fit(uint32_t first, uint32_t count, uint32_t limit) {
    // The test keeps limit - first from wrapping around. With a limit of 224, first 220 and count
    // 8 give 4.
    return first < limit ? std::min(count, limit - first) : 0;
}

} // namespace

void CConstantArray::SetFloatConstants(uint32_t first, uint32_t count, const void* values) {
    Store(first, Fit(first, count, floatCount_), values);
}

void CConstantArray::SetIntegerConstants(uint32_t first, uint32_t count, const void* values) {
    Store(GetIntegerBase() + first, Fit(first, count, kIntegerCount), values);
}

void CConstantArray::SetBooleanConstants(uint32_t first, uint32_t count, const void* values) {
    count = Fit(first, count, kBooleanCount);
    for (uint32_t i = 0; i < count; ++i) {
        uint32_t value;
        std::memcpy(&value, static_cast<const uint8_t*>(values) + i * sizeof value, sizeof value);
        Set(GetBooleanBase() + first + i, {value, value, value, value});
    }
}

void CConstantArray::SetClipPlane(uint32_t plane, const float* coefficients) {
    Store(kFirstClipPlane + plane, Fit(plane, 1, kClipPlaneCount), coefficients);
}

void CConstantArray::Store(uint32_t first, uint32_t count, const void* values) {
    if (count == 0)
        return;
    // Programs often send values before each draw that the registers hold already. These don't
    // count as changed.
    const size_t size = count * sizeof(CConstant);
    // AddRange must run first, for its side effect. A first write counts as changed even if it
    // equals the initial value.
    if (!written_.AddRange(first, count) && std::memcmp(&values_[first], values, size) == 0)
        return;
    std::memcpy(&values_[first], values, size);
    changed_.AddRange(first, count);
    isChanged_ = true;
}

} // namespace D3d
