// Writes code in SSA form by chance, as text for lir_text::CKernel: arithmetic with all that the
// passes look for in it, flags, nested ifs and loops.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "support/lir_text/kernel.h"

namespace Dovr3D {

using CLines = std::vector<std::string>;

CLines WriteRandomCode(uint32_t seed, const lir_text::SSetup& setup);

std::string Join(const CLines& lines);

// Takes out lines as long as the rest still fails.
CLines Shrink(CLines lines, const std::function<bool(const CLines&)>& fails);

} // namespace Dovr3D
