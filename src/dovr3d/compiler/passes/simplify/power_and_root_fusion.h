// Rules of the peephole pass for mathematical functions that were written out in steps. Each leaves
// the replacement empty when it does not apply.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CReplacement;
class CVorn4LIRInstruction;

// exp2(log2(a) * b) = a^b
uint32_t FusePower(const CVorn4LIRInstruction& exponential, CReplacement& replacement);
// 1 / sqrt(a) and back: 1 / (1 / sqrt(a)) = sqrt(a)
uint32_t FoldReciprocalRoot(const CVorn4LIRInstruction& reciprocal, CReplacement& replacement);

} // namespace Dovr3D
