// Gives finished kernels the alpha test that they were compiled without.
#pragma once

#include <cstdint>
#include <span>

namespace Dovr3D {

// Gives the function to every comparison that the kernel left open (EUCondition::Deferred).
// `comparisonFunction` is a code of the Direct3D comparison functions; one that needs no comparison
// clears the condition. Looks at no more instructions than the limit; 0 means all.
void RewriteComparisonConditions(
    std::span<uint8_t> kernel, uint32_t instructionLimit, uint32_t comparisonFunction);

} // namespace Dovr3D
