// The constants of a kernel. Most are single bytes and halves of words, known by their offset.
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "commands/field.h"

namespace Media {

constexpr V6HDL::Field<> ByteAt(uint32_t offset) {
    return {offset / 4, offset % 4 * 8 + 7, offset % 4 * 8};
}
constexpr V6HDL::Field<> HalfAt(uint32_t offset) {
    return {offset / 4, offset % 4 * 8 + 15, offset % 4 * 8};
}
template <size_t WordCount>
struct ConstantBlock : V6HDL::Record<WordCount> {
    constexpr void SetWords(uint32_t first, std::span<const uint32_t> values) {
        std::ranges::copy(values, this->words + first);
    }
    // Negative values are kept as their low byte.
    template <class Values = std::initializer_list<int32_t>>
    constexpr void SetBytes(uint32_t offset, const Values& values) {
        for (const auto value : values)
            this->Set(ByteAt(offset++), value);
    }
};

} // namespace Media
