// Gives finished kernels the alpha test that they were compiled without.
#pragma once

#include <cstdint>
#include <span>

namespace Dovr3D {

// Every comparison of the kernel that was left open (EUCondition::Deferred) gets the function, a
// code of the Direct3D comparison functions; one that needs no comparison leaves the condition
// away. Looks at no more instructions than the limit; 0 means all.
void RewriteComparisonConditions(
    std::span<uint8_t> kernel, uint32_t instructionLimit, uint32_t comparisonFunction);

} // namespace Dovr3D
