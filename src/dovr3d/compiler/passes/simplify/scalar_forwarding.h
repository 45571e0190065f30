// Computes a value where a move would spread it: x = f(a); r.yzw = x.xxx becomes r.yzw = f(a.xxx).
#pragma once

#include <cstdint>

namespace Dovr3D {

class CReplacement;
class CVorn4CPALUInstruction;
class CVorn4LIRInstruction;

// Fills the replacement for the move when the moved value has no other reader; `forwarded` gets the
// instruction that computed it. The replacement is left empty when the rule does not apply.
uint32_t ForwardScalarIntoMove(const CVorn4CPALUInstruction& move, CReplacement& replacement,
    CVorn4LIRInstruction*& forwarded);

} // namespace Dovr3D
