// Computes the arc cosine and the arc tangent of a vector by quotients of polynomials: the hardware
// has no function for them.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4CodeGeneratorContext;
class CVorn4CPALUInstruction;

// The size of the temporary that the instruction needs, as its last destination.
inline constexpr uint32_t kInverseTrigonometryRegisters = 6;

uint32_t EmitInverseTrigonometry(
    CVorn4CodeGeneratorContext& context, const CVorn4CPALUInstruction& instruction);

} // namespace Dovr3D
