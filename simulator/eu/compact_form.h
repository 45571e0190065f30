// The 64-bit form of an instruction: four table indices in place of the fields that rarely vary.
#pragma once

#include "simulator/eu/instruction_words.h"

namespace eu {

// Answers the native instruction that two compact words stand for.
SWords Expand(uint32_t low, uint32_t high, uint32_t generation);

} // namespace eu
