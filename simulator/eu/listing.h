// Writes an instruction as a line of text, to be read beside a failure.
#pragma once

#include <string>

#include "simulator/eu/instruction_words.h"

namespace eu {

// Lists any words, even those that the machine refuses.
std::string ListInstruction(const SWords& words, uint32_t generation);

} // namespace eu
