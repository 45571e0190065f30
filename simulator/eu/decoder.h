// Turns the words of a native instruction into what the machine runs.
#pragma once

#include "simulator/eu/instruction.h"

namespace eu {

// Fills in everything that follows from the instruction's words. Refuses what the generation's
// hardware would not execute.
void Decode(SInstruction& in, uint32_t generation);

} // namespace eu
