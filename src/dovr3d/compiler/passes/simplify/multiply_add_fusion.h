// The rule of the peephole pass that makes one instruction of a sum and one of its terms, if that
// is a product that nobody else needs.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CReplacement;
class CVorn4LIRInstruction;

// Leaves the replacement empty when the rule does not apply.
uint32_t FuseMultiplyAdd(const CVorn4LIRInstruction& sum, CReplacement& replacement);

} // namespace Dovr3D
