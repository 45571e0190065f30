// The commands that load what all samplers share.
#pragma once

#include "commands/field.h"

namespace V6HDL {

struct SetMonochromeFilter : PipelineCommand<0x7911, 2> {
    static constexpr Field<> kWidth{1, 5, 3};
    static constexpr Field<> kHeight{1, 2, 0};
};

// Sets a colour key: the range between two colours, both ARGB.
struct SetChromaKey : PipelineCommand<0x7904, 4> {
    static constexpr Field<> kKey{1, 31, 30};
    static constexpr Word<> kLow{2};
    static constexpr Word<> kHigh{3};
};

inline constexpr uint32_t kPaletteEntryCount = 256;

template <uint32_t Number>
struct LoadPalette : PipelineCommand<Number, 1 + kPaletteEntryCount> {
    static constexpr Word<> Entry(uint32_t index) { return Word<>{1 + index}; }
};
using LoadPalette0 = LoadPalette<0x7902>;
using LoadPalette1 = LoadPalette<0x790C>;

} // namespace V6HDL
