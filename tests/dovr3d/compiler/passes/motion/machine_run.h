// Gives a kernel registers, has it emit its code and runs that on the EU machine, with a memory and
// a sampler.
#pragma once

#include <cstdint>
#include <vector>

#include "support/lir_text/kernel.h"

namespace Dovr3D {

// The kernel has left SSA form. Answers what its stores left in the memory; `inputs` fill the
// payload registers, for each channel another one. Throws when the kernel cannot run.
std::vector<uint32_t> RunOnMachine(const lir_text::CKernel& kernel, const lir_text::SSetup& setup,
    const std::vector<uint32_t>& inputs);

} // namespace Dovr3D
