// What a valid shader loses when instructions are left out of it.
#pragma once

#include "support/shader_model/program.h"

namespace shader_model {

// Every register that is read is declared as a whole or written somewhere, the colour is written,
// every call has its label, and what needs a loop or rows of a matrix has them.
bool IsWhole(const SProgram& program);

} // namespace shader_model
