// Runs a kernel that is in SSA form on the EU machine, before or after passes have changed it.
//
// Nothing is optimised or allocated on the way, so that a difference can only come from the passes:
// each register is the one of the hardware with this number, flags live in such registers, too, and
// phis become copies at the end of the blocks before.
#pragma once

#include <cstdint>
#include <vector>

#include "support/lir_text/kernel.h"

namespace Dovr3D {

// In the text a phi stands behind the endif of what it merges and has its values in the order of
// the code. It belongs to the block in which the ways meet, with the values in the order of the
// edges.
void MovePhisToTheirBlocks(const lir_text::CKernel& kernel);

// All elements of the registers that USEREG names in the end, one after the other. Throws when the
// kernel can't run.
std::vector<std::vector<uint32_t>> RunInSSAForm(
    const lir_text::CKernel& kernel, const lir_text::SSetup& setup);

} // namespace Dovr3D
