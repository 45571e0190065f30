// From the words of a native instruction to what the machine runs.
#pragma once

#include "support/eu_machine/instruction.h"

namespace eu {

// Refuses what the generation's hardware would not execute.
SInstruction Decode(const SWords& words, uint32_t position, uint32_t generation);

} // namespace eu
